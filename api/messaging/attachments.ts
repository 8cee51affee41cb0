import { type Static, Type } from '@sinclair/typebox'
import { Filled, Text } from '../schemas'

/** The address that `POST /files` answered. */
export const FileAddress = Type.String({ pattern: '^/api/files/[\\w-]+$', title: '文件' })

/** A file that an announcement or a post carries. Its size is in words. */
export const Attached = Type.Object({ name: Filled('文件名', 200), url: FileAddress, size: Text('大小', 30) })
export type Attached = Static<typeof Attached>
export const Attachments = Type.Array(Attached, { maxItems: 100, title: '附件' })

/** Names the wanted state, so that a tap on a stale screen doesn't do the opposite. */
export const Switch = Type.Object({ id: Type.Integer(), on: Type.Boolean() })
export type Switch = Static<typeof Switch>
