/** Expense control: budgets, the claims against them, and reimbursements. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { ExpensesApi } from '../../../api/finance/expenses'
import type { Placed } from '../../../api/finance/expenses/budgets'
import { joined } from '../../../api/joined'
import type { List } from '../../base/lists'
import type { Subsystem } from '../../base/subsystem'
import { departmentId } from '../../org/department-ids'
import { budgetCheck, budgets, budgetsRunningOut, moveBudgets } from './budgets'
import { claims, waitingClaims } from './claims'
import { demoExpenses } from './demo'
import { invoiceLedger } from './invoice-ledger'
import { items } from './items'
import { bookPayout } from './payouts'
import { BUDGET_LOG, BUDGET_REQS, BUDGETS, expensesTables } from './records'
import { reimbursements } from './reimbursements'
import { requests, waitingRequests, requestsForItem } from './requests'

/**
 * Gathers the expense endpoints, tables and hooks into one subsystem. Requests come in through the
 * joined endpoint groups, while the handlers under `hears` let budgets, requests and payouts
 * follow events such as departments being joined, a record ending or money being paid out.
 */
export const expenses: Subsystem<ExpensesApi> = {
  endpoints: joined(budgets, requests, items, claims, reimbursements, invoiceLedger),
  tables: { expenses: expensesTables },
  demo: {
    // Runs in two passes, because the second rewrites rows that must already be stored: each
    // budget, budget log entry and budget request gets a `deptId` looked up from its `dept` name.
    // The replacement session holds only the demo company, so code called in the loop can't count
    // on a user or department there.
    async expenses(change) {
      await demoExpenses(change)
      const demo = { ...change, session: { company: DEMO_COMPANY } }
      for (const list of [BUDGETS, BUDGET_LOG, BUDGET_REQS] as unknown as List<Placed>[])
        for (const row of await list.all(demo))
          await list.put(demo, { ...row, deptId: await departmentId(demo.sql, DEMO_COMPANY, row.dept) })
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
