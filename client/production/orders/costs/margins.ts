/** What the work orders earn. */
import { unsetPrices } from '../../../../api/hr/pay-rules'
import { inLargeUnit } from '../../../../api/money'
import { marginOf } from '../../../../api/production/orders/cost-rules'
import type { Margin, Margins } from '../../../../api/production/orders/costs'
import { firstWord } from '../../../../api/production/orders/rules'
import { fmt, kpi, kpis, toned, row, rows } from '../../../kit/records'
import { html, callout, card, empty, notes } from '../../../kit/page'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { reach } from '../../../shell/requests/reach'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { named } from '../../../warehouse/stock/goods-and-papers'
import { firstStep, FULL_COST, ratesLocked, toList, UNPRICED, wholeYuan } from '../fields-and-marks'

/**
 * Draws the margin screen: the server's margins arrive in one request, are widened with cost,
 * profit and rate, and then feed the tiles, the table, the bars and the warnings. The headline
 * figures are reckoned from the server's own total and not by adding up the rows on screen,
 * because the rows reach only as far back as was asked for. How far that is lives in the reach
 * held here at module level, so it outlasts a single drawing of the page.
 */
const marginsReach = reach()

type Earned = Margin & ReturnType<typeof marginOf>

/** In place of a work order's number. */
const FROM_STOCK = '库存发货'

export async function vProfit() {
  const head = {
    back: toList('返回生产工单'),
    title: '📊 销售毛利分析',
    sub: '订单收入 vs 工单成本 · 毛利与利润率',
  }
  // Without the price right the locked page is drawn and the request is not sent at all.
  if (!may('prices')) return drawPage(head, ratesLocked())
  const [margins] = await ready([], apiGet(`/prod/wo/margins?newest=${marginsReach.newest}`))
  drawPage(head, report(margins))
}

/**
 * The order of the spreads matters: what marginOf works out wins over fields of the same name in
 * the row, and prod is replaced last, so table, bars and warnings show the same shortened product.
 */
function earned(margin: Margin): Earned {
  return { ...margin, ...marginOf(margin), prod: firstWord(margin.prod) }
}

function report({ more, unpriced, unset, ...margins }: Margins) {
  const all = margins.rows.map(earned)
  const total = marginOf(margins.total)
  // Starting from 1 keeps the divisor in comparison above 0 when there are no rows or none has
  // revenue. Revenues of 400 and 1000 give a scale of 1000.
  const largest = all.reduce((most, each) => Math.max(most, each.revenue), 1)
  return [
    kpis(
      kpi('订单收入', ...inLargeUnit(margins.total.revenue), '关联工单分摊'),
      kpi('总成本', ...inLargeUnit(total.cost), '材料+工序'),
      kpi('毛利润', ...inLargeUnit(total.profit), `${total.rate}% 平均毛利率`, total.profit < 0 ? 'dn' : ''),
      kpi('低毛利工单', fmt(margins.low), '单', '毛利 <15%', margins.low ? 'dn' : ''),
    ),
    unpriced && callout(UNPRICED, 'amber'),
    unset.length > 0 && callout(unsetPrices(unset), 'amber'),
    card(
      '毛利明细',
      table(
        all,
        [
          ['工单', ({ no }) => no || FROM_STOCK],
          ['产品/订单', ({ prod, order }) => named(prod, order), 'name'],
          ['收入(分摊)', (each) => wholeYuan(each.revenue), 'n'],
          ['材料成本', ({ material }) => wholeYuan(material), 'n'],
          ['工序成本', ({ operations }) => wholeYuan(operations), 'n'],
          ['毛利', ({ profit }) => toned(wholeYuan(profit), profit >= 0 ? 'green' : 'red'), 'sum'],
          ['毛利率', ({ rate }) => toned(`${rate}%`, rate < 15 ? 'red' : rate < 30 ? 'amber' : 'green'), 'n'],
          [FULL_COST, fullCost, 'n'],
        ],
        {
          none: empty('暂无工单', firstStep()),
          open: ({ no }) => show('vWoCost', no),
          // Goods sent from stock carry an empty number, so there is no cost page that could open
          // for them.
          opens: ({ no }) => no !== '',
          total: [
            named('合计', `总成本 ${wholeYuan(total.cost)}`),
            '',
            '',
            '',
            '',
            wholeYuan(total.profit),
            `${total.rate}%`,
            '',
          ],
        },
      ),
    ),
    marginsReach.more('查看更早的工单', more),
    card(
      '收入与成本对比',
      rows(all, (each) => comparison(each, largest), '暂无工单'),
    ),
    margins.warned.length > 0 && card('低毛利预警', rows(margins.warned.map(earned), lowMargin)),
    notes(
      '收入按工单关联订单金额分摊（含税）；成本 = 材料成本 + 工序工时成本',
      '库存发货：订单发出的现货，没有为它开工单；成本按出库时的库存均价',
      '客户退回、已冲减应收的货，收入和成本都不计',
      '料+工+费 = 材料 + 人工 + 能耗 + 制造费用，取自财务「工单成本」的上次重算',
      '毛利率 <15% 低 / 15%-30% 中 / >30% 良好',
    ),
  ]
}

/** With the margin that it leaves. */
function fullCost({ no, full, revenue }: Earned) {
  // A work order can still be costed, so it reads 待重算; a row of goods from stock has no work order
  // to cost and gets a dash.
  if (full === undefined) return no ? '待重算' : '—'
  // The full total already includes labour, so it goes in whole as material with operations at 0;
  // passing the operations too would count them twice.
  const { rate } = marginOf({ revenue, material: full, operations: 0 })
  // Without revenue a rate would say nothing, so the amount stands alone.
  return revenue ? `${wholeYuan(full)}（毛利率 ${rate}%）` : wholeYuan(full)
}

function comparison({ no, prod, revenue, cost, profit, rate }: Earned, largest: number) {
  // A percentage of the largest revenue, held between 3 and 100. With a largest of 1000, 450 gives
  // 45%, 10 is lifted from 1% to 3% so that the bar stays visible, and a cost of 1300 stops at
  // 100%.
  const width = (value: number) => `width: ${Math.min(Math.max((value / largest) * 100, 3), 100)}%`
  const colour = profit >= 0 ? 'green' : 'red'
  return row({
    title: `${no || FROM_STOCK} ${prod}`,
    end: toned(`${rate}% 毛利`, rate < 15 ? 'red' : 'green'),
    text: [
      html`<span class="wo-margin">
        <i class="blue" .style=${width(revenue)}></i><i class=${colour} .style=${width(cost)}></i>
      </span>`,
      html`${toned('■', 'blue')}收入 ${wholeYuan(revenue)} ${toned('■', colour)}成本 ${wholeYuan(cost)}`,
    ],
  })
}

/**
 * Which rows come here is settled by the server's warned list; nothing on this screen compares
 * them with 15%. They pass through earned separately because they arrive as a list of their own.
 */
function lowMargin({ no, prod, rate, revenue, cost }: Earned) {
  const warning = `⚠ ${no || FROM_STOCK} ${prod}：毛利率仅 ${rate}%（收入 ${wholeYuan(revenue)}，成本 ${wholeYuan(cost)}）`
  return row({ edge: 'red', title: warning, text: '建议：核查报价、降低用料损耗或与客户重议价' })
}
