/**
 * For which order goods leave a store by hand, and from which they come back. Production and sales say which of their orders
 * that may be, and count what is handed out as a pick or a shipment. So the order's own form doesn't take it again.
 */
import { round, sum, toYuan } from '../../../api/money'
import type { Answers, StockRow } from '../../../api/warehouse/stock'
import { type GoodsOut, numbersIn, type WantedApi, type WantedGoods } from '../../../api/warehouse/wanted'
import { heard } from '../../base/hears'
import type { Endpoints } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { refuse } from '../../base/refusal'
import { costingOf, type Figure, gainOf } from '../costs/document-costs'
import type { Movement, StockLine } from '../stock/stock'
import { stockRowOf } from '../stock/rows'
import { inStockUnitIfKnown } from '../stock/units'

export interface Handed extends Pick<Answers, 'vid'> {
  row: StockRow
  /** In the row's unit. */
  qty: number
  /** The handler's name; the caller's without it. */
  by?: string
  /** What the paper says of its purpose. */
  rel?: string
  /** The batch that goes back to its supplier, and the paper that says so. */
  batch?: number
  paper?: Partial<Movement> & { no: string }
}

/** Goods that come back into the store `wh`. */
export interface Returned
  extends Pick<StockRow, 'sku' | 'name' | 'qty' | 'unit' | 'wh'>, Pick<Answers, 'settles'> {
  loc?: string
  by: string
  /** They come back by themselves, and the store's keeper hears of it by the caller. */
  keeperKnows?: true
}

interface Orders {
  /** `named` are the numbers in the paper's text. */
  wanting(reading: InCompany, goods: StockRow, named: readonly string[], text: string): Promise<WantedGoods[]>
  /**
   * Books what leaves the store for this order, and answers what is left there. Answers nothing where the number is none
   * of these orders'.
   */
  handOut(change: Acting, no: string, handed: Handed): Promise<StockRow | undefined>
}

interface Holders {
  /** Who has got the goods lately and may bring them back, the newest first. */
  holding(reading: InCompany, goods: StockRow, named: readonly string[]): Promise<GoodsOut[]>
  /** Books what comes back, as `handOut` does. */
  takeBack(change: Acting, no: string, returned: Returned): Promise<StockRow | undefined>
}

declare module '../../base/hears' {
  interface Hears {
    /** A subsystem's orders that goods are handed out for. */
    wanted: Orders
    /** Says who has got goods, and hears when they come back. */
    handedOut: Holders
  }
}

export const wanted: Endpoints<WantedApi> = {
  'GET /wms/wanted': about((...goods) => heard('wanted').map((own) => own.wanting(...goods))),
  'GET /wms/sent': about((reading, goods, named) =>
    heard('handedOut').map((own) => own.holding(reading, goods, named)),
  ),
}

/** Answers what the orders say of the goods with that `sku`, for a paper with that `text`. */
function about<Each>(ask: (...goods: Parameters<Orders['wanting']>) => Promise<Each[]>[]) {
  return {
    right: { module: ['wms', 'mes'] as const },
    async run(reading: InCompany & { query: Record<string, string | undefined> }) {
      const { sku = '', text = '' } = reading.query
      const goods = await stockRowOf(reading, sku)
      return goods ? (await Promise.all(ask(reading, goods, numbersIn(text), text))).flat() : []
    },
  }
}

export const handOut = (change: Acting, no: string, handed: Handed) =>
  bookedBy(no, heard('wanted'), (own) => own.handOut(change, no, handed))

export const takeBackGoods = (change: Acting, no: string, returned: Returned) =>
  bookedBy(no, heard('handedOut'), (own) => own.takeBack(change, no, returned))

/** What comes back from a record brings back its part of what that has got and still holds. */
export async function atOwnCost<Line extends StockLine>(reading: InCompany, record: string, line: Line) {
  const papers = await costingOf(reading, line.sku, { record })
  // A work order may have made such goods, too.
  const got = papers.filter(({ moved, reason }) => moved && reason !== 'made')
  const held = -sum(got, ({ moved }) => moved)
  const back = await inStockUnitIfKnown(reading, line, (await stockRowOf(reading, line.sku)) ?? {})
  if (held <= 0 || !back) return line
  const part = (of: Figure) => round((toYuan(-sum(got, (paper) => gainOf(paper, of))) * back) / held)
  return { ...line, paid: part('cost'), work: part('work') }
}

async function bookedBy<Own>(
  no: string,
  all: readonly Own[],
  book: (own: Own) => Promise<StockRow | undefined>,
) {
  for (const own of all) {
    const left = await book(own)
    if (left) return left
  }
  return refuse(`没有单据 ${no}`)
}
