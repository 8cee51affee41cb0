import { type Static, Type } from '@sinclair/typebox'

export const StoredFile = Type.Object({
  /** A data address: `data:image/png;base64,…` */
  data: Type.String({ pattern: '^data:[\\w.+-]+/[\\w.+-]+(;[\\w=.+-]+)*;base64,', title: '文件' }),
  name: Type.Optional(Type.String({ maxLength: 200 })),
  /** The file belongs to a chat message, and goes when that is recalled. */
  chat: Type.Optional(Type.Literal(true)),
})
export type StoredFile = Static<typeof StoredFile>

export interface FilesApi {
  'POST /files': { body: StoredFile; data: { url: string } }
  /** The address itself is the secret: pictures load without a token. */
  'GET /files/:id': { open: true; data: Blob }
}
