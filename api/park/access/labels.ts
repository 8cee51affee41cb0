/** What doors and people can be, as both sides name it. */

/** The brands of door controllers that a user can choose. */
export const BRANDS = {
  hikvision: '海康威视',
  dahua: '大华',
  zkteco: '中控智慧',
  uniview: '宇视',
  generic: '通用/其他',
} as const
export type Brand = keyof typeof BRANDS

export const WAYS = ['刷卡', '人脸识别', '人脸+刷卡', '刷卡+密码', '车牌识别', '二维码'] as const

export const PERSON_TYPES = ['员工', '访客', '外包'] as const

export function doorBrandName(key = '') {
  const labels: Record<string, string> = { ...BRANDS, http: '通用 HTTP' }
  return Object.hasOwn(labels, key) ? labels[key]! : key || '通用'
}

/** Whether the system can call the door's controller, to open the door or to fetch who has passed. */
export const canBeCalled = ({ brand, demo }: { brand: string; demo: number }) =>
  demo === 1 || brand === 'hikvision'

/** The minutes of a visit's escalation while the company has set none. */
export const USUAL_MINUTES = { sms_after_min: 5, wechat_after_min: 15, wait_remind_min: 15 }

interface VisitState {
  colour: string
  /** They are still to come. */
  expected: boolean
  inside: boolean
  /** The visit is history: its host keeps the name of that day. */
  over: boolean
  /** Why the gate lets nobody in with this visit's code; empty where it does. */
  barred: string
}

/** Where a visitor is. */
export const WHEREABOUTS = {
  预约: { colour: 'amber', expected: true, inside: false, over: false, barred: '' },
  在厂: { colour: 'green', expected: false, inside: true, over: false, barred: '该访客已在厂内' },
  已离开: {
    colour: 'gray',
    expected: false,
    inside: false,
    over: true,
    barred: '该访客已离场，通行码已失效',
  },
} as const satisfies Record<string, VisitState>
export type Whereabouts = keyof typeof WHEREABOUTS

interface Decision {
  colour: string
  /** What the host reads, and what the gate reads. */
  host: string
  gate: string
  open: boolean
  welcome: boolean
}

/** What the host has decided. Nobody gets in who isn't welcome. */
export const DECISIONS = {
  0: { colour: 'amber', host: '待确认', gate: '待接待确认', open: true, welcome: false },
  1: { colour: 'green', host: '已同意', gate: '已批准', open: false, welcome: true },
  2: { colour: 'red', host: '已拒绝', gate: '已拒绝', open: false, welcome: false },
} as const satisfies Record<number, Decision>
export type Decided = keyof typeof DECISIONS
