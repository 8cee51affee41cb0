import { type Static, Type } from '@sinclair/typebox'
import { type ByNumber, Filled, OneOf, Picture, Saving, Text } from '../schemas'
import { CYCLES } from './choices'
import type { Personal } from './requests'

export const Position = Type.Object({
  lat: Text('纬度', 20),
  lng: Text('经度', 20),
  addr: Text('位置', 200),
  at: Text('定位时间', 20),
  /** The plant's position, taken because the device couldn't tell its own. */
  mock: Type.Optional(Type.Boolean()),
  acc: Type.Optional(Type.Number({ minimum: 0, maximum: 1e8, title: '精度' })),
})
export type Position = Static<typeof Position>

export interface Assessment extends Personal, Omit<Static<typeof NewAssessment>, 'emps' | 'type' | 'points'> {
  id: string
  type: string
  /** Negative for a penalty. */
  score: number
  by: string
  byId: number
  /** Addresses. */
  imgs: string[]
  st?: '已作废'
}

const Score = (title: string) => Type.Integer({ minimum: -10_000, maximum: 10_000, title })
const rule = { name: Text('规则名称', 50), score: Score('分值'), note: Text('说明', 500) }
const Rule = Type.Object(rule)
export type Rule = Static<typeof Rule>

const Meta = Type.Object({
  /** A department, or 全部. */
  dept: Filled('适用部门', 50),
  cycle: OneOf('考核周期', CYCLES),
  base: Score('基础分'),
  note: Text('说明', 500),
})

export interface AssessType {
  id: number
  name: string
  /** Types are shown by this. A renamed one moves to the end. */
  order: number
  rules: Rule[]
  /** `dept` is what the department was called then. */
  meta?: Static<typeof Meta> & { deptId?: number }
}

const TypeId = Type.Integer({ minimum: 0, title: '考核类型' })

export const NewAssessment = Type.Object({
  emps: Type.Array(Filled('员工', 20), { maxItems: 500, title: '被考核员工' }),
  type: TypeId,
  item: Text('考核事项', 200),
  result: OneOf('考核结果', ['奖励', '处罚']),
  points: Type.Number({ minimum: 0, maximum: 10_000, title: '分值' }),
  date: Filled('考核日期', 10),
  note: Text('说明', 500),
  imgs: Type.Array(Picture('现场照片'), { maxItems: 6, title: '现场照片' }),
  loc: Type.Optional(Position),
})

const NewType = Type.Object({
  name: Text('类型名称', 50),
  ...Meta.properties,
  rules: Type.Array(Rule, { maxItems: 50, title: '初始规则' }),
})
export const TypeFields = Type.Object({ name: Text('类型名称', 50), ...Meta.properties })
export type TypeFields = Static<typeof TypeFields>
/** Only a new type takes rules along. */
export const TypeSaving = Saving<{ id: typeof TypeId }, typeof TypeFields, typeof NewType>(
  { id: TypeId },
  TypeFields,
  NewType,
)
export const TypeGone = Type.Object({ id: TypeId })

/** A rule of a type, as the user saw it. */
export const RuleOf = Type.Object({ type: TypeId, rule: Rule })
/** `old` is the rule that this one takes the place of. */
export const RuleEdit = Type.Object({ type: TypeId, ...rule, old: Type.Optional(RuleOf) })

export interface AssessmentsApi {
  'POST /hr/assess/add': { body: Static<typeof NewAssessment>; data: Assessment[] }
  'POST /hr/assess/void': { body: ByNumber; data: null }
  'POST /hr/assess/type/save': { body: Static<typeof TypeSaving>; data: null }
  'POST /hr/assess/type/del': { body: Static<typeof TypeGone>; data: null }
  'POST /hr/assess/rule/save': { body: Static<typeof RuleEdit>; data: null }
  'POST /hr/assess/rule/del': { body: Static<typeof RuleOf>; data: null }
}
