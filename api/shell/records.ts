import { type Static, Type } from '@sinclair/typebox'
import type { Module } from '../modules'

/**
 * The lists that a company shares without a resource of their own. Each names the module whose right it needs;
 * without one, every member of the company reads and writes it.
 */
export const KINDS = {
  leaves: {},
  overtime: {},
  transfers: {},
  quotes: { module: 'erp' },
  assess: { module: 'hr' },
  inspect: { module: 'inspect' },
  abnormal: { module: 'mes' },
} satisfies Record<string, { module?: Module }>
export type Kind = keyof typeof KINDS

const Row = Type.Record(Type.String(), Type.Unknown())

/** Only what changed travels, so two people's entries never wipe each other. */
export const RowChanges = Type.Object({
  kind: Type.Unsafe<Kind>({ type: 'string', enum: Object.keys(KINDS) }),
  /** Tells one set of changes from another: sent again after a lost reply, it is applied only once. */
  once: Type.String({ minLength: 8, maxLength: 100 }),
  rows: Type.Array(
    Type.Object({
      id: Type.String({ minLength: 1, maxLength: 100 }),
      /** The fields that changed; all of them for a new row. */
      set: Row,
      /** What is added to figures that several people change at once. */
      add: Type.Optional(Type.Record(Type.String(), Type.Number())),
      /** The row as every company begins with it; it counts where the back end has none yet. */
      first: Type.Optional(Row),
      /** A new row, and whether it goes before the others or after them. */
      place: Type.Optional(Type.Union([Type.Literal('first'), Type.Literal('last')])),
    }),
    { maxItems: 5000 },
  ),
  gone: Type.Array(Type.String(), { maxItems: 5000 }),
})
export type RowChanges = Static<typeof RowChanges>

export type StoredRow = Record<string, unknown>

export interface RecordsApi {
  /** `?kind=` asks for one list; without it, every list that the caller may read. */
  'GET /biz/store': { data: Partial<Record<Kind, { id: string; row: StoredRow }[]>> }
  /** Answers the changed rows as they now stand. */
  'POST /biz/store': { body: RowChanges; data: { id: string; row: StoredRow }[] }
}
