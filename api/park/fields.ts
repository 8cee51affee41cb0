/** Fields that the park's request bodies have in common. */
import { type Static, Type } from '@sinclair/typebox'

export const Id = Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER })
export const ById = Type.Object({ id: Id })
export type ById = Static<typeof ById>
