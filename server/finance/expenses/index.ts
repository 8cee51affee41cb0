/** Expense control: budgets, the claims against them, and reimbursements. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { ExpensesApi } from '../../../api/finance/expenses'
import { joined } from '../../../api/joined'
import type { Subsystem } from '../../base/subsystem'
import { budgetCheck, budgets, budgetsRunningOut, moveBudgets } from './budgets'
import { claims, waitingClaims } from './claims'
import { demoExpenses } from './demo'
import { linkPlaces } from './old-links'
import { invoiceLedger } from './invoice-ledger'
import { items } from './items'
import { bookPayout } from './payouts'
import { expensesTables } from './records'
import { reimbursements } from './reimbursements'
import { requests, waitingRequests, requestsForItem } from './requests'

export const expenses: Subsystem<ExpensesApi> = {
  endpoints: joined(budgets, requests, items, claims, reimbursements, invoiceLedger),
  tables: { expenses: expensesTables },
  demo: {
    async expenses(change) {
      await demoExpenses(change)
      await linkPlaces({ ...change, session: { company: DEMO_COMPANY } })
    },
  },
  waiting: [waitingClaims, waitingRequests],
  reminders: [budgetsRunningOut],
  checks: [budgetCheck],
  hears: {
    departmentsJoined: [moveBudgets],
    recordEnds: [requestsForItem],
    paidOut: [bookPayout],
  },
}
