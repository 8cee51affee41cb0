/** Reimbursements for 500 orders. A tenth of them has no invoice. Those of the last year still wait. */
import { DEMO_PEOPLE } from '../../../api/demo'
import { fileDocument } from '../../../server/approval/documents/door'
import type { Acting } from '../../../server/base/lists'
import { approve } from './approval-centre'
import { overYears } from './years'

/**
 * Files each claim for one of two demo people by turns, and has it approved at once if it is old.
 * The values follow from i, so a record can be found by its number: 777 has invoice 10000777 over
 * 827 and belongs to SO-277.
 */
export async function fillExpenses(change: Acting, years = 1, aYear = 20_000) {
  for (const { i, at, day, isOld } of overYears(years, aYear)) {
    const { id: user, name, dept } = DEMO_PEOPLE[1 + (i % 2)]!
    const amt = 50 + (i % 900)
    const invoice = i % 10 ? { no: String(10_000_000 + i), amt, date: day, imgs: [] } : undefined
    const vals = {
      报销类型: ['差旅费', '办公用品', '交通费'][i % 3]!,
      报销金额: String(amt),
      报销事由: `第 ${i} 笔报销的事由，写得和真实的单据一样长一些`,
      '关联订单/项目': `SO-${i % 500} · 客户`,
      ...(!invoice && { 无票报销: '是', 无票金额: String(amt) }),
    }
    // Only the filing runs under this person's session. The approval gets the caller's own change.
    const filer = { ...change, session: { ...change.session, user, name, dept } }
    const doc = await fileDocument(filer, { template: 'claim', type: '费用报销', vals, invoice }, at)
    if (isOld) await approve(change, doc, at)
  }
}
