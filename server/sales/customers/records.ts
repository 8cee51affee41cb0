/**
 * What hangs on a customer or supplier. Only managers, who see every record, may read these lists whole; everyone else
 * gets the rows of one record from an endpoint that has found the record by `seenParty`.
 */
import { mayUse } from '../../base/caller'
import { SEES_ALL_PARTIES } from '../../../api/sales/customers/duties'
import { type Acting, type InCompany, type List, list } from '../../base/lists'
import {
  demoContracts,
  demoFollows,
  demoLeads,
  demoNodes,
  demoOpportunities,
  demoProducts,
  demoVisits,
} from './demo'
import { CUSTOMERS } from './parties'

const ofParty = { read: SEES_ALL_PARTIES, of: ({ party }: { party: string }) => party } as const

export const VISITS = list('partyVisits', { ...ofParty, demo: demoVisits })
export const FOLLOWS = list('customerFollows', { ...ofParty, demo: demoFollows })
export const PRODUCTS = list('partyProducts', { ...ofParty, demo: demoProducts })
export const CONTACTS = list('customerContacts', ofParty)

/** Sales and supply contracts together. Their date is their last day, so `during` finds those that end in a month. */
export const CONTRACTS = list('contracts', {
  ...ofParty,
  held: true,
  at: ({ to }) => to,
  demo: demoContracts,
})
export const NODES = list('contractNodes', {
  held: true,
  read: ofParty.read,
  of: ({ contract }) => contract,
  demo: demoNodes,
})

/** The numbers of the customers that a caller sees; null for a manager, who sees all. */
type Seen = Record<number, true> | null

/** A lead or opportunity is open to all who work in the CRM until it has a customer, and then to who sees that customer. */
const inPipeline = {
  read: { module: 'crm' },
  async sight(reading: Acting): Promise<Seen> {
    if (mayUse(reading.session, SEES_ALL_PARTIES)) return null
    return Object.fromEntries((await CUSTOMERS.shown(reading)).map(({ rid }) => [rid, true] as const))
  },
  visible: ({ customer_id }: { customer_id?: number }, _: unknown, seen: Seen) =>
    !customer_id || !seen || customer_id in seen,
} as const

export const LEADS = list('leads', { ...inPipeline, demo: demoLeads })
export const OPPORTUNITIES = list('opportunities', {
  ...inPipeline,
  held: true,
  of: ({ customer_id }) => customer_id,
  demo: demoOpportunities,
})

/** Adds a row under the list's next id. */
export async function addRow<Row extends { id: number }>(
  change: InCompany,
  rows: List<Row>,
  row: NoInfer<Omit<Row, 'id'>>,
) {
  return rows.put(change, { ...row, id: await rows.newKey(change, Number) } as Row)
}

export async function newestFirst<Row>(reading: InCompany, rows: List<Row>, of?: string | number) {
  return (await rows.all(reading, { of })).toReversed()
}

/** Two histories as one, newest first. Each keeps its own order: what was entered late, for an earlier day, stays on top. */
export function inOneHistory<Row extends { at: string }>(one: readonly Row[], other: readonly Row[]) {
  const [left, right, all] = [[...one], [...other], [] as Row[]]
  while (left[0] && right[0]) all.push((left[0].at >= right[0].at ? left : right).shift()!)
  return [...all, ...left, ...right]
}
