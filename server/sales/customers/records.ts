/**
 * What hangs on a customer or supplier. Only managers, who see every record, may read these lists whole; everyone else
 * gets the rows of one record from an endpoint that has found the record by `seenParty`.
 */
import { type InCompany, type List, list } from '../../base/lists'
import {
  demoContracts,
  demoFollows,
  demoLeads,
  demoNodes,
  demoOpportunities,
  demoProducts,
  demoVisits,
} from './demo'

const ofParty = { key: 'id', read: { role: 'manager' }, of: ({ party }: { party: string }) => party } as const

export const VISITS = list('partyVisits', { ...ofParty, demo: demoVisits })
export const FOLLOWS = list('customerFollows', { ...ofParty, demo: demoFollows })
export const PRODUCTS = list('partyProducts', { ...ofParty, demo: demoProducts })
export const CONTACTS = list('customerContacts', ofParty)

/** Sales and supply contracts together. Their date is their last day, so `during` finds those that end in a month. */
export const CONTRACTS = list('contracts', { ...ofParty, at: ({ to }) => to, demo: demoContracts })
export const NODES = list('contractNodes', { ...ofParty, of: ({ cno }) => cno, demo: demoNodes })

export const LEADS = list('leads', { key: 'id', read: { module: 'crm' }, demo: demoLeads })
export const OPPORTUNITIES = list('opportunities', {
  key: 'id',
  read: { module: 'crm' },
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

export async function newestFirst<Row>(at: InCompany, rows: List<Row>, of?: string | number) {
  return (await rows.all(at, { of })).toReversed()
}
