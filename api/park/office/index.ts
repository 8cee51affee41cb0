/** Smart-office devices, which the store edition shows too: control, integrations, assets and work orders. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Id, OneOf, type Saving, Text } from '../../schemas'
import {
  type Action,
  ACTIONS,
  type DeviceType,
  type Mode,
  type Protocol,
  PROTOCOLS,
  type TicketStatus,
  TYPES,
} from './catalogue'
import type { Warranty } from './warranty'

/**
 * One shape serves lamps, curtains, air conditioners and locks, so each field is optional. A
 * missing field is not the same as `false` or 0: a lamp without `on` has an unknown state, not a
 * dark one.
 */
export interface DeviceState {
  on?: boolean
  bright?: number
  /** Colour temperature in kelvin. */
  ct?: number
  keys?: { name: string; on: boolean }[]
  speed?: number
  /** A curtain's position: 100 is open. */
  pos?: number
  temp?: number
  mode?: Mode
  locked?: boolean
  hum?: number
  battery?: number
  /** The last command went out, but the device didn't say that it obeyed. */
  unconfirmed?: boolean
}

/**
 * `name`, `type`, `room` and `protocol` come from the fields that are saved. `dp_map` and `mine`
 * are left out, so a form that edits a device can't show the stored mapping.
 */
export interface OfficeDevice extends Omit<DeviceFields, 'dp_map' | 'mine'> {
  id: number
  /** Empty for people who may not edit devices. */
  dev_id: string
  online: boolean
  /** 0 for a public device. */
  owner_id: number
  owner_name: string
  claimable: 0 | 1
  state: DeviceState
}

export interface Scene {
  id: number
  name: string
  icon: string
}

export interface DeviceLog {
  device_name: string
  action: string
  value: string
  src: string
  /** "ok", or what went wrong. */
  result: string
  created_at: string
}

/**
 * The form sends months and price as the texts that were typed, so both are taken out of
 * `AssetFields` and declared again as numbers. `Warranty` adds the end, the status and the days
 * left, which `warrantyOf` works out from the purchase date, the months and today.
 */
export interface Asset extends Warranty, Omit<AssetFields, 'warranty_months' | 'price'> {
  id: number
  name: string
  room: string
  warranty_months: number
  price: number
}

export interface Ledger {
  stats: { total: number; totalValue: number; expiring: number; expired: number }
  list: Asset[]
}

export interface Board {
  rate: number
  real: number
  demo: number
  online: number
  offline: number
  claimable: number
  personal: number
  total: number
  byProto: Record<string, number>
  byRoom: Record<string, number>
  /**
   * Unlike the two records above, this one needs an entry for each of the four states, also where
   * the count is 0.
   */
  tickets: Record<TicketStatus, number>
  assets: { expiring: number; expired: number; value: number }
}

/**
 * The id of the device that a new work order names is replaced here by the device's name and room.
 */
export interface Ticket extends Omit<NewTicket, 'device_id'> {
  id: number
  status: TicketStatus
  device_name: string
  room: string
  reporter_id: number
  reporter_name: string
  created_at: string
  handle_note: string
  handler: string
}

type Secrets = 'tuya_secret' | 'hass_token' | 'mqtt_pass' | 'http_token'

/**
 * The four secrets are taken out of what was saved. For three of them a flag tells whether one is
 * stored, and Tuya's also has a mask; `mqtt_pass` has neither. A secret added to
 * `IntegrationsFields` must be added to `Secrets` too, or it becomes part of this reply.
 */
export interface Integrations extends Omit<IntegrationsFields, Secrets> {
  tuya_secret_set: boolean
  tuya_secret_mask: string
  /** The address of Tuya's developer platform. */
  tuya_console: string
  hass_token_set: boolean
  http_token_set: boolean
}

/**
 * `value` and `key` are optional whatever the action is: a body with `bright` and no value fits
 * the schema. Code that carries out a command therefore has to expect either to be missing, and a
 * value to be a number, a text or a boolean.
 */
export const Control = Type.Object({
  id: Id,
  action: OneOf<Action>('操作', ACTIONS),
  value: Type.Optional(Type.Union([Type.Number(), Text('数值', 20), Type.Boolean()], { title: '数值' })),
  key: Type.Optional(Type.Integer({ minimum: 0, maximum: 99, title: '按键' })),
})
export type Control = Static<typeof Control>

/**
 * The types and protocols that are accepted come from the catalogue's lists, so an entry added
 * there passes here without another change.
 */
export const DeviceFields = Type.Object({
  name: Text('设备名称', 40),
  type: OneOf<DeviceType>(
    '设备类型',
    TYPES.map(({ key }) => key),
  ),
  room: Text('区域', 20),
  protocol: OneOf<Protocol>(
    '接入协议',
    PROTOCOLS.map(({ key }) => key),
  ),
  dev_id: Text('设备 ID', 200),
  /** Empty keeps the stored one. */
  dp_map: Type.Optional(Text('DP 映射', 2000)),
  /** A new device becomes the caller's personal one. */
  mine: Type.Optional(Type.Boolean()),
})
export type DeviceFields = Static<typeof DeviceFields>

/**
 * An empty code is refused by the schema, as is one of more than 100 characters.
 */
