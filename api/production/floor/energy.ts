/** The energy that a step's equipment uses. */
import { round, sum } from '../../money'
import { HOUR, instantOf } from '../../times'
import { ENERGY_PRICE } from '../energy'
import type { Equipment } from '../structure/routings'

/** The share of their rated power that motors draw. */
const LOAD = 0.85
const FUELS = ['天然气', '蒸汽', '压缩空气']

/** What was used in a shift, and in how many hours. */
export interface ShiftEnergy {
  rows: EnergyRow[]
  cost: number
  hours: number
}

export interface EnergyRow {
  /** "电", "风", or another type of energy. */
  item: string
  /** The equipment's figures. */
  spec: string
  qty: number
  unit: string
  price?: number
  cost: number
}

/** When a shift at a step began and ended, as whole time texts. */
export interface Span {
  in: string
  out: string
}

export interface ShiftEnergy {
  rows: EnergyRow[]
  cost: number
  hours: number
}

export interface EnergyRow {
  /** "电", "风", or another type of energy. */
  item: string
  /** The equipment's figures. */
  spec: string
  qty: number
  unit: string
  price?: number
  cost: number
}

/**
 * The hours of a shift for which no colleague at the step has reported energy yet. The step's equipment runs once,
 * however many people work at it.
 */
export function hoursOfEnergy(shift: Span, reported: readonly Span[]) {
  let [at, left] = [instantOf(shift.in), 0]
  const end = Math.max(at, instantOf(shift.out))
  for (const other of reported.toSorted((a, b) => a.in.localeCompare(b.in))) {
    left += Math.max(0, Math.min(instantOf(other.in), end) - at)
    at = Math.max(at, Math.min(instantOf(other.out), end))
  }
  return round((left + end - at) / HOUR)
}

/**
 * The energy that a step's equipment uses in so many hours: electricity, fan air and fuel, as far as it has them.
 * `used` replaces the computed quantities, row by row.
 */
export function estimatedEnergy(
  { motor, fan, energy }: Equipment,
  hours: number,
  used: readonly number[] = [],
) {
  const rows: Omit<EnergyRow, 'cost'>[] = []
  const electricity = energy?.type === '电' ? energy : undefined
  const power = { item: '电', unit: 'kWh', price: electricity?.price || ENERGY_PRICE['电'] }
  if (motor?.kw) {
    const count = motor.n || 1
    const spec = `${motor.kw}kW×${count}台×${round(LOAD * 100)}%`
    rows.push({ ...power, spec, qty: round(motor.kw * count * LOAD * hours, 1) })
  } else if (electricity && electricity.rate > 0) {
    rows.push({
      ...power,
      spec: `${electricity.rate}kWh/h（配置值）`,
      qty: round(electricity.rate * hours, 1),
    })
  }
  if (fan?.flow)
    rows.push({ item: '风', spec: `${fan.flow} m³/h`, qty: round(fan.flow * hours, 0), unit: 'm³' })
  if (energy && FUELS.includes(energy.type) && energy.rate > 0) {
    const { type: item, rate, unit = '', price } = energy
    const qty = round(rate * hours, 1)
    rows.push({ item, spec: rate + unit, qty, unit: unit.replace('/小时', ''), price: price || undefined })
  }
  if (!rows.length) return undefined
  const priced = rows.map((row, at) => {
    const qty = used[at] ?? row.qty
    return { ...row, qty, cost: round(qty * (row.price ?? 0)) }
  })
  return { rows: priced, cost: round(sum(priced, ({ cost }) => cost)), hours } satisfies ShiftEnergy
}
