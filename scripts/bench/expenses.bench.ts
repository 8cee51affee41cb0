/** The invoice ledger and the summary of 20,000 reimbursements for 500 orders. A tenth of them has no invoice. */
import { fillExpenses } from './fillers/expenses'
import { bench, medianOfFive, row } from './harness'

await bench(fillExpenses, async ({ page, visit, tap, time }) => {
  const opening = async () => {
    await visit('go=cost')
    return tap('发票台账', '.row')
  }
  row('Invoice ledger, with its module’s load', await medianOfFive(opening), 'at most 300 ms')
  const summary = async () => {
    await visit('fn=vReports')
    await page.waitForSelector('.row')
    return tap('📊 汇总', '.bar')
  }
  row('Summary, with its module’s load', await medianOfFive(summary), 'at most 300 ms')
  row('A search through the ledger', await time('GET /expense/invoices?search=10000777'), 'at most 300 ms')
  row('All reimbursements, for export and print', await time('GET /expense/reimbursements'))
})
