/** How the company's costs are reckoned. An industry only advises; every setting can be chosen freely. */
import type { ConfigFields } from '../../../api/finance/costing/config'
import {
  type Advised,
  ALLOCS,
  type CostConfig,
  type CostIndustry,
  METHODS,
  nameOf,
  type Option,
  PRESETS,
  UNITS,
} from '../../../api/finance/costing/choices'
import {
  html,
  actionBar,
  button,
  callout,
  card,
  panel,
  note,
  sideBySide,
  stack,
  type View,
} from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { Editor } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { typing } from '../../kit/half-written'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, to } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { choices } from './lines-and-choices'

/**
 * Object.entries types its keys as plain strings, so the cast gives them back their CostIndustry
 * type. The [key, label] pairs are what the select field below takes as its options.
 */
const INDUSTRIES = Object.entries(PRESETS).map(([key, { label }]) => [key as CostIndustry, label] as const)
const LOSS_MODES = [
  { k: 'single', n: '单一损耗率' },
  { k: 'multi', n: '分类损耗' },
] as const
const WIP_METHODS = [
  { k: 'none', n: '不计算' },
  { k: 'equivalent', n: '约当产量法' },
] as const

/**
 * `diff` names the settings that `section` marks as customised. It comes with the loaded config,
 * so a click on an option doesn't change it.
 */
interface Loaded {
  config: CostConfig
  diff: (keyof Advised)[]
}

export function vCostCfg() {
  return service({
    head: {
      back: backTo('返回成本核算', 'vCostSheet'),
      title: '⚙️ 成本核算配置',
      sub: '行业只给推荐值 · 所有项可自由组合',
    },
    load: () => apiGet('/cost/config'),
    content: editor,
  })
}

/**
 * The body sets up the drafts once per call, and the function it returns draws from them. Picks
 * and typed figures live in this closure, so whatever must outlast a redraw has to be declared
 * here and not in the returned function.
 */
function editor({ config, diff }: Loaded): () => View {
  const { cost_method, alloc_base, meter_unit, loss_mode, wip_method } = config
  // A copy, so that `config` keeps the loaded values. saveConfig hands both to the editor and
  // needs the untouched one to compare with.
  const picked = { cost_method, alloc_base, meter_unit, loss_mode, wip_method }
  // Takes the setting's name first and gives back the click handler for its options, so the type
  // of the key follows from the name. A pick changes only the draft; saveConfig is what sends it.
  const pick =
    <Field extends keyof typeof picked>(name: Field) =>
    (key: (typeof picked)[Field]) => {
      picked[name] = key
      choice.touch()
    }
  // Earlier picks are assigned into the same object and don't replace it, because `pick`, `rate`
  // and the drawing all hold on to that one `picked`.
  const choice = typing(
    () => picked,
    (before) => void Object.assign(picked, before),
  )
  const industry = form({
    key: field.select('所属行业（只影响下方推荐值，不限制选择）', INDUSTRIES, {
      value: config.industry,
      none: false,
    }),
  })
  // The industry picked in the form counts at once for advice and notes, before it is saved. The
  // stored one stands in while the draft has none.
  const chosenIndustry = () => industry.draft.key ?? config.industry
  // A loss rate in percent, from 0 to 100, which shows only under its own loss mode: 'single'
  // shows one field, 'multi' the other three.
  const rate = (label: string, value: number, mode: typeof loss_mode) =>
    field.number(label, { value, min: 0, max: 100, when: () => picked.loss_mode === mode })
  const figures = form({
    loss_single: rate('损耗率 %', config.loss_single, 'single'),
    loss_start: rate('起刀损 %', config.loss_start, 'multi'),
    loss_process: rate('工艺损 %', config.loss_process, 'multi'),
    loss_running: rate('过程损 %', config.loss_running, 'multi'),
    energy_price: field.number('电价（元/kWh）', { value: config.energy_price, min: 0 }),
    from: field.fromMonth('电价的生效月份，更早月份仍按原来的电价计'),
  })

  const settings = new Editor()
  // Joins the three drafts, industry, picks and figures, into one edit against the loaded config.
  // A figure that arrives without a value is sent as 0. `from` isn't part of the config, so it
  // travels beside the edit.
  const saveConfig = () =>
    figures.submit(
      ({ loss_single = 0, loss_start = 0, loss_process = 0, loss_running = 0, energy_price = 0, from }) => {
        const rates = { loss_single, loss_start, loss_process, loss_running }
        const now = { industry: chosenIndustry(), ...picked, ...rates, energy_price }
        return saved(apiPost('/cost/config', { ...settings.edit<ConfigFields>(config, now), from }), {
          done: ({ diff }) => `配置已保存${diff.length ? `（${diff.length} 项自定义）` : ''}`,
        })
      },
    )

  // Sends just the industry, so unsaved picks and figures on the screen play no part. It takes the
  // industry chosen in the form, even if that hasn't been saved yet. Declining the question sends
  // nothing.
  async function applyAdvice() {
    const { label } = PRESETS[chosenIndustry()]
    if (!(await ask(`将把「${label}」的推荐配置全部套用，当前自定义项会被覆盖。继续？`))) return
    await saved(apiPost('/cost/config/apply-preset', { industry: chosenIndustry() }), {
      done: `已套用${label}推荐配置`,
      failed: '套用失败',
    })
  }

  function section<Field extends 'cost_method' | 'meter_unit' | 'alloc_base'>(
    title: string,
    name: Field,
    options: readonly Option<(typeof picked)[Field]>[],
  ) {
    // The preset is laid over the picks, so a setting that a preset leaves out would fall back to
    // the present pick. The preset is looked up at each drawing and follows the industry chosen
    // above.
    const advised: typeof picked = { ...picked, ...PRESETS[chosenIndustry()] }
    return card(
      title,
      stack(
        choices(title, options, picked[name], pick(name), name === 'meter_unit' ? undefined : advised[name]),
        diff.includes(name) && callout(`⚠ 已自定义（行业推荐：${nameOf(options, advised[name])}）`, 'amber'),
      ),
    )
  }

  return () => [
    html`<div id="${choice.id}-all">
      ${panel(stack(industry.fields(), note(PRESETS[chosenIndustry()].note)))}
    </div>`,
    section('核算方法', 'cost_method', METHODS),
    section('计量方式', 'meter_unit', UNITS),
    section('制造费用分摊基准', 'alloc_base', ALLOCS),
    card(
      '损耗设置',
      stack(
        choices('损耗设置', LOSS_MODES, picked.loss_mode, pick('loss_mode')),
        sideBySide(figures.fields('loss_single', 'loss_start', 'loss_process', 'loss_running')),
      ),
    ),
    card(
      '月末在产品',
      stack(
        choices('月末在产品', WIP_METHODS, picked.wip_method, pick('wip_method')),
        figures.fields('energy_price', 'from'),
      ),
    ),
    may('fin.edit') && [
      button('🚀 打开初始化向导（建产线 + 配工序）', to('vInitWiz')),
      actionBar(button('套用行业推荐', applyAdvice), button('保存配置', saveConfig, 'main')),
    ],
  ]
}
