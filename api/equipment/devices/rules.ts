/** How a device's status moves, and what the screens and the back end both read from a record. */
import { dayText } from '../../times'
import { DEVICE_STATES, type DeviceStatus } from '../states'

export const DEVICE_CATEGORIES = [
  '印刷机',
  '烫金机',
  '模切机',
  '裁切机',
  '装订机',
  '烘干机',
  '风机',
  '其他',
] as const
/** The statuses that the device form can set. */
export const SET_BY_HAND = ['运行', '待机', '停用'] as const
export const LEVELS = ['低', '中', '高'] as const
export const ITEM_RESULTS = ['合格', '异常', '不适用'] as const

interface InState {
  st: DeviceStatus
}
/** A plan, or a device with its point checks. */
interface Planned {
  /** The day on which it is due. */
  next: string
}

export const isUsable = ({ st }: InState) => Boolean(DEVICE_STATES[st].usable)
export const isStopped = ({ st }: InState) => Boolean(DEVICE_STATES[st].stopped)

/** `shelved` is a device that stands sealed or scrapped. `else` holds for every status that isn't named. */
type Moves = Partial<Record<DeviceStatus | 'shelved' | 'else', DeviceStatus | null>>

/** What each event makes of a status. Where the table has null or nothing, the event is not possible. */
const TRANSITIONS = {
  switch: { 运行: '待机', 待机: '运行', 待检: '运行' },
  pass: { shelved: '停用', else: '运行' },
  fault: { shelved: '停用', else: '故障' },
  assign: { shelved: '停用', else: '维修中' },
  repair: { shelved: '停用', else: '运行' },
  shelve: { shelved: null, 停用: null, else: '停用' },
  reactivate: { shelved: '待机', 停用: '待机' },
} satisfies Record<string, Moves>
export type DeviceEvent = keyof typeof TRANSITIONS

/** The device's status after the event; nothing when the event is not possible now. */
export function statusAfter({ st, disposal }: InState & { disposal?: string }, event: DeviceEvent) {
  const moves: Moves = TRANSITIONS[event]
  const from = st === '停用' && disposal ? 'shelved' : st
  return (from in moves ? moves[from] : moves.else) ?? undefined
}

/** Its point check is due. A device that is out of use, or has to be mended first, isn't checked. */
export const isUnchecked = ({ st, next }: InState & Planned) =>
  Boolean(DEVICE_STATES[st].unchecked) || (isUsable({ st }) && next !== '' && next <= dayText())

export function planStatus({ next }: Planned, now = Date.now()) {
  return next < dayText(0, now) ? '已逾期' : next <= dayText(3, now) ? '即将到期' : '正常'
}

export const isDue = (plan: Planned) => planStatus(plan) !== '正常'
