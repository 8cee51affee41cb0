/** What both sides know of office devices: protocols, types, and the steps of a work order. */

export const PROTOCOLS = [
  {
    key: 'tuya',
    name: '涂鸦云',
    scope: '涂鸦生态的灯、开关、插座、窗帘、空调伴侣',
    how: '在「接入设置」填好 AppKey 与 Secret，点「同步涂鸦」自动添加',
  },
  {
    key: 'ewelink',
    name: '易微联',
    scope: '开启 DIY 模式的单路通断器、插座',
    how: '设备开启 DIY 模式后，填写它的局域网 IP',
  },
  {
    key: 'hass',
    name: 'Home Assistant',
    scope: '米家、绿米、华为、博联等已接入 HA 的设备',
    how: '在「接入设置」填好 HA 地址与长期令牌，这里填实体 ID',
  },
  {
    key: 'mqtt',
    name: 'MQTT',
    scope: 'Zigbee / 蓝牙网关、ESPHome、Tasmota',
    how: '在「接入设置」填好 Broker，指令发布到 {前缀}/{ID}/set',
  },
  {
    key: 'modbus_tcp',
    name: 'Modbus TCP',
    scope: '继电器模块、PLC、温湿度变送器',
    how: '填写 ip:port/从站/寄存器，开关向该保持寄存器写 1 或 0',
  },
  {
    key: 'http_gw',
    name: 'HTTP 网关',
    scope: '485 / Zigbee 网关、ESP32',
    how: '在「接入设置」填好网关地址，这里填网关内的设备编号',
  },
  { key: 'demo', name: '演示', scope: '没有真实设备时试用', how: '演示设备只模拟状态，不会控制任何真实设备' },
] as const
/**
 * The union of the `key` values above. An entry added to the list widens it, which works only
 * while the list stays `as const`.
 */
export type Protocol = (typeof PROTOCOLS)[number]['key']

export const TYPES = [
  { key: 'switch', name: '智能开关' },
  { key: 'light', name: '智能灯光' },
  { key: 'multi_switch', name: '多键面板' },
  { key: 'socket', name: '智能插座' },
  { key: 'curtain', name: '智能窗帘' },
  { key: 'ac', name: '智能空调' },
  { key: 'fan', name: '风扇' },
  { key: 'projector', name: '投影仪' },
  { key: 'lock', name: '智能门锁' },
  { key: 'sensor', name: '传感器' },
  { key: 'camera', name: '摄像头' },
] as const
export type DeviceType = (typeof TYPES)[number]['key']

/**
 * One flat list for all types of device: nothing here ties an action to the types that understand
 * it.
 */
export const ACTIONS = [
  'on',
  'off',
  'bright',
  'ct',
  'key',
  'speed',
  'pos',
  'stop',
  'temp',
  'mode',
  'lock',
] as const
export type Action = (typeof ACTIONS)[number]

export const MODES = { cool: '制冷', heat: '制热', fan: '送风', dry: '除湿' } as const
export type Mode = keyof typeof MODES

/**
 * The compiler takes any text in `next` and doesn't compare it with the table's keys, so a name
 * there must be spelled exactly like its state.
 */
interface TicketState {
  colour: string
  /** Somebody still has to do something. */
  open: boolean
  /** Where the work order may go from here. */
  next: readonly string[]
}

/**
 * Work orders only move forward. 待处理 may skip 处理中 and go straight to 已解决 or 已关闭, while those two
 * lead nowhere. No `next` names 待处理, and `TicketMove` doesn't accept it either. A state is open
 * exactly when it has a next one, so a new entry should keep `open` and `next` in step.
 */
export const TICKET_STATES = {
  待处理: { colour: 'amber', open: true, next: ['处理中', '已解决', '已关闭'] },
  处理中: { colour: 'amber', open: true, next: ['已解决', '已关闭'] },
  已解决: { colour: 'green', open: false, next: [] },
  已关闭: { colour: 'gray', open: false, next: [] },
} as const satisfies Record<string, TicketState>
export type TicketStatus = keyof typeof TICKET_STATES

export const TUYA_CONSOLE = 'https://platform.tuya.com'
