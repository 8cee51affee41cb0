/** The warehouse's home: a few figures, and the ways into stock, purchasing and logistics. */
import { tiles, fmt, kpi, kpis, tag, tags } from '../../kit/records'
import { groupBy } from '../../../api/groups'
import { dayText } from '../../../api/times'
import { isLow, isNear, placeOf, UNPLACED } from '../../../api/warehouse/rules'
import type { StockDocument, StockLevel } from '../../../api/warehouse/stock'
import { html, button, callout, card, panel, empty, spread } from '../../kit/page'
import { table } from '../../kit/table'
import { QUOTE_REQUESTS } from '../../purchasing/quotations/request-records'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { countOf } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { drawPage, type PlainScreen, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import type { Colour } from '../../kit/colours'
import { LOCATIONS } from './locations'
import { documentKindTag } from './goods-and-papers'
import { allCapacity, categoryName, lowCodes, WAREHOUSES, WSTOCK } from './records'

export async function vWms() {
  // The results stand in the order of the requests. The two lists in front are only waited for and
  // give no result here, so a new request needs its name at the same position.
  const [today, scarce, materials, vendors, picks, purchases, shipments] = await ready(
    [WSTOCK, WAREHOUSES],
    apiGet('/wms/docs/today'),
    apiGet('/stock/scarce'),
    countOf('materials'),
    countOf('vendors'),
    apiGet('/floor/picks/counts'),
    countOf('purchases'),
    countOf('logiOrders'),
  )
  // The demo company gets fixed figures, locations and movements in some places below, while the
  // remaining figures are real for it too.
  const isDemo = isDemoCompany()
  // Also true for who may not edit, since an invitation to create the first material would be of
  // no use to them.
  const isBegun = WSTOCK.length || !may('wms.edit')
  // `rate` is undefined when no capacity is known, which is shown as a dash and not as 0 %. Stock
  // can exceed the capacity, so the figure is cut at 100.
  const { rate } = allCapacity()
  drawPage(
    { title: 'WMS 仓储管理', sub: worded('纸张 · 半成品 · 成品') },
    callout(
      spread(
        '本页为库位示意图。真实库存数量与金额请进「库存台账」。',
        button('📦 库存台账', () => show('vStock'), isBegun && !picks.waiting ? 'small main' : 'small'),
      ),
    ),
    !isBegun && panel(empty('还没有物料，先建立原料档案', button('＋ 新增原料', to('vMatNew'), 'main'))),
    kpis(
      isDemo
        ? kpi('库存SKU', 318, '项', '纸卷 46 项')
        : kpi('库存SKU', fmt(WSTOCK.by('sku').size), '项', `${WSTOCK.by('cat').size} 类物料`),
      kpi('今日出入库', fmt(today.in + today.out), '笔', `出 ${today.out} / 入 ${today.in}`),
      isDemo
        ? kpi('库位占用', 78, '%', '旺季逐步升高')
        : rate === undefined
          ? kpi('库位占用', '—', '', '仓库未登记容量')
          : kpi('库位占用', Math.min(100, rate), '%', '库存数量 / 仓库容量'),
      kpi('低库存', fmt(lowCodes(scarce).size), '项', '需补货', 'wn'),
    ),
    button(`📦 领料单（${picks.waiting} 单待发料）`, to('vPickAdmin'), picks.waiting ? 'main' : ''),
    panel(
      tiles([
        tile('🔁', '出入库管理', 'vWInOut', `${fmt(today.total)} 笔记录`),
        tile('🏢', '多仓库管理', 'vWarehouses', `${WAREHOUSES.length} 个仓库`),
        tile('📋', '原料档案', 'vMaterials', `${fmt(materials)} 种物料`),
        tile('🏭', '供应商档案', 'vVendors', `${vendors} 家`),
        // Who may not see prices still takes the goods in there.
        ...(may('prices') || may('wms.edit')
          ? [tile('📑', '采购订单', 'vPurchases', `${fmt(purchases)} 单`)]
          : []),
        tile(smart('⚖️'), '采购比价', 'vRfqHome', `本机 ${QUOTE_REQUESTS.length} 单询价`),
        tile('🚚', '物流管理', 'vLogiHome', `${fmt(shipments)} 单发货`),
        tile(smart('🧭'), '物流查询比对', 'vFreightHome', '多家比价'),
      ]),
    ),
    card('库位状态（扫码定位）', locationMap(isDemo ? demoCells() : cellsOfStock(scarce))),
    card(
      '今日出入库',
      table<Move>(
        isDemo ? demoMoves() : today.newest,
        [
          ['时间', ({ at }) => at.slice(11, 16)],
          ['物料', ({ mat }) => mat, 'name'],
          ['方向', ({ kind }) => documentKindTag(kind)],
          ['库位', ({ loc }) => (loc === UNPLACED ? '—' : loc)],
        ],
        { none: '今天还没有出入库' },
      ),
    ),
  )
}

function tile(icon: unknown, name: string, screen: PlainScreen, figure: string) {
  return { icon, label: html`${name}<small class="under">${figure}</small>`, open: to(screen) }
}

const smart = (icon: string) => html`${icon}<i class="count">AI</i>`

/**
 * `satisfies` checks the colours but keeps the exact keys, from which `Cell` takes its levels. The
 * order here is that of the legend, and each colour also serves as the class of a cell.
 */
const LEVELS = { 充足: 'green', 正常: 'blue', 偏低: 'amber', 预警: 'red', 空闲: 'gray' } satisfies Record<
  string,
  Colour
>
type Cell = [code: string, holds: string, level: keyof typeof LEVELS]

/**
 * The legend leaves out the free locations, whose cells already say so in words.
 */
function locationMap(cells: Cell[]) {
  const legend = Object.entries(LEVELS).filter(([level]) => level !== '空闲')
  return html`<div class="wms-cells five">
      ${cells.map(([code, holds, level]) => html`<div class="one-line ${LEVELS[level]}" title=${level}><b>${code}</b>${holds}</div>`)}
    </div>
    ${tags(legend.map(([level, colour]) => tag(level, colour)))}`
}

/** Each location takes the colour of its scarcest goods. An empty one counts as free, unless its goods run low. */
function cellsOfStock(scarce: StockLevel[]): Cell[] {
  const low = lowCodes(scarce)
  const there = WSTOCK.filter((row) => row.qty > 0 || low.has(row.sku))
  // Both the stock rows and the known locations go through `placeOf`. Without it on both sides, a
  // row could miss the cell it belongs to and that cell would read as free.
  const byLocation = groupBy(there, ({ loc }) => placeOf(loc))
  return LOCATIONS.map((code) => {
    const held = byLocation.get(placeOf(code))
    if (!held) return [code, '空闲', '空闲']
    // `scarce` holds only some of the materials. A location whose goods are all absent from it
    // ends up with no levels, and so as well stocked.
    const levels = scarce.filter(({ sku }) => held.some((row) => row.sku === sku))
    const near = (times: number) => levels.some((level) => isNear(level, times))
    // A group has at least one row, so `first` is always set. Rows of paper, paper and ink give
    // two names, of which the cell shows the first followed by 等.
    const [first, ...others] = new Set(held.map(categoryName))
    // The worst case is asked first, so one low material marks the whole location, whatever else
    // lies there. Next come goods near their limit by the factor 1.3, then those merely listed as
    // scarce.
    return [
      code,
      `${first}${others.length ? '等' : ''}`,
      levels.some(isLow) ? '预警' : near(1.3) ? '偏低' : levels.length ? '正常' : '充足',
    ]
  })
}

/**
 * The twenty levels are matched to `LOCATIONS` by position, so a longer list of locations needs
 * more words here. The cast keeps the compiler from noticing.
 */
function demoCells(): Cell[] {
  const levels =
    '充足 充足 正常 充足 偏低 正常 充足 充足 预警 正常 充足 偏低 正常 充足 充足 充足 正常 充足 正常 正常'.split(
      ' ',
    )
  return LOCATIONS.map((code, at) => [code, at % 2 ? '成品' : '纸张', levels[at]] as Cell)
}

/**
 * `kind` is widened to any text, so that stored documents and the demo's movements fit the same
 * table.
 */
type Move = Pick<StockDocument, 'at' | 'mat' | 'loc'> & { kind: string }

/**
 * The table cuts the time out of characters 11 to 15, so each entry needs the full day and a space
 * in front of it.
 */
function demoMoves(): Move[] {
  return [
    { at: `${dayText()} 14:10`, mat: '铜版纸 250g', kind: '入库', loc: 'A-03' },
    { at: `${dayText()} 13:45`, mat: '成品·对联礼盒', kind: '出库', loc: 'D-02' },
    { at: `${dayText()} 12:30`, mat: '半成品·福字', kind: '流转', loc: 'B-05' },
  ]
}
