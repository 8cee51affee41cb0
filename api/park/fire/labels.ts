/** The kinds of fire devices, and how their state and their reading are told. */

/** The short label, and the one that the form offers. */
export const FIRE_TYPES = {
  smoke: ['烟感', '烟感探测器'],
  temp: ['温感', '温感探测器'],
  gas: ['燃气', '燃气报警器'],
  hydrant: ['消火栓', '消火栓'],
  water: ['水池', '消防水池'],
  pump: ['消防泵', '消防泵'],
  sprinkler: ['喷淋', '喷淋系统'],
  fan: ['排烟风机', '排烟风机'],
  curtain: ['防火卷帘', '防火卷帘'],
  broadcast: ['消防广播', '消防广播'],
  alarm: ['声光报警', '声光报警器'],
  manual: ['手报', '手动报警按钮'],
  host: ['消防主机', '消防主机'],
} as const
export type FireType = keyof typeof FIRE_TYPES

export const TYPE_NAMES: Record<string, string> = Object.fromEntries(
  Object.entries(FIRE_TYPES).map(([key, [short]]) => [key, short]),
)

/** The types whose readings a rule can watch. */
export const RULE_TYPES = ['smoke', 'temp', 'gas', 'hydrant', 'water', 'pump'] as const

/** These tell of a fire itself, so whoever is near may be in danger. The others tell what firefighters would lack. */
export const isDetector = (type: string) => ['smoke', 'temp', 'gas', 'manual'].includes(type)

/** How a device is wired to its gateway. The back end hears every gateway by HTTP. */
export const PROTOCOLS = ['http', 'mqtt', 'modbus', 'lora', 'nbiot', '485'] as const

export const LEVELS = { warn: '重要', critical: '紧急' } as const
export const OPS = { gt: '>', lt: '<' } as const

export function isSwitchable(type: string) {
  return ['pump', 'fan', 'curtain', 'broadcast', 'alarm'].includes(type)
}

/** An offline device is offline, whatever it said last. */
export function fireStatusOf({ online, status }: { online: number; status: number }) {
  if (online !== 1) return { text: '离线', colour: 'gray' } as const
  if (status === 2) return { text: '告警', colour: 'red' } as const
  if (status === 3) return { text: '故障', colour: 'amber' } as const
  return { text: '正常', colour: 'green' } as const
}

export function runningText({ ctrl_state }: { ctrl_state: string }) {
  return ctrl_state === 'on' ? '运行中' : '停止'
}

export function readingText(device: { type: string; val1: number | null; unit: string; ctrl_state: string }) {
  if (device.val1 === null) return '—'
  return isSwitchable(device.type) ? runningText(device) : `${device.val1}${device.unit}`
}

/** What people made of an alarm. The database knows the open ones by their number, which is below 2. */
export const ALARM_STATES = {
  0: { name: '待确认', open: true },
  1: { name: '已确认', open: true },
  2: { name: '已处置', open: false },
  3: { name: '误报', open: false },
} as const satisfies Record<number, { name: string; open: boolean }>
export type AlarmStatus = keyof typeof ALARM_STATES

/** What each way of handling an alarm makes of it. */
export const HANDLINGS = { confirm: 1, resolve: 2, false: 3 } as const satisfies Record<string, AlarmStatus>
