/** Suppliers side by side: by the quality of their goods, by price, and by rating. */
import { yuan, round, sum } from '../../../api/money'
import { BUYING } from '../../../api/purchasing/duties'
import type { PriceBookEntry } from '../../../api/purchasing/quotations/quotations'
import {
  type Level,
  passRate,
  qualityRanking,
  rating,
  type Scores,
  totalOf,
} from '../../../api/purchasing/vendor-quality'
import { RETURN_STATES } from '../../../api/purchasing/orders/states'
import { shortDay } from '../../../api/times'
import { shortName, VENDOR_STATES } from '../../../api/warehouse/vendors'
import { html, button, card, panel, empty, notes } from '../../kit/page'
import { figuresText, kpiOf } from '../../kit/amounts'
import { barRow, fmt, kpi, kpis, rateText, tag, tinted, toned } from '../../kit/records'
import { table } from '../../kit/table'
import { begunBy } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { named } from '../texts'
import { goodsNames, WSTOCK } from '../../warehouse/stock/records'
import { namesApart, VENDORS } from '../../warehouse/vendors'
import { RETURNS } from '../records'

const back = () => backTo('返回采购订单', 'vPurchases')
/**
 * Both limits are inclusive and `green` has to be the higher one, as it is tested first. With 97
 * and 95, a figure of 97 is green, 96 is blue and 94.9 is red.
 */
const colourOf = (figure: number, green: number, blue: number) =>
  figure >= green ? 'green' : figure >= blue ? 'blue' : 'red'
const levelTag = (level: Level) =>
  tag(level, level.startsWith('A') ? 'green' : level === 'B' ? 'blue' : 'red')

/**
 * Draws the inspection results per supplier. The tiles and the ranking come from the quality
 * figures, the last table from the eight newest inspections alone, so that table's rows need not
 * add up to the totals above it.
 */
export async function vQCTrend() {
  const [delivered, newest] = await ready(
    [RETURNS, VENDORS],
    apiGet('/pur/receipt/quality'),
    windowOf('arrivalInspections', { newest: 8 }),
  )
  const names = namesApart()
  // A record keeps the supplier's name as it was written then. The present name is put in its
  // place by `vid`, and the recorded one stays where the supplier is no longer among `VENDORS`.
  // `VENDORS` is therefore loaded before `namesApart` is called.
  const calledNow = <Each extends { vid: string; vendor: string }>(each: Each) => ({
    ...each,
    vendor: names.get(each.vid) ?? each.vendor,
  })
  // Names are replaced before the ranking, because its rows carry the `name` that the bars and the
  // table show. The totals below show no names and take the rows as delivered.
  const ranking = qualityRanking(delivered.map(calledNow))
  const all = totalOf(delivered)
  const rated = (rate: number) => toned(`${rate}%`, colourOf(rate, 97, 95))
  // The bars ask for more than the table does: a rate of 98 gives a blue bar here, but a green
  // figure through `rated`.
  const bars = ranking.map(({ name, rate }) =>
    barRow(name || '—', rate, 100, colourOf(rate, 99, 95), `${rate}%`),
  )
  drawPage(
    { back: back(), title: '📊 来料质量趋势', sub: '按供应商统计合格率与批次' },
    kpis(
      kpi('质检批次', fmt(all.batches), '批', '累计来料检验'),
      kpi('整体合格率', rateText(all.rate, all.total.length), '', '加权平均'),
      kpiOf('不合格总数', all.bad, '已生成退货单'),
      kpi(
        '退货单',
        RETURNS.length,
        '单',
        `含待处理 ${RETURNS.filter(({ st }) => RETURN_STATES[st].open).length}`,
      ),
    ),
    card(
      '供应商合格率排名',
      bars.length ? bars : empty('还没有到货质检记录', button('采购订单', to('vPurchases'), 'small main')),
    ),
    card(
      '明细',
      table(ranking, [
        ['供应商', ({ name }) => name],
        ['批次', ({ batches }) => batches, 'n'],
        ['来料总数', ({ total }) => figuresText(total), 'n'],
        ['合格数', ({ good }) => figuresText(good), 'n'],
        ['不合格', ({ bad }) => (bad.length ? figuresText(bad) : '—'), 'n'],
        ['合格率', ({ rate }) => rated(rate), 'n'],
        ['等级', ({ level }) => levelTag(level), 'state'],
      ]),
    ),
    card(
      '最近质检记录',
      table(newest.rows.map(calledNow), [
        ['批次', ({ no }) => no],
        ['采购单', ({ po }) => po],
        ['供应商', ({ vendor }) => shortName(vendor)],
        ['物料', ({ mat }) => named(mat), 'name'],
        ['来料', ({ total, unit = '' }) => `${total} ${unit}`, 'n'],
        ['合格', ({ good }) => good, 'n'],
        ['合格率', (entry) => rated(passRate(entry)), 'n'],
        ['日期', ({ at }) => shortDay(at)],
      ]),
    ),
    notes('等级：A+ ≥ 99% · A ≥ 97% · B ≥ 95% · C ≥ 90% · D < 90%', '连续两批 D 级建议暂停下单并要求整改'),
  )
}

/**
 * Draws one card for each entry of the price book, with the goods' present name, or the name in
 * the entry where the stock has none. An empty book gives a panel that leads to entering a
 * quotation.
 */
