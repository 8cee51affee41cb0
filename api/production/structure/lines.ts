/** Workshops, the production lines in them, and what is dispatched to a line. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { Figure, Filled, OneOf, Text } from '../../schemas'
import type { WorkOrder } from '../orders/work-orders'
import type { ProcessLog } from './process-logs'
import type { Equipment, OutKind, WorkMode } from './routings'

declare module '../../lists' {
  interface Lists {
    workshops: Workshop
    lines: Line
    lineDispatches: LineDispatch
  }
}

export interface Workshop {
  id: string
  name: string
  mgr: string
  /** Square metres. */
  area: number
  note: string
}

type LineStatus = '运行' | '待机' | '停机维护'

export interface Line {
  id: string
  name: string
  type: string
  /** It may name a workshop that doesn't exist. */
  wsId: string
  machines: string[]
  /** The name of the person in charge, or "—". */
  leader: string
  team: string
  members: string[]
  /** The capacity of a day, in `unit`. */
  cap: number
  unit: string
  st: LineStatus
  /** A percentage. */
  util: number
  /** Today's output in ten thousands. Only demonstration lines have one. */
  out: number
  /** The number of the work order that it runs, or "—". */
  wo: string
  steps: LineStep[]
  /** What it is making; an idle line has none. */
  cur?: { prod: string; qty: number; done: number; dp: string }
}

export interface LineStep extends Equipment {
  name: string
  /** Units in an hour; 0 when not set. */
  speed: number
  unit: string
  workMode?: WorkMode
  outKind?: OutKind
}

type Shift = '白班' | '夜班' | '加班'

export interface LineDispatch {
  no: string
  lineId: string
  /** The line's name, the product and its unit as they were at the dispatch. */
  line: string
  prod: string
  unit: string
  rt: string
  qty: number
  /** `done` may pass `plan`. */
  steps: { seq: number; name: string; plan: number; done: number }[]
  members: string[]
  date: string
  shift: Shift
  st: '生产中' | '已完工'
  by: string
  note: string
}

const Names = (title: string) => Type.Array(Filled(title, 40), { maxItems: 500, title })
/** Empty for a new record. */
const Id = Text('编号', 40)

export const ById = Type.Object({ id: Id })
export const WorkshopForm = Type.Object({
  id: Id,
  name: Text('车间名称', 40),
  mgr: Text('负责人', 40),
  area: Figure('面积'),
  note: Text('说明', 200),
})
export const LineForm = Type.Object({
  id: Id,
  name: Text('产线名称', 40),
  wsId: Text('所属车间', 40),
  type: Text('产线类型', 40),
  leader: Text('负责人', 40),
  members: Names('人员'),
})
export const NewStep = Type.Object({ id: Id, name: Text('工序名', 40) })
/** `of` is how many steps the form showed: with another count, `at` would name another step. */
export const StepAt = Type.Object({ id: Id, at: Type.Integer({ minimum: 0 }), of: Type.Integer() })
/** One row for each of the line's steps, in their order. A row without a name drops its step. */
export const StepSpeeds = Type.Object({
  id: Id,
  rows: Type.Array(Type.Object({ name: Text('工序名', 40), speed: Figure('速度'), unit: Text('单位', 20) }), {
    maxItems: 100,
  }),
})

export interface LineSetupApi {
  'POST /workshop/save': { body: Static<typeof WorkshopForm>; data: null }
  'POST /workshop/del': { body: Static<typeof ById>; data: null }
  'POST /line/save': { body: Static<typeof LineForm>; data: null }
  'POST /line/del': { body: Static<typeof ById>; data: null }
  'POST /line/step/add': { body: Static<typeof NewStep>; data: null }
  'POST /line/step/del': { body: Static<typeof StepAt>; data: null }
  'POST /line/steps': { body: Static<typeof StepSpeeds>; data: { steps: number; capacity: number } }
}

const machinery = {
  name: Text('产线名称', 40),
  machines: Names('配置机台'),
  leader: Text('班组长', 40),
  cap: Type.Number({ minimum: -1e9, maximum: 1e9, title: '日产能' }),
}
export const NewLine = Type.Object({ ...machinery, type: Text('产线类型', 40), team: Text('班组', 40) })
/** An empty name, or a capacity of 0, leaves what the line has. */
export const LineEdit = Type.Object({ ...machinery, id: Id })
export const LineSwitch = Type.Object({ id: Id, run: Type.Boolean() })
export const Assignment = Type.Object({ id: Id, wo: Filled('工单') })

export interface LinesApi {
  'POST /line/new': { body: Static<typeof NewLine>; data: Line }
  'POST /line/edit': { body: Static<typeof LineEdit>; data: null }
  'POST /line/switch': { body: Static<typeof LineSwitch>; data: { st: LineStatus } }
  'POST /line/assign': { body: Static<typeof Assignment>; data: null }
  /** `?id=` of a line: the work order that it runs. */
  'GET /line/work-order': { data: (Pick<WorkOrder, 'prod' | 'ops'> & Pick<Stamps, 'demo'>) | null }
}

export const NewDispatch = Type.Object({
  lineId: Text('生产线', 40),
  rt: Text('生产产品'),
  qty: Figure('派工数量'),
  /** The numbers of the routing's steps. */
  steps: Type.Array(Type.Integer(), { maxItems: 100, title: '工序' }),
  members: Names('参与人员'),
  shift: OneOf('班次', ['白班', '夜班', '加班']),
  by: Text('派工人', 40),
  note: Text('备注', 200),
})
export type NewDispatch = Static<typeof NewDispatch>

export const DispatchReport = Type.Object({
  no: Filled('派工单'),
  seq: Type.Integer({ title: '工序' }),
  qty: Figure('完成数量'),
  by: Text('报工人', 40),
})

export interface LineDispatchesApi {
  'POST /line/dispatch': { body: NewDispatch; data: LineDispatch & Stamps }
  /** No report is logged for a step that the routing no longer has. */
  'POST /line/dispatch/report': { body: Static<typeof DispatchReport>; data: { log?: ProcessLog } }
}
