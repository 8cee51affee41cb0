/** What a company can choose for its costing, and what each industry is advised to choose. */

export interface Option<Key extends string = string> {
  k: Key
  n: string
  d?: string
}

/**
 * `as const satisfies` checks the entries yet keeps their keys literal, so `Advised` and the
 * settings' schema take a new key from here. `costOf` asks only for `batch_step`; under the other
 * two, segments after the first start without material.
 */
export const METHODS = [
  { k: 'batch', n: '分批法', d: '按工单归集，每张工单算出自己的单位成本' },
  { k: 'batch_step', n: '分批+分步结转', d: '按工单归集，上一段的成本随半成品转入下一段' },
  { k: 'variety', n: '品种法', d: '按产品归集，同一产品的各张工单共用一个单位成本' },
] as const satisfies Option[]

/**
 * Each key picks a weight in `sharedOverhead`, so a base added here needs its weight there.
 */
export const ALLOCS = [
  { k: 'hours', n: '按工时分摊', d: '人数 × 时长，适合手工为主的车间' },
  { k: 'machine_hours', n: '按机时分摊', d: '设备开机时长，适合机器为主的车间' },
  { k: 'output', n: '按产量分摊', d: '适合产品相近、工艺相同的车间' },
  { k: 'labor', n: '按人工比例分摊', d: '按各工单的人工成本' },
] as const satisfies Option[]

export const UNITS = [
  { k: 'pcs', n: '按件' },
  { k: 'm', n: '按米' },
  { k: 'm2', n: '按平方米' },
  { k: 'ton', n: '按吨' },
] as const satisfies Option[]

/** The loss rates are percentages. */
export interface Advised {
  cost_method: (typeof METHODS)[number]['k']
  alloc_base: (typeof ALLOCS)[number]['k']
  meter_unit: (typeof UNITS)[number]['k']
  loss_mode: 'single' | 'multi'
  loss_single: number
  loss_start: number
  loss_process: number
  loss_running: number
}

interface Preset extends Advised {
  label: string
  note: string
}

/**
 * The zeros fill the rates of the other mode, since `Preset` requires all four.
 */
const oneRate = (loss_single: number) =>
  ({ loss_mode: 'single', loss_single, loss_start: 0, loss_process: 0, loss_running: 0 }) as const

/**
 * The print rates add up to 1.5 + 2 + 0.5 = 4, the same as its `loss_single`, so changing the mode
 * alone leaves its estimates as they were.
 */
export const PRESETS = {
  print: {
    label: '印刷包装',
    note: '按单生产，卷筒连续走料，开机调版的损耗单独计算。',
    cost_method: 'batch_step',
    alloc_base: 'machine_hours',
    meter_unit: 'm',
    loss_mode: 'multi',
    loss_single: 4,
    loss_start: 1.5,
    loss_process: 2,
    loss_running: 0.5,
  },
  electron: {
    label: '电子装配',
    note: '按批投产，贴装之后以手工组装和测试为主。',
    cost_method: 'batch',
    alloc_base: 'hours',
    meter_unit: 'pcs',
    ...oneRate(1),
  },
  machine: {
    label: '机械加工',
    note: '零件逐段加工，设备折旧和电费占大头。',
    cost_method: 'batch_step',
    alloc_base: 'machine_hours',
    meter_unit: 'pcs',
    ...oneRate(3),
  },
  chem: {
    label: '化工',
    note: '品种少、连续生产，按重量计产。',
    cost_method: 'variety',
    alloc_base: 'output',
    meter_unit: 'ton',
    ...oneRate(2),
  },
  general: {
    label: '通用制造',
    note: '拿不准时从这里开始，以后随时可改。',
    cost_method: 'batch',
    alloc_base: 'hours',
    meter_unit: 'pcs',
    ...oneRate(2),
  },
} as const satisfies Record<string, Preset>

export type CostIndustry = keyof typeof PRESETS

/**
 * Label and note have to go, because `departures` compares every key that is left with the
 * settings.
 */
export function adviceOf(industry: CostIndustry): Advised {
  const { label: _label, note: _note, ...advised } = PRESETS[industry]
  return advised
}

export interface CostConfig extends Advised {
  industry: CostIndustry
  wip_method: 'none' | 'equivalent'
  /** Yuan for a kWh. The factory tree reckons with the same price. */
  energy_price: number
  wizard_done: boolean
}

/** The settings that depart from their industry's advice. The rates of the loss mode that isn't chosen don't count. */
export function departures(config: CostConfig) {
  const advised = adviceOf(config.industry)
  // With the `general` advice, a `loss_single` of 3 is reported. After a switch to `multi` with a
  // `loss_start` of 1, `loss_mode` and `loss_start` are reported, and `loss_single` no longer is.
  const idle =
    config.loss_mode === 'single' ? ['loss_start', 'loss_process', 'loss_running'] : ['loss_single']
  return (Object.keys(advised) as (keyof Advised)[]).filter(
    (field) => !idle.includes(field) && config[field] !== advised[field],
  )
}

/**
 * An unknown key is shown as it stands, and an empty one as a dash.
 */
export const nameOf = (options: readonly Option[], key: string) =>
  options.find(({ k }) => k === key)?.n ?? (key || '-')
