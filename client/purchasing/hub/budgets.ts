import { USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import { apiGet, settled } from '../../shell/requests/rest'

/**
 * The budget subjects that a payment order may name: the items for which the company has a budget, or else the usual one.
 * The subject is only noted on the payment order: nothing is charged to a budget.
 */
export async function budgetItems(): Promise<string[]> {
  const reply = await settled(apiGet('/expense/choices'))
  return reply.ok && reply.data.budgeted.length ? reply.data.budgeted : [USUAL_BUDGET_ITEM]
}
