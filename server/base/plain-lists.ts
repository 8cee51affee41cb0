/** Saving and deleting the rows of plain master data, such as a catalogue, which needs no action of its own. */
import { type Static, type TObject, Type } from '@sinclair/typebox'
import { type Edit, isEdit } from '../../api/edits'
import type { Stamps } from '../../api/lists'
import { Saving } from '../../api/schemas'
import { declared, type Readings } from './edits'
import { refuse, type Right, audit } from './endpoints'
import type { Acting, List } from './lists'

interface Plain<Row> {
  right: Exclude<Right, 'everyone'>
  /** What the audit log calls a row: "承运商" gives 新增承运商, 编辑承运商 and 删除承运商. */
  what: string
  /** What the audit log says of a row. */
  describe(row: Row): string
}

interface Saved<Row, Fields extends TObject> extends Plain<Row> {
  /** The fields that a user may set. */
  fields: Fields
  /** What a new row has beside those fields: its key at least. */
  fresh(change: Acting): Promise<Omit<Row, RequiredKey<Static<Fields>>>>
  /** Refuses a row that the schema can't judge, such as one whose name is taken. */
  check?(row: Row, change: Acting): unknown
}

type RequiredKey<Body> = { [Key in keyof Body]-?: undefined extends Body[Key] ? never : Key }[keyof Body]

/** The endpoint that adds a row by its fields, or edits the one whose key the body names as `id`. It answers the row's key. */
export function saving<Row, Fields extends TObject>(
  list: List<Row>,
  { right, what, describe, fields, fresh, check }: Saved<Row, Fields>,
) {
  return {
    right,
    body: Saving({ id: RowKey }, fields),
    async run(change: Acting & { body: Saving<{ id: string | number }, Static<Fields>> }) {
      const row = await typedRow(change, list, fields, () => fresh(change))
      await check?.(row, change)
      await list.put(change, row)
      await audit(change, `${isEdit(change.body) ? '编辑' : '新增'}${what}`, describe(row))
      return { id: row[list.key] as any }
    },
  }
}

/** The row that a form is about: the one whose key the body names, with what its user has changed, or a new one, which also has `fresh`. */
export async function typedRow<Row, Fields extends TObject>(
  change: Acting & { body: Saving<object, Static<Fields>> },
  list: List<Row>,
  fields: Fields,
  fresh: (typed: Static<Fields>) => Promise<Omit<Row, RequiredKey<Static<Fields>>>>,
  readings?: Readings<Row>,
) {
  const { body } = change
  if (isEdit(body)) return list.edited(change, (body as any)[list.key], fields, body as Edit<Row>, readings)
  const typed = declared(fields, body as Static<Fields>)
  return { ...(await fresh(typed)), ...typed } as Row & Partial<Stamps>
}

const RowKey = Type.Union([Type.String({ maxLength: 100 }), Type.Integer()])

/** The endpoint that deletes the row whose key the body names as `id`. */
export function deleting<Row>(list: List<Row>, { right, what, describe }: Plain<Row>) {
  return {
    right,
    body: Type.Object({ id: RowKey }),
    async run(change: Acting & { body: { id: string | number } }) {
      const row = (await list.seen(change, change.body.id)) ?? refuse('这条记录不存在，可能已被删除')
      await list.remove(change, change.body.id)
      await audit(change, `删除${what}`, describe(row))
    },
  }
}
