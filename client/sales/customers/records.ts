/** The customers and suppliers that the user may see: as a manager all of them, else as owner or collaborator. */
import type { Party, PartyKind } from '../../../api/sales/customers/parties'
import type { Stamps } from '../../../api/lists'
import { type Mirror, mirror } from '../../shell/mirrors'

export const CUSTOMERS = mirror('customers', { copy: 'ly_cust_v1' })
export const SUPPLIERS = mirror('suppliers', { copy: 'ly_supp_v1' })

export const entList = (kind: PartyKind) =>
  (kind === 'customer' ? CUSTOMERS : SUPPLIERS) as unknown as Mirror<Party & Stamps>
