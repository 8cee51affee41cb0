/** Customers and suppliers, their contracts, and the CRM. */
import { joined } from '../../../api/joined'
import type { CustomersApi } from '../../../api/sales/customers'
import type { Subsystem } from '../../base/subsystem'
import { archive } from './archive'
import { contracts } from './contracts'
import { contractsDue, waitingContracts } from './contracts-due'
import { crm } from './crm'
import { crmChanges } from './crm-changes'
import { waitingFollows } from './follow-ups'
import { nodes, contractNodeDuty } from './nodes'
import { customerDuty, supplierDuty } from './parties'
import { pipeline } from './pipeline'
import { reviews, reviewsTables, waitingReviews } from './reviews'

/**
 * Gathers the parts so that the rest of the server needs to know only this object: endpoints added
 * in a new module are reached through it only once joined here. When a person leaves, customers,
 * suppliers and contract nodes are each handled by a duty of their own, suppliers included,
 * although their list belongs to purchasing.
 */
export const customers: Subsystem<CustomersApi> = {
  endpoints: joined(archive, contracts, nodes, reviews, crm, crmChanges, pipeline),
  tables: { contractReviews: reviewsTables },
  waiting: [waitingFollows, waitingContracts, waitingReviews],
  reminders: [contractsDue],
  hears: {
    personLeaves: [customerDuty, supplierDuty, contractNodeDuty],
  },
}
