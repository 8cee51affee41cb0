/** The fields that the ledger's bodies share. */
import { Type } from '@sinclair/typebox'

export const Period = Type.String({ maxLength: 7, title: '期间' })
