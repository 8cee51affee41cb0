/** What stands in for a punch once a supervisor agrees: a field punch, and a fix card for a missed one. */
import { type Static, Type } from '@sinclair/typebox'
import type { Status } from '../approval/documents/record'
import type { Stamps } from '../lists'
import { Filled, OneOf, Picture, Text } from '../schemas'
import { FIELD_TYPES, FIX_PERIODS, PUNCH_KINDS } from './choices'
import type { Personal, Verdict } from './requests'
import type { FieldPunchState } from './states'

export interface FieldPunch extends Personal, Omit<Static<typeof NewFieldPunch>, 'unlocated' | 'picture'> {
  no: string
  date: string
  hm: string
  /** The day of the shift that it counts for. */
  day: string
  /** The photo's address. */
  photoUrl?: string
  st: FieldPunchState
  /** Who is asked to confirm it; afterwards, who decided. */
  approver: string
  approverId: number
  at: string
  anomaly: string[]
}

export interface FixCard extends Personal, Static<typeof NewFixCard> {
  id: string
  st: Status
}

export const NewFieldPunch = Type.Object({
  reason: Text('外勤事由', 500),
  type: OneOf('外勤类型', FIELD_TYPES),
  kind: OneOf('打卡类型', PUNCH_KINDS),
  loc: Text('位置', 200),
  /** The device couldn't tell its position, and `loc` is the plant's. */
  unlocated: Type.Boolean({ title: '定位状态' }),
  /** The photo's file name. */
  photo: Filled('现场照片', 200),
  picture: Picture('现场照片'),
})

export const FieldVerdict = Type.Object({
  no: Filled('单号'),
  ok: Type.Boolean({ title: '确认结果' }),
  op: Text('确认意见', 500),
})

export const NewFixCard = Type.Object({
  date: Filled('补卡日期', 10),
  period: OneOf('补卡时段', FIX_PERIODS),
  reason: Text('补卡原因', 500),
})

/** What a passed fix card should have said. Without a day, no punch was missing. */
export const FixedCard = Type.Object({
  id: Filled('单号'),
  date: Text('补卡日期', 10),
  period: OneOf('补卡时段', FIX_PERIODS),
})

export interface PunchRequestsApi {
  'POST /att/field/submit': { body: Static<typeof NewFieldPunch>; data: FieldPunch }
  'GET /att/field/mine': { data: FieldPunch[] }
  /** Those that the caller may confirm, newest first. */
  'GET /att/field/waiting': { data: FieldPunch[] }
  /** `?no=` */
  'GET /att/field/one': { data: FieldPunch & { mayConfirm: boolean } }
  'POST /att/field/decide': { body: Static<typeof FieldVerdict>; data: null }
  'GET /att/fix/mine': { data: (FixCard & Stamps)[] }
  'POST /att/fix/submit': { body: Static<typeof NewFixCard>; data: FixCard }
  'POST /att/fix/decide': { body: Verdict; data: Pick<FixCard, 'st'> }
  'POST /att/fix/correct': { body: Static<typeof FixedCard>; data: null }
}