export const Claim = Type.Object({ code: Type.String({ minLength: 1, maxLength: 100, title: '绑定码' }) })

/** An empty secret keeps the stored one. */
export const IntegrationsFields = Type.Object({
  tuya_appkey: Text('AppKey', 100),
  tuya_secret: Text('Secret', 200),
  tuya_region: Type.String({ pattern: '^(cn|us|eu|in)$', title: '数据中心（cn / us / eu / in）' }),
  hass_base: Text('HA 地址', 200),
  hass_token: Text('长期令牌', 1000),
  mqtt_url: Text('Broker 地址', 200),
  mqtt_user: Text('用户名', 100),
  mqtt_pass: Text('密码', 200),
  mqtt_prefix: Text('主题前缀', 100),
  http_base: Text('网关地址', 200),
  http_token: Text('网关 Token', 1000),
})
export type IntegrationsFields = Static<typeof IntegrationsFields>

/**
 * Only three of the catalogue's seven protocols can be tested this way.
 */
export const ProtocolTest = Type.Object({ protocol: OneOf('协议', ['tuya', 'hass', 'mqtt']) })
export type ProtocolTest = Static<typeof ProtocolTest>

/** Everything as it was typed; an empty text clears the value. */
export const AssetFields = Type.Object({
  buy_date: Text('购买日期', 10),
  warranty_months: Text('保修月数', 20),
  price: Text('单价', 20),
  vendor: Text('供应商', 60),
  sn: Text('序列号', 60),
  location: Text('安装位置', 60),
  remark: Text('备注', 200),
})
export type AssetFields = Static<typeof AssetFields>

/**
 * Neither a status nor a reporter is part of the body; both appear only in `Ticket`.
 */
export const NewTicket = Type.Object({
  device_id: Id,
  title: Text('故障描述', 100),
  content: Text('详细说明', 1000),
  level: OneOf('紧急程度', ['低', '中', '高']),
})
export type NewTicket = Static<typeof NewTicket>

/**
 * The schema knows the state that is asked for but not the present one. Whether the move is
 * allowed depends on `next` in `TICKET_STATES`: 已解决 fits here, yet a work order that is 已关闭 may
 * not go there.
 */
export const TicketMove = Type.Object({
  id: Id,
  status: OneOf('状态', ['处理中', '已解决', '已关闭']),
  note: Text('说明', 500),
})
export type TicketMove = Static<typeof TicketMove>

/**
 * Each key joins the HTTP method and the path; `body` is the type of the request and `data` that
 * of the reply.
 */
export interface DevicesApi {
  'GET /home/devices': { data: OfficeDevice[] }
  'GET /home/protocols': { data: { protocols: typeof PROTOCOLS; types: typeof TYPES } }
  'POST /home/device/save': { body: Saving<ById, DeviceFields>; data: ById }
  'POST /home/device/del': { body: ById; data: null }
  /** `url` is a bare path where the operator has named no origin. */
  'POST /home/device/qr': {
    body: ById
    data: { name: string; owner_id: number; owner_name: string; url: string }
  }
  'POST /home/device/claim': { body: Static<typeof Claim>; data: { name: string } }
  'POST /home/device/unclaim': { body: ById; data: null }
}

/**
 * A command or a scene can succeed with a reservation: `warn` then comes beside the normal data,
 * so a caller that looks only at success misses it.
 */
export interface ControlApi {
  'POST /home/ctrl': { body: Control; data: { state: DeviceState; online: boolean; warn?: string } }
  'GET /home/scenes': { data: Scene[] }
  'POST /home/scene/run': { body: ById; data: { count: number; warn?: string } }
  'GET /home/logs': { data: DeviceLog[] }
}

export interface DemoDevicesApi {
  'POST /home/demo': { data: { created: number } }
  'POST /home/store/demo': { data: { created: number } }
}

/**
 * The outcome of a protocol test is in `ok` and `msg` within the data, so a reply that arrives
 * doesn't yet mean that the test passed.
 */
export interface IntegrationsApi {
  'GET /home/config': { data: Integrations }
  'POST /home/config/save': { body: Editing<{}, IntegrationsFields>; data: null }
  'POST /home/proto/test': { body: ProtocolTest; data: { ok: boolean; msg: string } }
  'POST /home/tuya/sync': { data: { total: number; added: number } }
  'GET /home/tuya/authcode': { data: { code: string; expire: number } }
}

export interface AssetsApi {
  'GET /home/assets': { data: Ledger }
  'POST /home/asset/save': { body: Editing<ById, AssetFields>; data: null }
  'GET /home/board': { data: Board }
}

/**
 * Both writes answer null, so a caller learns a new work order's id or state only by reading the
 * list again.
 */
export interface TicketsApi {
  'GET /home/tickets': { data: Ticket[] }
  'GET /home/ticket/stats': { data: Record<TicketStatus, number> }
  'POST /home/ticket/create': { body: NewTicket; data: null }
  'POST /home/ticket/handle': { body: TicketMove; data: null }
}

/**
 * If two of these parts declared the same route with different types, this line would no longer
 * compile.
 */
export interface OfficeApi
  extends DevicesApi, ControlApi, DemoDevicesApi, IntegrationsApi, AssetsApi, TicketsApi {}
