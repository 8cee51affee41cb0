import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, OneOf, type Saving, Text } from '../schemas'
import { ROSTER_CLASS } from './choices'

export interface Shift extends Static<typeof ShiftFields> {
  id: number
  /** The employee number; empty where the typed name is nobody's. */
  emp: string
}

export const ShiftFields = Type.Object({
  date: Text('日期', 10),
  bz: Filled('班组', 50),
  /** A name that was typed finds its one bearer; `emp` is who was chosen from the list. */
  who: Text('人员', 50),
  emp: Type.Optional(Text('工号', 20)),
  cls: OneOf('班次', ROSTER_CLASS),
  /** The attendance group whose hours hold for this day; none for the employee's own. */
  group: Type.Optional(Type.Integer({ minimum: 0, title: '考勤组' })),
})
export const ShiftGone = Type.Object({ id: Type.Integer({ title: '排班' }) })

export interface RosterApi {
  /** A worker gets their own crews and the shifts of these; who keeps the records gets all. */
  'GET /hr/shifts': { data: { crews: string[]; shifts: Shift[] } }
  'GET /hr/shift/today': { data: Shift | null }
  'POST /hr/shift/save': { body: Saving<ById, Static<typeof ShiftFields>>; data: { id: number } }
  'POST /hr/shift/del': { body: Static<typeof ShiftGone>; data: null }
}
