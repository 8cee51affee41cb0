import type { Stamps } from '../lists'

/** What waits for a person, by kind, with the fields that an item of each kind shows. */
export interface TodoItems {
  qc: { name: string; no: string; batch?: string; qty: number; unit: string }
  stock: { name: string; qty: number; unit: string; safe: number; loc?: string }
  /** Status 0: not yet started. */
  wo: { no: string; name: string; qty: number; due?: string; status?: number }
  appr: { type: string; by: string; no: string; dept?: string; date?: string }
  alarm: { name: string }
  /** What the cameras' patrol has found. */
  camera: { name: string }
  /** Findings of patrols that haven't been put right. */
  rectify: Pick<Stamps, 'demo'> & { no: string; point: string; item: string; owner: string; due: string }
  /** People who apply to join the company. */
  join: { name: string; dept: string; date: string }
  /** Bookings of a meeting room that wait for its administrator. */
  booking: { name: string; room: string; by: string; time: string }
  /** Visitors whom their host has not yet agreed to receive. */
  visit: { name: string; org: string; reason: string; time: string }
  /** Repair orders that have no repairer yet; `dev` is the device's id. */
  repair: { no: string; dev: string; fault: string; level: string }
  /** Claims of the expense-control hub, and requests to change a budget. */
  expense: { no: string; dept: string; item: string; amt: number; by: string }
  budget: { dept: string; item: string; oldV: number; newV: number; by: string }
  /** Orders in the company's web shops that nobody has accepted. */
  shop: { no: string; customer: string; items: string; time: string }
  /** What customers have asked for on the company's public page, not yet quoted. */
  inquiry: { customer: string; product: string; qty: string; time: string }
  /** What people and companies of the whole platform have handed in for its operator to decide on. */
  case: { kind: string; name: string; time: string }
}

/** The order of the board's groups. */
export const TODO_ORDER: (keyof TodoItems)[] = [
  'qc',
  'stock',
  'wo',
  'appr',
  'alarm',
  'camera',
  'repair',
  'rectify',
  'join',
  'booking',
  'visit',
  'shop',
  'inquiry',
  'case',
  'expense',
  'budget',
]

export interface TodoGroup<Type extends keyof TodoItems = keyof TodoItems> {
  type: Type
  icon: string
  name: string
  /** A sentence that explains the group. */
  title: string
  /** Stands in place of the items when none are sent. */
  sub: string
  count: number
  /** The longest waiting first; there may be fewer than `count`. */
  items: TodoItems[Type][]
}

export interface TodoBoard {
  total: number
  groups: TodoGroup[]
}

export interface TodosApi {
  /** With `brief=1` each group holds one item: enough for who only counts. */
  'GET /todo/board': { data: TodoBoard }
}
