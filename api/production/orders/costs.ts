/** What work orders cost and earn. The back end reckons it, so that prices stay with those who may see them. */
import type { WorkCost } from '../../finance/costing/work-costs'
import type { WorkOrder } from './work-orders'

interface PricedItem {
  name: string
  qty: number
  unit: string
  /** None for a material without a known price, which adds nothing to the cost. */
  price?: number
  amount: number
}

export interface MaterialCost {
  cost: number
  detail: PricedItem[]
}

/** What costing has last reckoned for a work order: material, labour, and its share of energy and overhead. */
export type FullCost = Pick<WorkCost, `${'mat' | 'labor' | 'energy' | 'oh' | 'total'}_cost`>

/** An operation that took longer than its standard. */
export interface Overrun {
  no: string
  seq: number
  name: string
  owner: string
  stdH: number
  actH: number
  over: number
  percent: number
  level: '高' | '中' | '低'
  /** What the extra hours cost. Only for those who may see prices. */
  extra?: number
}

/** The figures also count the rows that were left out. */
interface Overruns {
  /** The highest percentage first. */
  rows: Overrun[]
  count: number
  high: number
  over: number
  /** Only for those who may see prices. */
  extra?: number
}

export interface Margin {
  /** Empty for what the order has got from the stock, and no work order has made for it. */
  no: string
  prod: string
  /** Empty when the sales order is gone. */
  order: string
  /** The work order's share of its sales order's amount. */
  revenue: number
  material: number
  operations: number
  /** Its total in costing, unless it has to be reckoned there first. */
  full?: number
}

export interface Margins {
  /** Newest first. */
  rows: Margin[]
  /** Older rows were left out. The figures below count them too. */
  more: boolean
  total: Pick<Margin, 'revenue' | 'material' | 'operations'>
  /** How many work orders have a low margin. */
  low: number
  /** The newest of those. */
  warned: Margin[]
  /** Some material has no price, so the costs are too low. */
  unpriced: boolean
  /** The steps whose wages are a cost here although nobody has set their price. */
  unset: string[]
}

export interface CostsApi {
  /** `?no=`, of either kind. Needs the price right. */
  'GET /prod/wo/cost': { data: MaterialCost & { full?: FullCost; order: WorkOrder } }
  /** `?newest=` limits the rows. Needs the price right. */
  'GET /prod/wo/margins': { data: Margins }
  /** `?most=` limits the rows. */
  'GET /prod/wo/overruns': { data: Overruns }
}
