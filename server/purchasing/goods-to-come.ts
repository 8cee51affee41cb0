/** What both books of purchase orders hold, and what they and the open requests will still bring. */
import { round } from '../../api/money'
import type { AwaitedApi } from '../../api/purchasing/orders/arrivals'
import { PURCHASE_STATES, stillToCome } from '../../api/purchasing/orders/states'
import type { Endpoints } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { byOwnName } from '../base/references'
import { stockRowOf, stockRows } from '../warehouse/stock/rows'
import { inStockUnitIfKnown } from '../warehouse/stock/units'
import { hubLines } from './hub/records'
import { sentBackGoods } from './orders/arrivals'
import { purchased } from './orders/orders'
import { requestedGoods } from './requested'

/** A line of an order, whichever office has placed it. */
interface Ordered {
  no: string
  /** YYYY-MM-DD. */
  at: string
  /** Goods that the stock doesn't know yet have no code. */
  sku: string
  mat: string
  vendor: string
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
  const isWanted = ({ at, toCome }: Pick<Ordered, 'at' | 'toCome'>) =>
    toCome > 0 || (month !== undefined && at.startsWith(month))
  const own = (await purchased(reading))
    .filter((line) => isWanted({ at: line.at, toCome: stillToCome(line) }))
    .map(({ st, got, price = 0, ...line }) => {
      const toCome = stillToCome({ ...line, st, got })
      return { ...line, price, toCome, placed: PURCHASE_STATES[st].placed === true }
    })
  const ofHub = (await hubLines(reading, month)).map((line) => {
    return { ...line, mat: line.name, vendor: line.sup, qty: line.bought, toCome: line.toReceive }
  })
  return [...own, ...ofHub.filter(isWanted)]
}

export const awaited: Endpoints<AwaitedApi> = {
  'GET /pur/awaited': {
    right: { module: 'wms' },
    async run(reading, { sku }) {
      const goods = sku === undefined ? undefined : await stockRowOf(reading, sku)
      if (sku !== undefined && !goods) return []
      const isMeant = (line: Ordered) => !goods || (line.sku ? line.sku === sku : line.mat === goods.name)
      const lines = (await orderedLines(reading)).filter((line) => line.placed && isMeant(line))
      return lines.map(({ iid, no, vendor, mat, unit, toCome: qty }) => ({ iid, no, vendor, mat, unit, qty }))
    },
  },

  'GET /pur/coming': {
    right: { module: 'wms' },
    async run(reading) {
      const coming = [...(await goodsToCome(reading))].map(([sku, { qty, unit, unconverted = [] }]) => {
        const converted = qty ? [`${qty} ${unit}`.trim()] : []
        return [sku, [...converted, ...unconverted].join('、')]
      })
      return Object.fromEntries(coming)
    },
  },
}

interface Coming {
  qty: number
  /** That of the stock. */
  unit: string
  /** What comes in a unit that can't be converted to the stock's, such as "3 令". */
  unconverted?: string[]
}

/** By code. Goods that no code names count for the one that has their name. */
export async function goodsToCome(reading: InCompany) {
  const coming = new Map<string, Coming>()
  const known = new Map((await stockRows(reading)).toReversed().map((row) => [row.sku, row]))
  async function add(sku: string, qty: number, unit: string) {
    if (!qty) return
    const row = known.get(sku)
    const all = coming.get(sku) ?? { qty: 0, unit: row?.unit ?? '' }
    const converted = await inStockUnitIfKnown(reading, { qty, unit }, row ?? {})
    if (converted === undefined) all.unconverted = [...(all.unconverted ?? []), `${qty} ${unit}`]
    else all.qty = round(all.qty + converted, 6)
    coming.set(sku, all)
  }
  const named = byOwnName([...known.values()])
  const requested = await requestedGoods(reading)
  for (const row of known.values()) await add(row.sku, requested(row.name), row.unit)
  for (const { sku, mat, toCome, unit } of await orderedLines(reading)) {
    const code = sku || named.get(mat)?.sku
    if (code) await add(code, toCome, unit)
  }
  // Until somebody has decided otherwise, rejected goods are exchanged. Bought anew, they would come twice.
  for (const { sku, qty, unit } of await sentBackGoods(reading)) await add(sku, qty, unit)
  return coming
}
