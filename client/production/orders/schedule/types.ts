export type ScheduleStatus = '排产中' | '生产中' | '已完成' | '已延期'

export interface PlannedOrder {
  no: number
  code: string
  product: string
  qty: number
  done: number
  /** The total of the last report. */
  preDone?: number
  /** As it was typed. */
  due: string
  dev: string
  /** The kind of operation. */
  line: string
  st: ScheduleStatus
  created: string
  note: string
  /** The name of the material that its reports consume; empty for none. */
  mat: string
  /** Without it, the output counts as 成品. */
  outputType?: '成品' | '半成品' | '纯消耗'
  delayReason?: string
}

export interface LocalMaterial {
  no: number
  /** Orders, movements and suppliers name a material by this; it may occur twice. */
  name: string
  cat: string
  unit: string
  stock: number
  /** The material is low when its stock is at most this. */
  warn: number
  price: number
  spec: string
  note: string
  /** The industry's own properties, by name. */
  ext?: Record<string, string>
}

export interface Movement {
  no: number
  name: string
  unit: string
  qty: number
  type: 'in' | 'out'
  note: string
  time: string
}

/** Finished or semi-finished goods of one name from one source. */
export interface Goods {
  no: number
  name: string
  /** The code of the order that made them, or "组装". */
  code: string
  qty: number
  time: string
}
