/** What a shift uses by weight, and what a unit of each material weighs. */
import { round } from '../../../../api/money'
import { toldApart } from '../../../../api/namesakes'
import { shiftUsage } from '../../../../api/production/materials/usage/demand'
import type { FedLine } from '../../../../api/production/materials/running/lines'
import type { Weighed } from '../../../../api/production/materials/usage/usage'
import { html, actions, button, callout, card, panel, empty, notes } from '../../../kit/page'
import { fmt, kpi, kpis, toned } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { manyCards } from '../../../kit/long-list'
import { table } from '../../../kit/table'
import { worded } from '../../../shell/words/industry-words'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, show, to } from '../../../shell/routing/routing'
import { kindTag } from '../../../warehouse/materials/records'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { chosenLine, loadFedLines, shiftField, shiftHours, showNoLine, toMap, wayToInputs } from '../lines'
import { fixed, headed, runningOrNot } from '../figures-and-marks'
import { STEP_RUN_STATE, stepState } from '../records'

export async function vMatTime(lineId?: string) {
  const title = '⏱️ 开机时长与用料核算'
  const [lines] = await ready([STEP_RUN_STATE], loadFedLines())
  const fed = chosenLine(lines, lineId)
  if (!fed) return showNoLine(title)
  const { id, name } = fed.line
  // Made once, outside the drawing function, so a redraw keeps the same field. The hours
  // themselves are read inside it, so the figures follow whatever is set at that drawing.
  const hoursField = shiftField()
  drawPage(() => [
    { back: toMap(id), title, sub: `${name} · 按重量核对实际消耗` },
    callout(
      worded(
        '实际用量 = 每小时耗量 × 开机小时\n折合重量 = 用量 × 包装规格（如 1 桶油墨 20 kg）\n可与领料重量对比，算出结余/超耗',
      ),
    ),
    hoursField(),
    ...weighedShift(fed, shiftHours()),
    actions(
      button('🧴 去领料', to('vMatPick'), fed.feeds.some(({ uses }) => uses.length) ? 'main' : ''),
      may('prices') && button('💰 成本核算', () => show('vMatCost', id)),
    ),
    may('mes.edit') && button('⚖️ 维护物料重量规格', to('vMatSpecEdit')),
  ])
}

/**
 * Returns the parts of the page that depend on the hours, to be spread into it. By the formulas on
 * the page, 1.2 barrels an hour at 20 kg make 24 kg an hour; over 8 hours that is 9.6 barrels or
 * 192 kg, and 384 kg for a day of 16 hours.
 */
function weighedShift(fed: FedLine, hours: number) {
  const { rows, kgH, kgShift, kgDay } = shiftUsage(fed, hours)
  // Red with the missing amount below 0, amber while less than two hours' use would remain, green
  // from there on. At 5 an hour, -3 reads as 3 missing, 9 is amber and 10 is green.
  const balance = ({ left, perH }: (typeof rows)[number]) =>
    left < 0 ? toned(`缺 ${fmt(-left)}`, 'red') : toned(fmt(left), left < 2 * perH ? 'amber' : 'green')
  // Built even without rows, but shown just when there are some. The weight for a day has one
  // decimal here and is rounded to whole kg in the tile.
  const summary = headed(
    `本班（${hours} 小时）用料汇总`,
    ...rows.map(
      ({ name, useH, unit, spec, kgUse }) => `· ${name} ${fmt(useH)} ${unit}（${spec}）＝ ${fmt(kgUse)} kg`,
    ),
    html`合计折重 <b>${fmt(kgShift)} kg</b>，按 16 小时两班约 <b>${fixed(kgDay, 1)} kg</b>`,
  )
  return [
    kpis(
      kpi('每小时折重', fmt(kgH), 'kg', '全部耗材合计'),
      kpi('本班折重', fmt(kgShift), 'kg', `开机 ${hours} 小时`),
      kpi('耗材种类', rows.length, '种', '不含半成品'),
      kpi('按天折算', fmt(round(kgDay, 0)), 'kg', '16h 两班'),
    ),
    card(
      '按工序 / 按重量核算',
      table(
        rows,
        [
          [
            '工序',
            ({ label, at }) => named(label, runningOrNot(stepState(fed.line.id, fed.line.steps[at]!))),
          ],
          ['耗材', ({ name, kind }) => named(name, kindTag(kind)), 'name'],
          ['规格', ({ spec }) => spec],
          ['每小时', ({ perH, unit }) => `${fmt(perH)} ${unit}`, 'n'],
          ['每小时kg', (row) => row.kgH, 'n'],
          [`${hours}h用量`, ({ useH, unit }) => `${fmt(useH)} ${unit}`, 'n'],
          ['折重kg', ({ kgUse }) => kgUse, 'n'],
          ['线边仓', ({ lineStock, unit }) => `${fmt(lineStock)} ${unit}`, 'n'],
          ['结余', balance, 'n'],
        ],
        { none: empty('该产线无耗材配置', wayToInputs(fed.line)) },
      ),
    ),
    rows.length > 0 && callout(summary, 'green'),
    rows.length > 0 &&
      notes(
        '重量规格在物料档案维护，可在下方补充未设规格的物料',
        '结余 = 线边仓现有 − 本班用量，负数表示需补领',
      ),
  ]
}

