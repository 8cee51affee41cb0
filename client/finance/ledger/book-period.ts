/** What the screens of the books share. */
import { note, spread, type View } from '../../kit/page'
import { tinted } from '../../kit/records'
import './ledger.css'
import type { Reply } from '../../../api/contract'
import { round } from '../../../api/money'
import { ymd } from '../../kit/dates'
import { apiGet } from '../../shell/requests/rest'
import { backTo, here } from '../../shell/routing/routing'

let picked = ''
let usual = ''

/** The accounting period of the statements and of the depreciation run: this month, until the user picks another. */
export const bookPeriod = () => picked || usual || ymd().slice(0, 7)
export const pickPeriod = (period: string) => void (picked = period)

/** The back end says which month it is in the company's time. Without its answer, the device's month stands. */
export async function learnPeriod() {
  if (picked || usual) return
  const reply = await here(apiGet('/fin/periods'))
  if (reply.ok) usual = reply.data.list[0]?.period ?? ''
}

export const backToHub = () => backTo('返回费控中心', 'vCost')

const cents = new Intl.NumberFormat('zh-CN', { minimumFractionDigits: 2, maximumFractionDigits: 2 })

/** An amount as accountants write it: -1234.5 is (1,234.50), and nothing is "—". */
export function amountText(amount = 0) {
  if (!amount) return '—'
  const text = cents.format(Math.abs(round(amount)))
  return amount < 0 ? `(${text})` : text
}

/** As `amountText`, and red when negative. */
export const signedAmount = (amount: number) =>
  amount < 0 ? tinted(amountText(amount), 'red') : amountText(amount)

/** Small texts side by side, as under the title of a statement. */
export const headLine = (...texts: View[]) => note(spread(...texts))

/** A run that found nothing to book says why in `msg`. The user is told that as a failure. */
export async function refusedIfIdle<Data extends { msg: string }>(
  run: Promise<Reply<Data>>,
): Promise<Reply<Data>> {
  const reply = await run
  return reply.ok && reply.data.msg ? { ok: false, msg: reply.data.msg } : reply
}
