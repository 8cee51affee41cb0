/** What people do with devices: the ledger, point checks, repairs, maintenance and the known faults. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { Figure, Filled, OneOf, type Saving, Text } from '../../schemas'
import type { DeviceStatus } from '../states'
import type { MaintenanceStats, RepairStats } from './costs'
import type { Device, DeviceForm, FaultEntry, Maintenance, Repair } from './records'
import { ITEM_RESULTS, LEVELS } from './rules'

const id = Filled('编号')
/** A device, a repair order or a known fault, by its number, such as "EQ-01". */
export const ByKey = Type.Object({ id })

/** `from` is the status that the screen showed: of two people who stop a device, the second doesn't start it again. */
export const Switch = Type.Object({ id, from: Text('状态', 10) })
export const Transfer = Type.Object({ id, line: Filled('产线', 40) })
export const Shelving = Type.Object({
  id,
  as: OneOf('处置方式', ['封存', '报废']),
  reason: Text('原因', 200),
})

export interface LedgerApi {
  'POST /bizdata/device/save': { body: Saving<{ id: string }, DeviceForm>; data: { id: string } }
  'POST /device/switch': { body: Static<typeof Switch>; data: { st: DeviceStatus } }
  'POST /device/transfer': { body: Static<typeof Transfer>; data: { from: string } }
  'POST /device/shelve': { body: Static<typeof Shelving>; data: Pick<Reported, 'stoppedLine'> }
  'POST /device/reactivate': { body: Static<typeof ByKey>; data: null }
}

/** Who a form names: 0 for an employee without an account. A name that comes alone is looked up. */
const User = Type.Optional(Type.Integer({ minimum: 0, title: '人员' }))

export const NewCheck = Type.Object({
  id,
  by: Text('点检人', 40),
  byId: User,
  results: Type.Array(OneOf('点检结果', ITEM_RESULTS), { minItems: 1, maxItems: 50, title: '检查项' }),
  note: Text('备注', 200),
})
export const FaultReport = Type.Object({
  id,
  fault: Text('故障描述', 200),
  level: OneOf('故障级别', LEVELS),
  by: Text('报修人', 40),
  byId: User,
})
/** With an empty `sku`, no spare part is taken. */
export const Assignment = Type.Object({
  id,
  assignee: Filled('维修人', 40),
  assigneeId: User,
  estH: Figure('预计工时'),
  sku: Text('备件'),
  qty: Figure('备件数量'),
})

export interface Reported {
  /** The repair order. */
  fid: string
  /** The line that was running, and has been stopped by this. */
  stoppedLine?: string
}

export interface ChecksApi {
  'POST /device/check': {
    body: Static<typeof NewCheck>
    data: Pick<Device, 'st' | 'next'> & { abnormal: number; reported?: Reported }
  }
  /** Takes back a check that was entered for the wrong machine. */
  'POST /device/check/undo': { body: Static<typeof ByKey>; data: null }
}

export interface RepairsApi {
  /** `?id=` is the device's. The newest come first. */
  'GET /device/history': { data: { repairs: (Repair & Stamps)[]; maintenance: (Maintenance & Stamps)[] } }
  'GET /device/repair/stats': { data: RepairStats }
  'POST /device/repair/report': { body: Static<typeof FaultReport>; data: Reported }
  /** `left` is what remains of the spare part. */
  'POST /device/repair/assign': { body: Static<typeof Assignment>; data: { left?: number } }
  /** Takes back a fault that was reported by mistake, such as on the wrong machine. */
  'POST /device/repair/undo': { body: Static<typeof ByKey>; data: null }
  'POST /device/repair/done': { body: Static<typeof ByKey>; data: { st?: DeviceStatus } }
}

/** `rev` is the plan's as the screen showed it, so that one maintenance isn't logged by two people. */
export const Performed = Type.Object({ id, rev: Type.Integer() })

export interface MaintenanceApi {
  /** What all spare parts that repairs took have cost, and how many maintenances this month has seen. */
  'GET /device/upkeep/figures': { data: { spares: number; maintained: number } }
  'GET /device/maintenance/stats': { data: MaintenanceStats }
  'POST /device/maintenance/done': { body: Static<typeof Performed>; data: { next: string } }
}

export interface KnowledgeApi {
  /** In an edit, an empty text leaves what the entry has. */
  'POST /device/knowledge/save': { body: Saving<{ id: string }, FaultEntry>; data: { id: string } }
  'POST /device/knowledge/del': { body: Static<typeof ByKey>; data: null }
}

export interface DevicesApi extends LedgerApi, ChecksApi, RepairsApi, MaintenanceApi, KnowledgeApi {}
