/** Fire safety: devices that gateways report, rules over their readings, alarms, commands and who is told. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Flag, Id, OneOf, type Saving, Text } from '../../schemas'
import { type AlarmStatus, FIRE_TYPES, type FireType, HANDLINGS, PROTOCOLS, RULE_TYPES } from './labels'

export const NewFireDevice = Type.Object({
  name: Text('设备名称', 60),
  type: OneOf('设备类型', Object.keys(FIRE_TYPES) as FireType[]),
  code: Text('设备编号', 60),
  location: Text('安装位置', 60),
  gateway: Text('网关编号', 60),
  protocol: OneOf('协议', PROTOCOLS),
  unit: Text('单位', 20),
})
export type NewFireDevice = Static<typeof NewFireDevice>

export interface FireDevice extends NewFireDevice {
  id: number
  val1: number | null
  /** Null while the device has told none. */
  battery: number | null
  online: Flag
  /** 1 normal, 2 has an open alarm, 3 reports a fault. */
  status: number
  ctrl: Flag
  ctrl_state: 'on' | 'off'
  /** Whether a command still waits for the gateway's receipt. */
  awaited: Flag
  /** Whether what it reports can raise an alarm: an enabled rule watches its type. 1 for devices that are only switched. */
  watched: Flag
  last_report: string
  demo: Flag
}

export interface FireList {
  list: FireDevice[]
  typeNames: Record<string, string>
  /** Open alarms. */
  pending: number
}

export interface FireDevicesApi {
  'GET /park/fire/list': { data: FireList }
  /** Outside the demonstration company, these figures leave demonstration devices out. */
  'GET /park/fire/stats': {
    data: { total: number; online: number; pending: number; critical: number; alarming: number }
  }
  'POST /park/fire/save': { body: NewFireDevice; data: null }
}

export interface FireDemoApi {
  'POST /park/fire/demo': { data: null }
  'POST /park/fire/demo/clear': { data: null }
}

export const FireCommand = Type.Object({ id: Id, action: OneOf('指令', ['start', 'stop']) })
export type FireCommand = Static<typeof FireCommand>

export interface FireCommandsApi {
  /** Success means that the command waits for the gateway, not that the device has switched. */
  'POST /park/fire/ctrl': { body: FireCommand; data: null }
}

export const FireRuleFields = Type.Object({
  name: Text('规则名称', 60),
  dev_type: OneOf('设备类型', RULE_TYPES),
  op: OneOf('条件', ['gt', 'lt']),
  threshold: Type.Number({ title: '阈值', minimum: -1e9, maximum: 1e9 }),
  level: OneOf('级别', ['warn', 'critical']),
  enabled: Flag,
})
export type FireRuleFields = Static<typeof FireRuleFields>
export type FireRule = FireRuleFields & ById

export interface FireRulesApi {
  'GET /park/fire/rules': { data: { list: FireRule[] } }
  'POST /park/fire/rule/save': { body: Saving<ById, FireRuleFields>; data: ById }
  'POST /park/fire/rule/del': { body: ById; data: null }
}

export interface FireAlarm {
  id: number
  level: string
  status: AlarmStatus
  title: string
  detail: string
  created_at: string
  handler: string
  demo: Flag
}

export const Handling = Type.Object({
  id: Id,
  action: OneOf('处理方式', Object.keys(HANDLINGS) as (keyof typeof HANDLINGS)[]),
})
export type Handling = Static<typeof Handling>

export interface FireAlarmsApi {
  'GET /park/fire/alarms': { data: FireAlarm[] }
  'POST /park/fire/alarm/handle': { body: Handling; data: null }
}

/** Who is told of an alarm. Each robot keeps its address while it is switched off. */
export const FireChannels = Type.Object({
  app: Flag,
  /** Members' names with commas between. Empty means every administrator. */
  targets: Text('接收人', 1000),
  dingtalk: Flag,
  dingtalk_url: Text('钉钉机器人 Webhook 地址', 500),
  wecom: Flag,
  wecom_url: Text('企业微信机器人 Webhook 地址', 500),
})
export type FireChannels = Static<typeof FireChannels>
export type Robot = 'dingtalk' | 'wecom'

export const RobotTest = Type.Object({
  channel: OneOf<Robot>('渠道', ['dingtalk', 'wecom']),
  webhook_url: Text('Webhook 地址', 500),
})

export interface FireChannelsApi {
  /** `robot` is the one in use, or the one that was last set. */
  'GET /park/fire/notify': { data: FireChannels & { robot: Robot } }
  'POST /park/fire/notify/save': { body: Editing<{}, FireChannels>; data: null }
  'POST /park/fire/notify/test': { body: Static<typeof RobotTest>; data: null }
}

export interface FireApi
  extends FireDevicesApi, FireDemoApi, FireCommandsApi, FireRulesApi, FireAlarmsApi, FireChannelsApi {}
