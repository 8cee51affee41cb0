/** The archive's screens. Whoever may open a record may change it; only managers say who that is. */
import { yuan } from '../../../api/money'
import { ASSIGNING } from '../../../api/sales/customers/duties'
import type { Static } from '@sinclair/typebox'
import { type Edit, isEdit } from '../../../api/edits'
import { type Stamps, TOP_ROWS } from '../../../api/lists'
import {
  type ArchiveApi,
  Assignment,
  CustomerFile,
  type Follow,
  type Listed,
  NewAvatar,
  NewFollow,
  NewParty,
  NewProduct,
  NewVisit,
  PartyFields,
  ProductFields,
  SupplierFile,
} from '../../../api/sales/customers/archive'
import { FOLLOW_WAYS, type FollowWay } from '../../../api/sales/customers/crm-rules'
import { type Customer, type Party, PartyId, type Supplier } from '../../../api/sales/customers/parties'
import {
  archiveTotals,
  partyName,
  partyTag,
  partyPhone,
  mayOpenParty,
  isCustomer,
  pickerNames,
} from '../../../api/sales/customers/party-rules'
import { ById, Editing, Id, Saving } from '../../../api/schemas'
import { dayText, instantOf, timeText } from '../../../api/times'
import { type Caller, mayUse } from '../../base/caller'
import { declared, edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { activeMembers, checkedName } from '../../org/people'
import { dropFile, keepFile } from '../../base/files'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { ordersOf } from '../orders/orders'
import { PAYMENTS, shippedTo } from '../orders/records'
import { inRowNames } from './former-names'
import {
  addCustomer,
  CUSTOMERS,
  editedTeam,
  firstTeam,
  listOf,
  seenParty,
  teamsNow,
  tellOwner,
} from './parties'
import { addRow, CONTRACTS, FOLLOWS, inOneHistory, newestFirst, PRODUCTS, VISITS } from './records'
import { purchaseDocuments } from './trade'
import { belongsTo } from '../../../api/sales/orders/rules'
import { SHIPMENT_STATES } from '../../../api/sales/orders/states'

export const archive: Endpoints<ArchiveApi> = {
  'GET /archive/totals': {
    right: 'member',
    // The totals count the whole kind, also what the caller may not open. Only `seen` and the
    // first rows are narrowed to the caller's own.
    async run(reading, { kind }) {
      const all = await allOfKind(reading, kind)
      const seen = all.filter((party) => mayOpenParty(party, reading.session))
      // Cut to TOP_ROWS before the teams are filled in, so only the rows that are sent go through
      // that step.
      const first = seen.slice(0, TOP_ROWS).map(await teamsNow(reading))
      return { ...archiveTotals(all), seen: seen.length, first }
    },
  },

  'GET /archive/directory': {
    right: 'member',
    // Nobody is left out of the directory for lack of access; `listed` decides for each party how
    // much of it the caller gets.
    async run(reading, { kind }) {
      const names = pickerNames(await allOfKind(reading, kind))
      return [...names].map(([party, label]) => listed(party, label, reading.session))
    },
  },

  'GET /archive/detail': {
    right: 'member',
    // Has three answers: null if there is no such party, only the owner's name if the caller may
    // not open it, or else the whole file. The check stands before the related records are read,
    // so none of them can slip into the locked answer.
    async run(reading, { id = '' }) {
      const stored = await listOf(id).get(reading, id)
      if (!stored) return null
      // Access is judged on the party as `teamsNow` returns it, not on the stored row.
      const party = (await teamsNow(reading))(stored)
      if (!mayOpenParty(party, reading.session)) return { lockedBy: party.owner }
      // Shipments are matched to the party by a rule rather than fetched by its id, and only their
      // number and how many are gone are sent.
      const shipments = (await shippedTo(reading)).filter(belongsTo(party))
      return {
        party,
        ...(await contactsWith(reading, id)),
        products: await PRODUCTS.all(reading, { of: id }),
        contracts: await newestFirst(reading, CONTRACTS, id),
        orders: await ordersOf(reading, party),
        receipts: await newestFirst(reading, PAYMENTS, id),
        documents: isCustomer(party) ? [] : await purchaseDocuments(reading, party),
        shipments: {
          all: shipments.length,
          gone: shipments.filter(({ st }) => SHIPMENT_STATES[st].gone).length,
        },
      }
    },
  },

  'GET /archive/people': {
    right: ASSIGNING,
    run: async (reading) => (await activeMembers(reading)).map(({ id, name, dept }) => ({ id, name, dept })),
  },

  'POST /archive/add': {
    right: 'member',
    body: NewParty,
    async run(change, body) {
      const { kind, contact, tel, addr, tag } = body
      const name = checkedName(body.name, '名称')
      // The form is the same for both kinds, but the fields aren't: `tel` is stored as a
      // customer's `phone`, and `tag` as its `type` or as a supplier's `cat`. Only a customer's
      // empty tag is replaced by a default. Both start with the team that `firstTeam` makes from
      // the session.
      const added =
        kind === 'customer'
          ? await addCustomer(change, {
              ...firstTeam(change.session),
              name,
              contact,
              phone: tel,
              addr,
              type: tag || '其他',
              level: 'C 级',
              term: '现款',
            })
          : await SUPPLIERS.put(change, {
              ...firstTeam(change.session),
              id: await SUPPLIERS.newKey(change, (count) => `S${padded(count)}`),
              name,
              contact,
              tel,
              addr,
              cat: tag,
              tax: '',
            })
      await audit(change, `新增${kindWord(added)}`, `${added.id} ${name}`)
      return { id: added.id }
    },
  },

  'POST /archive/save': {
    right: 'member',
    body: Editing({ id: PartyId }, PartyFields),
    async run(change, body) {
      const { session } = change
      const { id } = body
      // Keeps the party as it was, because the former names and the message to the owner are both
      // worked out by comparing with it.
      const before = await seenParty(change, id)
      const party = isCustomer(before)
        ? await CUSTOMERS.edited(change, id, CustomerFile, {
            // A device may only now send what it has kept since these had other names.
            was: inRowNames(body.was),
            now: inRowNames(body.now),
          } as Edit<Customer>)
        : await SUPPLIERS.edited(change, id, SupplierFile, body as Edit<Supplier>)
      // Checked on the merged record, so the name is held to the rule even when the edit was to
      // another field. A name of blanks only is refused before `checkedName` sees it.
      const name = checkedName(partyName(party).trim() || refuse('名称不能为空'), '名称')
      // For a caller without the right to assign, this adds nothing to the record, whatever the
      // body says about the team.
      const team = mayUse(session, ASSIGNING) ? await editedTeam(change, party, body) : {}
      // Only suppliers get their list of former names rewritten here. It is spread last below, so
      // the checked name wins over the merged one.
      const names = isCustomer(before) ? { name } : { name, formerly: formerNames(before, name) }
      await tellOwner(change, before, await listOf(id).put(change, { ...party, ...team, ...names }))
      await audit(change, `编辑${kindWord(party)}`, `${id} ${name}`)
    },
  },

  'POST /archive/assign': {
    right: ASSIGNING,
    body: Editing({ id: PartyId }, Assignment),
    // Replaces the whole team at once. Names and ids are stored side by side, so both are rebuilt
    // from the same choice.
    async run(change, body) {
      const party = await seenParty(change, body.id)
      const members = (await activeMembers(change)).map(({ id, name }) => [id, name] as const)
      // Who has left stays on the team until somebody else is put in their place.
      const before = party.collabIds.map((id, at) => [id, party.collabs[at]!] as const)
      // Later entries win, so a member's current name replaces the one kept on the party. Anybody
      // who is neither an active member nor on this team already has no entry, and `nameOf`
      // refuses them.
      const names = new Map([[party.ownerId, party.owner], ...before, ...members])
      const nameOf = (id: number) => names.get(id) ?? refuse('所选成员不存在或已停用')
      // A collaborator without an account is only a name, which this choice doesn't offer.
      const team = { owner: party.ownerId, collabs: party.collabIds.filter(Boolean) }
      // Owner and collaborators are compared as one field, and the label shows them as names with
      // the owner first.
      const { owner, collabs } = edited(Assignment, { team }, body, {
        team: ({ owner, collabs }: typeof team) => [owner, ...collabs].map(nameOf).join('、'),
      }).team
      if (!owner) refuse('请选择负责人')
      // Keeps each collaborator once and never the owner: owner 2 with collaborators 3, 2, 3
      // leaves only 3.
      const collabIds = [...new Set(collabs)].filter((id) => id !== owner)
      const named = { owner: nameOf(owner), collabs: collabIds.map(nameOf) }
      // `collabs` and `collabIds` must stay in the same order, since the reading above pairs them
      // by position.
      const after = await listOf(party.id).put(change, { ...party, ...named, ownerId: owner, collabIds })
      await tellOwner(change, party, after)
      const owners = [named.owner, ...named.collabs].join('、')
      await audit(change, '分配档案', `${party.id} ${partyName(party)} → ${owners}`)
      return named
    },
  },

  'POST /archive/avatar': {
    right: 'member',
    body: NewAvatar,
    async run(change, body) {
      const { sql, session } = change
      const party = await seenParty(change, body.id)
      // The old picture is dropped before its reference is overwritten; afterwards the party would
      // no longer say which file that was.
      if (party.avatar) await dropFile(sql, session.company, party.avatar)
      await listOf(party.id).put(change, {
        ...party,
        avatar: await keepFile(sql, session, { data: body.data }),
      })
    },
  },

  'POST /archive/visit': {
    right: 'member',
    body: NewVisit,
    again: true,
    async run(change, body) {
      const { session } = change
      const party = await seenParty(change, body.party)
      const txt = body.txt.trim() || refuse('请填写拜访内容')
      // No time given means now. A time that can't be read is refused rather than replaced by the
      // present.
      const at = timeText(body.at ? instantOf(body.at) || refuse('拜访时间不正确') : Date.now())
      await addRow(change, VISITS, {
        party: party.id,
        at,
        by: body.by.trim() || session.name,
        type: body.type,
        txt,
      })
      // The visit settles a follow-up that was due by the day of the visit, not by today. With one
      // due on 2026-03-05, a visit on that day clears it, but a visit entered for 2026-03-04
      // leaves it standing.
      const isDone = isCustomer(party) && party.nextFollow <= at.slice(0, 10)
      await listOf(party.id).put(change, { ...party, visitedAt: at, ...(isDone && { nextFollow: '' }) })
    },
  },

  'POST /archive/follow': {
    right: 'member',
    body: NewFollow,
    again: true,
    async run(change, body) {
      const party = await seenParty(change, body.party)
      // Suppliers have no `nextFollow` to settle, and past this line the party is known to be a
      // customer, as `addFollow` requires.
      if (!isCustomer(party)) refuse('只有客户才有跟进记录')
      await addFollow(change, party, body.txt)
    },
  },

  'POST /archive/product/save': {
    right: 'member',
    body: Saving({ id: Id }, NewProduct),
    async run(change, body) {
      // For an edit the party is taken from the stored product, not from the body, so access is
      // checked against the party that really holds it.
      const party = await seenParty(
        change,
        isEdit(body) ? (await productOf(change, body.id)).party : body.party,
      )
      const product = await saveProduct(change, party.id, body, '产品名称')
      // Zero is refused as well. The rule stands in this request, not in `saveProduct`, so another
      // caller has to bring its own.
      if (product.price <= 0) refuse('单价需大于 0')
      return { id: product.id }
    },
  },

  'POST /archive/product/del': {
    right: 'member',
    body: ById,
    async run(change, { id }) {
      const product = await productOf(change, id)
      // Called for its check alone: a product may be deleted by whoever can reach its party. The
      // product must be loaded first, as the body has only its id.
      await seenParty(change, product.party)
      await PRODUCTS.remove(change, product.id)
      await audit(change, '删除产品明细', `${product.party} ${product.name}`)
    },
  },
}

/**
 * Adds the name held until now to the earlier ones, once each, and leaves out the new one.
 * Renaming A to B gives [A]; going back to A gives [B], so the current name is never among the
 * former.
 */
function formerNames({ name, formerly = [] }: Supplier, now: string) {
  return [...new Set([...formerly, name])].filter((each) => each !== now)
}

/**
 * A missing product ends the request with a message, so callers get a product and need no check
 * for null.
 */
export async function productOf(reading: InCompany, id: number) {
  return (await PRODUCTS.get(reading, id)) ?? refuse('该产品不存在，可能已被删除')
}

/** Adds a product to the party's, or edits one of them. */
export async function saveProduct(
  change: Acting,
  party: string,
  body: Saving<ById, Static<typeof ProductFields>>,
  nameLabel: string,
) {
  // An edit starts from the stored product and keeps its party; a new one gets the party passed in
  // and a plain number as its key. The caller must have checked access to that party, since
  // nothing here does.
  const product = isEdit(body)
    ? await PRODUCTS.edited(change, body.id, ProductFields, body)
    : { ...declared(ProductFields, body), party, id: await PRODUCTS.newKey(change, Number) }
  // The name is checked after both branches have met, so new and edited products obey the same
  // rule.
  const saved = await PRODUCTS.put(change, { ...product, name: checkedName(product.name, nameLabel) })
  await audit(change, '保存产品明细', `${party} ${saved.name} ${yuan(saved.price)}`)
  return saved
}

/** Notes that somebody has followed the customer up. That settles a due follow-up; `next` is the day of another. */
export async function addFollow(change: Acting, customer: Customer, text: string, way = '', next = '') {
  const txt = text.trim() || refuse('请填写跟进内容')
  const { id: party, nextFollow } = customer
  const at = timeText()
  await addRow(change, FOLLOWS, { party, at, by: change.session.name, txt, way, next })
  // Due means today or earlier. An empty `nextFollow` would also sort before today, hence the test
  // that there is one.
  const isDone = nextFollow && nextFollow <= dayText()
  const isVisit = way === ('visit' satisfies FollowWay)
  // The customer is written only if something on it changes. A new day replaces the old one, and a
  // due day without a successor is cleared. A visit made ahead of a planned follow-up moves
  // `visitedAt` but leaves the plan.
  if (next || isDone || isVisit)
    await CUSTOMERS.put(change, {
      ...customer,
      ...((next || isDone) && { nextFollow: next }),
      ...(isVisit && { visitedAt: at }),
    })
}

/** The visits and the other follow-ups, newest first, whichever of the archive and the CRM they were entered in. */
async function contactsWith(reading: InCompany, id: string) {
  // Read once and then split by `way`, so each follow-up lands in exactly one of the two lists.
  const follows = await newestFirst(reading, FOLLOWS, id)
  const isVisit = ({ way }: Follow) => way === ('visit' satisfies FollowWay)
  // Gives such a follow-up the `type` it lacks, so that it can stand beside the archive's own
  // visits.
  const visited = follows.filter(isVisit).map((each) => ({ ...each, type: FOLLOW_WAYS.visit[0] }))
  return {
    visits: inOneHistory(await newestFirst(reading, VISITS, id), visited),
    follows: follows.filter((each) => !isVisit(each)),
  }
}

const kindWord = (party: Party) => (isCustomer(party) ? '客户' : '供应商')

/**
 * Anything but 'customer' means suppliers, also when no kind is given.
 */
function allOfKind(reading: InCompany, kind?: string): Promise<(Party & Stamps)[]> {
  return kind === 'customer' ? CUSTOMERS.all(reading) : SUPPLIERS.all(reading)
}

/** Whoever buys for the company must be able to reach any supplier. How to reach a customer stays with its team. */
function listed(party: Party & Stamps, label: string, caller: Caller): Listed {
  // The label is sent only where it differs from the name, so a missing label means that the name
  // serves.
  const { id, contact, addr } = party
  const name = partyName(party)
  const named = { id, name, label: label === name ? undefined : label, tag: partyTag(party) }
  if (!isCustomer(party)) return { ...named, contact, tel: partyPhone(party), addr }
  // A customer the caller can't open still appears with name and tag, so it can be picked, but
  // without contact, phone, address or term.
  return mayOpenParty(party, caller)
    ? { ...named, contact, tel: partyPhone(party), addr, term: party.term }
    : named
}
