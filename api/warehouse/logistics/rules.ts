/** The choices of a carrier's record, the fee that its quote gives, and what a shipment's goods add up to. */
import { round, sum } from '../../money'

export const CARRIER_TYPES = ['个人', '公司', '物流商'] as const
export const COOPERATIONS = ['长期', '临时'] as const
export const CONTRACT_STATES = ['已签', '待签', '未签'] as const
export const LICENCES = ['A1', 'A2', 'A3', 'B1', 'B2', 'C1', 'C2'] as const
export const INSURANCES = ['有', '无'] as const
export const VEHICLES = [
  '4.2米厢式',
  '6.8米厢式',
  '9.6米厢式',
  '13米高栏',
  '17.5米平板',
  '冷藏车',
  '零担',
  '整车',
] as const

/** A shipment goes through these one at a time, and only forward. */
export const LOGISTICS_STATES = ['待接单', '已接单', '运输中', '已签收'] as const
export type LogisticsState = (typeof LOGISTICS_STATES)[number]

export function nextStep(status: LogisticsState): LogisticsState | undefined {
  return LOGISTICS_STATES[LOGISTICS_STATES.indexOf(status) + 1]
}

/** What so many shipments add up to. */
export function shipmentFigures(shipments: readonly { st: LogisticsState; fee: number }[]) {
  const count = (state: LogisticsState) => shipments.filter(({ st }) => st === state).length
  return {
    count: shipments.length,
    waiting: count('待接单'),
    moving: count('运输中'),
    fee: sum(shipments, ({ fee }) => fee),
  }
}

/** The freight in whole yuan by a quote such as "61-151 元/吨"; a range counts by its middle. */
export function feeOf({ price }: { price: string }, kg: number) {
  const [, low, high = low] = /(\d+(?:\.\d+)?)(?:\s*-\s*(\d+(?:\.\d+)?))?/.exec(price) ?? []
  if (!low) return undefined
  const middle = (Number(low) + Number(high)) / 2
  if (price.includes('/吨')) return round((kg / 1000) * middle, 0)
  if (price.includes('/kg')) return round(kg * middle, 0)
  return /\/[趟车]/.test(price) ? round(middle, 0) : undefined
}

/** The carriers whose quotes give a fee for that weight, cheapest first. */
export function offersFor<Carrier extends { price: string }>(carriers: readonly Carrier[], kg: number) {
  return carriers
    .map((carrier) => ({ carrier, fee: feeOf(carrier, kg) ?? 0 }))
    .filter(({ fee }) => fee > 0)
    .sort((a, b) => a.fee - b.fee)
}

export function totalsOf(goods: readonly { wt?: number; vol?: number; qty?: number }[]) {
  const total = (figure: 'wt' | 'vol' | 'qty') => sum(goods, (line) => line[figure] ?? 0)
  return { weight: total('wt'), vol: total('vol'), pieces: total('qty') }
}

export function cargoOf(goods: readonly { name: string }[]) {
  return `${goods[0]?.name ?? ''}${goods.length > 1 ? ` 等${goods.length}项` : ''}`
}
