/** The card on which one step of a routing is entered. */
import { estimatedKwh, inputLines, type StepDraft } from '../../../../api/production/structure/routing-drafts'
import { workModeTip } from '../../../../api/production/structure/routing-rules'
import type { RoutingStep } from '../../../../api/production/structure/routings'
import { ENERGY_PRICE } from '../../../../api/production/energy'
import { html, stack, button, callout, card, sideBySide, type View, toast } from '../../../kit/page'
import { chips } from '../../../kit/choices'
import { tags } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { usualPrices } from '../../energy-price'
import { isTouched, note, subheading } from '../layout'
import { inTrade, worded } from '../../../shell/words/industry-words'

/**
 * What the owner of a card works with. The entered values stay in the form inside stepCard and are
 * handed out through checked().
 */
export interface StepCard {
  /** The number in its title, which stays when another card is removed. */
  number: number
  /** The step that it was opened with. */
  before?: RoutingStep
  /**
   * The caller passes in how to remove the card, since the card knows nothing of those beside it.
   */
  view(remove: () => unknown): View
  /** Whether anything in it has been changed. */
  isTouched(): boolean
  /** What was entered; nothing when a field is wrong, which the user is then told. */
  checked(): Promise<StepDraft | undefined>
}

/**
 * The keys are what is stored as outKind. OUT_CHIPS sets the same field with shorter labels, so
 * both lists must keep the same keys.
 */
const OUT_KINDS = [
  ['none', '纯消耗（只耗材料，不产出）'],
  ['semi', '产出半成品'],
  ['finished', '产出成品'],
] as const
const OUT_CHIPS = [
  ['none', '纯消耗'],
  ['semi', '产半成品'],
  ['finished', '产成品'],
] as const
/**
 * The first of each pair is the stored value. 电 must stay among them, because estimateEnergy fills
 * it in.
 */
const ENERGY_TYPES = [
  ['电', '耗电'],
  ['天然气', '耗天然气'],
  ['蒸汽', '耗蒸汽'],
  ['压缩空气', '耗压缩空气'],
] as const
/**
 * Chosen once, when the module loads. Whatever inTrade picks here has to be in SPEED_UNITS as
 * well, or the select would have no choice for its own default.
 */
const USUAL_SPEED = inTrade('张/小时', '件/小时')
const SPEED_UNITS = ['张/小时', '副/小时', '件/小时', '个/小时', '本/小时', '米/小时', '公斤/小时', '升/小时']
/**
 * The lines follow the format that the field's note explains: kind, material, quantity, unit, and
 * whether it is used by the batch or by the hour.
 */
const INPUT_SAMPLE = inTrade(
  '原料,大红联纸 128g,12,卷,每批\n辅料,胶带,1.2,卷,每小时\n半成品,半成品·春联坯,9800,副,每批',
  '原料,45号圆钢,12,根,每批\n辅料,切削液,1.2,桶,每小时\n半成品,半成品·毛坯,9800,件,每批',
  '原料,主料,250,公斤,每批\n辅料,包装袋,1200,个,每小时\n半成品,半成品·上道工序,9800,件,每批',
)

/**
 * Makes the form once and keeps it for the life of the card. The two columns are functions that
 * read its draft whenever the card is drawn, so headings and tips follow the latest choices.
 */
