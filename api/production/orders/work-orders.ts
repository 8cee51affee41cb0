/** A work order is dispatched from a sales order, runs through its operations, and ends with the goods' receipt. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import type { Question } from '../../question'
import { Adding, type Editing, Figure, Filled, Newest, OneOf, Text } from '../../schemas'
import { WorkedHours, Worker } from '../floor/steps'
import type { OperationState, WorkOrderState } from '../states'

export interface WorkOrder {
  no: string
  /** The id of the sales order that it serves. */
  order: string
  cus?: string
  /** Which of the sales order's lines it makes. Older ones may make several, and name none. */
  item?: number
  /** It makes this part of the line's product, by its code, and not the product itself. */
  part?: string
  /** It names the finished goods; in the demonstration, its first word does. */
  prod: string
  /** The code of its routing. */
  rt?: string
  qty: number
  /** Never above `qty`. */
  done: number
  /** Pieces that were reported as spoilt on the order as a whole; its operations hold their own. */
  bad?: number
  /** The pieces that all its reports of a month (YYYY-MM) add up to, spoilt ones too. */
  reported?: Record<string, number>
  /** The day on which somebody last reported on it, or ended one of its operations. */
  last?: string
  unit: string
  machine: string
  team: string
  /** The planned start, as YYYY-MM-DD. */
  plan: string
  /** YYYY-MM-DD, or whatever the dispatcher typed. */
  due: string
  st: WorkOrderState
  /** Material has been picked. */
  matDone: boolean
  /** The finished goods have been received, and no more of them are awaited. */
  inDone: boolean
  /** What still lay at the line for it when it was finished, and counts as used since. */
  usedUp?: { sku: string; qty: number }[]
  /** What has been received so far, and the newest stock document by which it was. */
  receipt?: Receipt
  ops: Operation[]
  /** The hours that were entered for all of it, where it has no operations. */
  whole?: Pick<Operation, 'stdH' | 'actH'>
  /** When it was dispatched. */
  at: string
  /** The sale price of a unit. Only for those who may see prices. */
  price?: number
  /** Yuan for an hour, by the operation's id; 0 for the whole order. Only for those who may see prices. */
  rates?: Record<number, Rates>
  /** What its reports have earned their workers, by the operation's id; 0 for what no operation knows. As `rates`. */
  wages?: Record<number, number>
  /** The hours that those reports have named, likewise. */
  hours?: Record<number, number>
}

export interface Operation {
  /** Unique in its work order. Unlike `seq`, it stays when another operation is removed. */
  id: number
  seq: number
  name: string
  /** The step of the product's routing at which it is done, where that had one of its name. */
  step?: { rt: string; id: number }
  /** The id of the standard operation that names its wage, where no step does. */
  price?: number
  /** Yuan for one of that unit: what its planner said, as the named price is for one that doesn't fit the order's. */
  rate?: { wage: number; unit: string }
  machine: string
  /** Who is responsible, with the user id when they have an account. */
  owner: string
  ownerId?: number
  qty: number
  /** Never above `qty`. */
  done: number
  /** Pieces that were spoilt here. */
  bad?: number
  st: OperationState
  /** Somebody has ended it by hand, after this report on the order. */
  ended?: string
  stdH?: number
  actH?: number
}

export interface Rates {
  laborRate: number
  machRate: number
}

interface Receipt {
  no: string
  sku: string
  mat: string
  qty: number
  unit: string
  loc: string
}

/** Material that was taken from stock for a work order. A pick is never changed. */
export interface MaterialPick {
  no: string
  wo: string
  /**
   * `from` names the warehouse that an item left for the line-side store, and `wh` is the id of the one to which a work order of
   * the chain returns what it hasn't used. A manual pick has neither.
   */
  items: {
    sku: string
    name: string
    qty: number
    unit: string
    from?: string
    wh?: string
    /** It stands for so much of another material, which the work order needn't get any more. */
    instead?: { sku: string; qty: number }
  }[]
  by: string
  at: string
  st: '已领料'
  /** What each item cost when it left the stock; nothing where nobody knew. Only who sees prices has it. */
  costs?: (number | null)[]
  /** What the work on each has cost, where the company has made it. */
  works?: number[]
  /** The report that took it, and used it up at once. */
  report?: string
  /** How much of returned material had lain at the line, in the unit of the line-side store. */
  laid?: number
}

const no = Filled('工单号')
/** The actions refuse 0 in words of their own. */
const qty = Figure('数量')

export const Dispatch = Adding(
  { newest: Newest },
  Type.Object({
    order: Filled('订单'),
    /** The place of its product among those of the order. An order for one needs none. */
    item: Type.Optional(Type.Integer({ minimum: 0, title: '产品' })),
    /** The routing by which it is made. The work order begins with an operation for each of its steps. */
    rt: Type.Optional(Text('工艺路线')),
    qty,
    unit: Text('单位', 20),
    machine: Text('机台', 40),
    team: Text('班组', 40),
    plan: Text('计划开工', 10),
    due: Text('交期', 40),
  }),
)
export type Dispatch = Static<typeof Dispatch>

