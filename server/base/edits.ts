/** Edits of records by several people at once: each changes only what its user has changed. */
import { type Static, type TObject, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import { type Edit, saysSame } from '../../api/edits'
import { figureText } from '../../api/money'
import { Refusal, refuse } from './refusal'

/** How a user reads a field's value, where the value itself says nothing to them: `{ deptId: (id) => nameOf(id) }`. */
export type Readings<Row> = { [Field in keyof Row]?: (value: any) => string | undefined }

/**
 * The row with what the user changed; `fields` is the schema of what may be changed. Where somebody else has changed
 * one of these very fields since the form was opened, it refuses and names the field with its new value.
 */
export function edited<Row extends object>(
  fields: TObject,
  row: Row,
  { was, now }: Edit<NoInfer<Row>>,
  readings: Readings<Row> = {},
): Row {
  const names = Object.keys(fields.properties).filter((name) => name in was || name in now) as (keyof Row &
    string)[]
  const stands: Partial<Row> = {}
  for (const name of names) {
    const [before, after] = [was, now].map((values) => Reflect.get(values, name))
    // A form may show a usual value where nothing has been entered. A 0, a "no" and an emptied list were entered.
    const isUnsaid = !(String(row[name] ?? '').trim() || Array.isArray(row[name]))
    if (!isUnsaid && !saysSame(row[name], before) && !saysSame(row[name], after)) stands[name] = row[name]
  }
  refuseMoved(fields, stands, readings)

  const next: Row = { ...row, ...declared(Type.Partial(fields), now) }
  for (const name of names) {
    if (name in now) continue
    if (fields.required?.includes(name)) refuse(`请填写${fields.properties[name]!.title ?? name}`)
    Reflect.deleteProperty(next, name)
  }
  return next
}

/** Names the first of the fields that somebody else has changed, with its new value. */
function refuseMoved<Row extends object>(fields: TObject, stands: Partial<Row>, readings: Readings<Row>) {
  const [first] = Object.keys(stands) as (keyof Row & string)[]
  if (!first) return
  const title = fields.properties[first]!.title ?? first
  const value = readings[first] ? readings[first](stands[first]) : readable(stands[first])
  const changed = value ? `刚被其他人改为「${value}」` : '刚被其他人修改过'
  throw new Refusal(`「${title}」${changed}，请核对后再保存`, 200, stands)
}

/** The figures to which an action adds. `why` says what has moved them, where their new value tells little. */
export type Stood<Seen> = Seen & { why?: string }

/** Refuses an action whose figures have moved since its form was opened. Sent once more, it is meant. */
export function refuseUnseen(fields: TObject, { why, ...stood }: Stood<object>, seen: object) {
  const figures = Object.entries<number>(stood)
  const moved = figures.filter(([name, now]) => !saysSame(now, Reflect.get(seen, name)))
  const [first] = moved
  if (!first) return
  const [name, now] = first
  // With the old and the new figure, the user can see whether it was the same event.
  const change = `从 ${figureText(Reflect.get(seen, name))} 变为 ${figureText(now)}`
  const message = why ?? `「${fields.properties[name]!.title}」刚${change}`
  throw new Refusal(`${message}，请核对后再提交`, 200, Object.fromEntries(moved))
}

const readable = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).slice(0, 40) : undefined

/** A body without the fields that its schema doesn't name. Never spread a body into a row without this. */
export function declared<Schema extends TSchema>(schema: Schema, body: Static<Schema>) {
  return Value.Clean(schema, structuredClone(body)) as Static<Schema>
}

/**
 * The record with its texts as they are stored. What a user has emptied is stored empty, and a 0 is stored as 0: a preset
 * belongs into the form, where it is read before saving.
 */
export function trimmed<Row extends object>(row: Row): Row {
  const entries = Object.entries(row).map(([name, value]) => [
    name,
    typeof value === 'string' && name !== 'password' ? value.trim() : value,
  ])
  return Object.fromEntries(entries)
}
