/** The archive's screens. Whoever may open a record may change it; only managers say who that is. */
import {
  type ArchiveApi,
  Assignment,
  type Listed,
  NewAvatar,
  NewFollow,
  NewParty,
  NewVisit,
  PartyEdit,
  type Product,
  ProductEdit,
} from '../../../api/sales/customers/archive'
import type { Party } from '../../../api/sales/customers/parties'
import {
  archiveTotals,
  entName,
  entTag,
  entTel,
  entVisible,
  isCustomer,
  mayAssign,
  pickerNames,
} from '../../../api/sales/customers/party-rules'
import type { Stamps } from '../../../api/lists'
import { TOP_ROWS } from '../../../api/lists'
import { ById } from '../../../api/schemas'
import { instantOf, timeText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { audit } from '../../messaging/notices'
import { activeMembers, checkedName, memberById } from '../../org/people'
import { dropFile, keepFile } from '../../shell/files'
import { addCustomer, CUSTOMERS, listOf, NO_TEAM, seenParty, SUPPLIERS, typedTeam } from './parties'
import { addRow, CONTRACTS, FOLLOWS, newestFirst, PRODUCTS, VISITS } from './records'
import { dealingsOf, purchaseDocuments } from './trade'

export const archive: Endpoints<ArchiveApi> = {
  'GET /archive/totals': {
    right: 'member',
    async run(at) {
      const all = await allOfKind(at, at.query.kind)
      const seen = all.filter((party) => entVisible(party, at.session))
      return { ...archiveTotals(all), seen: seen.length, first: seen.slice(0, TOP_ROWS) }
    },
  },

  'GET /archive/directory': {
    right: 'member',
    async run(at) {
      const names = pickerNames(await allOfKind(at, at.query.kind))
      return [...names].map(([party, label]) => listed(party, label, at.session))
    },
  },

  'GET /archive/detail': {
    right: 'member',
    async run(at) {
      const { id = '' } = at.query
      const party = await listOf(id).get(at, id)
      if (!party) return null
      if (!entVisible(party, at.session)) return { lockedBy: party.owner }
      const { orders = [], receipts = [] } = isCustomer(party) ? await dealingsOf(at, party) : {}
      return {
        party,
        visits: await newestFirst(at, VISITS, id),
        follows: await newestFirst(at, FOLLOWS, id),
        products: await PRODUCTS.all(at, { of: id }),
        contracts: await newestFirst(at, CONTRACTS, id),
        orders,
        receipts,
        documents: isCustomer(party) ? [] : await purchaseDocuments(at, party),
      }
    },
  },

  'GET /archive/people': {
    right: { role: 'manager' },
    run: async (at) => (await activeMembers(at)).map(({ id, name, dept }) => ({ id, name, dept })),
  },

  'POST /archive/add': {
    right: 'member',
    body: NewParty,
    async run(change) {
      const { kind, contact, tel, addr, tag } = change.body
      const name = checkedName(change.body.name, '名称')
      const added =
        kind === 'customer'
          ? await addCustomer(change, {
              n: name,
              contact,
              ph: tel,
              addr,
              type: tag || '其他',
              lv: 'C 级',
              term: '现款',
            })
          : await SUPPLIERS.put(change, {
              ...NO_TEAM,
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
    body: PartyEdit,
    async run(change) {
      const { id, rev, contact, tel, addr, tag, owner, collabs, ...more } = change.body
      const before = await listOf(id).unchanged(change, id, rev)
      const name = checkedName(more.name.trim() || refuse('名称不能为空'), '名称')
      const team = mayAssign(change.session.role) ? await typedTeam(change, before, owner, collabs) : {}
      const common = { ...team, contact, addr, demo: undefined }
      if (isCustomer(before)) {
        const { lv = before.lv, term = before.term, st = before.st, credit = before.credit } = more
        await CUSTOMERS.put(change, {
          ...before,
          ...common,
          n: name,
          ph: tel,
          type: tag,
          lv,
          term,
          st,
          credit,
        })
      } else {
        await SUPPLIERS.put(change, {
          ...before,
          ...common,
          name,
          tel,
          cat: tag,
          tax: more.tax ?? before.tax,
        })
      }
      await audit(change, `编辑${kindWord(before)}`, `${id} ${name}`)
      return null
    },
  },

  'POST /archive/assign': {
    right: { role: 'manager' },
    body: Assignment,
    async run(change) {
      const party = await seenParty(change, change.body.id)
      const memberOf = async (id: number) =>
        (await memberById(change, id)) ?? refuse('所选成员不存在或已停用')
      const owner = await memberOf(change.body.owner || refuse('请选择负责人'))
      const collabIds = [...new Set(change.body.collabs)].filter((id) => id !== owner.id)
      const collabs = []
      for (const id of collabIds) collabs.push((await memberOf(id)).name)
      await listOf(party.id).put(change, {
        ...party,
        owner: owner.name,
        ownerId: owner.id,
        collabs,
        collabIds,
      })
      await audit(
        change,
        '分配档案',
        `${party.id} ${entName(party)} → ${[owner.name, ...collabs].join('、')}`,
      )
      return { owner: owner.name, collabs }
    },
  },

  'POST /archive/avatar': {
    right: 'member',
    body: NewAvatar,
    async run(change) {
      const { sql, session, body } = change
      const party = await seenParty(change, body.id)
      if (party.avatar) await dropFile(sql, session.company, party.avatar)
      await listOf(party.id).put(change, {
        ...party,
        avatar: await keepFile(sql, session, { data: body.data }),
      })
      return null
    },
  },

  'POST /archive/visit': {
    right: 'member',
    body: NewVisit,
    async run(change) {
      const { body, session } = change
      const party = await seenParty(change, body.party)
      const txt = body.txt.trim() || refuse('请填写拜访内容')
      const at = timeText(body.at ? instantOf(body.at) || refuse('拜访时间不正确') : Date.now())
      await addRow(change, VISITS, {
        party: party.id,
        at,
        by: body.by.trim() || session.name,
        type: body.type,
        txt,
      })
      await listOf(party.id).put(change, { ...party, visitedAt: at })
      return null
    },
  },

  'POST /archive/follow': {
    right: 'member',
    body: NewFollow,
    async run(change) {
      const party = await seenParty(change, change.body.party)
      if (!isCustomer(party)) refuse('只有客户才有跟进记录')
      await addFollow(change, party.id, change.body.txt)
      return null
    },
  },

  'POST /archive/product/save': {
    right: 'member',
    body: ProductEdit,
    async run(change) {
      const { id, spec, unit, price, moq, extra } = change.body
      const party = await seenParty(change, change.body.party)
      const name = checkedName(change.body.name, '产品名称')
      if (price <= 0) refuse('单价需大于 0')
      const more = isCustomer(party) ? { note: extra } : { lead: extra }
      await saveProduct(change, { id, party: party.id, name, spec, unit, price, moq, ...more })
      return null
    },
  },

  'POST /archive/product/del': {
    right: 'member',
    body: ById,
    async run(change) {
      const product = (await PRODUCTS.get(change, change.body.id)) ?? refuse(PRODUCT_GONE)
      await seenParty(change, product.party)
      await PRODUCTS.remove(change, product.id)
      await audit(change, '删除产品明细', `${product.party} ${product.name}`)
      return null
    },
  },
}

const PRODUCT_GONE = '该产品不存在，可能已被删除'

/** Adds the product when its id is 0. An edit keeps the fields that its form doesn't have. */
export async function saveProduct(change: Acting, product: Product) {
  if (product.id) {
    const before = await PRODUCTS.get(change, product.id)
    if (before?.party !== product.party) refuse(PRODUCT_GONE)
    await PRODUCTS.put(change, { ...before, ...product, demo: undefined })
  } else await addRow(change, PRODUCTS, product)
  await audit(change, '保存产品明细', `${product.party} ${product.name} ¥${product.price}`)
}

export function addFollow(change: Acting, party: string, text: string, way = '', next = '') {
  const txt = text.trim() || refuse('请填写跟进内容')
  return addRow(change, FOLLOWS, { party, at: timeText(), by: change.session.name, txt, way, next })
}

const kindWord = (party: Party) => (isCustomer(party) ? '客户' : '供应商')

function allOfKind(at: InCompany, kind?: string): Promise<(Party & Stamps)[]> {
  return kind === 'customer' ? CUSTOMERS.all(at) : SUPPLIERS.all(at)
}

/** Whoever buys for the company must be able to reach any supplier. How to reach a customer stays with its team. */
function listed(party: Party & Stamps, label: string, caller: Caller): Listed {
  const { id, contact, addr, demo } = party
  const name = entName(party)
  const named = { id, name, label: label === name ? undefined : label, tag: entTag(party), demo }
  if (!isCustomer(party)) return { ...named, contact, tel: entTel(party), addr }
  return entVisible(party, caller) ? { ...named, contact, tel: entTel(party), addr, term: party.term } : named
}