export const NewPick = Adding(
  { newest: Newest },
  Type.Object({
    no,
    sku: Text('物料'),
    wh: Text('仓库'),
    qty,
    by: Text('领料人', 40),
    /** The material of the product's bill that it replaces. */
    instead: Type.Optional(Filled('被替代的物料', 40)),
  }),
)
export type NewPick = Static<typeof NewPick>

export const Output = Adding(
  { done: Figure('已完成'), bad: Figure('不良数') },
  Type.Object({ no, qty, bad: Type.Optional(Figure('不良数')), hours: WorkedHours }),
)
export type Output = Static<typeof Output>

export const NewReceipt = Adding(
  { received: Figure('已入库') },
  Type.Object({
    no,
    qty,
    wh: Filled('入库仓库'),
    loc: Text('库位', 40),
    quality: OneOf('质检结果', ['合格', '让步接收', '不合格']),
  }),
)
export type NewReceipt = Static<typeof NewReceipt>

export const EndOfReceipts = Type.Object({ no, confirmed: Type.Optional(Type.Boolean()) })

export const NewOperation = Adding(
  /** The highest id of the work order's operations. */
  { newest: Newest },
  Type.Object({
    no,
    name: Filled('工序名称', 40),
    /** The routing's step, which may have namesakes there. */
    step: Type.Optional(
      Type.Object({ rt: Text('工艺路线'), id: Type.Integer({ minimum: 1, title: '工序' }) }),
    ),
    machine: Text('机台', 40),
    owner: Filled('负责人', 40),
    /** The owner's user id, which tells namesakes apart. */
    ownerId: Type.Optional(Type.Integer({ minimum: 0, title: '负责人' })),
    qty,
    /**
     * Yuan for one of the work order's unit. It is asked for where the operation's price is for a unit that can't be
     * converted to that.
     */
    rate: Type.Optional(Figure('工价')),
  }),
)
export type NewOperation = Static<typeof NewOperation>

const id = Type.Integer({ minimum: 0, title: '工序' })

export const ByOperation = Type.Object({ no, id })
export type ByOperation = Static<typeof ByOperation>

export const OperationOutput = Adding(
  { done: Figure('已完成') },
  /** `by` has done the work. Without it, that is whoever is responsible. */
  Type.Object({ no, id, qty, by: Type.Optional(Worker), hours: WorkedHours }),
)
export type OperationOutput = Static<typeof OperationOutput>

const signed = (title: string) => Type.Number({ minimum: -1e6, maximum: 1e6, title })

export const OperationHours = Type.Object({
  stdH: signed('标准工时'),
  actH: signed('实际工时'),
  laborRate: signed('人工费率'),
  machRate: signed('机时费率'),
})
export type OperationHours = Static<typeof OperationHours>

/** The work order as it stands after the action, with what colleagues have done meanwhile. */
type Changed = WorkOrder & Stamps

/** A product of a sales order, as it can be dispatched. */
export interface Dispatchable {
  prod: string
  /** What is still to be dispatched; 0 once all of it is, and nothing where the order names no number. */
  qty?: number
  unit: string
  /** The only routing by which it is made. */
  rt?: string
}

export interface StepsApi {
  /**
   * `?order=`: what of each product no work order makes yet, and what can be sent from a store in its place, in words. Refuses
   * for an order that can't be dispatched.
   */
  'GET /prod/wo/draft': { data: { products: Dispatchable[]; stocked: string; heldBack: string } }
  /** `told` is how many people of the team have heard of it, where one was chosen. */
  'POST /prod/wo/save': { body: Dispatch; data: Changed & { told?: number } }
  'POST /prod/wo/pick': { body: NewPick; data: { left: number } & Pick<WorkOrder, 'st'> }
  'POST /prod/wo/report': { body: Output; data: Changed }
  /** Answers what was received now. */
  'POST /prod/wo/receive': { body: NewReceipt; data: Receipt }
  /** Gives up the rest, which will never be received. With a `question`, nothing has ended yet. */
  'POST /prod/wo/received': { body: Static<typeof EndOfReceipts>; data: Partial<Question> }
}

export interface OperationsApi {
  'POST /prod/op/add': { body: NewOperation; data: Changed }
  'POST /prod/op/del': { body: ByOperation; data: Changed }
  'POST /prod/op/start': { body: ByOperation; data: Changed }
  'POST /prod/op/report': { body: OperationOutput; data: Changed }
  'POST /prod/op/done': { body: ByOperation; data: Changed }
  'POST /prod/op/hours': { body: Editing<ByOperation, OperationHours>; data: Changed }
}
