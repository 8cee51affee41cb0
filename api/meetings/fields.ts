/** Fields that several requests of the meeting centre share. */
import { Type } from '@sinclair/typebox'
import { Id, OneOf } from '../schemas'

export const Ids = Type.Array(Id, { maxItems: 2000 })
export const Decision = Type.Object({ id: Id, action: OneOf('处理', ['ok', 'no']) })
export const MinutesBefore = Type.Integer({ minimum: 0, maximum: 120, title: '提醒时间' })
