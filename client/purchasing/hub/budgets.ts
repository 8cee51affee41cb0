import { USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'

/**
 * The budget subjects that a payment order may name. Once the company keeps budgets, these are their distinct items.
 * The subject is only noted on the payment order: nothing is charged to a budget.
 */
export async function budgetItems(): Promise<string[]> {
  return [USUAL_BUDGET_ITEM]
}
