/** What the assistant can reply. A reply is data: it names its operation, and `ask.ts` carries that out. */
import type { Ranking } from '../../../../api/workbench/assistant'
import type { Intent } from '../../../../api/workbench/assistant/intents'
import type { FieldKind } from '../../../../api/production/floor/field-records'
import type { PlainScreen } from '../../../shell/routing/routing'
import { type Role, roleName } from '../../../shell/session/user'
import type { GoodsCommand } from './commands'

export type Topic = 'att' | 'prod' | 'month' | 'leave' | 'all'

/** Closes the panel and opens a screen. */
export type Opening =
  | readonly [PlainScreen]
  | readonly ['vFieldOps', FieldKind]
  | readonly ['vWNewDoc', '入库' | '出库', GoodsCommand?]
  | readonly ['vReportQty', number]
  | readonly ['vFinReport', 'pl' | 'cf' | 'tb']

/** Writes figures into the conversation; the panel stays open. */
export type Answer = readonly ['aiDashAns', Topic] | readonly ['aiAggAns', Ranking] | readonly ['aiStockAns']

/** The short answers that need one look at the records. */
export type Lookup = 'lowStock' | 'prodOrders' | 'claims' | 'headCount' | 'contractsDue'

/** What can be connected; `guides.ts` tells how. */
export type Guide = 'ac' | 'light' | 'cam' | 'access' | 'home'

export interface Reply {
  say?: string
  /** A button under what is said. */
  offers?: [label: string, screen: Opening]
  /** Runs a moment after `say` has appeared. */
  opens?: Opening | Answer
  /** These write their own messages, at once. */
  lookup?: Lookup
  guide?: Guide
  device?: 'state' | 'switch'
}

/** A reply for managers and administrators has the text with which workers are refused. */
export interface Guarded extends Reply {
  refusal?: string
}

/** `managersToo` says whether managers may see it. */
export const noRight = (role: Role, title: string, managersToo = true) =>
  `你的岗位是「${roleName(role)}」，没有「${title}」的权限。需要管理层${managersToo ? '或中层' : ''}才能查看，可以联系管理员开通。`

export const ACTIONS: Record<Intent, Guarded> = {
  dash_att: { say: '稍等，我查一下出勤…', opens: ['aiDashAns', 'att'] },
  dash_prod: { say: '稍等，我查一下产量…', opens: ['aiDashAns', 'prod'] },
  dash_month: { say: '稍等，我算一下本月累计…', opens: ['aiDashAns', 'month'] },
  dash_all: {
    say: '稍等，我把今天的整体情况拉一下…',
    opens: ['aiDashAns', 'all'],
    refusal: '经营数据需管理层权限，你当前是「员工」。',
  },
  dash_leave: {
    say: '稍等，我查一下请假情况…',
    opens: ['aiDashAns', 'leave'],
    refusal: '请假数据需管理层权限。',
  },
  agg_machine: {
    say: '稍等，我排一下近30天的机台产出…',
    opens: ['aiAggAns', 'machine'],
    refusal: '设备产出需管理层权限。',
  },
  agg_worker: {
    say: '稍等，我看下今天谁的产量最高…',
    opens: ['aiAggAns', 'worker'],
    refusal: '排名数据需管理层权限。',
  },
  agg_op: {
    say: '稍等，我统计一下近30天各工序产出…',
    opens: ['aiAggAns', 'op'],
    refusal: '工序数据需管理层权限。',
  },
  stock: { say: '稍等，我查一下实时库存…', opens: ['aiStockAns'] },
  stock_page: { say: '好的，打开库存台账', opens: ['vStock'] },
  pick: { say: '好的，打开领料单', opens: ['vFieldOps', 'pick'] },
  in: { say: '好的，打开入库单', opens: ['vFieldOps', 'in'] },
  out: { say: '好的，打开出库单', opens: ['vFieldOps', 'out'] },
  report: { say: '好的，打开报工', opens: ['vReport'] },
  leave_page: { say: '好的，打开请假申请', opens: ['vLeave'] },
  approval: { say: '好的，打开审批中心', opens: ['vApprovalCenter'], refusal: noRight('staff', '审批中心') },
  none: { say: '这句我先跳过，你直接说要做的事。' },
}
