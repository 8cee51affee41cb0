/** Sets costing up in six steps: the industry, three settings, the first line and its steps. */
import { progress } from '../../kit/records'
import {
  adviceOf,
  type Advised,
  type CostConfig,
  ALLOCS,
  type CostIndustry,
  METHODS,
  PRESETS,
  UNITS,
} from '../../../api/finance/costing/choices'
import type { ConfigFields, CostLine } from '../../../api/finance/costing/config'
import {
  FIRST_LINE,
  COST_TEMPLATES,
  stepsOf,
  type TemplateStep,
} from '../../../api/finance/costing/templates'
import { groupBy } from '../../../api/groups'
import { html, actionBar, button, callout, card, panel, note, stack, type View, toast } from '../../kit/page'
import { Editor } from '../../kit/edits'
import { ask, myConfirm } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { countOf } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, here, passOver, show, to, showTab } from '../../shell/routing/routing'
import { device } from '../../shell/storage/device'
import { onReload } from '../../shell/storage/lists'
import { choices, line, stepRating } from './lines-and-choices'

/**
 * The order here is the order of the wizard. The count, the progress bar and the finish button
 * follow from the array's length, and the line step is recognised by its function, so a step can
 * be moved or added without renumbering.
 */
const STEPS: [title: string, content: (wizard: Wizard) => View][] = [
  ['选择行业', industryStep],
  ['核算方法', methodStep],
  ['费用分摊', allocationStep],
  ['计量方式', unitStep],
  ['建产线', lineStep],
  ['配置工序', operationsStep],
]
const INDUSTRIES = Object.entries(PRESETS).map(([k, { label, note }]) => ({
  k: k as CostIndustry,
  n: label,
  d: note,
}))

interface Wizard {
  /** The start of a session has opened it, and it leads back to the workbench. */
  force: boolean
  /** The step that is shown, counted from 0. */
  step: number
  industry: CostIndustry
  /**
   * The object is changed in place by the three steps that follow the industry, so it must belong
   * to this wizard alone.
   */
  settings: Pick<Advised, 'cost_method' | 'alloc_base' | 'meter_unit'>
  /**
   * The line as takeLine last accepted it, and the one that `finish` sends. What stands in
   * `lineForm` is merely a draft until then.
   */
  line: CostLine['line']
  lineForm: ReturnType<typeof lineFields>
  /**
   * Replaced by a shorter list when a step is removed and never changed in place, because it
   * starts out as the shared template itself.
   */
  ops: readonly TemplateStep[]
  /** The settings as they were when the wizard opened, and whether there was a line. */
  config: CostConfig
  replacesLine: boolean
  /** The version of the company's line, which changes as soon as the wizard's own is stored. */
  rev: number
  /**
   * Kept with the wizard so that another try at `finish` goes through the same editor as the
   * first.
   */
  edits: Editor
}

/** Whoever has left it half-way goes on where they were. */
let begun: Wizard | undefined
// Forgets the draft, so the next opening builds a new one from the config it fetches.
onReload(() => (begun = undefined))

/** With `force`, the start of a session has opened it. */
export async function vInitWiz(force = false) {
  passOver()
  const [{ config, line: rev }] = await ready([], apiGet('/cost/config'))
  // A draft is taken up again only while the stored line is still the version it started from.
  // With both at 4 the user goes on at the step they left; if the server now says 5, a new wizard
  // starts at the first step. No draft at all also counts as a difference.
  if (begun?.rev !== rev) begun = wizardFor(config, rev)
  // Object.assign returns `begun` itself, so every step taken here is remembered for the next
  // visit. `force` is set anew because the same draft may be reopened in the other way.
  const wizard = Object.assign(begun, { force })
  const leave = force ? button('稍后再说', putOff, 'small') : button('退出', to('vCostCfg'), 'small')
  drawPage(() => {
    const { step } = wizard
    // The line step alone goes through takeLine, which checks the form before moving on; the
    // others have nothing that could be refused. The step stays within the array because the first
    // one has no back button and the last has `finish` in place of next.
    const [title, content] = STEPS[step]!
    return [
      { title, sub: `成本核算初始化 · 第 ${step + 1} / ${STEPS.length} 步`, tools: leave },
      progress(step + 1, STEPS.length),
      content(wizard),
      actionBar(
        step > 0 && button('上一步', () => move(wizard, -1)),
        step === STEPS.length - 1
          ? button('完成并创建', () => finish(wizard), 'main')
          : button('下一步', () => (content === lineStep ? takeLine(wizard) : move(wizard, 1)), 'main'),
      ),
    ]
  })
}

