import { type Static, Type } from '@sinclair/typebox'
import type { ReleaseState } from './states'

export const NewRelease = Type.Object({
  content: Type.String({ minLength: 1, maxLength: 20_000, title: '消息' }),
  kind: Type.Literal('chat'),
  toId: Type.Integer(),
  /** The chat into which an approval delivers the message. */
  ckey: Type.String({ maxLength: 60 }),
})
export type NewRelease = Static<typeof NewRelease>

/** A request to let a message with listed words pass. */
export interface Release {
  id: number
  by: string
  byId: number
  /** The chat's name. */
  to: string
  content: string
  hits: string[]
  at: string
  st: ReleaseState
  decidedBy: string
}

export const ReleaseDecision = Type.Object({ id: Type.Integer(), pass: Type.Boolean() })
export type ReleaseDecision = Static<typeof ReleaseDecision>

export interface ReleasesApi {
  'GET /sens/words': { data: { words: { word: string }[] } }
  'POST /msg/force/request': { body: NewRelease; data: { auditId: number } }
  /** Those that wait come first. */
  'GET /msg/force/list': { data: Release[] }
  'POST /msg/force/decide': { body: ReleaseDecision; data: null }
}
