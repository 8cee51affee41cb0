/** What both books of purchase orders will still bring. */
import { round } from '../../api/money'
import { rest } from '../../api/purchasing/amounts'
import type { AwaitedApi } from '../../api/purchasing/orders/arrivals'
import { PURCHASE_STATES, stillToCome } from '../../api/purchasing/orders/states'
import type { Endpoints } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { byOwnName } from '../base/references'
import { stockRowOf, stockRows } from '../warehouse/stock-rows'
import { inStockUnitIfKnown } from '../warehouse/stock-units'
import { awaitedLines } from './hub/records'
import { sentBackGoods } from './orders/arrivals'
import { purchased, PURCHASES } from './orders/orders'

export const awaited: Endpoints<AwaitedApi> = {
  'GET /pur/awaited': {
    right: { module: 'wms' },
    async run(reading) {
      const { sku = '' } = reading.query
      const goods = await stockRowOf(reading, sku)
      if (!goods) return []
      const own = (await PURCHASES.open(reading)).filter(
        (line) => line.sku === sku && PURCHASE_STATES[line.st].awaited,
      )
      const ofHub = (await awaitedLines(reading)).filter(
        (line) => line.toReceive && (line.sku ? line.sku === sku : line.name === goods.name),
      )
      return [
        ...own.map(({ iid, no, mat, unit, qty, got }) => ({ iid, no, mat, unit, qty: rest(qty, got) })),
        ...ofHub.map(({ no, name, unit, toReceive }) => ({ no, mat: name, unit, qty: toReceive })),
      ]
    },
  },
}

interface Coming {
  /** In the unit of the stock. */
  qty: number
  /** What comes in a unit that can't be told in the stock's, such as "3 令". */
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
  for (const line of await purchased(reading)) await add(line.sku, stillToCome(line), line.unit)

  // Until somebody has decided otherwise, rejected goods are exchanged. Bought anew, they would come twice.
  for (const { sku, qty, unit } of await sentBackGoods(reading)) await add(sku, qty, unit)

  const named = byOwnName([...known.values()])
  for (const { sku, name, unit, toReceive } of await awaitedLines(reading)) {
    const goods = sku ? known.get(sku) : named.get(name)
    if (goods) await add(goods.sku, toReceive, unit)
  }
  return coming
}
