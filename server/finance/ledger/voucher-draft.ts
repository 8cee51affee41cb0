/** What somebody books, before it is a voucher. */
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import type { SubjectCode } from '../../../api/finance/ledger/subjects'
import type { Caller } from '../../base/caller'
import type { InCompany } from '../../base/lists'
import type { Entry } from '../../base/same-event'

/** One side is filled, in cents. A negative amount takes back an earlier one. */
export interface VoucherLine {
  code: SubjectCode
  debit?: number
  credit?: number
  dept?: string
  memo?: string
  /** Who owes this, or is owed it: the id of their record, where there is one, and their name of that day. */
  party?: string
  who?: string
  /** The received invoice that it books. */
  invoice?: number
}

/** As the books hold it. */
export type StoredLine = Required<VoucherLine>

export interface VoucherDraft {
  source: VoucherSource
  /** Names the record that is booked, such as "claim FY-2612-004". One key gives one voucher. */
  key?: string
  /** YYYY-MM-DD; without it today, or the day of what the request corrects. The voucher goes into this date's month. */
  date?: string
  summary: string
  attach?: number
  lines: VoucherLine[]
  /** Whom the voucher's debts concern, unless a line names somebody else. */
  party?: Partial<Record<'id' | 'name', string>>
  /**
   * The records that the action names, such as `{ bill: 17 }`. Vouchers that name different ones of a kind book different
   * events, however alike they are.
   */
  names?: Record<string, string | number>
  /** Where another record's voucher books the same event, that voucher is the answer, and no other is posted. */
  joins?: true
  /** This voucher takes an earlier one out of the books. */
  undoes?: true
  /** Whoever enters it has seen what the books have paid already. */
  seen?: true
}

/** Where a voucher is posted: in an action that says who enters it and how, or in a job. */
export type Posting = InCompany & { session: Partial<Caller>; entry?: Entry }
