/** The fields that the ledger's bodies share. */
import { type Static, Type } from '@sinclair/typebox'

/** 0 stands for a new record. */
export const Id = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER, title: '编号' })
export const ById = Type.Object({ id: Id })
export type ById = Static<typeof ById>

export const Period = Type.String({ maxLength: 7, title: '期间' })

/** A number, sent as such or as its text, which may be empty. */
export const Typed = (title: string) => Type.Union([Type.Number(), Type.String({ maxLength: 24 })], { title })
