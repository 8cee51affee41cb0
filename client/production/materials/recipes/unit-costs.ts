/** The rolled-up costs of semi-finished goods, and the cost card of a finished one. */
import { percent, round } from '../../../../api/money'
import { LABOUR_RATE } from '../../../../api/production/materials/assembly/rules'
import type { CostCard, CostLine, RollUp, SemiGood } from '../../../../api/production/materials/recipes/costs'
import { html, actionBar, button, callout, card, panel, empty, notes } from '../../../kit/page'
import { fmt, kpi, kpis, tag, tags, toned } from '../../../kit/records'
import { field, form, section } from '../../../kit/form'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { ready, saved } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { drawPage, to } from '../../../shell/routing/routing'
import { costsLocked } from '../../orders/fields-and-marks'
import { fixed, headed, money, nameCell, noRegister, stacked, toLineWork } from '../figures-and-marks'

/**
 * No reply data and an empty list are different cases: the first shows that costs are locked, the
 * second draws the page with zero counts and a button for recording the first output.
 */
export async function vSemiCost() {
  const head = { back: toLineWork(), title: '🧮 半成品成本结转', sub: '按工艺路线自动推算 · 与手工单价对比' }
  const [goods] = await ready([], apiGet('/mat/semi-costs'))
  if (!goods) return drawPage(head, costsLocked())
  // A good counts as sourced when its roll-up names a source; the others have just their manual
  // price. With 5 goods and 3 sources the last two figures read 3 and 2.
  const sourced = goods.filter(({ auto }) => auto.source).length
  // No figures are sent along, so the server adopts its own values and not the ones drawn on this
  // page.
  const adopt = () => saved(apiPost('/mat/semi-costs/adopt'), { done: '已采用自动推算值' })
  drawPage(
    head,
    kpis(
      kpi('半成品种类', goods.length, '种', '在线边仓'),
      kpi(
        '自动成本合计',
        money(
          goods.reduce((all, { auto }) => all + auto.unit, 0),
          3,
        ),
        '',
        '单件累计',
      ),
      kpi('有工艺来源', sourced, '种', '可推算'),
      kpi('仅手工价', goods.length - sourced, '种', '无工艺'),
    ),
    goods.length
      ? [
          html`<div class="two">${goods.map(semiCard)}</div>`,
          may('mes.edit') && actionBar(button('采用自动推算值（更新手工价）', adopt, 'main')),
        ]
      : panel(
          empty(
            '暂无半成品：录入半成品产出后，这里按工艺路线推算它的成本。',
            button('录入半成品产出', to('vSemiIn'), 'small main'),
          ),
        ),
    notes(
      '自动推算 = 该半成品所在工序路线累计成本 ÷ 产出量',
      '累计含：原料 + 人工 + 能耗 + 上游半成品',
      '采用后，成品成本卡会用新单价重算',
    ),
  )
}

/**
 * Sets the rolled-up unit cost against the manual price. Without a source the routing and the step
 * show as dashes, while the amounts are still drawn.
 */
function semiCard({ sku, name, cost, auto }: Required<SemiGood> & { auto: RollUp }) {
  const { unit, raw, labor, energy, subSemi, source } = auto
  // Positive when the rolled-up cost is above the manual price. Differences beyond 0.01 either way
  // turn red: 0.1234 against 0.11 gives +0.0134 in red, against 0.115 it gives +0.0084 in green.
  const diff = round(unit - cost, 4)
  const parts = Object.entries({ 原料: raw, 人工: labor, 能耗: energy, 半成品: subSemi })
  return card(
    name,
    stacked(
      `${sku} · ${source?.rt ?? '—'} · ${source?.step ?? '—'}`,
      html`自动推算 <b>${money(unit, 4)}</b>`,
      tags(parts.map(([part, yuan]) => tag(`${part} ${money(yuan, 4)}`))),
      html`手工价 ${money(cost, 3)} ｜
      ${toned(`差 ${diff > 0 ? '+' : ''}${fixed(diff, 4)}`, Math.abs(diff) > 0.01 ? 'red' : 'green')}`,
    ),
  )
}

/** The good and its selling price outlive the screen. */
let shown: { fg?: string; price?: number } = {}

