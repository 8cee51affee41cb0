/** A work order is dispatched from a sales order, runs through its operations, and ends with the goods' receipt. */

declare module '../../lists' {
  interface Lists {
    /** For `windowOf`, `of` is the status and `during` goes by the time of the dispatch. */
    workOrders: WorkOrder
  }
}

export interface WorkOrder {
  no: string
  /** The id of the sales order that it serves. */
  order: string
  cus?: string
  /** Its first word names the finished good. */
  prod: string
  /** The code of its routing. */
  rt?: string
  qty: number
  /** Never above `qty`. */
  done: number
  unit: string
  machine: string
  team: string
  /** The planned start, as YYYY-MM-DD. */
  plan: string
  /** YYYY-MM-DD, or whatever the dispatcher typed. */
  due: string
  st: '待开工' | '生产中' | '已完工'
  /** Material has been picked. */
  matDone: boolean
  /** The finished goods have been received. */
  inDone: boolean
  ops: Operation[]
  /** When it was dispatched. */
  at: string
  /** The sale price of a unit. Only for those who may see prices. */
  price?: number
  /** Yuan for an hour, by the operation's id. Only for those who may see prices. */
  rates?: Record<number, { laborRate: number; machRate: number }>
}

export interface Operation {
  /** Unique in its work order. Unlike `seq`, it stays when another operation is removed. */
  id: number
  seq: number
  name: string
  machine: string
  /** Who is responsible, with the user id when they have an account. */
  owner: string
  ownerId?: number
  qty: number
  /** Never above `qty`. */
  done: number
  st: '待开始' | '进行中' | '已完成'
  stdH?: number
  actH?: number
}