export function stepCard(number: number, before?: RoutingStep): StepCard {
  // Reads `step`, which is declared below, so it must not be called before the form has been made.
  // Passed to the fields as `when`, it ties the output's name, quantity and unit to a step that
  // makes something.
  const hasOutput = (): boolean => step.draft.outKind !== 'none'
  const proposePrice = usualPrices(before?.energy?.type)
  // Runs on changes to the form. It hands the energy type and the present price to proposePrice,
  // which can write a usual price back through the callback.
  const step = form(fieldsOf(before, hasOutput), ({ energyType, energyPrice }) =>
    proposePrice(energyType, energyPrice, (usual) => step.set({ energyPrice: usual })),
  )

  // Fills in the energy fields from the motors. A motor of 45 kW, two of them, at the 85% that the
  // message names, comes to 76.5 kWh an hour. Without a power, or with 0, it asks for one and
  // changes nothing.
  function estimateEnergy() {
    const { kw, motors } = step.draft
    if (!kw) return toast('请先填电机功率', false)
    const kwh = estimatedKwh(kw, motors ?? 1)
    // The three are set together, because a rate in kWh makes sense only with electricity and its
    // price. Figures entered before for gas or steam are overwritten.
    step.set({ energyType: '电', energyRate: kwh, energyPrice: ENERGY_PRICE.电 })
    toast(`已按 ${kw}kW×${motors ?? 1}台×85% = ${kwh} kWh/小时 填入`)
  }

  // The left column: output, inputs and energy. The heading for the output gives way to an
  // explanation when the step makes nothing.
  const materials = () =>
    stack(
      sideBySide(step.fields('name', 'yield')),
      step.fields('outKind'),
      hasOutput()
        ? subheading('产出物料（必填）')
        : callout(
            `纯消耗工序：只填下面②耗材，不产生半成品、不进库存（如${inTrade('多色印刷逐色上色', '清洗、去毛刺', '清洗、检验')}）`,
            'amber',
          ),
      step.fields('outName'),
      sideBySide(step.fields('outQty', 'outUnit')),
      step.fields('ins'),
      note('纯消耗工序只填本条；产出半成品/成品的工序，本条填上一道半成品 + 本道新增耗材'),
      note(html`<b>每小时</b> = 按机器/产线每小时实际耗量计（如油墨 1.2 桶/小时），系统按产能折算单件成本`),
      subheading(`③ 能耗（可选 · 烘干/${inTrade('烤版', '回火', '保温')}等纯耗能工序）`),
      sideBySide(step.fields('energyType', 'energyRate', 'energyPrice')),
      tags(button('⚡ 按电机功率估算耗电', estimateEnergy, 'small'), note('功率×台数×负载率85%')),
      note(
        '单位：电 kWh/小时 · 气 m³/小时 · 蒸汽 kg/小时；单价默认 电 0.82 元 · 气 3.2 元 · 蒸汽 0.18 元/kg',
      ),
    )

  // The right column: work mode, capacity, equipment and pay. Its chips set the same outKind as
  // the select on the left, so a change in either place shows in both.
  const work = () =>
    stack(
      step.fields('workMode'),
      note(workModeTip(step.draft.workMode!)),
      subheading('④ 产能（本工序每小时能做多少）'),
      sideBySide(step.fields('speed', 'speedUnit')),
      chips(OUT_CHIPS, step.draft.outKind, (outKind) => step.set({ outKind })),
      note('产能决定整线瓶颈与单件成本分摊；留空按标准工时折算'),
      subheading('⑤ 设备与人工'),
      sideBySide(step.fields('kw', 'motors', 'flow', 'crew', 'maxWorkers')),
      callout('在岗上限 = 该工序同时最多几个人扫码上工（满员后其他人扫码会被拦，需等下班接班）', 'amber'),
      note('装机功率 × 台数 = 该工序总功率；风量用于通风/烘干核算；定员用于人工工时'),
      subheading('⑥ 计价'),
      sideBySide(step.fields('mode', 'rate', 'stdH')),
    )

  return {
    number,
    before,
    view: (remove) =>
      card(
        `工序 ${number}`,
        html`<div class="two">${materials()}${work()}</div>`,
        button('删除', remove, 'small danger'),
      ),
    isTouched: () => isTouched(step),
    // Gives undefined when complete() does, so that a caller can stop before saving.
    async checked(): Promise<StepDraft | undefined> {
      const values = await step.complete()
      if (!values) return undefined
      // These choices may be missing from the values, while the draft needs them. The defaults
      // match those that the fields start with; an energy type left out becomes an empty string.
      const { outKind = 'none', mode = '计件', speedUnit = USUAL_SPEED, energyType = '' } = values
      return { ...values, outKind, mode, speedUnit, energyType }
    },
  }
}

/**
 * Makes the fields for a new card as well as for an existing step: without a step, the empty
 * object leads to the defaults.
 */
function fieldsOf(step: Partial<RoutingStep> = {}, when: () => boolean) {
  // A stored 0 is shown as an empty field, so that the hint can be seen.
  const figure = (label: string, value?: number, hint?: string) =>
    field.number(label, { value: value || undefined, hint, min: 0 })
  // A new step starts with a yield of 100%, one motor and one worker at a time. A rate of 0 is
  // shown as 0 only when the step is marked as unpaid; otherwise the field stays empty, which
  // keeps "no wage" apart from "not yet filled in".
  return {
    name: field.text('工序名', { value: step.name, hint: worded('工序名 如 印刷'), max: 40 }),
    yield: field.number('良率%', { value: step.yield ?? 100, above: 0, max: 100, required: true }),
    outKind: field.select('① 工序类型（是否产生半成品）', OUT_KINDS, {
      value: step.outKind ?? 'none',
      none: false,
    }),
    outName: field.text('产出名称', { value: step.outName, max: 100, when }),
    outQty: field.number('产出数量', { value: step.outQty || undefined, hint: '数量', when }),
    outUnit: field.text('产出单位', { value: step.outUnit, hint: '单位', max: 20, when }),
    ins: field.text('② 耗材清单（辅材 · 半成品 · 原料）', {
      value: inputLines(step.ins ?? []),
      lines: 4,
      hint: INPUT_SAMPLE,
      note: '格式：类型,物料名,数量,单位,每批/每小时（留空=每批）',
    }),
    energyType: field.select<string>('能耗类型', ENERGY_TYPES, { value: step.energy?.type, none: '无能耗' }),
    energyRate: figure('每小时耗量', step.energy?.rate),
    energyPrice: field.number('能耗单价', { value: step.energy?.price || undefined, hint: '单价', above: 0 }),
    workMode: field.one('④ 作业方式', ['自动', '人工', '人工+自动'], {
      value: step.workMode ?? '人工+自动',
      required: true,
    }),
    speed: figure('每小时产能', step.speed, '如 12000'),
    speedUnit: field.select('产能单位', SPEED_UNITS, { value: step.speedUnit ?? USUAL_SPEED, none: false }),
    kw: figure('电机功率 kW', step.motor?.kw, '如 45'),
    motors: field.number('电机台数', { value: step.motor?.n ?? 1, above: 0, required: true }),
    flow: figure('风机风量 m³/h', step.fan?.flow, '如 3000'),
    crew: figure('定员人数', step.labor?.n, '如 2'),
    maxWorkers: field.number('在岗上限', {
      value: step.maxWorkers ?? 1,
      min: 1,
      whole: true,
      required: true,
    }),
    mode: field.select('计价方式', ['计件', '计时'], { value: step.mode ?? '计件', none: false }),
    rate: field.number('单价/时薪', {
      value: step.rate || (step.unpaid ? 0 : undefined),
      hint: '0 = 不计工资',
      min: 0,
    }),
    stdH: field.number('标准工时', {
      value: step.stdH || undefined,
      min: 0,
      note: '每 1 万件（按本工序单位计）所需小时，与基准数量无关',
    }),
  }
}
