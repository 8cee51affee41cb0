/** The company's costing settings, and the line that the set-up wizard creates. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Figure, Filled, OneOf, Text } from '../../schemas'
import { type Advised, ALLOCS, type CostConfig, type CostIndustry, METHODS, PRESETS, UNITS } from './choices'

const keysOf = <Key extends string>(options: readonly { k: Key }[]) => options.map(({ k }) => k)
const industry = OneOf('所属行业', Object.keys(PRESETS) as CostIndustry[])
const Rate = (title: string) => Type.Number({ minimum: 0, maximum: 100, title })
const Rating = (title: string) => Type.Number({ minimum: 0, maximum: 1e6, title })

export const ConfigFields = Type.Object({
  industry,
  cost_method: OneOf('核算方法', keysOf(METHODS)),
  alloc_base: OneOf('分摊基准', keysOf(ALLOCS)),
  meter_unit: OneOf('计量方式', keysOf(UNITS)),
  loss_mode: OneOf('损耗设置', ['single', 'multi']),
  loss_single: Rate('损耗率'),
  loss_start: Rate('起刀损'),
  loss_process: Rate('工艺损'),
  loss_running: Rate('过程损'),
  wip_method: OneOf('月末在产品', ['none', 'equivalent']),
  energy_price: Figure('电价'),
})
export type ConfigFields = Static<typeof ConfigFields>
export const ByCostIndustry = Type.Object({ industry })

const web = { web_width_mm: Rating('卷筒幅宽'), meters_per_pcs: Rating('每件用纸') }

const Step = Type.Object({
  name: Filled('工序名称', 40),
  seg_no: Type.Integer({ minimum: 1, maximum: 100, title: '段号' }),
  seg_name: Filled('段名', 40),
  /** 1 on the step at which its segment is reported. */
  is_checkpoint: Type.Integer({ minimum: 0, maximum: 1, title: '报工点' }),
  power_kw: Rating('功率'),
  speed: Rating('速度'),
  /** Pieces in an hour, or metres of web in a minute. */
  speed_unit: OneOf('速度单位', ['pcs_h', 'm_min']),
  man_count: Rating('人数'),
  /** Yuan for an hour of one person. */
  wage: Rating('时薪'),
  ...web,
})
export type Step = Static<typeof Step>

export const CostLine = Type.Object({
  line: Type.Object({ name: Filled('产线名称', 40), workshop: Text('所属车间', 40), ...web }),
  ops: Type.Array(Step, { maxItems: 100, title: '工序' }),
})
export type CostLine = Static<typeof CostLine>
/** `rev` is the one of the line that the wizard knows of, so that it replaces no other. */
export const FirstLine = Type.Object({ rev: Type.Integer(), ...CostLine.properties })

export interface ConfigApi {
  /** `diff` names the settings that depart from the industry's advice. `line` is the `rev` of the company's line, or 0. */
  'GET /cost/config': { data: { config: CostConfig; diff: (keyof Advised)[]; line: number } }
  /** `from` is the month of the price of electricity. */
  'POST /cost/config': { body: Editing<{ from?: string }, ConfigFields>; data: { diff: (keyof Advised)[] } }
  'POST /cost/config/apply-preset': { body: Static<typeof ByCostIndustry>; data: null }
  /** Replaces the line that the company has. */
  'POST /cost/wizard/line': { body: Static<typeof FirstLine>; data: { ops: number; rev: number } }
  'POST /cost/wizard/done': { data: null }
}
