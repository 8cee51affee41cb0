/** Brings rows of older versions up to date. */
import type { ContractNode } from '../../../api/sales/customers/contracts'
import type { Customer } from '../../../api/sales/customers/parties'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { inRowNames } from './former-names'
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
    const [contact, phone] = [customer.contact, customer.phone].map((text) => (text === '—' ? '' : text))
    return contact === customer.contact && phone === customer.phone
      ? undefined
      : { ...customer, contact: contact!, phone: phone! }
  })

/** A customer's fields had names of their own. This runs before whatever reads customers. */
export const nameAsInCrm: Upgrade = (change) =>
  renewRows(change, CUSTOMERS, (customer) => ('n' in customer ? inRowNames<Customer>(customer) : undefined))
