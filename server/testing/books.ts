/** What another subsystem's actions have booked, for its tests. */
import { thisMonth } from '../../api/times'
import type { TestApp } from './app'

/** This month's vouchers whose summary holds the text, oldest first, each as "1403 14.6, 2202 -14.6". */
export async function bookedFor(app: TestApp, token: string, text: string) {
  const { data } = await app.call(`GET /fin/voucher/list?period=${thisMonth()}`, { token })
  return data!.list
    .filter(({ summary }) => summary.includes(text))
    .map(({ items }) => items.map((line) => `${line.subject_code} ${line.debit - line.credit}`).join(', '))
    .toReversed()
}
