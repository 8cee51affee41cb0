/** What each state of devices, repairs, inspections and patrols means. */
type Tone = 'amber' | 'blue' | 'gray' | 'green' | 'red'

interface Device {
  tone: Tone
  runs?: true
  /** It runs, or could at once. */
  usable?: true
  /** Its point check is overdue. */
  unchecked?: true
  /** A fault or a repair keeps it from working. */
  stopped?: true
}
export type DeviceStatus = '运行' | '待机' | '待检' | '故障' | '维修中' | '停用'
export const DEVICE_STATES: Record<DeviceStatus, Device> = {
  运行: { tone: 'blue', usable: true, runs: true },
  待机: { tone: 'gray', usable: true },
  待检: { tone: 'amber', usable: true, unchecked: true },
  故障: { tone: 'red', stopped: true },
  维修中: { tone: 'blue', stopped: true },
  停用: { tone: 'gray' },
}
export const DEVICE_STATUSES = Object.keys(DEVICE_STATES) as DeviceStatus[]

export type RepairState = '待维修' | '维修中' | '已修复' | '已取消'
interface Repair {
  tone: Tone
  open?: true
  /** Nobody has been named for it yet. */
  waiting?: true
  mended?: true
}
export const REPAIR_STATES: Record<RepairState, Repair> = {
  待维修: { tone: 'amber', open: true, waiting: true },
  维修中: { tone: 'blue', open: true },
  已修复: { tone: 'green', mended: true },
  // The device was scrapped before anybody had mended it.
  已取消: { tone: 'gray' },
}

interface Inspection {
  tone: Tone
  /** Nobody has inspected it yet. */
  waiting?: true
  /** Its good pieces may go on. */
  released?: true
}
export type InspectionResult = '待检' | '合格' | '部分合格' | '不合格'
export const INSPECTION_STATES: Record<InspectionResult, Inspection> = {
  待检: { tone: 'amber', waiting: true },
  合格: { tone: 'green', released: true },
  部分合格: { tone: 'amber', released: true },
  不合格: { tone: 'red' },
}

export type PatrolState = '待巡检' | '已完成' | '异常'
export const PATROL_STATES: Record<PatrolState, { tone: Tone; open?: true }> = {
  待巡检: { tone: 'amber', open: true },
  已完成: { tone: 'green' },
  异常: { tone: 'red' },
}

export type RectificationState = '待整改' | '整改中' | '已完成'
interface Rectification {
  tone: Tone
  /** The next step of whoever is in charge: its button, the message after it, and the state that follows. */
  next?: { step: string; message: string; st: RectificationState }
  unbegun?: true
}
export const RECTIFICATION_STATES: Record<RectificationState, Rectification> = {
  待整改: { tone: 'amber', unbegun: true, next: { step: '开始整改', message: '已开始整改', st: '整改中' } },
  整改中: { tone: 'blue', next: { step: '完成整改', message: '整改完成，已闭环', st: '已完成' } },
  已完成: { tone: 'green' },
}
