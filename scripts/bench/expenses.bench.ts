/** The invoice ledger and the summary of 20,000 reimbursements for 500 orders. A tenth of them has no invoice. */
import { DEMO_PEOPLE } from '../../api/demo'
import { dayText } from '../../api/times'
import { fileDocument } from '../../server/approval/documents/door'
import type { Acting } from '../../server/base/lists'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  for (let i = 0; i < 20_000; i++) {
    const { id: user, name, dept } = DEMO_PEOPLE[1 + (i % 2)]!
    const amt = 50 + (i % 900)
    const invoice = i % 10 ? { no: String(10_000_000 + i), amt, date: dayText(), imgs: [] } : undefined
    const vals = {
      报销类型: ['差旅费', '办公用品', '交通费'][i % 3]!,
      报销金额: String(amt),
      报销事由: `第 ${i} 笔报销的事由，写得和真实的单据一样长一些`,
      '关联订单/项目': `SO-${i % 500} · 客户`,
      ...(!invoice && { 无票报销: '是', 无票金额: String(amt) }),
    }
    const filer = { ...change, session: { ...change.session, user, name, dept } }
    await fileDocument(filer, { template: 'claim', type: '费用报销', vals, invoice })
  }
}

async function middle(measure: () => Promise<number>) {
  const times: number[] = []
  for (let round = 0; round < 5; round++) times.push(await measure())
  return milliseconds(times.toSorted((a, b) => a - b)[2]!)
}

await bench(fill, async ({ page, visit, tap, ask }) => {
  const opening = async () => {
    await visit('go=cost')
    await page.waitForSelector('.finance-ways')
    return tap('发票台账', '.row')
  }
  row('Invoice ledger, with its module’s load', await middle(opening), 'at most 300 ms')
  const summary = async () => {
    await visit('fn=vReports')
    await page.waitForSelector('.row')
    return tap('📊 汇总', '.bar')
  }
  row('Summary, with its module’s load', await middle(summary), 'at most 300 ms')
  for (const [name, path, aim] of [
    ['A search through the ledger', 'invoices?search=10000777', 'at most 300 ms'],
    ['All reimbursements, for export and print', 'reimbursements', ''],
  ] as const)
    row(name, await middle(async () => (await ask(`GET /expense/${path}`)).time), aim)
})
