/** How finished goods are put together, and the reports of that work. */
import { type Static, Type } from '@sinclair/typebox'
import type { Stamps } from '../../../lists'
import {
  Adding,
  type ByNumber,
  Figure,
  Filled,
  Newest,
  OneOf,
  type Saving,
  Signed,
  Text,
} from '../../../schemas'
import type { Amount } from '../../../warehouse/units'
import type { ByCode, Equipment, WorkMode } from '../../structure/routings'

/** A good that can be assembled. */
export interface FinishedGood {
  sku: string
  name: string
  unit: string
  /** What it is made of while it has no assembly routing. */
  items: Part[]
}

export interface AssemblyRouting extends Omit<RoutingEntry, 'steps'> {
  code: string
  name: string
  steps: AssemblyStep[]
}

export interface AssemblyStep extends Equipment {
  seq: number
  name: string
  mats: Part[]
  workMode: WorkMode
  desc: string
}

/** What all steps of a routing need in an hour. */
export interface HourlyFigures {
  kwh: number
  /** The cost of all kinds of energy. */
  costH: number
  kw: number
  flow: number
  labor: number
}

const Part = Type.Object({
  /** Empty for a part that is known by its name alone. */
  sku: Text('用料编码'),
  name: Text('用料名称'),
  /** How much one finished piece takes. */
  per: Figure('单件用量'),
  unit: Text('用料单位', 20),
})
export type Part = Static<typeof Part>

/** A step as the editor has it: 0 stands for none. */
const StepEntry = Type.Object({
  name: Text('工序名', 40),
  crew: Figure('定员'),
  workMode: OneOf('作业方式', ['自动', '人工', '人工+自动']),
  mats: Type.Array(Part, { maxItems: 100, title: '用料' }),
  energy: OneOf('能耗类型', ['', '电', '天然气', '蒸汽', '压缩空气']),
  rate: Figure('耗量'),
  price: Figure('单价'),
  kw: Figure('电机kW'),
  motors: Figure('台数'),
  flow: Figure('风量'),
  desc: Text('工序说明', 200),
})
export type StepEntry = Static<typeof StepEntry>

export const RoutingEntry = Type.Object({
  /** The finished good's code. */
  prod: Filled('成品'),
  /** How much is put together in an hour, in the finished good's unit. */
  speed: Signed('组装速度'),
  /** Shown in the editor; nothing is reckoned with it. */
  base: Figure('基准量'),
  steps: Type.Array(StepEntry, { maxItems: 100, title: '组装工序' }),
})
export type RoutingEntry = Static<typeof RoutingEntry>

export interface AssemblyReport extends ReportFields {
  no: string
  /** The routing's finished good and name. */
  fg: string
  name: string
  unit: string
  wage: number
  /** The crew, and the cost of an hour's energy, as the routing had them. */
  labor: number
  energy?: number
  date: string
  by: string
  filedBy: number
  st: '已审核'
  at: string
}

export const ReportFields = Type.Object({
  /** The routing's code. */
  art: Text('组装工艺'),
  qty: Signed('组装数量'),
  hours: Figure('实际工时'),
  mode: OneOf('计价方式', ['计件', '计时']),
  rate: Signed('单价'),
})
export type ReportFields = Static<typeof ReportFields>

export const NewReport = Adding({ newest: Newest }, ReportFields)
export type NewReport = Static<typeof NewReport>

export interface AssemblyRoutingsApi {
  'GET /asm/goods': { data: FinishedGood[] }
  /** Of an edit, `was` has the steps as they are stored. */
  'POST /asm/routing/save': { body: Saving<ByCode, RoutingEntry>; data: ByCode }
  /** Of the reports that the caller sees: their sums, and those among the newest 200. */
  'GET /asm/reports': {
    data: { count: number; qty: Amount[]; wage: number; newest: (AssemblyReport & Stamps)[] }
  }
  'POST /asm/report': { body: NewReport; data: { no: string; wage: number } }
  /** Takes back a mistyped one. */
  'POST /asm/report/undo': { body: ByNumber; data: null }
}
