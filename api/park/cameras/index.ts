/** Cameras on the plant's network or in a camera cloud: stills, streams, pan and tilt, motion and its alarms. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Flag, Id, OneOf, type Saving, Text } from '../../schemas'
import { type Brand, BRANDS, type Cloud, type Direction } from './catalogue'

export const CameraFields = Type.Object({
  name: Text('设备名称', 40),
  brand: OneOf('品牌', Object.keys(BRANDS) as Brand[]),
  access_type: OneOf('接入方式', ['direct', 'ezviz', 'lechange']),
  /** "cloud" for an imported camera. */
  ip: Text('设备 IP', 100),
  port: Type.Integer({ minimum: 0, maximum: 65535, title: '端口' }),
  username: Text('账号', 64),
  /** Empty keeps the stored one. */
  password: Text('密码', 128),
  channel: Type.Integer({ minimum: 1, maximum: 999, title: '通道号' }),
  location: Text('安装位置', 60),
  /** Empty: it follows from the brand. */
  rtsp_url: Type.Optional(Text('RTSP 地址', 500)),
  ai_enabled: Flag,
  device_serial: Text('云平台设备序列号', 64),
})
export type CameraFields = Static<typeof CameraFields>

/** Neither the password nor a secret inside the stream's address comes back. */
export interface Camera extends Required<Omit<CameraFields, 'password'>> {
  id: number
  has_password: boolean
  online: boolean
}

export interface CameraAlarm {
  id: number
  level: string
  /** The picture's address, while it is kept. */
  snapshot?: string
  title: string
  detail: string
  created_at: string
  status: 0 | 1
}

export interface CloudCamera {
  serial: string
  name: string
  online: boolean
  model: string
  channel: number
}

export interface Analysis {
  /** `score` is the share of the picture that has changed, in percent. */
  motion: { detected: boolean; score: number }
  ai?: { persons?: number; error?: string }
}

export const Turn = Type.Object({
  id: Id,
  dir: OneOf<Direction>('方向', ['up', 'down', 'left', 'right']),
})
export const StreamStart = Type.Object({ id: Id, action: Type.Literal('start') })
export const CloudAccess = Type.Object({
  provider: OneOf<Cloud>('云平台', ['ezviz', 'lechange']),
  /** Empty keeps the one stored for this provider. */
  appSecret: Text('密钥', 200),
})
export const CloudFields = Type.Object({ appKey: Text('AppKey', 100) })

interface CloudAccount {
  appKey: string
  /** Whether a secret is stored. */
  configured: boolean
  /** The address of the provider's developer platform. */
  console: string
}

export interface CameraRecordsApi {
  'GET /park/cam/list': { data: { list: Camera[]; unhandled: number } }
  'GET /park/cam/stats': { data: { online: number; total: number; ai: number; alarms: number } }
  'POST /park/cam/save': { body: Saving<ById, CameraFields>; data: ById }
  'POST /park/cam/del': { body: ById; data: null }
}

export interface WatchingApi {
  'GET /park/cam/snapshot': { data: Blob }
  'POST /park/cam/test': { body: ById; data: { snapshot: boolean; rtsp: boolean; msg: string } }
  'POST /park/cam/ptz': { body: Static<typeof Turn>; data: null }
  'POST /park/cam/ai': { body: ById; data: Analysis }
  'POST /park/cam/stream': { body: Static<typeof StreamStart>; data: { url: string } }
  /** A player sends no session, so the key can't be guessed. */
  'GET /park/cam/hls/:key/:file': { open: true; data: Blob }
}

export interface CameraAlarmsApi {
  'GET /park/cam/alarms': { data: CameraAlarm[] }
  'POST /park/cam/alarm/handle': { body: ById; data: null }
  'GET /park/cam/picture/:key': { open: true; data: Blob }
}

export interface CameraCloudsApi {
  /** `provider` is the one that was last set up. */
  'GET /park/cam/cloud/config': { data: { provider: Cloud; accounts: Record<Cloud, CloudAccount> } }
  'POST /park/cam/cloud/config': {
    body: Editing<Static<typeof CloudAccess>, Static<typeof CloudFields>>
    data: null
  }
  'GET /park/cam/cloud/devices': { data: CloudCamera[] }
  'GET /park/cam/cloud/live': { data: { url: string } }
}

export interface CamerasApi extends CameraRecordsApi, WatchingApi, CameraAlarmsApi, CameraCloudsApi {}