export async function vPriceCompare() {
  const [book] = await ready([VENDORS, WSTOCK], apiGet('/pur/price-book'))
  const goods = goodsNames()
  const none = empty(
    '还没有有效的供应商报价',
    begunBy(BUYING, button('＋ 录入报价单', to('vQuoNew'), 'main')),
  )
  drawPage(
    { back: back(), title: '⚖ 供应商比价', sub: '同物料多供应商报价对比 · 自动推荐' },
    book.length ? book.map((entry) => card(goods.get(entry.sku) ?? entry.mat, offers(entry))) : panel(none),
    notes('推荐规则：单价最低优先，交期与质量作为参考', '若低价供应商质量等级低，可综合考虑后选择'),
  )
}

/**
 * Sorts a copy by price, so the entry keeps its own order. The cells rely on this order: `at` is 0
 * for the cheapest quote, which alone gets the recommendation. Where two suppliers share the
 * lowest price, both are marked as lowest in the last column, but only the first is recommended.
 */
function offers({ unit, quotes }: PriceBookEntry) {
  const sorted = quotes.toSorted((a, b) => a.p - b.p)
  const names = namesApart()
  const nameOf = ({ vid, vendor }: PriceBookEntry['quotes'][number]) => names.get(vid) ?? vendor
  const lowest = sorted[0]?.p ?? 0
  // The difference in money and in percent of the lowest price: 5 against 4 is 1 more, or 25%.
  // Rounding to six places removes the remainders of binary fractions, as 0.3 − 0.1 gives
  // 0.19999999999999998.
  const dearer = (p: number) =>
    `+${yuan(round(p - lowest, 6))}（${round(((p - lowest) / lowest) * 100, 0)}%）`
  return table(sorted, [
    [
      '供应商',
      (quote, at) => named(at ? nameOf(quote) : html`${nameOf(quote)} ${tag('推荐', 'green')}`, !at),
    ],
    [`报价（/${unit}）`, ({ p }, at) => (at ? yuan(p) : toned(yuan(p), 'green')), 'n'],
    ['交期', ({ lead }) => lead && `${lead} 天`],
    ['质量', ({ q }) => q && `${q} 级`],
    ['对比', ({ p }) => (p === lowest ? tinted('最低价', 'green') : tinted(dearer(p), 'red'))],
  ])
}

/** The scores of the demonstration's suppliers, in their order. Nothing measures anybody else. */
const DEMO_SCORES: Scores[] = [
  [96, 98, 88, 92],
  [92, 96, 82, 88],
  [85, 90, 90, 80],
  [88, 85, 92, 85],
  [68, 80, 86, 62],
]

/**
 * The digits after the id's first two characters count from one: an id ending in `03` after them
 * takes the third row, 85, 90, 90, 80. A number past the fifth row, or something that is no
 * number, falls back to 80 throughout. Reordering the rows above would give suppliers each other's
 * scores.
 */
const scoresOf = (id: string): Scores => DEMO_SCORES[Number(id.slice(2)) - 1] ?? [80, 80, 80, 80]

export async function vVendorRating() {
  const head = { back: back(), title: '⭐ 供应商评级', sub: '准时率 30% · 质量 30% · 价格 20% · 服务 20%' }
  // Leaves before the suppliers are loaded, so the made-up scores are never shown to a company
  // with real data.
  if (!isDemoCompany()) {
    const toQuality = button('📊 质量趋势', to('vQCTrend'), 'small main')
    return drawPage(head, panel(empty('暂无评级：系统不给供应商打分，实际合格率见「质量趋势」', toQuality)))
  }
  await ready([VENDORS])
  // `map` makes a new list, so sorting it by score leaves the shared `VENDORS` in its order.
  const rated = VENDORS.map(({ id, name }) => {
    const scores = scoresOf(id)
    return { name: shortName(name), scores, ...rating(scores) }
  }).sort((a, b) => b.score - a.score)
  // Takes several levels at once, as a tile may cover two of them. Suppliers at B are in neither
  // of the two tiles that use it.
  const count = (...levels: Level[]) => rated.filter(({ level }) => levels.includes(level)).length
  const bars = rated.map(({ name, score }) => barRow(name, score, 100, colourOf(score, 85, 75)))
  drawPage(
    head,
    kpis(
      kpi('A 级以上', count('A+', 'A'), '家', '优秀供应商'),
      kpi('平均得分', round(sum(rated, ({ score }) => score) / rated.length, 0), '分', '综合表现'),
      kpi('待改进', count('C', 'D'), '家', '需约谈', 'wn'),
      kpi('合作供应商', VENDORS.filter(({ st }) => st && VENDOR_STATES[st].active).length, '家', '在合作'),
    ),
    card(
      '评级明细',
      table(rated, [
        ['供应商', ({ name }) => name],
        ['准时率', ({ scores }) => `${scores[0]}%`, 'n'],
        ['质量', ({ scores }) => scores[1], 'n'],
        ['价格', ({ scores }) => scores[2], 'n'],
        ['服务', ({ scores }) => scores[3], 'n'],
        ['综合', ({ score }) => toned(score, colourOf(score, 85, 75)), 'n'],
        ['等级', ({ level }) => levelTag(level), 'state'],
      ]),
    ),
    card('得分对比', bars.length ? bars : empty('还没有供应商')),
  )
}
