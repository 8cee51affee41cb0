/** The fields that most bodies are made of. A field's title names it in the message about bad input. */
import { type Static, Type } from '@sinclair/typebox'

/** A text that may be empty. */
export const Text = (title: string, most = 100) => Type.String({ maxLength: most, title })
/** A text that must be there. */
export const Filled = (title: string, most = 100) => Type.String({ minLength: 1, maxLength: most, title })
/** An amount or a quantity from 0 on. */
export const Figure = (title: string) => Type.Number({ minimum: 0, maximum: 1e9, title })
/** An amount or a quantity above 0. */
export const Positive = (title: string) => Type.Number({ minimum: 0.001, maximum: 1e9, title })
export const OneOf = <const Choice extends string>(title: string, choices: readonly Choice[]) =>
  Type.Unsafe<Choice>({ ...Type.String({ title }), enum: choices })
/** A row's id; 0 stands for a row that is yet to be made. */
export const Id = Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER, title: '编号' })
/** Yes is 1, no is 0. */
export const Flag = Type.Union([Type.Literal(1), Type.Literal(0)])
export type Flag = Static<typeof Flag>
export const Mobile = Type.String({ pattern: '^1\\d{10}$', title: '手机号' })
/** An amount or a quantity of either sign. */
export const Signed = (title: string) => Type.Number({ minimum: -1e9, maximum: 1e9, title })

/** The bodies of an action on one record. */
export const ById = Type.Object({ id: Id })
export type ById = Static<typeof ById>
export const ByNumber = Type.Object({ no: Filled('单号') })
export type ByNumber = Static<typeof ByNumber>
