/** The fields that most bodies are made of. A field's title names it in the message about bad input. */
import { type Static, type TObject, type TProperties, Type } from '@sinclair/typebox'
import type { Edit } from './edits'

/** A text that may be empty. */
export const Text = (title: string, most = 100) => Type.String({ maxLength: most, title })
/** A text that must be there. */
export const Filled = (title: string, most = 100) => Type.String({ minLength: 1, maxLength: most, title })
/** An amount or a quantity from 0 on. */
export const Figure = (title: string) => Type.Number({ minimum: 0, maximum: 1e9, title })
/** An amount or a quantity above 0. Quantities have six decimals: a kilogram of paint takes 0.0002 吨 of pigment. */
export const Positive = (title: string) => Type.Number({ minimum: 0.000001, maximum: 1e9, title })
export const OneOf = <const Choice extends string>(title: string, choices: readonly Choice[]) =>
  Type.Unsafe<Choice>({ ...Type.String({ title }), enum: choices })
/** A row's id; 0 stands for a row that is yet to be made. */
export const Id = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER, title: '编号' })
/** Yes is 1, no is 0. */
export const Flag = Type.Union([Type.Literal(1), Type.Literal(0)])
export type Flag = Static<typeof Flag>
/** A photo or a signature as a data address. The back end stores it as a file. */
export const Picture = (title: string, most = 3_000_000) =>
  Type.String({ pattern: '^data:image/(png|jpeg|webp);base64,', maxLength: most, title })
export const Mobile = Type.String({ pattern: '^1\\d{10}$', title: '手机号' })
/** A number, sent as such or as the text that was typed, which may be empty. */
export const Typed = (title: string) => Type.Union([Type.Number(), Type.String({ maxLength: 30 })], { title })
/** An amount or a quantity of either sign. */
export const Signed = (title: string) => Type.Number({ minimum: -1e9, maximum: 1e9, title })

/** The month from which a changed fact holds: this one where it is missing. */
export const FromMonth = Type.Optional(
  Type.String({ pattern: '^20\\d\\d-(0[1-9]|1[0-2])$', title: '生效月份' }),
)
/** The day from which it holds, or a month from its beginning. */
export const FromDay = Type.Optional(
  Type.String({ pattern: '^20\\d\\d-(0[1-9]|1[0-2])(-\\d\\d)?$', title: '生效日期' }),
)

/** The bodies of an action on one record. */
export const ById = Type.Object({ id: Id })
export type ById = Static<typeof ById>
export const ByNumber = Type.Object({ no: Filled('单号') })
export type ByNumber = Static<typeof ByNumber>

/** The body of an endpoint that changes the fields of a record: `Editing({ id: Id }, Customer)`. */
export const Editing = <Key extends TProperties, Fields extends TObject>(key: Key, fields: Fields) =>
  Type.Unsafe<Editing<Static<TObject<Key>>, Static<Fields>>>(
    Type.Object({ ...key, was: Type.Object({}, { title: '修改前的内容' }), now: Type.Partial(fields) }),
  )
export type Editing<Key, Fields> = Key & Edit<Fields>

/**
 * The body of an endpoint that adds a record by all its fields, or changes some fields of the one with that key. `added`
 * are the fields of a new record, where these are others.
 */
export const Saving = <Key extends TProperties, Fields extends TObject, Added extends TObject = Fields>(
  key: Key,
  fields: Fields,
  added: TObject = fields,
) =>
  Type.Unsafe<Static<Added> | Editing<Static<TObject<Key>>, Static<Fields>>>({
    type: 'object',
    if: { required: ['now'] },
    // oxlint-disable-next-line unicorn/no-thenable -- the word of JSON Schema
    then: Editing(key, fields),
    else: Type.Object({ ...withoutKey(key), ...added.properties }),
  })
export type Saving<Key, Fields> = Fields | Editing<Key, Fields>

/** What a page from before an upgrade reads when it sends what is no longer taken. */
export const OLD_PAGE = '页面已更新，请刷新后重试'

/** Such a page may send a whole record with its key, which must not become a second one. */
const noKey = Type.Optional(Type.Unsafe<never>({ enum: [0, ''], title: OLD_PAGE }))

/**
 * The body of an action that adds to a figure, such as a payment or a report of work. `seen` has the figure as the form
 * showed it, so that the same event, entered by two people, isn't counted twice.
 */
export const Adding = <Seen extends TProperties, Fields extends TObject>(seen: Seen, fields: Fields) =>
  Type.Unsafe<Adding<Static<TObject<Seen>>, Static<Fields>>>(
    Type.Object({ ...fields.properties, seen: Type.Object(seen, { title: '填写时的内容' }) }),
  )
export type Adding<Seen, Fields> = Fields & { seen: Seen }

/** How far the form knew a list to which the action adds: the version that `GET /lists/newest` answers. */
export const Newest = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER, title: '最新记录' })

const withoutKey = (key: TProperties) => Object.fromEntries(Object.keys(key).map((name) => [name, noKey]))
