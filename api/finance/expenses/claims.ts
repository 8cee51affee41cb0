/** The hub's own claims. A manager decides them, and a passed one is charged to its budget and booked. */
import { type Static, Type } from '@sinclair/typebox'
import type { Status as DocumentStatus } from '../../approval/documents/record'
import { Figure, Filled, Text } from '../../schemas'
import { Act, type Status } from './budgets'

export interface Expense extends Static<typeof NewExpense> {
  no: string
  /** The day of filing. */
  date: string
  by: string
  st: Status
  /** The caller filed it, so somebody else has to pass it. */
  own?: true
  /** An employee's claim of the same amount from the same days, which may be for the same expense. */
  alike?: Pick<Expense, 'no' | 'by' | 'date'>
}

export interface OwnClaim extends Omit<Expense, 'st'> {
  st: DocumentStatus
  /** It is an approval document, and can be opened as such. */
  isDocument?: true
}

export interface Expenses {
  /** Newest first. Of each status, only the newest `most`. */
  list: Expense[]
  /** Over all claims, also those that `list` leaves out. */
  totals: Record<Status, { count: number; amt: number }>
  /** The reimbursement documents that wait for their approvers. Only the whole company's claims tell of them. */
  documents?: { count: number; amt: number }
}

export const NewExpense = Type.Object({
  dept: Filled('所属部门'),
  item: Filled('费用科目', 40),
  amt: Figure('金额'),
  memo: Text('事由', 200),
})
export const ExpenseDecision = Type.Object({ no: Filled('单号'), act: Act })
/** Where a passed claim belongs. */
export const ClaimPlace = Type.Object({
  no: Filled('单号'),
  dept: NewExpense.properties.dept,
  item: NewExpense.properties.item,
})

export interface ClaimsApi {
  /** `?most=`; with `&dept=&item=`, the claims of one budget in this year, or in that of `&year=`. */
  'GET /expense/claims': { data: Expenses }
  /** What the caller has claimed, here or by an approval document, oldest first. */
  'GET /expense/mine': { data: OwnClaim[] }
  'POST /expense/claim': { body: Static<typeof NewExpense>; data: { no: string } }
  /** A passed claim answers the number of its voucher. */
  'POST /expense/claim/decide': { body: Static<typeof ExpenseDecision>; data: { vno?: string } }
  /** A passed claim stood under the wrong department or item: its budget and its voucher follow. */
  'POST /expense/claim/correct': { body: Static<typeof ClaimPlace>; data: null }
}
