import { type Static, Type } from '@sinclair/typebox'
import type { Status } from '../approval/documents/record'
import type { Stamps } from '../lists'
import { type ByNumber, type Editing, Filled, OneOf, Text } from '../schemas'
import { FILE_KINDS, type QuotaKey, QUOTAS, TRANSFER_KINDS } from './choices'

/** A record about one person. */
export interface Personal {
  /** The employee number. */
  emp: string
  name: string
  dept: string
}

/** What somebody asks for, and a supervisor decides. Its approval document has the same number. */
interface Request extends Personal {
  no: string
  reason: string
  st: Status
}

export interface Leave extends Omit<Request, 'reason'>, Omit<Static<typeof NewLeave>, 'reason'> {
  /** Only for who keeps their records. Approvers read it on the document. */
  reason?: string
  days: number
}

export interface Overtime extends Request {
  date: string
  hours: number
}

/** Days off for hours of overtime. `hours` tells of which months they were. */
export interface OvertimeExchange {
  id: number
  emp: string
  days: number
  at: string
  hours?: Record<string, number>
}

/** A move from one post to another. */
export interface Transfer extends Request {
  from: string
  to: string
  date: string
  /** The general approval form doesn't ask for it. */
  kind?: (typeof TRANSFER_KINDS)[number]
  by: string
  /** Who filed it; missing in older rows. */
  byId?: number
  /** It was agreed to, and the employee's record doesn't say so yet. */
  toDo?: true
}

/** A paper file that was lent out of the office. */
export interface LentFile extends Omit<Static<typeof NewLoan>, 'emp'> {
  no: string
  name: string
  /** The day on which it came back, or "—". */
  back: string
  st: '调出中' | '已归还'
}

interface LeaveOfPerson extends Personal {
  count: number
  days: number
  waiting: number
}

/** What one person has: days of leave of each kind, and hours of overtime that aren't exchanged yet. */
export interface Balance {
  quota: Record<QuotaKey, { total: number; used: number }>
  credit: number
}

export const NewLeave = Type.Object({
  /** One of the kinds that the approval form offers. */
  type: Filled('请假类型', 40),
  from: Text('开始日期', 10),
  to: Text('结束日期', 10),
  reason: Text('请假事由', 500),
})

export const MOST_HOURS = 1000

export const NewOvertime = Type.Object({
  date: Filled('加班日期', 10),
  hours: Type.Number({ minimum: -MOST_HOURS, maximum: MOST_HOURS, title: '加班时长' }),
  reason: Text('加班事由', 500),
})

export const NewTransfer = Type.Object({
  emp: Filled('员工', 20),
  dept: Text('调入部门', 50),
  pos: Text('调入岗位', 50),
  date: Filled('生效日期', 10),
  kind: OneOf('调岗类型', TRANSFER_KINDS),
  reason: Text('调岗原因', 500),
})

export const Verdict = Type.Object({ no: Filled('单号'), ok: Type.Boolean({ title: '审批结果' }) })
export type Verdict = Static<typeof Verdict>

/** The days of a passed leave that were taken; 0 where somebody came to work after all. */
export const LeaveEnd = Type.Object({
  no: Filled('单号'),
  days: Type.Integer({ minimum: 0, maximum: 366, title: '实际休假天数' }),
})

/** What a passed request for overtime should have said; 0 hours where there was none. */
export const OvertimeDone = Type.Object({
  no: Filled('单号'),
  date: Filled('加班日期', 10),
  hours: Type.Number({ minimum: 0, maximum: MOST_HOURS, title: '加班时长' }),
})

const Days = (kind: string) => Type.Integer({ minimum: 0, maximum: 366, title: `${kind}年度总额` })
export const Totals = Type.Object({
  annual: Days(QUOTAS.annual),
  personal: Days(QUOTAS.personal),
  sick: Days(QUOTAS.sick),
  comp: Days(QUOTAS.comp),
})
export type Totals = Static<typeof Totals>

export const Exchange = Type.Object({ days: Type.Integer({ minimum: 1, maximum: 10_000, title: '天数' }) })

export const NewLoan = Type.Object({
  emp: Filled('员工', 20),
  file: OneOf('档案类型', FILE_KINDS),
  out: Text('调出日期', 10),
  /** The day on which it is expected back. */
  due: Text('预计归还', 10),
  use: Text('用途', 200),
})

/** The request's state after a decision: still 待审批 where its flow has a further level. */
interface Deciding {
  body: Verdict
  data: { st: Request['st'] }
}

export interface RequestsApi {
  /** `?year=` is that of the days of leave: this one without it. */
  'GET /hr/balance': { data: Balance }
  /** The caller's own requests, newest first. */
  'GET /hr/leave/mine': { data: (Leave & Stamps)[] }
  'GET /hr/ot/mine': { data: (Overtime & Stamps)[] }
  /** Who has ever asked for leave, whoever asked last first. */
  'GET /hr/leave/people': { data: LeaveOfPerson[] }
  'POST /hr/leave/submit': { body: Static<typeof NewLeave>; data: Leave }
  'POST /hr/leave/decide': Deciding
  /** Gives back the days of a leave that ended early. */
  'POST /hr/leave/end': { body: Static<typeof LeaveEnd>; data: null }
  'POST /hr/leave/quota': { body: Editing<object, Totals>; data: null }
  'POST /hr/ot/correct': { body: Static<typeof OvertimeDone>; data: null }
  'POST /hr/ot/submit': { body: Static<typeof NewOvertime>; data: Overtime }
  'POST /hr/ot/decide': Deciding
  'POST /hr/ot/exchange': { body: Static<typeof Exchange>; data: Balance }
  'POST /hr/transfer/submit': { body: Static<typeof NewTransfer>; data: Transfer }
  'POST /hr/transfer/decide': Deciding
  /** The employee's record needs no change, or not this one. */
  'POST /hr/transfer/done': { body: ByNumber; data: null }
  'POST /hr/archive/lend': { body: Static<typeof NewLoan>; data: LentFile }
  'POST /hr/archive/return': { body: ByNumber; data: null }
}