/**
 * Settings come from the stored config, but the line and its steps start from the templates, not
 * from a line that exists already. A version above 0 means that there is such a line, which
 * `finish` then asks about.
 */
function wizardFor(config: CostConfig, rev: number) {
  const { industry, cost_method, alloc_base, meter_unit } = config
  const wizard: Wizard = {
    force: false,
    step: 0,
    industry,
    settings: { cost_method, alloc_base, meter_unit },
    line: FIRST_LINE,
    lineForm: lineFields(() => isInMetres(wizard)),
    ops: COST_TEMPLATES[industry],
    config,
    replacesLine: rev > 0,
    rev,
    edits: new Editor(),
  }
  return wizard
}

const isInMetres = ({ settings }: Wizard) => settings.meter_unit === 'm'

/**
 * `inMetres` is a function because the unit is chosen after this form has been made. The two paper
 * fields appear only when output is counted in metres.
 */
const lineFields = (inMetres: () => boolean) =>
  form({
    name: field.text('产线名称', { value: FIRST_LINE.name, max: 40 }),
    workshop: field.text('所属车间', { value: FIRST_LINE.workshop, max: 40 }),
    web_width_mm: field.number('卷筒幅宽 mm', { value: FIRST_LINE.web_width_mm, min: 0, when: inMetres }),
    meters_per_pcs: field.number('每件用纸 m', {
      value: FIRST_LINE.meters_per_pcs,
      min: 0,
      when: inMetres,
      note: '每件用纸 = 1 米 ÷ 每米件数。例：889mm 幅宽排 3 列，每米 0.99 排 → 2.96 件/米 → 0.338 m/件',
    }),
  })

/**
 * Refills the form from the accepted line at every move. After takeLine the two agree; going back
 * from the line step drops whatever was typed but not taken.
 */
function move(wizard: Wizard, by: 1 | -1) {
  wizard.step += by
  wizard.lineForm.set(wizard.line)
}

function industryStep(wizard: Wizard) {
  // A click fills in the industry's settings and template steps again, even if that industry was
  // already chosen. Settings changed and operations removed in later steps are lost with it.
  const choose = (industry: CostIndustry) => {
    const { cost_method, alloc_base, meter_unit } = PRESETS[industry]
    // Copies the three values out of the preset. The later steps write into this object, and would
    // otherwise change the preset for the whole session.
    const settings = { cost_method, alloc_base, meter_unit }
    Object.assign(wizard, { industry, ops: COST_TEMPLATES[industry], settings })
  }
  return [
    wizard.force && note('设好后，系统能算出每件产品的成本。约需两分钟，暂时不用可点「稍后再说」。'),
    note('选行业后系统会预填一套推荐参数，后面每一步都可以改。'),
    choices('行业', INDUSTRIES, wizard.industry, choose),
  ]
}

/**
 * Writes into the wizard's own settings object, as the next two steps do, so the choice needs no
 * further handing over.
 */
function methodStep({ settings }: Wizard) {
  return [
    note('钱按什么对象归集？'),
    choices('核算方法', METHODS, settings.cost_method, (method) => (settings.cost_method = method)),
  ]
}

function allocationStep({ settings }: Wizard) {
  return [
    note('车间水电、折旧、辅料怎么摊到产品上？'),
    choices('费用分摊', ALLOCS, settings.alloc_base, (base) => (settings.alloc_base = base)),
  ]
}

function unitStep({ settings }: Wizard) {
  return [
    note('产量主要按什么数？'),
    choices('计量方式', UNITS, settings.meter_unit, (unit) => (settings.meter_unit = unit)),
  ]
}

function lineStep({ replacesLine, lineForm }: Wizard) {
  return [
    replacesLine
      ? callout('成本核算按一条主生产线计算。你已建过产线，完成向导后它会被这里的替换。', 'amber')
      : note('建一条主生产线，成本核算按它计算。以后再运行向导会替换它。'),
    panel(stack(lineForm.fields())),
  ]
}

/**
 * Moves on only once there is a name; without one the user stays on this step.
 */
