/** What the back end copies from a company's DingTalk. */
import { type Static, Type } from '@sinclair/typebox'
import { Filled, Text } from '../schemas'

/** An empty `corpId` and a missing secret keep the stored ones. */
export const DingConfig = Type.Object({
  corpId: Text('CorpId'),
  appkey: Filled('AppKey'),
  appsecret: Type.Optional(Text('AppSecret', 200)),
})

export const Days = (most: number) =>
  Type.Object({ days: Type.Integer({ minimum: 1, maximum: most, title: '天数' }) })

export interface DingApproval {
  title: string
  processName: string
  status: string
  createTime: string
  finishTime: string
  /** A value is often JSON: a list of files, of picture addresses or of further fields. */
  formValues: { name: string; value: string }[]
  operations: { type: string; result: string; time: string; remark: string }[]
}

export interface DingFile {
  fileId?: string
  fileName?: string
  fileSize?: number | string
  /** The address at DingTalk. */
  downloadUri?: string
  /** The back end's own copy. */
  localUrl?: string
}

export interface DingPunch {
  userName: string
  userCheckTime: number
  checkType: string
  timeResult: string
  location: string
}

export interface DingTalkApi {
  'POST /ding/config': { body: Static<typeof DingConfig>; data: null }
  'POST /ding/sync': { data: { depts: number; added: number; updated: number } }
  'POST /ding/approval/sync': { body: { days: number }; data: { templates: number; saved: number } }
  'POST /ding/attendance/sync': { body: { days: number }; data: { users: number; saved: number } }
  /** The newest thousand. */
  'GET /biz/approval': { data: DingApproval[] }
  /** The last seven days. */
  'GET /biz/attendance': { data: DingPunch[] }
}
