/** Nothing more of an order will come. */
import { orderLines } from '../../../api/purchasing/hub/figures'
import { dayText } from '../../../api/times'
import { audit, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { fileOf, overpaidOf, saveOrder } from './records'
import { freeOverpaid } from './prepayments'

/**
 * Says that what hasn't arrived of an order is no longer awaited. `mayCome`: goods that were on the road by then can still be
 * received.
 */
export async function endHubOrder(change: Acting, no: string, mayCome = false) {
  const file = await fileOf(change, no)
  const { order } = file
  const missing = orderLines(file).filter(({ toReceive }) => toReceive)
  if (!missing.length) refuse('该采购单已没有待到的货')
  const lines = missing.map(({ name, toReceive, unit }) => `${name} ${toReceive} ${unit}`)
  order.ended = { date: dayText(), by: change.session.name, mayCome }
  order.st = '不再到货'
  await saveOrder(change, file)
  // A receipt was corrected after its goods had been paid for.
  for (const overpaid of overpaidOf(file)) await freeOverpaid(change, overpaid)
  await audit(change, '采购不再到货', `${order.no} ${lines.join('、')}`)
}
