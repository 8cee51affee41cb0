import { Type } from '@sinclair/typebox'

/** A figure whose sign a rule judges, so that the refusal has the form's own words. */
export const Signed = (title: string) => Type.Number({ minimum: -1e9, maximum: 1e9, title })

const PICTURE = '^data:image/(png|jpeg);base64,.'

export const Photos = (title: string) =>
  Type.Array(Type.String({ pattern: PICTURE, title }), { maxItems: 3, title })

/** Empty while nobody has signed. */
export const Drawn = (title: string) => Type.String({ pattern: `^$|${PICTURE}`, title })
