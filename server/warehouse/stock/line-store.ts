/** What becomes of material that was laid at the line for a work order. */
import { round } from '../../../api/money'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { numbersIn } from '../../../api/warehouse/wanted'
import { heard } from '../../base/hears'
import { freeFor, sharesFor, sharesOf } from './shares'
import { bookStock, type Booker } from './stock'
import { stockAt } from './rows'

/** Takes what still lies at the line for a finished work order out of the stock: it was used up. Answers what that was. */
export async function useUp(change: Booker, wo: string) {
  const shares = await sharesFor(change, wo)
  const lines = shares.map(({ sku, qty }) => ({ sku, wh: LINE_STORE, qty: -qty, wo }))
  if (lines.length) await bookStock(change, lines, { as: 'line', rel: `${wo} 完工` })
  return shares.map(({ sku, qty }) => ({ sku, qty }))
}

/** What a work order has given back, each with what it had cost. */
type GivenBack = { sku: string; name: string; qty: number; unit: string; cost: number; work: number }[]

declare module '../../base/hears' {
  interface Hears {
    /** A work order has given back what lay at the line for it. */
    givenBack(change: Booker, wo: string, goods: GivenBack): Promise<unknown>
  }
}

/** Frees what lies there for a work order, or some of it, for whoever needs it. The order no longer bears its cost. */
export async function giveBack(change: Booker, wo: string, only?: { sku: string; qty: number }) {
  const shares = (await sharesFor(change, wo)).filter(({ sku }) => !only || only.sku === sku)
  const lines = shares.flatMap(({ sku, qty }) => {
    const back = { sku, wh: LINE_STORE, qty: Math.min(qty, only?.qty ?? qty) }
    return [{ ...back, qty: -back.qty, wo }, back]
  })
  const order = shares[0]?.order_no
  if (!lines.length) return
  const booked = await bookStock(change, lines, { as: 'line', order, record: wo, rel: `${wo} 线边余料退回` })
  const goods = booked.lines.flatMap(({ row, moved: qty, cost = 0, work = 0 }) =>
    row && qty > 0 ? [{ sku: row.sku, name: row.name, qty, unit: row.unit, cost: -cost, work: -work }] : [],
  )
  for (const keep of heard('givenBack')) await keep(change, wo, goods)
}

/**
 * Frees material that somebody takes off the line by hand. Where the typed `rel` names work orders, that is theirs. Otherwise the
 * work orders give only what the free material there doesn't cover.
 */
export async function freeAtLine(change: Booker, sku: string, qty: number, rel = '') {
  const row = await stockAt(change, sku, LINE_STORE)
  const shares = await sharesOf(change, sku)
  const named = shares.filter(({ wo }) => numbersIn(rel).includes(wo))
  for (const { wo } of named) await giveBack(change, wo, { sku, qty })
  for (const { wo } of shares) {
    const lacking = row ? round(qty - (await freeFor(change, row)), 6) : 0
    if (lacking > 0) await giveBack(change, wo, { sku, qty: lacking })
  }
}
