/** What the screens and the delivery read from the goods that fit an order. */
import { groupBy } from '../../groups'
import { sum, figureText } from '../../money'
import type { Fitting, OrderLine, OrderSummary } from './chain'
import { worthOf } from './rules'
import { HELD_BACK } from './states'

export const mayLeave = ({ heldBack }: Pick<Fitting, 'heldBack'>) => !heldBack

/** How much of a line the goods are, in its unit. */
export const partOfLine = (goods: readonly Fitting[], line: number) =>
  sum(goods, ({ item, ordered = 0 }) => (item === line ? ordered : 0))

/** Where goods lie that can't leave, and why. */
export function heldBackText(goods: readonly Fitting[]) {
  const reasons = groupBy(
    goods.filter(({ heldBack }) => heldBack),
    ({ heldBack }) => HELD_BACK[heldBack!],
  )
  return [...reasons]
    .map(([why, own]) => {
      const alike = groupBy(own, ({ store, sku }) => `${store} ${sku}`)
      return `${[...alike.values()].map(lyingText).join('、')}，${why}`
    })
    .join('\n')
}

function lyingText(same: readonly Fitting[]) {
  const { store, name, unit } = same[0]!
  return `${store}有 ${name} ${figureText(sum(same, ({ qty }) => qty))} ${unit}`
}

/** How much of an order has left, as "已发 70/200 件"; nothing before its first delivery. */
export function sentText(items: readonly OrderLine[]) {
  const sent = groupBy(items, ({ unit }) => unit)
  const parts = [...sent].map(([unit, own]) => {
    const [left, whole] = [sum(own, ({ delivered_qty }) => delivered_qty), sum(own, ({ qty }) => qty)]
    return `${figureText(left)}/${figureText(whole)} ${unit}`
  })
  return items.some(({ delivered_qty }) => delivered_qty) ? `已发 ${parts.join('、')}` : ''
}

interface Detail {
  order: Pick<OrderSummary, 'id' | 'party' | 'order_no'>
  items: readonly OrderLine[]
  goods: readonly Fitting[]
}

/** Goods of one store that a shipment can bring for an order beside its own, as the shipment's form begins with them. */
export interface Offer {
  id: number
  party: string
  order: string
  sku: string
  wh: string
  qty: number
  /** What they are sold for. */
  amount: number
  /** Where they lie, and for whom they were made. */
  text: string
  /** The open order that waits for them. */
  of?: string
}

/** What the stock has for the order: first what nobody else waits for. */
export function offersFrom({ order, items, goods }: Detail): Offer[] {
  const others = goods.filter(({ of, heldBack }) => of !== order.order_no && !heldBack)
  const alike = groupBy(others, ({ sku, wh, of }) => `${sku} ${wh} ${of}`)
  const offers = [...alike.values()].flatMap((same): Offer[] => {
    const { sku, wh, of, whose } = same[0]!
    const wanted = same.filter(({ item }) => item !== undefined)
    const made = whose ? `（是为 ${[of, whose].filter(Boolean).join(' ')} 做的）` : ''
    const offer = {
      id: order.id,
      party: order.party,
      order: order.order_no,
      sku,
      wh,
      qty: sum(wanted, ({ qty }) => qty),
      amount: sum(items.map((line, item) => worthOf(line, partOfLine(wanted, item)))),
      text: lyingText(same) + made,
      of,
    }
    return offer.qty ? [offer] : []
  })
  return offers.toSorted((a, b) => Number(!!a.of) - Number(!!b.of))
}
