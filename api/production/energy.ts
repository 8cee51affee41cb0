/** What the energy of a step costs. */
import { round } from '../money'

/** Yuan for a kWh, a cubic metre, a kilogram and a unit. */
export const ENERGY_PRICE: Record<string, number> = { 电: 0.82, 天然气: 3.2, 蒸汽: 0.18, 压缩空气: 0.15 }

export interface Energy {
  type: string
  /** Consumption in an hour. */
  rate: number
  unit?: string
  price?: number
}

/** A step's energy with its cost for an hour; nothing for a step that uses none. */
export function stepEnergy({ energy }: { energy?: Energy }) {
  if (!energy?.rate) return undefined
  const { type, rate } = energy
  const price = energy.price || Number(ENERGY_PRICE[type]) || 0
  const unit = energy.unit || (type === '电' ? 'kWh/小时' : '单位/小时')
  return { type, rate, unit, price, costH: round(rate * price) }
}