const takeLine = (wizard: Wizard) =>
  wizard.lineForm.submit(({ name, workshop, web_width_mm = 0, meters_per_pcs = 0 }) => {
    if (!name) return toast('产线名称必填', false)
    // False unless output is counted in metres, and spreading false adds nothing. The line then
    // keeps the width and paper length it had, since the fields for them weren't shown.
    const paper = isInMetres(wizard) && { web_width_mm, meters_per_pcs }
    wizard.line = { ...wizard.line, name, workshop, ...paper }
    move(wizard, 1)
  })

function operationsStep(wizard: Wizard) {
  const { ops, settings } = wizard
  // Segments are worked out from the steps that are left, so a segment disappears from the list
  // and the count when its last step is removed.
  const segments = [...groupBy(ops, ({ seg_no }) => seg_no)]
  const made = settings.meter_unit === 'ton' ? '吨' : '件'
  // Finds the step by identity, so two steps with equal values aren't removed together, and the
  // template keeps its own list.
  const remove = (op: TemplateStep) => (wizard.ops = ops.filter((other) => other !== op))
  const opLine = (op: TemplateStep) =>
    line(
      html`${op.name}${op.is_checkpoint ? ' 🔴报工' : ''}<br /><small>${stepRating(op, made)}</small>`,
      html`<button class="icon toned red" aria-label="删除${op.name}" @click=${() => remove(op)}>×</button>`,
    )
  return [
    note('按行业模板预填，可改可删。带 🔴 的是报工点（段末）。'),
    segments.map(([seg_no, own]) => card(html`段${seg_no} ${own[0]!.seg_name}`, own.map(opLine))),
    note(`共 ${ops.length} 道工序 · ${segments.length} 段`),
  ]
}

/** Each of the three requests may be repeated, so a failure at any of them leaves the user here for another try. */
async function finish(wizard: Wizard) {
  const { force, industry, settings, line, ops, config, replacesLine, edits } = wizard
  // Asked before the first request, so declining leaves the stored config and line as they were.
  if (replacesLine && !(await ask('已有一条产线，完成后它和它的工序会被这里的替换。\n继续吗？'))) return
  toast('正在创建…')
  // Later parts win: the stored config is the ground, the industry's advice goes over it, and the
  // user's three settings go over the advice.
  const now = { ...config, industry, ...adviceOf(industry), ...settings, wip_method: 'none' as const }
  const edit = edits.edit<ConfigFields>(config, now)
  if (!(await saved(apiPost('/cost/config', edit), { failed: '配置保存失败', stays: true }))) return
  // Takes the version from the wizard at the time of the call, as an earlier try may have moved it
  // on.
  const created = { rev: wizard.rev, line, ops: stepsOf(ops, line, settings.meter_unit) }
  // Remembers the new version at once. If the line is stored as version 1 and the last request
  // then fails, another try sends 1 and not the outdated 0, and reopening the wizard still finds
  // this draft.
  const next = ({ rev }: { rev: number }) => (wizard.rev = rev)
  if (!(await saved(apiPost('/cost/wizard/line', created), { failed: '产线创建失败', next }))) return
  await saved(apiPost('/cost/wizard/done'), {
    done: `初始化完成 · 已建 ${created.ops.length} 道工序`,
    async next() {
      // The draft goes only after all three requests have succeeded. Until then it is what the
      // user comes back to.
      begun = undefined
      device.remove('ly_wiz_later')
      await (force ? showTab('wk') : show('vCostCfg'))
      await leadToLines()
    },
  })
}

/** Costing's line only reckons. The workshop dispatches and reports on lines of its own. */
async function leadToLines() {
  const open = to('vLineSetup')
  // Stays false, without counting, for somebody who has no way to that screen. An uncertain count
  // also ends here, so the question appears only when the answer is a certain zero, and by then
  // `open` must exist.
  const lines = open && (await here(countOf('lines')))
  if (!lines?.ok || lines.data) return
  const why = '成本核算已设好。车间派工、报工用的产线还没有建，在「车间产线配置」里建。'
  myConfirm('接下来：建车间产线', why, '去建产线', open!, 'onward')
}

/**
 * Sets the mark that keeps offerSetUp from opening the wizard on this device. The draft stays, so
 * opening it by hand goes on where the user stopped.
 */
function putOff() {
  device.set('ly_wiz_later', '1')
  toast('已跳过，可在 成本核算 → 成本核算配置 中重新打开')
  return showTab('wk')
}
