import { type Static, Type } from '@sinclair/typebox'
import { Filled, OneOf, Text } from '../schemas'
import { ROSTER_CLASS } from './choices'

declare module '../lists' {
  interface Lists {
    shifts: Shift
  }
}

export interface Shift {
  id: number
  /** YYYY-MM-DD */
  date: string
  /** The crew. */
  bz: string
  who: string
  /** The employee number; empty where the typed name isn't exactly one employee's. */
  emp: string
  cls: (typeof ROSTER_CLASS)[number]
}

export const ShiftEdit = Type.Object({
  id: Type.Optional(Type.Integer({ title: '排班' })),
  date: Text('日期', 10),
  bz: Filled('班组', 50),
  who: Text('人员', 50),
  cls: OneOf('班次', ROSTER_CLASS),
})
export const ShiftGone = Type.Object({ id: Type.Integer({ title: '排班' }) })

export interface RosterApi {
  /** A worker gets the rows of their own crews. */
  'GET /hr/shifts': { data: (Shift & { no: number })[] }
  'GET /hr/shift/today': { data: Shift | null }
  'POST /hr/shift/save': { body: Static<typeof ShiftEdit>; data: { id: number } }
  'POST /hr/shift/del': { body: Static<typeof ShiftGone>; data: null }
}
