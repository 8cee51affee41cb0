/** What an operation of the factory tree costs. */
import { round } from '../../money'
import type { FactoryOperation, UnitCost } from './factories'

/** Yuan for a kWh until the company sets its own price. */
export const DEFAULT_KWH_PRICE = 0.85

/** Unrounded. An operation without an output quantity is costed as if it made one unit. */
export function unitCostOf(op: FactoryOperation, kwhPrice: number): UnitCost {
  const output = op.mat_out_qty || 1
  const mat = (op.mat_in_qty * op.mat_price) / output
  const en = (op.energy_kwh * kwhPrice) / output
  const lab = (op.man_hours * op.man_rate) / output
  const loss = ((mat + en + lab) * op.loss_rate) / 100
  return { mat, en, lab, loss, unit: mat + en + lab + loss }
}

/** To cents, or to four decimals where a piece costs less than one yuan. Its parts are as exact as the whole. */
export function roundedCost({ mat, en, lab, loss, unit }: UnitCost): UnitCost {
  const shown = (part: number) => round(part, unit < 1 ? 4 : 2)
  return { mat: shown(mat), en: shown(en), lab: shown(lab), loss: shown(loss), unit: shown(unit) }
}
