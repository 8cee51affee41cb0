import type { ByNumber } from '../schemas'

/** A purchase that somebody has asked for, and that was agreed to. Once everything is ordered, it is gone. */
export interface RequestedPurchase {
  /** That of its approval document. */
  no: string
  by: string
  /** The day on which it was agreed to. */
  at: string
  /** What is still to be ordered, each in the words of the form: "木板 2米 70 20 ¥1400". */
  goods: string[]
}

/** A line for its reader: the form ends each with an amount, which may be missing. */
export const goodsText = (line: string) => line.replace(/\s+¥$/, '')

export interface RequestedApi {
  /** It was bought otherwise, or isn't needed any more. */
  'POST /pur/request/done': { body: ByNumber; data: null }
}
