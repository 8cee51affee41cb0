/** Fields that several requests of the meeting centre share. */
import { Type } from '@sinclair/typebox'
import { Id } from '../schemas'

export const Ids = Type.Array(Id, { maxItems: 2000 })
export const Decision = Type.Object({ id: Id, action: Type.Union([Type.Literal('ok'), Type.Literal('no')]) })
export const MinutesBefore = Type.Integer({ minimum: 0, maximum: 120, title: '提醒时间' })
