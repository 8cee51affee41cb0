/** Fields that several topics of the merchants have. */
import { Type } from '@sinclair/typebox'

/** A day as YYYY-MM-DD, or none. */
export const DayOrNone = (title: string) =>
  Type.Union([Type.String({ pattern: '^\\d{4}-\\d\\d-\\d\\d$' }), Type.Null()], { title })
export const Switch = Type.Integer({ minimum: 0, maximum: 1, title: '状态' })
