/** Fields that the park's request bodies have in common. */
import { Type } from '@sinclair/typebox'

/** The id of a row that is there already: 0 is refused. */
export const StoredId = Type.Integer({ minimum: 1, maximum: Number.MAX_SAFE_INTEGER })
export const ByStoredId = Type.Object({ id: StoredId })
