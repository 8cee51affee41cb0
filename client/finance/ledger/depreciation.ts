/** The depreciation of a month. */
import { ask } from '../../kit/dialogs'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { bookPeriod, refusedIfIdle } from './book-period'

/**
 * Asks first and then posts the depreciation run for one period, by default that of the books;
 * `refusedIfIdle` turns a run with nothing to book into a failure, so `done` isn't reached without
 * a voucher to name.
 */
export async function depreciate(period = bookPeriod()) {
  if (!(await ask(`按 ${period} 计提固定资产折旧？\n将自动生成折旧凭证。`))) return
  await saved(refusedIfIdle(apiPost('/fin/asset/depreciate', { period })), {
    done: ({ count, amount, vno }) => `已计提 ${count} 项，合计 ¥${amount.toFixed(2)}，凭证 ${vno}`,
    failed: '计提失败',
  })
}
