/** Saving and deleting the rows of plain master data, such as a catalogue, which needs no action of its own. */
import { type Static, type TObject, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import type { Stamps } from '../../api/lists'
import { refuse, type Right } from '../base/endpoints'
import type { Acting, List } from '../base/lists'
import { audit } from '../messaging/notices'

interface Plain<Row> {
  right: Exclude<Right, 'everyone'>
  /** What the audit log calls a row: "承运商" gives 新增承运商, 编辑承运商 and 删除承运商. */
  what: string
  /** What the audit log says of a row. */
  told(row: Row): string
}

interface Saving<Row, Body extends TObject> extends Plain<Row> {
  /** The fields that a user may set. An edit names the row's key and its `rev` too, so both are optional in it. */
  body: Body
  /** What a new row has beside those fields: its key at least. */
  fresh(change: Acting): Promise<Omit<Row, RequiredKey<Static<Body>>>>
  /** Refuses a row that the schema can't judge, such as one whose name is taken. */
  check?(row: Row, change: Acting): unknown
}

type RequiredKey<Body> = { [Key in keyof Body]-?: undefined extends Body[Key] ? never : Key }[keyof Body]

/** The endpoint that adds a row, or changes the one whose key the body names. It answers the row's key. */
export function saving<Row, Body extends TObject>(
  list: List<Row>,
  { right, what, told, body, fresh, check }: Saving<Row, Body>,
) {
  return {
    right,
    body,
    async run(change: Acting & { body: Static<Body> }) {
      const { [list.key]: key, rev, ...fields } = declared(body, change.body) as Record<PropertyKey, any>
      const before = key ? await list.unchanged(change, key, rev) : await fresh(change)
      // A form can't show a hidden field, so its empty value doesn't mean that the user has cleared it.
      for (const field of key ? list.hiddenFrom(change.session, before as Row) : [])
        if (!Reflect.get(fields, field)) Reflect.deleteProperty(fields, field)
      // The row now holds what a user typed, which is never put into other words.
      const row = { ...before, ...fields, demo: undefined } as Row & Partial<Stamps>
      await check?.(row, change)
      await list.put(change, row)
      await audit(change, `${key ? '编辑' : '新增'}${what}`, told(row))
      return { id: row[list.key] as any }
    },
  }
}

/** The endpoint that deletes the row whose key the body names as `id`. */
export function deleting<Row>(list: List<Row>, { right, what, told }: Plain<Row>) {
  return {
    right,
    body: Type.Object({ id: Type.Union([Type.String({ maxLength: 100 }), Type.Integer()]) }),
    async run(change: Acting & { body: { id: string | number } }) {
      const row = (await list.seen(change, change.body.id)) ?? refuse('这条记录不存在，可能已被删除')
      await list.remove(change, change.body.id)
      await audit(change, `删除${what}`, told(row))
      return null
    },
  }
}

/** A body without the fields that its schema doesn't name. Never spread a body into a row without this. */
export function declared<Schema extends TSchema>(schema: Schema, body: Static<Schema>) {
  return Value.Clean(schema, structuredClone(body)) as Static<Schema>
}
