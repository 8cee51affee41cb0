/**
 * Sales and supply contracts. Who works in ERP or finance has all of them; anyone else those of their own records, and
 * to look at those that name them as responsible for a node.
 */
import { ASSIGNING, SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { groupBy } from '../../../api/groups'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { yuan, sum } from '../../../api/money'
import {
  byDaysLeft,
  CONTRACT_FILTERS,
  contractFault,
  contractsNamed,
  isExpired,
  proposedNumber,
  renewalOf,
} from '../../../api/sales/customers/contract-rules'
import {
  type Contract,
  ContractFields,
  type ContractList,
  type ContractsApi,
  NewContract,
} from '../../../api/sales/customers/contracts'
import type { Party } from '../../../api/sales/customers/parties'
import { partyName, mayOpenParty, isCustomer, USUAL_TERM } from '../../../api/sales/customers/party-rules'
import { NODE_STATES } from '../../../api/sales/customers/states'
import { belongsTo } from '../../../api/sales/orders/rules'
import { ById, Editing, Id } from '../../../api/schemas'
import { type Caller, mayUse } from '../../base/caller'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import type { Acting, InCompany } from '../../base/lists'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { ordered } from '../orders/orders'
import { CUSTOMERS, listOf } from './parties'
import { addRow, CONTRACTS, newestFirst, NODES } from './records'
import { linkedOrderCounts, purchaseDocuments } from './trade'

/**
 * The value picks a row of `ALL_CONTRACTS`, so the two sets of keys must stay the same.
 */
export type Access = 'view' | 'edit'

/**
 * Any one right of a row is enough, since `hasAllContracts` asks with `some`. Whoever holds none
 * of them is judged record by record.
 */
const ALL_CONTRACTS = {
  view: ['erp.view', 'fin.view', SEES_ALL_PARTIES],
  edit: ['erp.edit', 'fin.edit', ASSIGNING],
} as const

export const hasAllContracts = (caller: Caller, access: Access) =>
  ALL_CONTRACTS[access].some((right) => mayUse(caller, right))

/**
 * `mayOpenParty` is asked the same way for both kinds of access, so whoever may open a record may
 * also edit its contracts. Viewing and editing differ only for those who come in by the rights
 * above.
 */
const hasContractsOf = (caller: Caller, party: Party, access: Access) =>
  hasAllContracts(caller, access) || mayOpenParty(party, caller)

/** Whoever is only named for a step needn't know what the contract is worth. */
export const readsAmounts = (caller: Caller, party: Party) =>
  caller.seesPrices || hasContractsOf(caller, party, 'edit')

/** The party, if the caller may see or change its contracts. */
export async function contractParty(reading: Acting, id: string, access: Access) {
  // The id alone decides which list is read, so callers needn't say whether they mean a customer
  // or a supplier. An absent party and a closed one both give undefined, and callers can't tell
  // them apart.
  const party = await listOf(id).get(reading, id)
  return party && hasContractsOf(reading.session, party, access) ? party : undefined
}

/** The ids of the contracts that name the caller as responsible for one of their nodes. */
export async function contractsNaming(reading: Acting) {
  const own = (await NODES.all(reading)).filter(({ ownerId }) => ownerId === reading.session.user)
  return new Set(own.map(({ contract }) => contract))
}

export const contracts: Endpoints<ContractsApi> = {
  'GET /contract/list': {
    right: 'member',
    async run(reading, { filter = '全部', text = '', expired }) {
      // Amounts that the caller may not read have already been left out here, so nothing below has
      // to check them again.
      const seen = byDaysLeft(await seenContracts(reading))
      // Each filter runs over all that the caller sees, before the text search. The totals
      // therefore stay put while somebody searches, and the chosen filter's rows are taken from
      // the same result.
      const found = Object.entries(CONTRACT_FILTERS).map(([name, fits]) => [name, seen.filter(fits)] as const)
      const totals = found.map(([name, own]) => {
        // A contract whose amount is hidden counts in `count` but adds 0 to the sum.
        return [name, { count: own.length, amount: sum(own, ({ contract }) => contract.amount ?? 0) }]
      })
      const isMeant = contractsNamed(text)
      const own = (new Map(found).get(filter) ?? []).filter(({ contract: { no, name }, about }) =>
        isMeant({ no, name, partyName: about.partyName }),
      )
      // These are the open nodes of anybody, not just the caller's: an expired contract with work
      // left on it must stay in the list.
      const nodes = (await NODES.all(reading)).filter(({ status }) => !NODE_STATES[status].done)
      const unfulfilled = new Set(nodes.map(({ contract }) => contract))
      // This counts positions, so it relies on `byDaysLeft` putting the expired first. With 120
      // expired and a limit of 50, `from` is 70: rows 0 to 69 drop out unless unfulfilled, and the
      // last 50 expired and the running ones stay. With fewer expired than the limit it is
      // negative and nothing drops out.
      const from = own.filter(({ left }) => isExpired(left)).length - limitOf(expired, MOST_IN_WINDOW)
      const list = own.filter(({ contract: { id } }, at) => at >= from || unfulfilled.has(id))
      return {
        totals: Object.fromEntries(totals) as ContractList['totals'],
        list: list.map(({ contract, about, left }) => ({ ...contract, ...about, left })),
        more: list.length < own.length,
      }
    },
  },

  'GET /contract/detail': {
    right: 'member',
    async run(reading, query) {
      const id = query.party ?? ''
      const party = await listOf(id).get(reading, id)
      const contract = party && (await numbered(reading, id, query.no))
      if (!contract) return null
      // The amount is taken out first and put back only for those who may read it, so a hidden
      // amount is an absent field and not a zero.
      const { amount, ...worthless } = contract
      const open = readsAmounts(reading.session, party)
      const shown = {
        contract: { ...worthless, ...(open && { amount }), partyName: partyName(party) },
        partyTerm: termOf(party),
        editable: hasContractsOf(reading.session, party, 'edit'),
        documents: [],
      }
      // Somebody who is merely named for a node gets the contract without documents or order
      // totals. Anyone else gets null, the same answer as for a contract that doesn't exist.
      if (!hasContractsOf(reading.session, party, 'view'))
        return (await contractsNaming(reading)).has(contract.id) ? shown : null
      if (!isCustomer(party)) return { ...shown, documents: await purchaseDocuments(reading, party) }
      // The order total is money too, so a caller who may view the contract but not read amounts
      // stops here.
      if (!open) return shown
      const orders = (await ordered(reading)).filter(belongsTo(party))
      return { ...shown, ordered: { count: orders.length, amount: sum(orders, ({ amount }) => amount) } }
    },
  },

  'GET /contract/proposal': {
    right: 'member',
    async run(reading, query) {
      const party = (await contractParty(reading, query.party ?? '', 'edit')) ?? refuse(NO_PARTY)
      // The number is worked out from the whole company's contracts, but asking reserves nothing.
      // Two open forms can be offered the same one, which the add below settles.
      const no = proposedNumber(party.id, await CONTRACTS.all(reading))
      return { no, partyName: partyName(party), term: termOf(party) }
    },
  },

  'POST /contract/add': {
    right: 'member',
    body: NewContract,
    again: true,
    async run(change, body) {
      const party = (await contractParty(change, body.party, 'edit')) ?? refuse(NO_PARTY)
      const terms = checkedTerms(body)
      if (body.proposed) {
        const all = await CONTRACTS.all(change)
        // A proposed number that was taken in the meantime is replaced without troubling the user,
        // who never chose it. A typed one is left alone and meets the refusal below.
        if (all.some(({ no }) => no === terms.no)) terms.no = proposedNumber(party.id, all)
      }
      if (await numbered(change, party.id, terms.no)) refuse(`合同编号「${terms.no}」已存在`)
      await addRow(change, CONTRACTS, { ...terms, party: party.id, st: '履行中' })
      await audit(change, '添加合同', `${terms.no} ${partyName(party)} ${yuan(terms.amount)}`)
      // The number may differ from the one sent, so the caller has to go by this one.
      return { no: terms.no }
    },
  },

  'POST /contract/save': {
    right: 'member',
    body: Editing({ id: Id }, ContractFields),
    async run(change, body) {
      // Read before the edit is applied, because the old number is needed to tell whether it
      // changed.
      const { party, no } = await contractOf(change, body.id, 'edit')
      const contract = await CONTRACTS.edited(change, body.id, ContractFields, body)
      const terms = checkedTerms(contract)
      // An unchanged number isn't looked up: the search would find this very contract and refuse
      // each save.
      if (terms.no !== no && (await numbered(change, party, terms.no)))
        refuse(`合同编号「${terms.no}」已存在`)
      // The checked terms come last so that the trimmed texts win. `id`, `party` and `st` aren't
      // among them and come from `contract`.
      await CONTRACTS.put(change, { ...contract, ...terms })
      await audit(change, '编辑合同', `${terms.no} ${contract.st} ${yuan(terms.amount)}`)
      return { no: terms.no }
    },
  },

  'POST /contract/renew': {
    right: 'member',
    body: ById,
    async run(change, { id }) {
      const old = await contractOf(change, id, 'edit')
      const renewal = renewalOf(old)
      // The renewal's number follows from the old contract, so a second attempt arrives at the
      // same number and is stopped here, before either row is written.
      if (await numbered(change, old.party, renewal.no)) refuse(`该合同已续签过（${renewal.no}）`)
      await CONTRACTS.put(change, { ...old, st: '已续签' })
      await addRow(change, CONTRACTS, { ...renewal, party: old.party, amount: old.amount, st: '履行中' })
      await audit(change, '续签合同', `${old.no} → ${renewal.no}`)
      return { no: renewal.no }
    },
  },
}

/** The contracts that the caller may see: sales before supply, party by party, each party's newest first. */
async function seenContracts(reading: Acting) {
  // Grouping comes after sorting, so that each party's contracts keep the newest-first order.
  const byParty = groupBy(await newestFirst(reading, CONTRACTS), ({ party }) => party)
  const linkedTo = await linkedOrderCounts(reading)
  const naming = await contractsNaming(reading)
  return [...(await CUSTOMERS.all(reading)), ...(await SUPPLIERS.all(reading))].flatMap((party) => {
    const hasAll = hasContractsOf(reading.session, party, 'view')
    // Whoever may view the party gets its contracts whole; others keep just those that name them,
    // and a party left with none is skipped.
    const own = (byParty.get(party.id) ?? []).filter(({ id }) => hasAll || naming.has(id))
    if (!own.length) return []
    const about = { partyName: partyName(party), linked: linkedTo(party) }
    const open = readsAmounts(reading.session, party)
    return own.map(({ amount, ...contract }) => ({
      contract: { ...contract, ...(open && { amount }) },
      party: party.id,
      to: contract.to,
      about,
    }))
  })
}

const NO_PARTY = '没有权限管理该档案的合同，或档案不存在'

const termOf = (party: Party) => (isCustomer(party) && party.term) || USUAL_TERM

/**
 * A number need be unique within its party only. The match is exact, so callers pass numbers that
 * `checkedTerms` has trimmed.
 */
async function numbered(reading: InCompany, party: string, no?: string) {
  return (await CONTRACTS.all(reading, { of: party })).find((each) => each.no === no)
}

/** The contract, if the caller may see or change it. */
export async function contractOf(reading: Acting, id: number, access: Access) {
  const contract = (await CONTRACTS.get(reading, id)) ?? refuse('未找到合同')
  // Being named for a node opens a contract for viewing but not for editing. The refusal uses the
  // same words as for an unknown id, so it doesn't reveal that the contract exists.
  const isOpen =
    (await contractParty(reading, contract.party, access)) ||
    (access === 'view' && (await contractsNaming(reading)).has(id))
  return isOpen ? contract : refuse('未找到合同')
}

/**
 * Trimming comes before the check, so what is judged is what gets stored.
 */
function checkedTerms({ no, name, amount, from, to, sign, term }: Omit<Contract, 'id' | 'party' | 'st'>) {
  const terms = { no: no.trim(), name: name.trim(), amount, from, to, sign, term: term?.trim() }
  const fault = contractFault(terms)
  return fault ? refuse(fault) : terms
}
