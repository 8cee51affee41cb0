/** The warehouses: their list, one warehouse, its stack map, and a new one. */
import { shortTime } from '../../../api/times'
import {
  occupancy,
  soundsBad,
  type StackPosition,
  stacksByLocation,
  stacksSpread,
} from '../../../api/warehouse/rules'
import { DOCUMENT_KINDS, PAPER_KINDS, PAPERS } from '../../../api/warehouse/states'
import type { StockRow, Warehouse } from '../../../api/warehouse/stock'
import type { StockTransfer } from '../../../api/warehouse/transfers'
import { together } from '../../../api/warehouse/units'
import { figuresText } from '../../kit/amounts'
import { html, adding, button, buttons, ways, card, link, panel, facts, twoLines } from '../../kit/page'
import { ask, say } from '../../kit/dialogs'
import { fmt, kpi, kpis, progress, tag, tags, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { amount, loadDocuments, movedAmount, named, documentKindTag } from './goods-and-papers'
import {
  allCapacity,
  categoryName,
  lowCodes,
  WAREHOUSES,
  whOf,
  occupancyOf,
  rowsIn,
  usedIn,
  underway,
  WSTOCK,
} from './records'
import { older } from '../../shell/requests/reach'

/** Stock beyond the capacity was counted in another unit, or the capacity was never brought up to date. */
function overallUse(rate?: number) {
  // The missing rate has to be caught first: `undefined > 100` is false, so it would fall through
  // to the last line and be shown as a percentage.
  if (rate === undefined) return kpi('整体占用', '—')
  // A rate of exactly 100 is still shown as a figure. From there on, say at 130, the text takes
  // its place and asks for the registered capacities to be checked.
  if (rate > 100) return kpi('整体占用', '超出容量', '', '请核对各仓登记的容量', 'wn')
  return kpi('整体占用', fmt(rate), '%', '含旺季备货')
}

export async function vWarehouses() {
  // What is on its way comes with any window.
  const [transfers, scarce] = await ready(
    [WAREHOUSES, WSTOCK],
    windowOf('stockTransfers', { newest: 1 }),
    apiGet('/stock/scarce'),
  )
  // A set of codes over all stores, so a scarce code counts once in the figure above the list.
  // `warehouseRow` looks up the same set for its own stock: one scarce code that lies in two
  // warehouses makes 1 here and 1 in each of their rows.
  const low = lowCodes(scarce)
  const moving = underway(transfers.rows)
  const { cap, used, rate } = allCapacity()
  drawPage(
    {
      back: backTo('返回仓储管理', 'vWms'),
      title: '🏢 多仓库管理',
      sub: `${WAREHOUSES.length} 个仓库 · 容量与库存`,
    },
    kpis(
      kpi('仓库数量', WAREHOUSES.length, '个', '原料/成品/半成品/外协/线边'),
      cap ? kpi('总容量', fmt(cap), '单位', `已用 ${fmt(used)}`) : kpi('总容量', '—', '', '仓库未登记容量'),
      overallUse(rate),
      kpi('低库存', low.size, '项', '需补货', 'wn'),
    ),
    may('wms.edit') && adding('＋ 新增仓库', () => show('vWhNew')),
    ways(
      button('🔁 跨仓调拨', to('vWMove')),
      button('📋 库存盘点', to('vWhCheck')),
      button('📈 周转分析', to('vStockTurn')),
      button('🛒 补货建议', to('vReplenish')),
      may('prices') && button('🏭 供应商', to('vVendors')),
    ),
    panel(rows(WAREHOUSES, (warehouse) => warehouseRow(warehouse, moving, low))),
  )
}

/**
 * Draws one warehouse of the list. The transfers and the scarce codes are worked out once by
 * `vWarehouses` and handed in, while stock and occupancy are looked up here by id.
 */
function warehouseRow(
  { id, name, type, mgr, loc, stack, area, cap, bad }: Warehouse,
  moving: StockTransfer[],
  lowInAll: Set<string>,
) {
  const stock = rowsIn(id)
  const low = stock.filter(({ sku }) => lowInAll.has(sku)).length
  const rate = occupancyOf(id)
  // One transfer marks two rows of the list: as leaving where its `fromWh` is this warehouse, and
  // as coming in the row of its `toWh`.
  const leaving = together(moving.filter(({ fromWh }) => fromWh === id))
  const coming = together(moving.filter(({ toWh }) => toWh === id))
  return row({
    title: name,
    mark: [
      bad && tag(BAD, 'red'),
      leaving.length > 0 && tag(`🚛 出库在途 −${figuresText(leaving)}`, 'pur'),
      coming.length > 0 && tag(`📥 待收货 +${figuresText(coming)}`, 'green'),
    ],
    text: [
      `${id} · ${type} · 负责人 ${mgr}`,
      `📍 ${loc || '—'} · ${stack || '—'} · ${fmt(area)} ㎡`,
      rate !== undefined && progress(rate, 100, colourOf(rate)),
      `已用 ${fmt(usedIn(id))} / 容量 ${cap ? fmt(cap) : '—'} ｜ ${stock.length} 项库存${low ? ` · ${low} 项低库存` : ''}`,
    ],
    end: twoLines(rateText(rate), '占用率'),
    open: to('vWhDetail', id),
  })
}

const BAD = '不良品、退货'

/**
 * Both limits belong to the lower colour: 85 is still amber and 86 red, 65 is still blue and 66
 * amber.
 */
const colourOf = (rate: number) => (rate > 85 ? 'red' : rate > 65 ? 'amber' : 'blue')
const rateText = (rate?: number) => (rate === undefined ? '—' : toned(`${rate}%`, colourOf(rate)))

export async function vWhDetail(id: string) {
  // The first load and `older` share this query, so that earlier papers, too, are those of this
  // warehouse. Only `before` is added to it.
  const query = { touching: id }
  const [documents, scarce] = await ready([WAREHOUSES, WSTOCK], loadDocuments(query), apiGet('/stock/scarce'))
  const low = lowCodes(scarce)
  const { name, type, mgr, area, stack, stacks, cap, loc, bad } = whOf(id)
  // Passed as a function: stock rows, used amount and occupancy are looked up anew whenever it is
  // called, while the warehouse's own fields and `low` were taken before it.
  drawPage(() => [
    {
      back: backTo('返回多仓库', 'vWarehouses'),
      title: html`🏢 ${name}`,
      sub: html`${id} · ${type} · 负责人 ${mgr}`,
    },
    may('wms.edit') && adding('📥 入库', () => show('vWNewDoc', '入库')),
    kpis(
      kpi('面积', fmt(area), '㎡'),
      kpi('堆位', stack || '—'),
      kpi('容量 / 已用', `${cap ? fmt(cap) : '—'} / ${fmt(usedIn(id))}`),
      kpi('占用率', rateText(occupancyOf(id))),
    ),
    panel(
      facts(
        ['仓库名称', name],
        ['位置', loc],
        ['堆位数量', `${stacks} 个（${stack}）`],
        ['面积', `${fmt(area)} ㎡`],
        ['负责人', mgr],
        [
          '用途',
          twoLines(
            bad ? `${BAD}：${BAD_NOTE}` : '可用的货',
            may('wms.edit') && link(bad ? '改放可用的货' : `改放${BAD}`, () => changeUse(whOf(id))),
          ),
        ],
      ),
    ),
    card(
      '库存明细',
      table(
        rowsIn(id),
        [
          ['物料', (each) => named(each.name, each.sku)],
          ['类别', categoryName],
          ['数量', amount, 'sum'],
          ['安全线', ({ min }) => min, 'n'],
          ['库位', (each) => each.loc],
          ['状态', (each) => (low.has(each.sku) ? tag('低库存', 'red') : tag('充足', 'green'))],
        ],
        { none: '该仓库暂无库存' },
      ),
    ),
    card(`出入库记录（${fmt(documents.total)}）`, [
      table(
        documents.list,
        [
          ['单号', ({ no }) => no],
          ['类型', ({ kind }) => documentKindTag(kind), 'state'],
          ['物料', ({ mat }) => mat, 'name'],
          ['数量', movedAmount, 'sum'],
          ['经手', ({ by }) => by],
          ['时间', ({ at }) => shortTime(at)],
        ],
        { none: '暂无记录' },
      ),
      older(documents, (before) => loadDocuments({ ...query, before })),
    ]),
    buttons(
      button('🧱 堆位图', () => show('vWhStacks', id)),
      button('🔁 跨仓调拨', to('vWMove')),
      may('wms.edit') &&
        PAPER_KINDS.filter((kind) => DOCUMENT_KINDS[kind].out).map((kind) =>
          button(`${PAPERS[kind].icon} ${kind}`, to('vWNewDoc', kind)),
        ),
    ),
  ])
}

/**
 * Has no subject of its own, because it continues other sentences: it follows a colon among the
 * facts and "里面的货" in the question of `changeUse`, and stands alone as the note in the form. A new
 * wording must fit all three.
 */
const BAD_NOTE = '不领用、不发货，也不计入可用库存，只能手工出库或调拨'

/** What lies there already is used from now on, or no more. */
async function changeUse({ id, name, bad }: Warehouse) {
  // `bad` is the present use, so the question is about the opposite one.
  const question = bad
    ? `「${name}」里的货以后可以领用、发货？`
    : `「${name}」以后放不良品、退货？\n里面的货${BAD_NOTE}`
  // Sends the use that is to be, not the present one: a warehouse with `bad` true is saved with
  // false. Who declines the question sends nothing.
  if (await ask(question)) await saved(apiPost('/wms/warehouse/use', { id, bad: !bad }))
}

export function vWhNew() {
  // For the fields that may stay empty: the hint is made from the label, and nothing is required.
  // Name and type are written out below because they are.
  const text = (label: string, note?: string) => field.text(label, { hint: `请输入${label}`, note })
  const figure = (label: string, whole = false) =>
    field.number(label, { hint: `请输入${label}`, min: 0, whole })
  const fields = {
    name: field.text('仓库名称', { hint: '请输入仓库名称', required: true }),
    type: field.text('类型', { value: '其他', note: '原料/成品/半成品/外协/车间', required: true }),
    mgr: text('负责人'),
    loc: text('位置', '如 厂区东侧 A 区'),
    area: figure('面积（㎡）'),
    stack: text('堆位', '如 堆位 A1-A24'),
    stacks: figure('堆位数量', true),
    cap: figure('容量'),
    bad: field.toggle('放不良品、退货、召回或待检的货', { note: BAD_NOTE }),
  }
  // What the name sounded like when last looked at. It starts as false, like a toggle that nobody
  // has set.
  let sounded = false
  const entry = form(fields, ({ name }) => {
    // The toggle is touched only when the sound of the name changes, not at each letter, so a
    // choice the user has made by hand outlasts further typing that doesn't change it. `sounded`
    // is turned before `entry.set`, so a further call with the same name would stop here.
    if (soundsBad(name) === sounded) return
    sounded = !sounded
    entry.set({ bad: sounded })
  })
  // Figures left empty are sent as 0. A capacity of 0 counts as not registered: the list and the
  // warehouse's page show a dash for it.
  drawPage(
    { back: backTo('返回多仓库', 'vWarehouses'), title: '新增仓库', sub: '登记后可用于出入库与调拨' },
    entry.panel('保存仓库', ({ area = 0, stacks = 0, cap = 0, ...texts }) =>
      saved(apiPost('/wms/warehouse/save', { ...texts, area, stacks, cap }), {
        alert: true,
        done: ({ name }) => `已新增仓库：${name}`,
        next: () => show('vWarehouses'),
      }),
    ),
  )
}

export async function vWhStacks(id: string) {
  await ready([WAREHOUSES, WSTOCK])
  const warehouse = whOf(id)
  // Both functions take the same arguments and give positions of the same form, so the rest of the
  // screen needs to tell the two cases apart only where it counts.
  const positions = (isDemoCompany() ? stacksSpread : stacksByLocation)(warehouse, rowsIn(id))
  // Goes by `occ` and not by what is held, as a position may be taken while `held` is empty. The
  // table below has a line for each item instead: a position with two items counts once here and
  // has two lines there.
  const taken = positions.filter(({ occ }) => occ)
  // The demonstration also has positions of which nobody knows what is there.
  const lying = taken.flatMap(({ held, ...position }): (typeof position & Lying)[] =>
    held.length ? held.map((each) => ({ ...position, ...each })) : [{ ...position, qty: 0 }],
  )
  // Rows whose quantity has gone down to 0 need no position, so they must not be reported as lying
  // elsewhere.
  const stocked = rowsIn(id).filter(({ qty }) => qty > 0).length
  // With 12 rows in stock and 9 lines in `lying`, 3 are on none of these positions. That takes it
  // that each row is in `lying` once. In the demonstration `lying` may hold lines without goods,
  // so nothing is subtracted there.
  const elsewhere = isDemoCompany() ? 0 : stocked - lying.length
  const cell = (position: StackPosition) =>
    html`<button class="one-line ${STACK_COLOURS[stateOf(position)]}" @click=${() => tellPosition(position)}>
      <b>${position.code}</b>${stateOf(position)}
    </button>`
  drawPage(
    {
      back: [`返回${warehouse.name}`, () => show('vWhDetail', id)],
      title: html`🧱 堆位图 · ${warehouse.name}`,
      sub: html`${warehouse.stack} · 共 ${positions.length} 个堆位`,
    },
    kpis(
      kpi('堆位总数', positions.length, '个', `📐 ${fmt(warehouse.area)} ㎡`),
      kpi('已占用', taken.length, '个', `占用率 ${occupancy(taken.length, positions.length)}%`),
      kpi('空闲', positions.length - taken.length, '个', '可继续入库'),
      isDemoCompany()
        ? kpi('已满', positions.filter(({ full }) => full).length, '个', '需出库腾位', 'wn')
        : kpi('已满', '—', '', '未登记堆位容量'),
    ),
    card(
      '堆位状态图（点击查看）',
      html`<div class="wms-cells">${positions.map(cell)}</div>
        ${tags(Object.entries(STACK_COLOURS).map(([word, colour]) => tag(word, colour)))}`,
      elsewhere ? `${elsewhere} 项库存不在这些堆位上` : '',
    ),
    card(
      '堆位明细',
      table(
        lying,
        [
          ['堆位', ({ code }) => code],
          ['物料', ({ row }) => row && named(row.name, row.sku), 'name'],
          ['数量', ({ qty, row }) => amount({ qty, unit: row?.unit ?? '' }), 'sum'],
          ['类别', ({ row }) => row && categoryName(row)],
          ['状态', (position) => tag(stateOf(position), STACK_COLOURS[stateOf(position)])],
        ],
        { none: '暂无占用' },
      ),
    ),
  )
}

/**
 * What a line of the table adds to its position. `row` is missing where the position is taken but
 * the goods are unknown, so the columns have to check it before they read a name, unit or
 * category.
 */
interface Lying {
  row?: StockRow
  qty: number
}

/**
 * The keys are the very words that `stateOf` returns, and they are used to look up the colour.
 * Their order is also that of the legend below the map.
 */
const STACK_COLOURS = { 已满: 'red', 占用: 'blue', 空闲: 'gray' } as const
/**
 * `full` is asked first: a position that is both full and taken would otherwise be shown as merely
 * taken.
 */
const stateOf = ({ occ, full }: Pick<StackPosition, 'occ' | 'full'>) =>
  full ? '已满' : occ ? '占用' : '空闲'

function tellPosition(position: StackPosition) {
  // Each item makes three lines of text. With the two of the heading, a position with two items
  // gives eight lines in one message.
  const lines = position.held.map(
    ({ row, qty }) => `物料：${row.name}（${row.sku}）\n数量：${qty} ${row.unit}\n类别：${categoryName(row)}`,
  )
  return say(
    [`堆位 ${position.code}\n状态：${stateOf(position)}`, ...(lines.length ? lines : ['可入库'])].join('\n'),
  )
}
