/** How the prices of key materials went over six months, by what the company has bought. The demonstration has its own series. */
import { yuan } from '../../../api/money'
import type { PaidPrices } from '../../../api/purchasing/paid-prices'
import { monthBefore, thisMonth } from '../../../api/times'
import { priceTrend } from '../../../api/warehouse/price-trend'
import { html, button, card, panel, empty } from '../../kit/page'
import { type Column, columns, kpi, kpis, tag } from '../../kit/records'
import { table } from '../../kit/table'
import { lockPanel } from '../../purchasing/texts'
import { may } from '../../shell/session/user'
import { apiGet } from '../../shell/requests/rest'
import { ready } from '../../shell/requests/service'
import { backTo, drawPage, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'

/**
 * Six prices each, oldest first; demoSeries counts on that number and that order.
 */
const DEMO_PRICES = [
  { name: '铜版纸 250g', unit: '卷', prices: [620, 635, 648, 660, 672, 680] },
  { name: '金卡纸 200g', unit: '版', prices: [415, 412, 418, 422, 419, 420] },
  { name: '大红联纸 128g', unit: '卷', prices: [328, 332, 340, 346, 355, 360] },
  { name: '红色专用油墨', unit: '桶', prices: [560, 552, 545, 536, 528, 520] },
  { name: '烫金箔 金色', unit: '卷', prices: [255, 258, 262, 259, 261, 260] },
  { name: '瓦楞纸板 B级', unit: '扎', prices: [104, 102, 101, 99, 97, 96] },
]

/**
 * The keys are the trends that priceTrend returns, used directly as an index by the table and the
 * cards.
 */
const ADVICE = {
  上涨: { colour: 'red', long: '⚠ 价格持续上涨，建议提前备货或锁定年度价', short: '锁价 / 提前备货' },
  下降: { colour: 'green', long: '✅ 价格走低，可适度增加采购量', short: '增量采购' },
  平稳: { colour: 'gray', long: '价格平稳，按需采购', short: '按需' },
} as const

/**
 * What the demonstration and the server's answer have in common. Series adds the figures that
 * priceTrend works out, so both sources go through the same reckoning.
 */
type Priced = Pick<PaidPrices, 'name' | 'unit' | 'months'>
type Series = Priced & ReturnType<typeof priceTrend>

const demoSeries = () =>
  DEMO_PRICES.map(({ prices, ...each }) => {
    // The first price, at 0, goes five months back, and the last, at 5, falls in the current
    // month. The demonstration therefore stays up to date.
    const months = prices.map((price, at) => ({ month: monthBefore(thisMonth(), 5 - at), price }))
    return { ...each, months }
  })

export async function vPriceTrend() {
  const head = {
    back: backTo('返回原料档案', 'vMaterials'),
    title: '📈 原料价格波动',
    sub: '近 6 个月 · 环比与趋势',
  }
  // Stands before the request, so no prices are fetched for a user who may not see them.
  if (!may('prices')) return lockPanel(head, '价格走势仅限有权限的人员查看', '采购价格属于敏感数据。')
  const [priced]: readonly [Priced[]] = isDemoCompany()
    ? [demoSeries()]
    : await ready([], apiGet('/pur/paid-prices'))
  // Must return before the reduce below, which has no starting value and would throw on an empty
  // list.
  if (!priced.length) {
    const why = '暂无价格走势：近 6 个月里，还没有哪种原料在两个月以上到过货'
    return drawPage(head, panel(empty(why, button('供应商比价', to('vPriceCompare'), 'small main'))))
  }
  // priceTrend gets bare numbers, so the months must already be in order of time.
  const all = priced.map((each): Series => ({
    ...each,
    ...priceTrend(each.months.map(({ price }) => price)),
  }))
  // Compares the changes with their sign; of two equal ones the earlier material stays.
  const steepest = all.reduce((most, each) => (each.change > most.change ? each : most))
  const count = (wanted: Series['trend']) => all.filter(({ trend }) => trend === wanted).length
  return drawPage(
    head,
    kpis(
      kpi('监测物料', all.length, '种', '重点原料'),
      kpi('价格上涨', count('上涨'), '种', '6 个月涨幅 >3%'),
      kpi('价格下降', count('下降'), '种', '降幅 >3%'),
      kpi('最大涨幅', steepest.name.split(' ')[0], '', percent(steepest.change), 'wn'),
    ),
    all.map(seriesCard),
    card(
      '采购建议',
      table(all, [
        ['物料', ({ name }) => name],
        ['当前价', ({ last }) => yuan(last), 'sum'],
        ['6月均价', ({ mean }) => yuan(mean), 'n'],
        ['趋势', ({ trend }) => tag(trend, ADVICE[trend].colour), 'state'],
        ['建议', ({ trend }) => ADVICE[trend].short],
      ]),
    ),
  )
}

function seriesCard({ name, unit, months, first, last, change, monthly, trend }: Series) {
  const prices = months.map(({ price }) => price)
  const [lowest, highest] = [Math.min(...prices), Math.max(...prices)]
  const bars = months.map(({ month, price }): Column => {
    // Scales the prices to heights from 15 to 85, so the lowest still has a bar. Of 620 to 680,
    // the price 648 gets 15 + 70 × 28 / 60, about 47.7. The floor of 1 prevents a division by zero
    // when the price never moved; all bars are then 15 high.
    const height = 15 + (70 * (price - lowest)) / Math.max(highest - lowest, 1)
    return [`${monthOf(month)}月`, height, price === last ? 'blue' : 'gray']
  })
  // The bars carry heights, so the label of each is looked up in `prices` at the same index.
  return card(
    `${name}（${unit}）`,
    html`<p>
        ${monthOf(months[0]!.month)} 月 ${yuan(first)} → ${monthOf(months.at(-1)!.month)} 月
        <b>${yuan(last)}</b>
        <span class="toned ${change > 0 ? 'red' : 'green'}"
          >${percent(change)}（环比 ${percent(monthly)}）</span
        >
      </p>
      ${columns(bars, (_, at) => prices[at])}
      <p class="note">${ADVICE[trend].long}</p>`,
  )
}

/**
 * Cuts off the year and the hyphen, and Number drops the leading zero: `YYYY-03` gives 3.
 */
const monthOf = (month: string) => Number(month.slice(5))
/**
 * A minus comes with the number, only the plus has to be added: 9.68 gives `+9.7%`, and 0 has no
 * sign.
 */
const percent = (change: number) => `${change > 0 ? '+' : ''}${change.toFixed(1)}%`
