/** Patrols: the plan of points, the day's tasks that follow from it, their log, and the orders to put findings right. */
import { type Static, Type } from '@sinclair/typebox'
import { Position } from '../../hr/assessments'
import type { Stamps } from '../../lists'
import { type ById, type Editing, Filled, OneOf, type Saving, Text } from '../../schemas'
import { type PatrolState, RECTIFICATION_STATES, type RectificationState } from '../states'

/** A kind of patrol with its check items. */
export interface PatrolForm {
  id: number
  name: string
  items: string[]
}

export interface PatrolPoint extends Required<Static<typeof PointFields>> {
  id: number
  /** The form type's name. The type may have been deleted since. */
  type: string
  /** The type's check items as they were when the point was saved. */
  checks: string[]
  /** The hour of the day's first round, where it isn't the usual one. */
  hour?: number
  owner: string
}

export interface CheckItem {
  n: string
  r: '' | '正常' | '异常'
}

/** One round at one point on one day. */
export interface PatrolTask extends Pick<PatrolPoint, 'point' | 'area' | 'owner' | 'ownerId' | 'users'> {
  id: string
  day: string
  pointId: number
  time: string
  st: PatrolState
  /** How many items had a result at the last submission. */
  done: number
  items: CheckItem[]
  /** The addresses of the stored files. */
  photos: string[]
  loc?: Position
  /** The line of the log that its submission has made. A later one changes that line. */
  logged?: number
}

/** One submission, with the evidence as it was then. */
export interface PatrolLine extends Pick<PatrolTask, 'point' | 'owner' | 'items' | 'photos' | 'loc'> {
  id: number
  time: string
  /** Who submitted it. */
  by: string
}

export interface Rectification {
  no: string
  point: string
  item: string
  level: '高' | '中' | '低'
  owner: string
  /** May put it right. Older orders know only the name. */
  ownerId?: number
  /** The day on which it was raised. */
  at: string
  due: string
  st: RectificationState
}

const IdOf = (title: string) => Type.Integer({ minimum: 0, title })
const People = Type.Array(IdOf('可用人员'), { maxItems: 2000, title: '可用人员' })
const task = { id: Filled('巡检任务', 50) }

export const OfTask = Type.Object(task)
export const Answer = Type.Object({ ...task, item: IdOf('检查项'), r: OneOf('结果', ['正常', '异常']) })
export const NewPhoto = Type.Object({
  ...task,
  /** A picture begins with the signature of its format. */
  data: Type.String({ pattern: '^data:image/(png;base64,iVBORw0KGgo|jpeg;base64,/9j/)', title: '照片' }),
})
export const OldPhoto = Type.Object({ ...task, url: Filled('照片', 200) })
export const Located = Type.Object({ ...task, loc: Position })

export const PointFields = Type.Object({
  point: Text('巡检点名称', 50),
  area: Text('所属区域', 50),
  /** Such as "每日 2 次": see `roundsOn`. */
  freq: Text('巡检频次', 30),
  typeId: IdOf('巡检单类型'),
  ownerId: IdOf('负责人'),
  /** The user ids of those who may do its tasks beside the owner. */
  users: People,
  /** Saving the form enables the point. */
  on: Type.Optional(Type.Boolean({ title: '启用' })),
})
type PointFields = Static<typeof PointFields>
export const OfPoint = { id: IdOf('巡检点') }
export const PointSwitch = Type.Object({ ...OfPoint, on: Type.Boolean() })
export const PointUsers = Type.Pick(PointFields, ['users'])
type PointUsers = Static<typeof PointUsers>
export const NewForm = Type.Object({ name: Filled('类型名称', 30) })
export const NewCheck = Type.Object({ id: IdOf('巡检单类型'), item: Filled('检查项') })
/** `st` is the state that the device showed, so that two taps on "开始整改" don't close the order. */
export const RectifyStep = Type.Object({
  no: Filled('单号'),
  st: OneOf('状态', Object.keys(RECTIFICATION_STATES) as RectificationState[]),
})

export interface TasksApi {
  /** The tasks that the caller may do, by their planned time. `all` counts everybody's. */
  'GET /patrol/today': { data: { tasks: PatrolTask[]; all: number } }
  /** `?id=` */
  'GET /patrol/task': { data: PatrolTask }
  'POST /patrol/task/answer': { body: Static<typeof Answer>; data: PatrolTask }
  'POST /patrol/task/photo': { body: Static<typeof NewPhoto>; data: PatrolTask }
  'POST /patrol/task/photo/del': { body: Static<typeof OldPhoto>; data: PatrolTask }
  'POST /patrol/task/locate': { body: Static<typeof Located>; data: PatrolTask }
  'POST /patrol/task/submit': { body: Static<typeof OfTask>; data: PatrolTask }
}

export interface PlanApi {
  'POST /patrol/point/save': { body: Saving<ById, PointFields>; data: ById }
  'POST /patrol/point/switch': { body: Static<typeof PointSwitch>; data: null }
  'POST /patrol/point/users': { body: Editing<ById, PointUsers>; data: null }
  'POST /patrol/form/add': { body: Static<typeof NewForm>; data: null }
  'POST /patrol/form/item': { body: Static<typeof NewCheck>; data: null }
  'POST /patrol/form/del': { body: { id: string | number }; data: null }
}

export interface PatrolFigures {
  points: number
  /** Rectification orders that aren't closed. */
  open: number
  /** This month's submissions, the share of normal items, the abnormal items, and how many of its orders are open. */
  month: { count: number; rate: number; abnormal: number; open: number }
}

interface RectificationList {
  /** Those that aren't closed, and the newest. */
  rows: (Rectification & Stamps)[]
  count: number
  /** Of this month. */
  month: number
}

export interface FindingsApi {
  'GET /patrol/figures': { data: PatrolFigures }
  /** Newest first; `?limit=` asks for more than 200. */
  'GET /patrol/log': { data: { lines: PatrolLine[]; more: boolean } }
  /** `?newest=`: so many, newest first, and all that aren't closed. */
  'GET /patrol/rectifications': { data: RectificationList }
  'POST /patrol/rectify/next': { body: Static<typeof RectifyStep>; data: null }
}

export interface PatrolsApi extends TasksApi, PlanApi, FindingsApi {}
