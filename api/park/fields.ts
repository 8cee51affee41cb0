/** Fields that the park's request bodies have in common. */
import { type Static, Type } from '@sinclair/typebox'

export const Id = Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER })
export const ById = Type.Object({ id: Id })
export type ById = Static<typeof ById>

/** Yes is 1, no is 0. */
export const Flag = Type.Union([Type.Literal(1), Type.Literal(0)])
export type Flag = Static<typeof Flag>

/** A text that may be empty. */
export const text = (title: string, maxLength = 60) => Type.String({ title, maxLength })

/** One of these texts. */
export const oneOf = <const Key extends string>(title: string, keys: readonly Key[]) =>
  Type.Unsafe<Key>({ type: 'string', enum: keys, title })
