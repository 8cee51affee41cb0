/** How devices read the lists that a company keeps on the back end. `records.ts` says what each list holds. */

/** What the back end adds to every row. */
export interface Stamps {
  /** Grows with each change. */
  rev: number
}

/** What has changed in one list since the device last asked. */
export interface ListChanges<Row = unknown> {
  /** Where the device stands now; it sends this with its next request. */
  cursor: string
  /** The device drops what it has: it had nothing, or its user now sees other rows or fields. */
  afresh: boolean
  /** Rows by their place in the order of creation; null for one that was deleted or is no longer the user's to see. */
  rows: [place: number, row: Row | null][]
  /** The rest follows with the next request. */
  more: boolean
}

/** A part of a list that grows for ever. */
export interface Window {
  /** Only the row of this key. */
  key?: string | number
  /** The rows of one record or person. */
  of?: string | number
  /** The rows of a year, a month or a day: "2026", "2026-12", "2026-12-26". */
  during?: string
  /** Only so many, the newest. Of the whole list, what is still open follows them, however old it is. */
  newest?: number
}

export interface ListsApi {
  /** `?stock=<cursor>&counts=`. A list that hasn't changed is left out of the reply, one without the right tells what it takes. */
  'GET /lists': { data: Record<string, ListChanges | string> }
  /** `?list=`: how many rows the caller sees. */
  'GET /lists/count': { data: number }
  /** `?list=`: how far the list goes now, so that an action can tell what its form has seen of it. */
  'GET /lists/newest': { data: { newest: number } }
  /** `?list=` and the fields of a `Window`. The rows come newest first; `more` tells that there are older ones. */
  'GET /lists/window': { data: { rows: unknown[]; more: boolean } }
}

/** A window holds no more rows. Older ones are found by their record, their person or their month. */
export const MOST_IN_WINDOW = 20_000

/** The top of a long list. So many rows are drawn in stretches already, and so stay in place when the rest arrives. */
export const TOP_ROWS = 120
