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

/** The body of an action on one record. */
export const ByNumber = Type.Object({ no: Filled('单号') })
export type ByNumber = Static<typeof ByNumber>
