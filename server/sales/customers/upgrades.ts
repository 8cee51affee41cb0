/** Brings rows of older versions up to date. */
import type { ContractNode } from '../../../api/sales/customers/contracts'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { CUSTOMERS } from './parties'
import { CONTRACTS, NODES } from './records'

/** A node knew its contract by the party and the contract's number. */
export const linkNodes: Upgrade = async (change) => {
  const contracts = new Map((await CONTRACTS.all(change)).map(({ party, no, id }) => [`${party} ${no}`, id]))
  await renewRows(change, NODES, (node: ContractNode & { party?: string; cno?: string }) => {
    const { party, cno, ...rest } = node
    const contract = contracts.get(`${party} ${cno}`)
    return contract === undefined ? undefined : { ...rest, contract }
  })
}

/** A contact or phone that nobody had filled in was stored as a dash. */
export const emptyContacts: Upgrade = (change) =>
  renewRows(change, CUSTOMERS, (customer) => {
    const [contact, ph] = [customer.contact, customer.ph].map((text) => (text === '—' ? '' : text))
    return contact === customer.contact && ph === customer.ph
      ? undefined
      : { ...customer, contact: contact!, ph: ph! }
  })
