/**
 * A price that changes holds from today, and leaves alone what was entered until now. One that was mistyped has never held: what was
 * entered with it is put right where it is by now. Only its user knows which, and is asked where anything was.
 */
import { type Entering, isSame } from './same-event'

/**
 * `what` has the price, or another `figure`, and `used` says what was entered with the former one: "3 条报工". One that was
 * right until now holds `since` today, or what else is said.
 */
export const wasMistyped = (
  change: Entering,
  {
    what,
    used,
    figure = '单价',
    since = '从今天起',
  }: Record<'what' | 'used', string> & {
    figure?: string
    since?: string
  },
) =>
  isSame(change, {
    id: `price ${what}`,
    question: `「${what}」已有${used}按原来的${figure}计算。新${figure}从什么时候算起？`,
    same: `一直就是（更正${used}）`,
    other: since,
    again: true,
  })
