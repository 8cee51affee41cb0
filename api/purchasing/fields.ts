/*
 * Builds the checks for PNG or JPEG data URLs, with at most three to a list of photos.
 */
import { Type } from '@sinclair/typebox'

const PICTURE = '^data:image/(png|jpeg);base64,.'

export const Photos = (title: string) =>
  Type.Array(Type.String({ pattern: PICTURE, title }), { maxItems: 3, title })

/** Empty while nobody has signed. */
export const Drawn = (title: string) => Type.String({ pattern: `^$|${PICTURE}`, title })
