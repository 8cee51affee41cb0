import { type Static, Type } from '@sinclair/typebox'
import type { ById } from '../schemas'

export interface Backup {
  id: number
  /** In UTC, as `new Date` reads it. */
  created_at: string
  /** Bytes that it takes on the back end. */
  size: number
  note: string
}

export const NewBackup = Type.Object({
  /** The JSON text of the device's entries, each key with its text. */
  data: Type.String({ minLength: 2, title: '备份内容' }),
  note: Type.String({ maxLength: 100, title: '备注' }),
})
export type NewBackup = Static<typeof NewBackup>

/** A backup holds a device's whole store, so it is only ever its maker's, within the company it was made in. */
export interface BackupsApi {
  'GET /backup/list': { data: { list: Backup[]; usedMb: number; quotaMb: number } }
  'POST /backup/upload': { body: NewBackup; data: { rawSize: number; size: number } }
  /** `?id=` names the backup. */
  'GET /backup/download': { data: { data: string } }
  'POST /backup/delete': { body: ById; data: null }
}
