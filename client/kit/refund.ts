/** Asks how much of some money was paid back, and how. It begins with all of it. */
import { type Layer, sheet } from './dialogs'
import { field, form } from './form'
import type { View } from './page'

export function askRefund<Way extends string>(
  note: View,
  most: number,
  ways: readonly Way[],
  send: (refund: { amount: number; way: Way }, box: Layer) => unknown,
) {
  const entry = form({
    amount: field.amount('退款金额', { value: most, required: true, above: 0 }),
    way: field.select('退款方式', ways, { value: ways[0], none: false }),
  })
  sheet('登记退款', (box) => [
    note,
    entry.view('确认', ({ amount, way }) => send({ amount, way: way as Way }, box)),
  ])
}
