/** Workshops, the production lines in them, and what is dispatched to a line. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../lists'
import { Adding, type Editing, Figure, Filled, Newest, OneOf, type Saving, Text } from '../../schemas'
import { WorkedHours, Worker } from '../floor/steps'
import type { LineDispatchState, LineState } from '../states'
import type { ProcessLog } from './process-logs'
import type { Equipment, OutKind, WorkMode } from './routings'

export interface Workshop extends WorkshopFields {
  id: string
}

export interface Line extends LineFields {
  id: string
  machines: string[]
  team: string
  /** The department that the team is, where one bore its name. */
  deptId?: number
  /** The capacity of a day, in `unit`. */
  cap: number
  unit: string
  st: LineState
  /** A percentage. */
  util: number
  /** Today's output in ten thousands. Only demonstration lines have one. */
  out: number
  /** The number of the work order that it runs, or "—". */
  wo: string
  steps: LineStep[]
  /** The highest id that a step of it ever had. */
  lastStep: number
  /** What it is making; an idle line has none. */
  cur?: { prod: string; qty: number; done: number; dp: string }
}

export interface LineStep extends Equipment {
  /** Its own within the line, however often it is moved or renamed. */
  id: number
  name: string
  /**
   * The codes of the routings' steps that are done here: those that bore its name. The first tells what it takes in
   * and puts out.
   */
  does: string[]
  /** Units in an hour; 0 when not set. */
  speed: number
  unit: string
  workMode?: WorkMode
  outKind?: OutKind
}

export interface LineDispatch extends Omit<NewDispatch, 'seen' | 'steps'> {
  no: string
  /** The line's name, the product and its unit as they were at the dispatch. */
  line: string
  prod: string
  unit: string
  /** `done` may pass `plan`. */
  steps: DispatchedStep[]
  date: string
  /** The moment at which it was handed out; older ones have only their day. */
  at?: string
  st: LineDispatchState
  /** The work order that takes its pieces, where several fitted. */
  wo?: string
}

interface DispatchedStep {
  /** The id of the routing's step. */
  id: number
  /** Its number and name as they were at the dispatch. */
  seq: number
  name: string
  plan: number
  done: number
}

const Names = (title: string) => Type.Array(Filled(title, 40), { maxItems: 500, title })
const People = (title: string) => Type.Array(Worker, { maxItems: 500, title })
const Person = (title: string) => Type.Object(Worker.properties, { title })

/** A workshop or a line, by its number. */
export const ByPlace = Type.Object({ id: Text('编号', 40) })
export type ByPlace = Static<typeof ByPlace>

export const WorkshopFields = Type.Object({
  name: Text('车间名称', 40),
  /** The person in charge. */
  mgr: Person('负责人'),
  /** Square metres. */
  area: Figure('面积'),
  note: Text('说明', 200),
})
export type WorkshopFields = Static<typeof WorkshopFields>

export const LineFields = Type.Object({
  name: Text('产线名称', 40),
  /** It may name a workshop that doesn't exist. */
  wsId: Text('所属车间', 40),
  type: Text('产线类型', 40),
  /** The person in charge. Nobody has the name "—". */
  leader: Person('负责人'),
  members: People('人员'),
})
export type LineFields = Static<typeof LineFields>

export const NewStep = Type.Object({ ...ByPlace.properties, name: Text('工序名', 40) })
export const LineStepById = Type.Object({
  ...ByPlace.properties,
  step: Type.Integer({ minimum: 1, title: '工序' }),
})
const StepSpeed = Type.Object({
  id: Type.Integer({ minimum: 1, title: '工序' }),
  name: Text('工序名', 40),
  speed: Figure('速度'),
  unit: Text('单位', 20),
})
export type StepSpeed = Static<typeof StepSpeed>
/** One for each of the line's steps, in their order. One without a name drops its step. */
export const StepSpeeds = Type.Object({ steps: Type.Array(StepSpeed, { maxItems: 100, title: '工序' }) })
export type StepSpeeds = Static<typeof StepSpeeds>

export interface LineSetupApi {
  'POST /workshop/save': { body: Saving<ByPlace, WorkshopFields>; data: ByPlace }
  'POST /workshop/del': { body: ByPlace; data: null }
  'POST /line/save': { body: Saving<ByPlace, LineFields>; data: ByPlace }
  'POST /line/del': { body: ByPlace; data: null }
  /** Answers the new step's id. */
  'POST /line/step/add': { body: Static<typeof NewStep>; data: { id: number } }
  'POST /line/step/del': { body: Static<typeof LineStepById>; data: null }
  'POST /line/steps': { body: Editing<ByPlace, StepSpeeds>; data: { steps: number; capacity: number } }
}

/** What the line's own form changes. */
export const Machinery = Type.Object({
  name: Text('产线名称', 40),
  machines: Names('配置机台'),
  leader: Person('班组长'),
  cap: Type.Number({ minimum: -1e9, maximum: 1e9, title: '日产能' }),
})
export type Machinery = Static<typeof Machinery>
export const NewLine = Type.Object({
  ...Machinery.properties,
  type: Text('产线类型', 40),
  team: Text('班组', 40),
})
export const LineSwitch = Type.Object({ ...ByPlace.properties, run: Type.Boolean() })
export const Assignment = Type.Object({ ...ByPlace.properties, wo: Filled('工单') })

export interface LinesApi {
  'POST /line/new': { body: Static<typeof NewLine>; data: Line }
  'POST /line/edit': { body: Editing<ByPlace, Machinery>; data: null }
  'POST /line/switch': { body: Static<typeof LineSwitch>; data: { st: LineState } }
  'POST /line/assign': { body: Static<typeof Assignment>; data: null }
}

export const NewDispatch = Adding(
  { newest: Newest },
  Type.Object({
    lineId: Text('生产线', 40),
    rt: Text('生产产品'),
    qty: Figure('派工数量'),
    /** The ids of the routing's steps. */
    steps: Type.Array(Type.Integer(), { maxItems: 100, title: '工序' }),
    members: People('参与人员'),
    shift: OneOf('班次', ['白班', '夜班', '加班']),
    by: Text('派工人', 40),
    note: Text('备注', 200),
    wo: Type.Optional(Text('关联工单')),
  }),
)
export type NewDispatch = Static<typeof NewDispatch>

export const DispatchReport = Adding(
  { newest: Newest },
  Type.Object({
    no: Filled('派工单'),
    /** The step's number in the dispatch. */
    seq: Type.Integer({ title: '工序' }),
    qty: Figure('完成数量'),
    by: Worker,
    hours: WorkedHours,
  }),
)

export interface LineDispatchesApi {
  'POST /line/dispatch': { body: NewDispatch; data: LineDispatch & Stamps }
  /** No report is logged for a step that the routing no longer has. */
  'POST /line/dispatch/report': { body: Static<typeof DispatchReport>; data: { log?: ProcessLog } }
}
