/** The energy that a step's equipment uses. */
import { round, sum } from '../../money'
import { ENERGY_PRICE } from '../../warehouse/material-rules'
import type { Equipment } from '../structure/routings'
import type { EnergyRow, ShiftEnergy } from './shifts'

/** The share of their rated power that motors draw. */
const LOAD = 0.85
const FUELS = ['天然气', '蒸汽', '压缩空气']

/**
 * The energy that a step's equipment uses in so many hours: electricity, fan air and fuel, as far as it has them.
 * `used` replaces the computed quantities, row by row.
 */
export function stEnergyAuto({ motor, fan, energy }: Equipment, hours: number, used: readonly number[] = []) {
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
