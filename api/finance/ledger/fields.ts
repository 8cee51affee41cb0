/** The fields that the ledger's bodies share. */
import { Type } from '@sinclair/typebox'

export const Period = Type.String({ maxLength: 7, title: '期间' })

/** A number, sent as such or as its text, which may be empty. */
export const Typed = (title: string) => Type.Union([Type.Number(), Type.String({ maxLength: 24 })], { title })
