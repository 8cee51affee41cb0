/** Workshops, the production lines in them, and what is dispatched to a line. */
import type { Equipment, OutKind, WorkMode } from './routings'

declare module '../../lists' {
  interface Lists {
    workshops: Workshop
    lines: Line
    lineDispatches: LineDispatch
  }
}

export interface Workshop {
  id: string
  name: string
  mgr: string
  /** Square metres. */
  area: number
  note: string
}

export type LineStatus = '运行' | '待机' | '停机维护'

export interface Line {
  id: string
  name: string
  type: string
  /** It may name a workshop that doesn't exist. */
  wsId: string
  machines: string[]
  /** The name of the person in charge, or "—". */
  leader: string
  team: string
  members: string[]
  /** The capacity of a day, in `unit`. */
  cap: number
  unit: string
  st: LineStatus
  /** A percentage. */
  util: number
  /** Today's output in ten thousands. Only demonstration lines have one. */
  out: number
  /** The number of the work order that it runs, or "—". */
  wo: string
  steps: LineStep[]
  /** What it is making; an idle line has none. */
  cur?: { prod: string; qty: number; done: number; dp: string }
}

export interface LineStep extends Equipment {
  name: string
  /** Units in an hour; 0 when not set. */
  speed: number
  unit: string
  workMode?: WorkMode
  outKind?: OutKind
}

export type Shift = '白班' | '夜班' | '加班'

export interface LineDispatch {
  no: string
  lineId: string
  /** The line's name, the product and its unit as they were at the dispatch. */
  line: string
  prod: string
  unit: string
  rt: string
  qty: number
  /** `done` may pass `plan`. */
  steps: { seq: number; name: string; plan: number; done: number }[]
  members: string[]
  date: string
  shift: Shift
  st: '生产中' | '已完工'
  by: string
  note: string
}
