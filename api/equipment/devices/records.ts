/** The device ledger and what is recorded about its devices. Dates are whole ones, amounts are yuan. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, OneOf, Text } from '../../schemas'
import type { DeviceStatus, RepairState } from '../states'
import { DEVICE_CATEGORIES, LEVELS, SET_BY_HAND } from './rules'

export type Disposal = '封存' | '报废'

export const DeviceForm = Type.Object({
  name: Text('设备名称', 40),
  cat: OneOf('设备分类', DEVICE_CATEGORIES),
  brand: Text('品牌', 40),
  model: Text('型号', 40),
  kw: Figure('装机功率'),
  val: Type.Number({ minimum: 0, maximum: 1e12, title: '设备价值' }),
  /** The operation that it serves. */
  step: Text('关联工序', 40),
  /** The id of its production line. It may name none. */
  line: Text('所在产线', 40),
  /** The year in which it was put into service. */
  y: Text('投产年份', 10),
  /** Days between point checks. */
  cycle: Type.Integer({ minimum: 1, maximum: 3650, title: '点检周期' }),
  st: Type.Optional(OneOf('初始状态', SET_BY_HAND)),
})
export type DeviceForm = Static<typeof DeviceForm>

export interface Device extends Omit<DeviceForm, 'cat' | 'st' | 'val'> {
  id: string
  /** One of `DEVICE_CATEGORIES`, whatever words a device shows it in. */
  cat: string
  st: DeviceStatus
  /** The last point check and the next one; both are empty before the first. */
  last: string
  next: string
  /** Running hours and utilisation in per cent. Nothing measures them, so only demonstration devices have any. */
  runH: number
  util: number
  /** What it cost. Only for who may see the devices. */
  val?: number
  disposal?: Disposal
}

export interface PointCheck {
  id: string
  dev: string
  by: string
  /** The checker, or who filed it for one without an account; missing in older checks. */
  byId?: number
  at: string
  result: '合格' | '异常'
  /** How many items the form had. */
  items: number
  note: string
  before?: Pick<Device, 'st' | 'last' | 'next'>
  /** A colleague's repair that is for the same fault. Any other abnormal check has a repair of its own. */
  sharedRepair?: string
}

export interface LifeEvent {
  id: number
  dev: string
  at: string
  type: '调拨' | Disposal | '启用'
  note: string
}

export interface Repair {
  id: string
  dev: string
  fault: string
  by: string
  /** Who hears of the repair: the reporter, or who filed it for a reporter without an account. */
  byId: number
  at: string
  level: (typeof LEVELS)[number]
  st: RepairState
  /** The device's line at the time of the report. */
  line: string
  assignee?: string
  assigneeId?: number
  /** The estimated hours, and the day of the assignment. */
  estH?: number
  at2?: string
  /** The day on which it was reported as mended; missing in older repairs. */
  mendedAt?: string
  /** The point check that found the fault. */
  check?: string
  /** What the report has stopped, as it stood until then. */
  before?: {
    device?: Pick<Device, 'st'> & Partial<Pick<Device, 'last' | 'next'>>
    line?: { id: string; util: number }
  }
  /** Only demonstration orders have a cost and a duration. */
  cost?: number
  durH?: number
}

export interface Spare {
  sku: string
  name: string
  /** The machine that it fits. */
  spec: string
  qty: number
  unit: string
  price: number
  wh: string
  loc: string
}

export interface SpareUse {
  id: number
  /** The repair order. */
  fid: string
  /** The part's code, with its name and price as they were then. */
  spare: string
  name: string
  price: number
  qty: number
  at: string
}

export interface MaintenancePlan {
  id: string
  dev: string
  type: '周保' | '月保'
  cycle: number
  last: string
  next: string
  owner: string
  ownerId?: number
  items: string
}

export interface Maintenance {
  id: string
  dev: string
  type: MaintenancePlan['type']
  by: string
  at: string
  items: string
  /** Only demonstration entries have these three. */
  cost?: number
  parts?: string
  durH?: number
}

export const FaultEntry = Type.Object({
  cat: Text('设备分类', 40),
  fault: Text('故障现象', 200),
  cause: Text('可能原因', 500),
  solution: Text('处理方案', 500),
  level: OneOf<Repair['level']>('严重等级', LEVELS),
})
export type FaultEntry = Static<typeof FaultEntry>

export interface KnownFault extends FaultEntry {
  id: string
}
