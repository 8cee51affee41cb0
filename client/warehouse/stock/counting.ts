/** What somebody has counted and not submitted yet. A count takes hours, so the device keeps it, whatever its user does. */
import { typedNumber } from '../../../api/money'
import type { StockCount } from '../../../api/warehouse/counts'
import { COUNT_STATES } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import { keep, refill } from '../../shell/storage/lists'
import { keyOf, rowsIn, STOCK_COUNTS, stockByKey } from './records'

interface Counted {
  /** The `keyOf` of its stock row. */
  place: string
  wh: string
  /** What the system said when it was counted. */
  sys: number
  /** As it was typed. */
  real: string
}

export const COUNTED = keep<Counted>('ly_counting_v1', { key: 'place', personal: true })

/** A stock row beside what was found. Once that is typed, goods that move don't change the row's quantity here. */
export interface Shelved extends StockRow {
  real: string
}

export function shelf(wh = ''): Shelved[] {
  const counted = new Map(COUNTED.map((each) => [each.place, each]))
  return rowsIn(wh).map((held) => {
    const { sys = held.qty, real = '' } = counted.get(keyOf(held)) ?? {}
    return { ...held, qty: sys, real }
  })
}

export function enter(held: Shelved, text: string) {
  const place = keyOf(held)
  drop((each) => each.place === place)
  if (!text.trim()) return
  COUNTED.push({ place, wh: held.wh, sys: held.qty, real: text })
  COUNTED.save()
}

/** What was found comes back into the fields, as after a rejection for one line that is to be counted anew. */
export function enterAgain({ diffs }: StockCount) {
  drop(({ place }) => diffs.some((diff) => keyOf(diff) === place))
  COUNTED.push(
    ...diffs.map(({ wh, sku, sys, real }) => ({ place: keyOf({ wh, sku }), wh, sys, real: String(real) })),
  )
  COUNTED.save()
}

/** What was typed anew meanwhile stays. */
export const forget = (entered: readonly Shelved[]) =>
  drop(({ place, real }) => entered.some((held) => keyOf(held) === place && held.real === real))

/** The answer to a submitted count may have come after its page was closed. */
export function forgetWaiting() {
  const waiting = STOCK_COUNTS.filter(({ st }) => COUNT_STATES[st].undecided).flatMap(({ diffs }) => diffs)
  drop(({ place, sys, real }) =>
    waiting.some((each) => keyOf(each) === place && each.sys === sys && each.real === typedNumber(real)),
  )
}

/** After a refusal, sets the differences against the stock as it is now. */
export function compareAgain(entered: readonly Shelved[]) {
  for (const held of entered) {
    const counted = COUNTED.find(({ place }) => place === keyOf(held))
    if (counted && typedNumber(held.real) !== held.qty)
      counted.sys = stockByKey(counted.place)?.qty ?? held.qty
  }
  COUNTED.save()
}

function drop(isGone: (counted: Counted) => boolean) {
  const left = COUNTED.filter((each) => !isGone(each))
  if (left.length === COUNTED.length) return
  refill(COUNTED, left)
  COUNTED.save()
}
