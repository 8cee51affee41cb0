import { words } from '../word-list'
import type { RequestedPurchase } from '../purchasing/requested'

/** What waits for a person, by kind, with the fields that an item of each kind shows. */
export interface TodoItems {
  /** The reader's own operations, with their id, and step dispatches, with their step's code. */
  task: { no: string; op?: number; prod: string; step: string; left: number; unit: string; code?: string }
  /** Devices whose point check is due. */
  check: { id: string; dev: string; next: string }
  /** The reader's own repairs, maintenance and patrols. */
  mend: { no: string; dev: string; fault: string }
  upkeep: { id: string; dev: string; type: string; next: string }
  patrol: { id: string; point: string; time: string }
  qc: { name: string; no: string; batch?: string; qty: number; unit: string }
  stock: { sku: string; name: string; qty: number; unit: string; safe: number; loc?: string }
  /** Status 0: not yet started. `chained`: it was made in the business chain. */
  wo: { no: string; name: string; qty: number; unit: string; due?: string; status?: number; chained?: true }
  /**
   * Sales orders for which no work was planned, or not enough; `chained`: it was in the business chain. Then those whose
   * goods can leave, or have left and aren't billed.
   */
  order: { no: string; customer: string; due: string; chained?: true }
  ship: { no: string; customer: string; due: string }
  /** Work orders that are finished and not in the store. */
  receive: { no: string; name: string; qty: number; unit: string }
  /** Goods on their way to another warehouse. */
  transit: { no: string; name: string; qty: number; unit: string; to: string }
  /** Batches that expire soon or have expired; `left` is the number of days, below 0 once it is too late. */
  lot: { id: string; no: string; name: string; left: number }
  /** Purchased goods that were rejected, for which nobody has settled what becomes of them. */
  return: { no: string; name: string; qty: number; unit: string; vendor: string }
  /** Purchase orders with accepted goods for which no payment was asked for. */
  payable: { no: string; sup: string; amt: number }
  /** What customers owe past the agreed day; `party` is the customer's id. */
  overdue: { id: number; party: string; no: string; customer: string; amt: number; due: string }
  appr: { type: string; by: string; no: string; urgency?: string; dept?: string; date?: string }
  alarm: { id: number; name: string }
  /** What the cameras' patrol has found. */
  camera: { id: number; name: string }
  /** Faults of office devices. */
  ticket: { id: number; title: string; level: string; dev: string; by: string }
  /** Findings of patrols that haven't been put right. */
  rectify: { no: string; point: string; item: string; owner: string; due: string }
  /** People who apply to join the company. */
  join: { id: number; name: string; dept: string; date: string }
  /** Bookings of a meeting room that wait for its administrator. */
  booking: { id: number; name: string; room: string; by: string; time: string }
  /** Repair orders that have no repairer yet, or an `assignee` without an account. */
  repair: { no: string; dev: string; fault: string; level: string; assignee?: string }
  /** Claims of the expense-control hub, and requests to change a budget. */
  expense: { no: string; dept: string; item: string; amt: number; by: string }
  budget: { id: string; dept: string; item: string; oldV: number; newV: number; by: string }
  /** Purchases that were agreed to, and are to be ordered. */
  request: RequestedPurchase
  /**
   * Purchases of which goods are missing past the promised day. `hub`: the order is one of the purchase hub's. `undated`: no
   * day was promised, and `due` is that of the order.
   */
  late: { no: string; vendor: string; goods: string; due: string; hub?: true; undated?: true }
  /** Purchases that are too dear to be placed without approval. `amt` is 0 where goods have no price yet. */
  purchase: { no: string; vendor: string; amt: number; date: string }
  /** Payments to suppliers that have been asked for; `due` is the planned day. */
  payment: { no: string; sup: string; amt: number; due: string }
  /** Customers' invoices that have been asked for. */
  invoice: { no: string; customer: string; total: number }
  /** Stock counts; `items` is the number of rows that differ. */
  count: { no: string; store: string; items: number; by: string }
  /** Workers' reports on work orders, with what is odd about their figures, and the goods that they have noted on the floor. */
  report: { id: number; no: string; op: string; qty: number; unit: string; by: string; doubt?: string }
  record: { id: number; kind: string; name: string; qty: number; unit: string; by: string }
  /** Contracts that end soon, and those of which a step is due: then with its name and id. */
  contract: {
    party: string
    no: string
    name: string
    partyName: string
    due: string
    step?: string
    node?: number
  }
  /** Customers whom somebody has promised to call or visit by now; `party` is the customer's id. */
  follow: { party: string; customer: string; contact: string; due: string }
  /** Contracts that wait for the user's opinion. */
  review: { id: number; title: string; by: string }
  /** Announcements that the reader hasn't confirmed. */
  ann: { id: number; title: string; date: string }
  /** Whom an attendee would like to bring to a meeting that the reader holds. */
  guest: { meeting: number; title: string; name: string; by: string }
  /** Material that a step has asked the warehouse for. */
  pick: { no: string; step: string; by: string; time: string }
  /** Punches away from the plant, and applications to add a forgotten punch. */
  field: { no: string; name: string; reason: string; time: string }
  fix: { id: string; name: string; reason: string; date: string; period: string }
  /** Transfers that were agreed to, and that the employees' records don't tell yet. */
  move: { no: string; name: string; from: string; to: string; date: string }
  /** Employees whose labour contract ends soon or has ended. */
  labour: { emp: string; name: string; dept: string; due: string }
  /** Paper files that were to be back by now. */
  lent: { no: string; name: string; file: string; due: string }
  /** Visitors whom their host hasn't agreed to receive. */
  visitor: { id: number; name: string; org: string; time: string }
  /** Visitors who haven't left by the evening, as far as the gate has noted. */
  inside: { id: number; name: string; org: string; time: string }
  /** Messages with a listed word, which an administrator lets pass. */
  release: { id: number; by: string; time: string }
  /** Orders in the company's web shops that nobody has accepted. */
  shop: { no: string; customer: string; items: string; time: string }
  /** What customers have asked for on the company's public page, until they have a quote and were called. */
  inquiry: {
    id: number
    customer: string
    phone: string
    product: string
    qty: string
    quote: number
    time: string
  }
  /** What people and companies of the whole platform have handed in for its operator to decide on. */
  case: { key: string; kind: string; name: string; time: string }
}

/** The order of the board's groups. A fire comes before everything else. */
export const TODO_ORDER: (keyof TodoItems)[] = words(
  'alarm task mend check upkeep patrol qc stock lot wo order receive ship appr visitor inside camera repair',
  'rectify ticket report record pick transit return count request late purchase payable payment invoice',
  'overdue follow contract review field fix move labour lent ann guest join booking shop inquiry case',
  'expense budget release',
)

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
