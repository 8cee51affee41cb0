/** Doors, the people who may pass them, their passages, and the key that gateways report with. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Flag, OneOf, type Saving, Text } from '../../schemas'
import { type Brand, BRANDS, PERSON_TYPES, WAYS } from './labels'

export const DoorFields = Type.Object({
  name: Text('门禁点名称', 60),
  code: Text('设备编号', 60),
  location: Text('安装位置', 60),
  brand: OneOf('品牌', Object.keys(BRANDS) as Brand[]),
  way: OneOf('通行方式', WAYS),
  ip: Text('设备 IP', 200),
  port: Type.Integer({ title: '端口', minimum: 1, maximum: 65535 }),
  username: Text('账号', 60),
  /** Empty keeps the stored one. */
  password: Text('密码', 200),
})
export type DoorFields = Static<typeof DoorFields>

export interface Door extends Omit<DoorFields, 'password'> {
  id: number
  online: Flag
  /** Passes today. */
  today: number
  demo: Flag
}

export const PersonFields = Type.Object({
  name: Text('姓名', 60),
  /** The number of the employee who is meant. Without it, the name tells who it is. */
  emp: Type.Optional(Text('员工', 20)),
  dept: Text('部门', 60),
  job_no: Text('工号', 60),
  card_no: Text('卡号', 60),
  phone: Text('手机号', 30),
  person_type: OneOf('类型', PERSON_TYPES),
  /** Whether the authorisation is valid. */
  status: Flag,
})
export type PersonFields = Static<typeof PersonFields>

/** Employees and departments are shown as they are called today. */
export interface Person extends PersonFields {
  id: number
  /** Empty for who is no employee. */
  emp: string
  demo: Flag
}

export interface Passage {
  id: number
  /** YYYY-MM-DD HH:MM:SS */
  at: string
  person_name: string
  person_type: string
  dept: string
  card_no: string
  door_name: string
  direction: 'in' | 'out'
  /** What the door's controller did. */
  result: 'pass' | 'deny'
  /** The card's authorisation had ended. */
  stopped: Flag
  demo: Flag
}

export interface AccessStats {
  doors: number
  online: number
  today: number
  inFactory: number
  deny: number
  /** Whether demonstration doors are counted in these figures. */
  demo: Flag
}

export const Sync = Type.Object({ provider: Text('品牌', 60) })

export const Provider = { provider: Type.Literal('http') }
export const Integration = Type.Object({
  /** Empty switches the gateways off. */
  push_key: Text('网关推送密钥', 128),
})
export type Integration = Static<typeof Integration>

export interface DoorsApi {
  'GET /park/access/stats': { data: AccessStats }
  'GET /park/access/doors': { data: Door[] }
  /** The newest `limit` passages. */
  'GET /park/access/logs': { data: Passage[] }
  'POST /park/access/door/save': { body: Saving<ById, DoorFields>; data: ById }
  'POST /park/access/door/open': { body: ById; data: null }
  /** `failed` tells of each door whose controller gave no records, and why. */
  'POST /park/access/sync': { body: Static<typeof Sync>; data: { total: number; failed: string[] } }
}

export interface PersonsApi {
  'GET /park/access/persons': { data: Person[] }
  'POST /park/access/person/save': { body: Saving<ById, PersonFields>; data: ById }
  'POST /park/access/person/del': { body: ById; data: null }
}

export interface IntegrationApi {
  'GET /park/access/integration': { data: (Integration & { provider: 'http' })[] }
  'POST /park/access/integration/save': { body: Editing<{ provider: 'http' }, Integration>; data: null }
}

export interface AccessDemoApi {
  'POST /park/access/demo': { data: null }
  'POST /park/access/demo/clear': { data: null }
}
