/** What `bookStock` is told of a movement of goods, and what it answers. */
import type { StockDocument, StockRow } from '../../../api/warehouse/stock'
import type { Caller } from '../../base/caller'
import type { InCompany } from '../../base/lists'
import type { Entry } from '../../base/same-event'
import { postIssue, postPurchase, postSent, postSold, type StockEvent } from '../../finance/ledger/automatic'
import type { Posted } from '../../finance/ledger/vouchers'
import { noteUnbooked, type Priced, type Unbooked } from '../costs/values'
import type { NewBatch } from './batches'

/** One change of one row. */
export interface StockLine {
  sku: string
  wh: string
  /** Comes in when positive, goes out when negative; 0 only makes or relocates the row. */
  qty: number
  /**
   * The unit in which the quantity was ordered, used or typed; the stock's own where nobody could name another. One
   * that can't be converted to the stock's unit refuses the action.
   */
  unit?: string
  /** Puts the whole row at this location. Leave it out where nobody has named one: the row then stays where it lies. */
  loc?: string
  /** For a warehouse that has no row of the code yet. What is missing here is taken from the code's first row. */
  fresh?: Partial<Pick<StockRow, 'name' | 'unit' | 'cat' | 'min'>>
  /** When less is there than should go out: the words of the refusal, or 'takeAll' for what has been used up already. */
  short?: 'takeAll' | ((held: number) => string)
  /** The work order for which it lies at the line, so that nobody else uses it. Its cost was booked when it went there. */
  wo?: string
  /**
   * What the line cost, in yuan; 'parts' for goods that were put together from the lines before it. What is taken back leaves at what it
   * had cost, below 0.
   */
  paid?: number | 'parts'
  /** What the work on it has cost, likewise. What has neither is like the others in the stock. */
  work?: number
  /** The batch that comes in, or the id of the one that goes out. Without it, the oldest batches go first. */
  batch?: NewBatch | number
  /**
   * The batches have moved already, with the movement that this one replaces. 'undone' marks the taking back of that
   * one.
   */
  batched?: boolean | 'undone'
}

/** It posts no voucher: its value is noted under this cause, and the accountant books it at the month's end. */
const later =
  (cause: Unbooked): Move['post'] =>
  async (change, { gained, date }) => {
    if (gained) await noteUnbooked(change, cause, gained, date?.slice(0, 7))
  }

/** Why goods move, which decides what is recorded beside their quantity. */
export const MOVES = {
  /** Bought. Each line says what was paid. */
  purchase: { log: true, post: postPurchase },
  /** Into production, also what is laid at the line for a work order. */
  issue: { log: true, post: postIssue, uses: true },
  /** Used, made or given back at the line, where a report is its record. */
  line: { post: postIssue },
  /** Sold: for an order, which bears their cost, or from the stock. */
  sale: {
    log: true,
    post: (change, event) => (event.order ? postSent : later('sale'))!(change, event),
    uses: true,
  },
  /** Billed since. It is only taken back, or comes back. */
  sold: { log: true, post: postSold, uses: true },
  repair: { log: true, post: later('repair'), uses: true },
  count: { log: true, post: later('count') },
  scrap: { log: true, post: later('scrap') },
  /** Back to its supplier, long after it was accepted. */
  sentBack: { log: true, post: later('sentBack') },
  /** A paper by hand, which may be about anything. */
  hand: { log: true, post: later('hand') },
  /** Out of production. It comes in without a cost, and then `costMade` tells that. */
  made: { log: true, post: postIssue, uses: true },
  /** Put together, taken to the line. */
  other: { log: true, post: undefined, uses: true },
  /** Out to be worked on, and back. */
  outside: { log: true, post: undefined, stays: true },
  /** Between two warehouses. The transfer is its record. */
  transit: { post: undefined, stays: true },
  /** The first stock of the demonstration, which brings documents of its own. */
  opening: { post: undefined },
} satisfies Record<string, Move>

export interface Move {
  /** Whether each line gets a document. */
  log?: true
  /** How the books hear of its value; not at all where that stays the same, or an order bears it. */
  post: ((change: Booker, event: StockEvent) => Promise<Posted | undefined>) | undefined
  /** Whether the goods stay the company's, with their batches. */
  stays?: true
  /** Whether somebody uses them, so that they mustn't have expired. */
  uses?: boolean
}

/** The record for which goods move. */
export interface Served {
  kind: 'work' | 'sale' | 'purchase' | 'transfer' | 'request' | 'report' | 'made' | 'supply' | 'count'
  /** Its number; none where the record begins with this movement. */
  no?: string
  /** Its form shows what the record has had already, on whichever screen, so nobody is asked about that. */
  rest?: true
  /** The record ends with this movement. So that is booked also where the goods have left already. */
  ends?: true
  /** The customer who gets the goods, or the worker who has made them. */
  party?: string
}

/** What happened, in the words of its documents and its voucher. */
export interface Movement extends Partial<Pick<StockDocument, 'kind' | 'by' | 'st' | 'loc'>> {
  as: keyof typeof MOVES
  /** None for a paper by hand. */
  serves?: Served
  /** Who has entered it, where that isn't the caller. */
  filed?: number
  /** The source, order or reason. */
  rel: string
  /** The number of the paper that moves the goods. Without it, the documents get the next "W-" one. */
  no?: string
  /** The sales order that bears the cost, or whose goods come back. */
  order?: string
  /** The supplier that delivered the goods, and its name. */
  vid?: string
  vendor?: string
  /** The voucher's day; today without it. */
  date?: string
  /** The voucher's text, where the document's number and `rel` don't say enough. */
  summary?: string
  /** The shipment that takes the goods, or the paper of several. */
  shipment?: string
  /** Bad goods may leave, too: whoever owns them gets them back. */
  uses?: false
  /** The caller notifies the store's keeper by itself. */
  keeperKnows?: true
  /** The record that gets the goods, brings them or gives them back, where neither `shipment` nor `serves` names it. */
  record?: string
  /** Whoever takes its documents back, by the name given to `onUndo`, and the record: "arrival QC-1126". */
  undo?: string
  /** These goods moved where that document stands, and cost what they did then; by default where the request says so. */
  place?: number
  /** What comes in had left by this paper, for this work order or with this shipment, and belongs to its batches again. */
  back?: string
  /** It takes back what the documents of its number have moved. They tell of it themselves. */
  undoes?: true
}

export interface Booked {
  /** The row as it stands after the line; none when 'takeAll' found no row. */
  row: StockRow | undefined
  /** What really came in or went out, with its sign, in the row's unit. */
  moved: number
  /** The same in the unit of the code's oldest row, in which its batches and its value are kept. */
  converted: number
  /** The number of the batch that came in. */
  batch?: string
  /** The batches to which belongs what has come back. */
  returned?: readonly { batch_no: string; qty: number }[]
  /** What the stock's value lost by it, in yuan, and by which price; below 0 where it gained. */
  cost?: number
  /** The same of the work on its goods. */
  work?: number
  priced?: Priced
  /** The document in whose place these goods have moved, if that isn't the end. */
  place?: number
  /** The id of its own document. */
  doc?: number
}

export interface Booker extends InCompany {
  session: Pick<Caller, 'company' | 'user' | 'name'> & Partial<Caller>
  entry?: Entry
}
