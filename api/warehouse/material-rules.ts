/** What production's screens and its costing need to know about materials and energy. */
import { round } from '../money'
import type { Weight } from './materials'

export type MaterialKind = '原料' | '半成品' | '辅料'

export function matKind(name = ''): MaterialKind {
  if (name.includes('半成品')) return '半成品'
  return /包装袋|OPP|胶带|标签|纸箱|托盘|扎带/.test(name) ? '辅料' : '原料'
}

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

export function weightFor(weights: readonly Weight[], codeOrName: string): Pick<Weight, 'kg' | 'desc'> {
  const found =
    weights.find(({ sku }) => sku === codeOrName) ?? weights.find(({ name }) => name === codeOrName)
  return found ?? { kg: 0, desc: '未设规格' }
}

/** How a price went over its months, oldest first. Changes are percentages. */
export function priceTrend(prices: readonly number[]) {
  const [first, previous, last] = [prices[0]!, prices.at(-2)!, prices.at(-1)!]
  const change = round(((last - first) / first) * 100, 6)
  return {
    first,
    last,
    change,
    monthly: ((last - previous) / previous) * 100,
    mean: round(prices.reduce((total, price) => total + price) / prices.length, 0),
    trend: change > 3 ? ('上涨' as const) : change < -3 ? ('下降' as const) : ('平稳' as const),
  }
}
