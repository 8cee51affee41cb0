/** The tree of factories, workshops, lines and operations by which unit costs are reckoned. No other record hangs on it. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, FromMonth, OneOf, Positive, type Saving, Text } from '../../schemas'

export type Level = 'factory' | 'workshop' | 'line' | 'op'

interface Place {
  id: number
  name: string
  remark: string
}

export interface Factory extends Place {
  addr: string
  workshops: FactoryWorkshop[]
}

export interface FactoryWorkshop extends Place {
  lines: FactoryLine[]
}

export interface FactoryLine extends Place {
  ops: FactoryOperation[]
}

export interface FactoryOperation {
  id: number
  seq: number
  name: string
  equip: string
  mat_in: string
  mat_in_qty: number
  mat_in_unit: string
  /** Yuan for one unit of the input. */
  mat_price: number
  mat_out: string
  mat_out_qty: number
  mat_out_unit: string
  /** A percentage. */
  loss_rate: number
  energy_kwh: number
  man_hours: number
  /** Yuan for an hour. */
  man_rate: number
}

interface FactoryTree {
  /** Yuan for a kWh. */
  energy_price: number
  factories: Factory[]
}

/** Yuan for one unit of the output. */
export interface UnitCost {
  mat: number
  en: number
  lab: number
  loss: number
  unit: number
}

export interface LineCosts {
  energy_price: number
  ops: (FactoryOperation & Record<'c_mat' | 'c_energy' | 'c_labor' | 'c_loss' | 'c_unit', number>)[]
  total: UnitCost
}

const level = OneOf('层级', ['factory', 'workshop', 'line', 'op'])
const ParentId = Type.Optional(Type.Integer())
const OptionalText = (title: string) => Type.Optional(Text(title, 200))

/** What the levels have, each some of it. Numbers come as they were typed. */
export const NodeFields = Type.Object({
  name: Text('名称'),
  addr: OptionalText('地址'),
  remark: OptionalText('备注'),
  equip: OptionalText('设备'),
  mat_in: OptionalText('投入物料'),
  mat_in_qty: OptionalText('投入数量'),
  mat_in_unit: OptionalText('投入单位'),
  mat_price: OptionalText('材料单价'),
  mat_out: OptionalText('产出物'),
  mat_out_qty: OptionalText('产出数量'),
  mat_out_unit: OptionalText('产出单位'),
  loss_rate: OptionalText('损耗率'),
  energy_kwh: OptionalText('能耗'),
  man_hours: OptionalText('人工工时'),
  man_rate: OptionalText('人工费率'),
})
export type NodeFields = Static<typeof NodeFields>

/** A new node stands under the parent that its level names. */
export const NewNode = Type.Object({
  level,
  factory_id: ParentId,
  workshop_id: ParentId,
  line_id: ParentId,
  ...NodeFields.properties,
})
export type NewNode = Static<typeof NewNode>

export const ByNode = Type.Object({ level, id: Type.Integer() })
export const EnergyPrice = Type.Object({ price: Positive('电价'), from: FromMonth })
export const LineTemplate = Type.Object({ line_id: Type.Integer(), code: Filled('行业') })

export interface FactoriesApi {
  'GET /fac/tree': { data: FactoryTree }
  /** `?line_id=` */
  'GET /fac/cost': { data: LineCosts }
  'POST /fac/save': { body: Saving<ById, NewNode>; data: ById }
  /** Everything below the node goes with it. */
  'POST /fac/del': { body: Static<typeof ByNode>; data: null }
  'POST /fac/energy': { body: Static<typeof EnergyPrice>; data: null }
  /** Adds an industry's operations after those that the line has. */
  'POST /fac/op/apply': { body: Static<typeof LineTemplate>; data: { count: number } }
}