export async function vFgCost() {
  const head = { back: toLineWork(), title: '💰 成品成本卡', sub: '料 + 工 + 费 · 成本卷积' }
  const [cards] = await ready([], apiGet('/mat/cost-cards'))
  // Missing cards mean that the user may not see costs, an empty list that no goods are
  // registered. Past this line there is at least one card, which chosen relies on.
  if (!cards?.length) return drawPage(head, cards ? noRegister() : costsLocked())
  const goods = cards.map(({ fg, name }) => [fg, `${fg} · ${name}`] as const)
  // A function, because the choice can change while the page is open. If the remembered good is no
  // longer among the cards, the first one steps in.
  const chosen = () => cards.find(({ fg }) => fg === shown.fg) ?? cards[0]!
  // Every change of the draft replaces the remembered choice, and the same choice fills the fields
  // when the screen is opened again.
  const inputs = form(
    {
      fg: field.select('选择成品', goods, { value: chosen().fg, none: false }),
      price: field.number('参考售价（元/件，选填）', { value: shown.price, hint: '0.00' }),
    },
    (draft) => (shown = draft),
  )
  // The card is worked out anew from the remembered choice on each drawing. An empty price counts
  // as 0, which leaves out the margin block.
  drawPage(() => [
    head,
    section('', inputs.fields()),
    ...costCard(chosen(), shown.price ?? 0),
    notes('半成品成本按工序累计结转（原料+人工+能耗）', '辅料成本按采购价', '人工/能耗按组装产能分摊到单件'),
  ])
}

/**
 * Lays out costs that arrive ready-made: only the hourly wage and the material sum are worked out
 * here. The per-piece shares of labour and energy come with the card and are not derived from the
 * speed.
 */
function costCard(cost: CostCard, price: number) {
  const { name, unit, semi, aux, semiCost, auxCost, laborUnit, energyUnit, total, speed, labor, costH } = cost
  // Here unit is the cost for one piece, while the outer unit is the measure of the good. The
  // capacity column uses the outer one and the last column takes the row's. The label spells out
  // the hourly rate that LABOUR_RATE supplies to the amount, so the two have to change together.
  const spread = [
    { item: `人工（${labor} 人 × ¥32）`, hourly: money(labor * LABOUR_RATE, 0), unit: laborUnit },
    { item: '能耗', hourly: money(costH), unit: energyUnit },
  ]
  // The same four parts that make up the unit cost, each with its share of the total: 0.02 out of
  // 0.08 reads as 25%.
  const parts = Object.entries({ 半成品: semiCost, 辅料: auxCost, 人工: laborUnit, 能耗: energyUnit })
  return [
    kpis(
      kpi('单位成本', money(total, 4), '', '料+工+费'),
      kpi('材料成本', money(semiCost + auxCost, 4), '', '半成品+辅料'),
      kpi('人工成本', money(laborUnit, 4), '', '按产能'),
      kpi('能耗成本', money(energyUnit, 4), '', '按产能'),
    ),
    price > 0 && margin(price, total),
    card('① 半成品成本（工序结转）', partsTable('半成品', semi, semiCost)),
    card('② 辅料成本（采购价）', partsTable('辅料', aux, auxCost)),
    card(
      '③ 人工与能耗（按产能分摊）',
      table(spread, [
        ['项目', ({ item }) => item],
        ['每小时', ({ hourly }) => hourly, 'n'],
        ['产能', () => `${fmt(speed)} ${unit}/h`, 'n'],
        ['单件', ({ unit }) => money(unit, 4), 'n'],
      ]),
    ),
    callout(
      headed(
        `${name} · 单位成本`,
        html`<b>${money(total, 4)}</b>`,
        parts.map(([part, yuan]) => `${part} ${money(yuan, 4)}（${percent(yuan, total)}%）`).join(' ｜ '),
      ),
    ),
  ]
}

/**
 * Needs a price above 0, since it divides by it; costCard checks that first. A price of 0.50 and a
 * cost of 0.35 give a margin of 30% and a cost share of 70%. Selling below cost gives a negative
 * rate: 0.40 against 0.50 is -25% with a cost share of 125%.
 */
function margin(price: number, total: number) {
  // Rounded before the comparison below, so that a floating-point tail can't lift a margin of
  // exactly 20% over the limit; 20% itself stays amber.
  const rate = round(((price - total) / price) * 100, 6)
  const lines = headed(
    '毛利测算',
    `· 售价 ${money(price)} − 成本 ${money(total, 4)} = 毛利 ${money(price - total, 4)}`,
    `· 毛利率 ${fixed(rate, 1)}% ｜ 成本占比 ${fixed(100 - rate, 1)}%`,
  )
  return callout(lines, rate > 20 ? 'green' : 'amber')
}

/**
 * The subtotal is passed in from the cost card rather than added up from the lines, so it agrees
 * with the figures at the top of the page.
 */
function partsTable(kind: string, lines: CostLine[], cost: number) {
  return table(
    lines,
    [
      [kind, nameCell],
      ['用量', ({ per, unit }) => `${per} ${unit}`, 'n'],
      ['单价', ({ price }) => money(price, 3), 'n'],
      ['小计', ({ total }) => money(total, 4), 'n'],
    ],
    { none: '无', total: [`${kind}小计`, '', '', money(cost, 4)] },
  )
}
