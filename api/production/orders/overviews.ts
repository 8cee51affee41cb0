/** What lists, boards and traces read of the work orders. A company may have too many to send them all each time. */
import type { Stamps } from '../../lists'
import type { Shipment } from '../../sales/orders/desk'
import type { SalesOrder } from '../../sales/orders/orders'
import type { StockRow } from '../../warehouse/stock'
import type { Amount } from '../../warehouse/units'
import type { ProcessLog } from '../structure/process-logs'
import type { MaterialPick, WorkOrder } from './work-orders'

export interface Counts extends Record<WorkOrder['st'], number> {
  total: number
  /** Those that the sales chain has made, which production's own list lacks. */
  inChain: number
  /** Those that are being made, also by the chain. */
  running: number
  /** Sales orders that are not completed. */
  openOrders: number
  /** Sales orders that wait for their dispatch to production. */
  undispatched: number
  /** The products that were finished today. */
  output: Amount[]
}

/** The work order that occupies a line. */
interface Occupancy {
  lineId: string
  workOrder: WorkOrder & Stamps
}

/** One picked item, with what its incoming inspection found, if it had one. */
export interface Batch {
  name: string
  qty: number
  unit: string
  at: string
  /** The numbers of the batches that the work order got of this material. */
  nos: string[]
  /** Usually one. None where nobody knows from whom it came. */
  vendors: string[]
  /** The percentage that passed of what came with the same purchases. */
  rate?: number
}

/** Where a work order and its materials came from. Both traces begin with this, also for what the sales chain has made. */
interface Origin {
  workOrder: Omit<WorkOrder, 'team' | 'matDone' | 'inDone' | 'at'>
  /** Newest first. */
  picks: Omit<MaterialPick, 'wo' | 'st'>[]
  /** Newest first. A colleague's wage is left out for whoever may not see it. */
  reports: (Pick<ProcessLog, 'no' | 'seq' | 'step' | 'qty' | 'unit' | 'by'> & { wage?: number })[]
  order?: Pick<SalesOrder, 'id' | 'prod' | 'cus' | 'del' | 'st'>
  batches: Batch[]
  /** The code of the recipe that fits its product. */
  recipe?: string
}

/** Work orders to choose from. */
export interface NamedOrders {
  /** The newest of those that fit. */
  rows: Pick<WorkOrder, 'no' | 'prod'>[]
  /** How many fit. */
  count: number
  /** Where the text is the number of a purchase, a batch or a work order: who has got what was made of that. */
  sent?: Pick<Shipment, 'no' | 'cus' | 'item' | 'qty' | 'at'>[]
  /** What came with that purchase, where it was more than one thing. Only one of them may be bad. */
  parts?: Pick<StockRow, 'sku' | 'name'>[]
}

export interface OverviewsApi {
  /** Newest first. `?newest=` limits how many. With `?open=1`, only the unfinished, and those that have begun come first. */
  'GET /prod/wos': { data: (WorkOrder & Stamps)[] }
  /** `?no=` */
  'GET /prod/wo': { data: WorkOrder & Stamps }
  'GET /prod/wo/counts': { data: Counts }
  /**
   * `?kw=` is a part of the number, the product, the order, the customer or a shipment of its goods. The work order of
   * `?no=` comes along, whether it fits or not. `?sku=` is the part of a purchase that is meant.
   */
  'GET /prod/wo/names': { data: NamedOrders }
  /** `?no=`: a work order of production, or of the sales chain. */
  'GET /prod/wo/origin': { data: Origin }
  'GET /prod/gantt': { data: Occupancy[] }
}