/**
 * Keeps the shape of an apiGet reply, so callers can hand it to ready like a plain request. The
 * audit page uses it too, so both show materials under the same names.
 */
export async function loadWeights() {
  const reply = await apiGet('/mat/weights')
  // A failed reply goes back untouched, for the caller to deal with; the steps below need its
  // data.
  if (!reply.ok) return reply
  const names = toldApart(
    reply.data,
    ({ name }) => name,
    ({ mat }) => mat,
  )
  // The map is keyed by the entries themselves, not by mat, so the lookup has to use the very
  // objects given to toldApart. Copies made beforehand would find no name.
  return { ...reply, data: reply.data.map((each) => ({ ...each, name: names.get(each)! })) }
}

export async function vMatSpecEdit() {
  // Loaded and turned into panels before drawing, so a redraw calls the same panels again and
  // doesn't build new forms.
  const [materials] = await ready([], loadWeights())
  // Each material keeps its own form, so saving one leaves what was typed for the others.
  const panels = materials.map(weightPanel)
  drawPage(() => [
    {
      back: ['返回用料核算', () => show('vMatTime')],
      title: '⚖️ 物料重量规格',
      sub: '送货计量维护 · 用于按重量核算',
    },
    callout(
      '按送货单填写：一桶多少 kg、一卷多少 kg、一版多少 kg\n核算时用「用量 × 每单位重量」折成 kg，再与领料/实称对比',
    ),
    panels.length
      ? manyCards(panels, (panel) => panel(), { line: 200, look: 'two' })
      : panel(
          empty(worded('库存中还没有纸张、油墨或耗材'), button('出入库管理', to('vWInOut'), 'small main')),
        ),
    notes(
      worded('例：油墨 20 kg/桶 → 每小时 1.2 桶 = 24 kg/小时'),
      worded('纸张 25 kg/卷 → 每小时 14.4 卷 = 360 kg/小时'),
    ),
  ])
}

/**
 * Returns a function that draws the card, while the form and desc live on in the closure between
 * drawings.
 */
function weightPanel({ mat, name, kg, desc }: Weighed) {
  // The unit is what follows the slash in desc, so 20 kg/桶 gives 桶. Without a desc, or without a
  // slash in it, 桶 is the preset.
  const weight = form({
    kg: field.number('重量 kg', { value: kg, hint: '每单位重量' }),
    unit: field.text('kg / 单位', { value: desc?.split('/')[1] ?? '桶', required: true, max: 10 }),
  })
  // An emptied weight is sent as 0.
  const save = ({ kg = 0, unit }: typeof weight.draft) =>
    saved(apiPost('/mat/weight', { mat, kg, unit }), {
      done: (now) => `已保存：${name} ${now.desc}`,
      // Overwrites the captured desc, so the next drawing of the card shows the new weight as
      // current without loading the list again. Reading it from the loaded materials would keep
      // showing the old one.
      next: (now) => (desc = now.desc),
    })
  return () =>
    card(
      name,
      html`<div class="mat-weight">${weight.view('保存', save)}</div>`,
      `当前：${desc ?? '未设置'}`,
      mat,
    )
}
