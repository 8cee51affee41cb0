/** What work earns, whichever way it is reported. */
import { PIECE_RATE } from '../../../api/hr/pay-rules'
import { round } from '../../../api/money'
import { type Piecework, pieceRate, unfitPrice } from '../../../api/production/structure/piece-rates'
import type { PayMode } from '../../../api/production/structure/routings'
import { wageOf, workedWage } from '../../../api/production/structure/routing-rules'
import { dayText } from '../../../api/times'
import { piecesIn } from '../../../api/warehouse/units'
import type { InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import type { AtStep } from '../orders/at-step'
import { pricedOn, standardOperations } from '../structure/former-prices'

interface Earning extends Piecework {
  at?: AtStep
  qty: number
  /** Without them, or with 0, time pay goes by the step's standard hours. */
  hours?: number
  /** On which it was done, if not today. */
  day?: string
}

export interface Pay {
  mode: PayMode
  /** Yuan for one unit, or for an hour. */
  rate: number
  wage: number
  /** Nobody has set a price for the work, so it earned what any piece does; or nobody has said how long it took. */
  unset?: true
  /** It earned nothing on purpose. */
  unpaid?: true
}

/**
 * What the work earns: by the routing's step, else by the price that was named for the operation, else by the rate for
 * any piece. Refuses where the named price is for a unit to which the work's can't be converted.
 */
export async function payFor(
  reading: InCompany,
  { at: present, qty, hours, day = dayText(), ...work }: Earning,
): Promise<Pay> {
  // The step, as it was paid on that day.
  const [step] = present
    ? await pricedOn(reading, { rt: present.routing.code, day, now: [present.step] })
    : []
  const at = present && step && { ...present, step }
  // Without a rate, only hours that were really worked earn something as such.
  if (step && step.mode !== '计件' && (step.rate || step.unpaid || hours)) {
    const wage = hours ? workedWage(step, qty, hours) : wageOf(step, qty)
    const rate = step.rate || (hours ? wage / hours : 0)
    return {
      mode: step.mode,
      rate,
      wage,
      unset: wage || step.unpaid ? undefined : true,
      unpaid: step.unpaid || undefined,
    }
  }
  const library = await pricedOn(reading, { rt: '', day, now: await standardOperations(reading) })
  const named = pieceRate({ ...work, at }, library)
  if (typeof named === 'object')
    refuse(`${unfitPrice(work, named)}\n请主管先在「行业标准工序」设置每${work.unit}的工价`)
  const rate = named ?? PIECE_RATE * piecesIn(work.unit)
  const [unset, unpaid] = [named === undefined || undefined, named === 0 || undefined]
  return { mode: '计件', rate, wage: round(qty * rate), unset, unpaid }
}
