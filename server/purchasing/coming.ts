/** What both books of purchase orders hold, and what they will still bring. */
import { round } from '../../api/money'
import type { AwaitedApi } from '../../api/purchasing/orders/arrivals'
import { PURCHASE_STATES, stillToCome } from '../../api/purchasing/orders/states'
import type { Endpoints } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { byOwnName } from '../base/references'
import { stockRowOf, stockRows } from '../warehouse/stock-rows'
import { inStockUnitIfKnown } from '../warehouse/stock-units'
import { hubLines } from './hub/records'
import { sentBackGoods } from './orders/arrivals'
import { purchased } from './orders/orders'

/** A line of an order, whichever office has placed it. */
interface Ordered {
  no: string
  /** YYYY-MM-DD. */
  at: string
  /** Goods that the stock doesn't know yet have no code. */
  sku: string
  mat: string
  unit: string
  price: number
  /** What is bought, without what was given up. */
  qty: number
  toCome: number
  /** Whether the supplier has the order. One that waits for its approval isn't bought yet. */
  placed: boolean
  /** The line's number in the warehouse's book. */
  iid?: number
}

/** The lines that will still bring goods, and those that were ordered in that month. */
export async function orderedLines(reading: InCompany, month?: string): Promise<Ordered[]> {
  const own = (await purchased(reading)).map(({ st, got, price = 0, ...line }) => {
    return {
      ...line,
      price,
      toCome: stillToCome({ ...line, st, got }),
      placed: PURCHASE_STATES[st].placed === true,
    }
  })
  const ofHub = (await hubLines(reading, month)).map(
    ({ no, at, sku, name: mat, unit, price, bought, toReceive }) => {
      return { no, at, sku, mat, unit, price, qty: bought, toCome: toReceive, placed: true }
    },
  )
  return [...own, ...ofHub].filter(({ at, toCome }) => toCome || (month && at.startsWith(month)))
}

export const awaited: Endpoints<AwaitedApi> = {
  'GET /pur/awaited': {
    right: { module: 'wms' },
    async run(reading) {
      const { sku = '' } = reading.query
      const goods = await stockRowOf(reading, sku)
      if (!goods) return []
      const lines = (await orderedLines(reading)).filter(
        (line) => line.placed && (line.sku ? line.sku === sku : line.mat === goods.name),
      )
      return lines.map(({ iid, no, mat, unit, toCome: qty }) => ({ iid, no, mat, unit, qty }))
    },
  },

  'GET /pur/coming': {
    right: { module: 'wms' },
    async run(reading) {
      const units = new Map((await stockRows(reading)).map(({ sku, unit }) => [sku, unit]))
      const coming = [...(await goodsToCome(reading))].map(([sku, { qty, unconverted = [] }]) => {
        const converted = qty ? [`${qty} ${units.get(sku) ?? ''}`.trim()] : []
        return [sku, [...converted, ...unconverted].join('、')]
      })
      return Object.fromEntries(coming)
    },
  },
}

interface Coming {
  /** In the unit of the stock. */
  qty: number
  /** What comes in a unit that can't be converted to the stock's, such as "3 令". */
  unconverted?: string[]
}

/** By code. Goods that no code names count for the one that has their name. */
export async function goodsToCome(reading: InCompany) {
  const coming = new Map<string, Coming>()
  const known = new Map((await stockRows(reading)).toReversed().map((row) => [row.sku, row]))
  async function add(sku: string, qty: number, unit: string) {
    if (!qty) return
    const { qty: before = 0, unconverted } = coming.get(sku) ?? {}
    const converted = await inStockUnitIfKnown(reading, { qty, unit }, known.get(sku) ?? {})
    if (converted === undefined)
      coming.set(sku, { qty: before, unconverted: [...(unconverted ?? []), `${qty} ${unit}`] })
    else coming.set(sku, { qty: round(before + converted, 6), unconverted })
  }
  const named = byOwnName([...known.values()])
  for (const { sku, mat, toCome, unit } of await orderedLines(reading)) {
    const code = sku || named.get(mat)?.sku
    if (code) await add(code, toCome, unit)
  }
  // Until somebody has decided otherwise, rejected goods are exchanged. Bought anew, they would come twice.
  for (const { sku, qty, unit } of await sentBackGoods(reading)) await add(sku, qty, unit)
  return coming
}
