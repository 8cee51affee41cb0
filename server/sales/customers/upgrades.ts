/** Brings rows of older versions up to date. */
import type { Customer } from '../../../api/sales/customers/parties'
import { renewRows, type Upgrade } from '../../base/upgrades'
import { inRowNames } from './former-names'
import { CUSTOMERS } from './parties'

/** A customer's fields had names of their own. This runs before whatever reads customers. */
export const nameAsInCrm: Upgrade = (change) =>
  renewRows(change, CUSTOMERS, (customer) => ('n' in customer ? inRowNames<Customer>(customer) : undefined))
