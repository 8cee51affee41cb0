/** A routing is the process plan of one product: its steps, and what each consumes, yields and pays. */
import { type Static, Type } from '@sinclair/typebox'
import { Figure, Filled, OneOf, Positive, type Saving, Text } from '../../schemas'

export interface Routing {
  code: string
  prod: string
  unit: string
  /** The batch for which the steps' inputs and outputs are stated; above 0. */
  base: number
  steps: RoutingStep[]
  /** Steps that were removed. Work orders that still have them are made, and paid, by them. */
  removed?: RoutingStep[]
  /** The highest id that a step of it ever had, so that no step gets the id of one that was removed. */
  lastStep: number
  /** The line that it runs on. Only demonstration routings name one. */
  lineId?: string
}

/** What comes out of a step: nothing, as of one colour of a print; a semi-finished material; or the product. */
export type OutKind = 'none' | 'semi' | 'finished'
export type PayMode = '计件' | '计时'
export type WorkMode = '自动' | '人工' | '人工+自动'

/** What a step of a routing or of a line needs while it runs. */
export type Equipment = Pick<Static<typeof Step>, 'energy' | 'motor' | 'fan' | 'labor'>

export interface RoutingStep extends Static<typeof Step> {
  /** Its own within the routing, however often it is moved or renamed. Records and printed codes name it by this. */
  id: number
  /** The position, from 1. */
  seq: number
}

const Input = Type.Object({
  /** Empty where the stock knew no goods of that name when the routing was saved. */
  sku: Text('物料编码'),
  kind: OneOf('物料类型', ['原料', '半成品', '辅料']),
  name: Filled('物料名'),
  /** For one base batch, or for an hour of running. */
  qty: Figure('耗材数量'),
  unit: Filled('耗材单位', 20),
  basis: OneOf('耗材计量', ['batch', 'hour']),
})
export type StepInput = Static<typeof Input>

const Step = Type.Object({
  /** None for a new step. */
  id: Type.Optional(Type.Integer({ minimum: 1, title: '工序' })),
  name: Text('工序名', 40),
  outKind: OneOf('工序类型', ['none', 'semi', 'finished']),
  /** The four fields of the output are empty, or 0, for a step of kind none. */
  outName: Text('产出名称'),
  outSku: Text('产出编码'),
  outQty: Figure('产出数量'),
  outUnit: Text('产出单位', 20),
  /** The percentage of the completed quantity that is good output. */
  yield: Type.Number({ minimum: 0, maximum: 1000, title: '良率' }),
  mode: OneOf('计价方式', ['计件', '计时']),
  /** Yuan for a piece, or for an hour; 0 when not set, or `unpaid`. */
  rate: Figure('单价/时薪'),
  /** Whoever works there has a salary, so the work itself earns nothing. */
  unpaid: Type.Optional(Type.Boolean({ title: '不计工资' })),
  /** The hours that 10,000 units take, whatever the routing's base. */
  stdH: Figure('标准工时'),
  /** Units in an hour; 0 when not set. */
  speed: Figure('产能'),
  speedUnit: Filled('产能单位', 20),
  workMode: OneOf('作业方式', ['自动', '人工', '人工+自动']),
  energy: Type.Optional(
    Type.Object({
      type: Filled('能耗类型', 20),
      rate: Positive('每小时耗量'),
      price: Type.Optional(Figure('能耗单价')),
      unit: Type.Optional(Text('能耗单位', 20)),
    }),
  ),
  /** The power of one motor, and how many there are. */
  motor: Type.Optional(Type.Object({ kw: Positive('电机功率'), n: Positive('电机台数') })),
  /** Cubic metres an hour; 0 counts as no fan. */
  fan: Type.Optional(Type.Object({ flow: Figure('风机风量') })),
  /** The crew. */
  labor: Type.Optional(Type.Object({ n: Positive('定员人数') })),
  /** How many people may be checked in at once. */
  maxWorkers: Type.Integer({ minimum: 1, maximum: 10_000, title: '在岗上限' }),
  ins: Type.Array(Input, { maxItems: 100, title: '耗材清单' }),
})

export const ByCode = Type.Object({ code: Text('工艺编号') })
export type ByCode = Static<typeof ByCode>
export const RoutingForm = Type.Object({
  prod: Text('产品名称'),
  base: Positive('基准数量'),
  unit: Filled('单位', 20),
  steps: Type.Array(Step, { maxItems: 100, title: '工序' }),
})
export type RoutingForm = Static<typeof RoutingForm>

export interface RoutingsApi {
  'POST /route/save': { body: Saving<ByCode, RoutingForm>; data: ByCode }
}
