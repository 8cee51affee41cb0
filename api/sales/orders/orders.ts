import type { Status } from '../../approval/documents/record'
import type { ListedOrder } from './chain'
import type { OrderState } from './states'

/** What a customer has ordered. Production dispatches its work orders from it. */
export interface SalesOrder {
  id: string
  /** The customer's name when the order was placed. */
  cus: string
  /** The customer's id. An order without one belongs to no record. */
  party?: string
  prod: string
  /** Number and unit together: "20 万副", or "100 件、500 kg". */
  qty: string
  /** The same in numbers, one for each unit; missing in orders that the chain doesn't know. */
  ordered?: { qty: number; unit: string }[]
  /** What each of its products sells for, and how much of it for that; missing in orders that the chain doesn't know. */
  sold?: { prod: string; amount: number; qty: number; unit: string }[]
  size: string
  paper: string
  /** The process steps, joined by " / ". */
  proc: string
  /** Yuan. */
  amount?: number
  /** The day of delivery, as YYYY-MM-DD. */
  del: string
  st: OrderState
  /** How far production has got, from 0 to 100. */
  pg: number
  /** How much of the quantity is still to be made; missing in orders that the chain doesn't know. */
  unmade?: number
  note: string
  /** Oldest first. A step's time is YYYY-MM-DD HH:MM, "进行中" while it runs, and empty while it lies ahead. */
  tl: [step: string, time: string, state: 'done' | 'cur' | ''][]
}

/** A reimbursement that names the order. */
export interface OrderExpense {
  no: string
  by: string
  kind: string
  amount: number
  st: Status
}

export interface OrdersApi {
  /** The figures at the head of the ERP's home; amounts in yuan. */
  'GET /sales/home': {
    data: {
      ordered: number
      received: number
      /** What all customers owe by now. */
      due: number
      unaudited: number
      inTransit?: number
      waitingQuotes: number
    }
  }
  /** `?order=`. Those whose documents the caller may see. */
  'GET /sales/expenses': { data: OrderExpense[] }
  /** `?order=`. How far production is with it, in percent, also with what no store has received yet. */
  'GET /sales/made': {
    data: {
      made: number
      /** Whose open work orders it has. Those of the chain that nobody has begun are `idle`: production may take them over. */
      work?: 'idle' | 'chain' | 'production'
      /** What the chain says of it, where it comes from there. */
      listed?: ListedOrder
    }
  }
  /** What a form's order field offers, newest first, each as "number · customer". */
  'GET /sales/order-choices': { data: string[] }
}
