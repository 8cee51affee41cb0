/** Sets costing up in six steps: the industry, three settings, the first line and its steps. */
import { html, nothing } from 'lit-html'
import {
  adviceOf,
  type Advised,
  ALLOCS,
  type CostIndustry,
  METHODS,
  PRESETS,
  UNITS,
} from '../../../api/finance/costing/choices'
import type { ConfigFields } from '../../../api/finance/costing/config'
import {
  FIRST_LINE,
  COST_TEMPLATES,
  stepsOf,
  type TemplateStep,
} from '../../../api/finance/costing/templates'
import { groupBy } from '../../../api/groups'
import { actionBar, button } from '../../kit/buttons'
import { Editor } from '../../kit/edits'
import { ask } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { callout, card, note, page, stack, type View } from '../../kit/page'
import { toast } from '../../kit/toast'
import { ready } from '../../shell/ready'
import { apiGet, apiPost } from '../../shell/rest'
import { c, nav, passOver, show } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state } from '../../shell/state'
import { device } from '../../shell/storage/device'
import { choices, line, stepRating } from './pieces'

const TITLES = ['选择行业', '核算方法', '费用分摊', '计量方式', '建产线', '配置工序']
const LINE_STEP = 5
const INDUSTRIES = Object.entries(PRESETS).map(([k, { label, note }]) => ({
  k: k as CostIndustry,
  n: label,
  d: note,
}))

/** With `force`, the start of a session has opened it, and it leads back to the workbench. */
export async function vInitWiz(force = false) {
  state.v = 'initwiz'
  passOver()
  const [{ config, line: rev }] = await ready([], apiGet('/cost/config'))
  const configured = new Editor()
  let known = rev
  let step = 1
  let industry = config.industry
  const { cost_method, alloc_base, meter_unit } = config
  let cfg: Pick<Advised, 'cost_method' | 'alloc_base' | 'meter_unit'> = {
    cost_method,
    alloc_base,
    meter_unit,
  }
  let firstLine = FIRST_LINE
  let ops = COST_TEMPLATES[industry]

  const inMetres = () => cfg.meter_unit === 'm'
  const lineForm = form({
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

  function chooseIndustry(key: CostIndustry) {
    const { cost_method, alloc_base, meter_unit } = PRESETS[key]
    industry = key
    ops = COST_TEMPLATES[key]
    choose({ cost_method, alloc_base, meter_unit })
  }

  function choose(choice: Partial<typeof cfg>) {
    cfg = { ...cfg, ...choice }
    draw()
  }

  function removeStep(op: TemplateStep) {
    ops = ops.filter((other) => other !== op)
    draw()
  }

  function move(by: 1 | -1) {
    step += by
    lineForm.set(firstLine)
    draw()
  }

  const takeLine = () =>
    lineForm.submit(({ name, workshop, web_width_mm = 0, meters_per_pcs = 0 }) => {
      if (!name) return toast('产线名称必填', false)
      firstLine = { ...firstLine, name, workshop, ...(inMetres() && { web_width_mm, meters_per_pcs }) }
      move(1)
    })

  /** Each of the three requests may be repeated, so a failure at any of them leaves the user here for another try. */
  async function finish() {
    if (rev && !(await ask('已有一条产线，完成后它和它的工序会被这里的替换。\n继续吗？'))) return
    toast('正在创建…')
    const settings = { industry, ...adviceOf(industry), ...cfg, wip_method: 'none' } as const
    const created = { line: firstLine, ops: stepsOf(ops, firstLine, cfg.meter_unit) }
    const edit = configured.edit<ConfigFields>(config, { ...config, ...settings })
    if (!(await saved(apiPost('/cost/config', edit), { failed: '配置保存失败' }))) return
    const sent = apiPost('/cost/wizard/line', { rev: known, ...created })
    if (!(await saved(sent, { failed: '产线创建失败', next: (line) => (known = line.rev) }))) return
    await saved(apiPost('/cost/wizard/done'), {
      done: `初始化完成 · 已建 ${created.ops.length} 道工序`,
      next() {
        device.remove('ly_wiz_later')
        return force ? nav('wk') : show('vCostCfg')
      },
    })
  }

  const steps: (() => View[])[] = [
    () => [
      force ? note('设好后，系统能算出每件产品的成本。约需两分钟，暂时不用可点「稍后再说」。') : nothing,
      note('选行业后系统会预填一套推荐参数，后面每一步都可以改。'),
      choices('行业', INDUSTRIES, industry, chooseIndustry),
    ],
    () => [
      note('钱按什么对象归集？'),
      choices('核算方法', METHODS, cfg.cost_method, (cost_method) => choose({ cost_method })),
    ],
    () => [
      note('车间水电、折旧、辅料怎么摊到产品上？'),
      choices('费用分摊', ALLOCS, cfg.alloc_base, (alloc_base) => choose({ alloc_base })),
    ],
    () => [
      note('产量主要按什么数？'),
      choices('计量方式', UNITS, cfg.meter_unit, (meter_unit) => choose({ meter_unit }), { tiled: true }),
    ],
    () => [
      rev
        ? callout('成本核算按一条主生产线计算。你已建过产线，完成向导后它会被这里的替换。', 'amber')
        : note('建一条主生产线，成本核算按它计算。以后再运行向导会替换它。'),
      card('', stack(lineForm.fields())),
    ],
    () => segmentBoxes(ops, cfg.meter_unit === 'ton' ? '吨' : '件', removeStep),
  ]

  function draw() {
    const leave = force
      ? button('稍后再说', putOff, 'small')
      : button('退出', () => show('vCostCfg'), 'small')
    c(
      page(
        { title: TITLES[step - 1], sub: `成本核算初始化 · 第 ${step} / ${TITLES.length} 步`, tools: leave },
        html`<div class="cost-steps">
          ${TITLES.map((_, at) => html`<i class=${at < step ? 'blue' : ''}></i>`)}
        </div>`,
        steps[step - 1]!(),
        actionBar(
          step > 1 ? button('上一步', () => move(-1)) : nothing,
          step === TITLES.length
            ? button('完成并创建', finish, 'main')
            : button('下一步', () => (step === LINE_STEP ? takeLine() : move(1)), 'main'),
        ),
      ),
    )
  }
  draw()
}

function segmentBoxes(ops: readonly TemplateStep[], made: string, remove: (op: TemplateStep) => void) {
  const segments = [...groupBy(ops, ({ seg_no }) => seg_no)]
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

function putOff() {
  device.set('ly_wiz_later', '1')
  toast('已跳过，可在 成本核算 → 成本核算配置 中重新打开')
  return nav('wk')
}
