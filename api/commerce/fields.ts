/** Fields that several topics of the merchants have. */
import { Type } from '@sinclair/typebox'
import { Id } from '../schemas'

/** A day as YYYY-MM-DD, or none. */
export const DayOrNone = (title: string) =>
  Type.Union([Type.String({ pattern: '^\\d{4}-\\d\\d-\\d\\d$' }), Type.Null()], { title })
/** The shop that its user had in sight. Without it, the one that they work on. */
export const OfShop = Type.Object({ site_id: Type.Optional(Id) })
export const Switch = Type.Integer({ minimum: 0, maximum: 1, title: '状态' })
