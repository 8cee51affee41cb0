/** Goods into a warehouse, out of it, and from one of its locations to another. */
import { inUnit } from '../../../api/warehouse/units'
import { typedNumber } from '../../../api/money'
import { shortTime } from '../../../api/times'
import { isLow, LINE_STORE, UNPLACED } from '../../../api/warehouse/rules'
import { DOCUMENT_KINDS, PAPER_KINDS, PAPERS } from '../../../api/warehouse/states'
import type { Booking, StockDocument, StockLevel, StockRow } from '../../../api/warehouse/stock'
import { html, actions, button, link, links, callout, card, note, notes, toast } from '../../kit/page'
import { chips } from '../../kit/choices'
import { fmt, kpi, kpis, tag } from '../../kit/records'
import { type Draft, field, type Form, form, type Values } from '../../kit/form'
import { table } from '../../kit/table'
import { enteredIn } from '../../shell/words/hints'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, here, newest, show, to } from '../../shell/routing/routing'
import { windowOf } from '../../shell/requests/mirrors'
import { isDemoCompany } from '../../shell/storage/lists'
import { takeBack } from '../../shell/requests/taking-back'
import { handlerField, loadEmployees } from '../../org/people/choices'
import { MATERIALS } from '../materials/records'
import { vendorChoices, VENDORS } from '../vendors'
import { locationsOf } from './locations'
import { amount, correctPrice, loadDocuments, movedAmount, named, documentKindTag } from './goods-and-papers'
import {
  categoryName,
  keyOf,
  lowCodes,
  outside,
  stockByKey,
  stockChoices,
  stockRowOf,
  warehouseChoices,
  WAREHOUSES,
  whOf,
  usableNote,
  WSTOCK,
} from './records'
import { askForOrder, askWhoReturns, goodsStoreFor } from './wanted'
import { askText, askWhich, isMeant, say } from '../../kit/dialogs'
import { ORDERING } from '../../../api/purchasing/duties'
import type { AwaitedGoods } from '../../../api/purchasing/orders/arrivals'
import { older } from '../../shell/requests/reach'

/** The warehouse whose documents are listed; it stays chosen when the page is left. */
let shownWarehouse = ''

export async function vWInOut() {
  // `documents` is replaced whenever another warehouse is chosen in the filter. The other two stay
  // as they were when the page was opened.
  let [scarce, today, documents] = await ready(
    [WSTOCK, WAREHOUSES],
    apiGet('/stock/scarce'),
    apiGet('/wms/docs/today'),
    loadDocuments({ wh: shownWarehouse }),
  )
  // Filters only the stock table, from rows already loaded, and starts anew at each visit. The
  // documents have a filter of their own, which asks the server.
  let stockOf = ''
  // `scarce` also holds goods that are merely near their limit. The warning and the figure count
  // only those that are low.
  const low = scarce.filter(isLow)
  const places = [['', '全部仓库'], ...WAREHOUSES.map(({ id, name }) => [id, name] as const)] as const
  const filter = form(
    { wh: field.select('按仓库筛选', places, { value: shownWarehouse, none: false }) },
    async ({ wh = '' }) => {
      const reply = await newest('documents', loadDocuments({ wh }))
      if (!reply.ok) return toast(reply.msg || '加载失败', false)
      // Set only after the reply has come in well. `older` asks for further documents by this
      // warehouse, so it has to match the list on the screen, also after a failed request.
      shownWarehouse = wh
      documents = reply.data
    },
  )

  /** A paper is taken back whole. */
  const goodsOf = (paper: string) =>
    documents.list
      .filter(({ no, undoable }) => no === paper && undoable)
      .map((each) => `${each.mat} ${movedAmount(each)}`)
      .join('、')

  // There are two ways back: a paper marked 'whole' is undone at once by its id, and any other one
  // asks for the quantity that really came.
  const undoLink = ({ id, no, qty, unit, undoable }: StockDocument) => {
    const paper = `${no} ${goodsOf(no)}`
    if (undoable === 'whole') return takeBack(() => apiPost('/wms/doc/undo', { id }), ` ${paper}`)
    // Some of what has come may be used by now, so its quantity is put right where it stands.
    return link('撤回', async () => {
      const answer = await askText(`${paper}\n实际是多少${unit}？没有来过的，留空`, String(qty))
      if (answer === null) return
      // A blank answer means that nothing came, and counts as zero.
      const right = answer.trim() ? typedNumber(answer) : 0
      // Written as a negation so that NaN is turned away too. `right < 0` would let it pass.
      if (!(right >= 0)) return say('请输入有效数量')
      if (right === qty) return toast('没有变化', false)
      // The finger may have slipped again, and typed a digit too many.
      const far = `原来登记的是 ${fmt(qty)} ${unit}\n确认更正为 ${fmt(right)} ${unit}？`
      // The limit handed over is five times the booked quantity. For 200 booked it is 1000, which
      // a slip to 2000 exceeds.
      if (!(await isMeant(right, 5 * qty, far))) return
      const done = right ? '已更正' : '已撤回'
      // Zero is sent as no quantity at all, which makes it the same request as undoing the whole.
      await saved(apiPost('/wms/doc/undo', { id, qty: right || undefined }), { done })
    })
  }

  // Passed as a function, so that a new `stockOf` or `documents` shows at the next drawing. The
  // column of actions is there only for who may edit, and only if some listed document can be
  // undone or has a price. The price is compared with undefined, because a price of 0 can be
  // corrected as well.
  drawPage(() => [
    {
      back: backTo('返回仓储管理', 'vWms'),
      title: '出入库管理',
      sub: '入库 · 出库 · 调拨 ｜ 自动更新库存',
    },
    low.length > 0 && callout(lowWarning(low), 'red'),
    kpis(
      kpi('今日入库', fmt(today.in), '笔', '自动累加库存'),
      kpi('今日出库', fmt(today.out), '笔', '含领料/发货'),
      kpi('库存明细', fmt(WSTOCK.length), '项', `${isDemoCompany() ? 10 : WSTOCK.by('cat').size} 类物料`),
      kpi('低库存', fmt(low.length), '项', '低于安全库存', 'wn'),
    ),
    actions(
      may('wms.edit') &&
        PAPER_KINDS.map((kind, at) =>
          button(`${PAPERS[kind].icon} ${PAPERS[kind].button}`, to('vWNewDoc', kind), at ? '' : 'main'),
        ),
    ),
    card('库存明细（按仓库筛选）', [
      chips(places, stockOf, (id) => (stockOf = id)),
      stockTable(
        WSTOCK.filter(({ wh }) => !stockOf || wh === stockOf),
        scarce,
      ),
    ]),
    card(`出入库记录（${fmt(documents.total)} 笔）`, [
      filter.fields(),
      table(
        documents.list,
        [
          ['单号', ({ no }) => no],
          ['类型', ({ kind }) => documentKindTag(kind), 'state'],
          ['物料', ({ mat }) => mat, 'name'],
          ['仓库', ({ wh }) => wh && whOf(wh).name],
          ['数量', movedAmount, 'sum'],
          ['库位', ({ loc }) => loc],
          ['关联', ({ rel }) => rel],
          ['经手', ({ by }) => by],
          ['时间', ({ at }) => shortTime(at)],
          may('wms.edit') &&
            documents.list.some(({ undoable, price }) => undoable || price !== undefined) && [
              '操作',
              (paper) =>
                links(
                  paper.undoable && undoLink(paper),
                  paper.price !== undefined &&
                    link('更正单价', () =>
                      correctPrice(paper.price!, (edit) =>
                        apiPost('/wms/doc/price', { id: paper.id, ...edit }),
                      ),
                    ),
                ),
            ],
        ],
        { key: ({ no }) => no },
      ),
      older(documents, (before) => loadDocuments({ wh: shownWarehouse, before })),
    ]),
  ])
}

/** Of very many, only the first are named: the table below holds them all. */
function lowWarning(low: StockLevel[]) {
  const names = low.slice(0, 20).map(({ name, qty, unit }) => `${name}（剩 ${qty}${unit}）`)
  return html`⚠ 低库存预警 ${low.length} 项：${names.join('、')}${low.length > 20 ? ' …' : ''}`
}

function stockTable(stock: StockRow[], scarce: StockLevel[]) {
  // The state belongs to the material and not to the row, so the same material shows the same
  // state in each of its warehouses.
  const low = lowCodes(scarce)
  // This set contains the low materials too, so the column has to ask for `low` first. The other
  // way round, none would be shown as low.
  const near = new Set(scarce.map(({ sku }) => sku))
  return table(stock, [
    ['物料', ({ name, sku }) => named(name, sku)],
    ['类别', categoryName],
    ['仓库', ({ wh }) => whOf(wh).name],
    ['数量', amount, 'sum'],
    ['安全线', ({ min }) => min, 'n'],
    ['库位', ({ loc }) => loc],
    [
      '状态',
      ({ sku }) =>
        low.has(sku) ? tag('低库存', 'red') : near.has(sku) ? tag('偏低', 'amber') : tag('充足', 'green'),
    ],
  ])
}

/**
 * The state that the form's fields share. They read it through functions when they are drawn, and
 * `followChoices` and `pickVendor` change it, so a new choice of supplier or material alters the
 * other lists without building a new form.
 */
interface Paper {
  kind: Booking['kind']
  /** What the lists of materials and of locations were last filled for. */
  chosen: { vendor?: string; stock?: string; wh?: string }
  /** The materials that the supplier delivers, or all. */
  offered: ReturnType<typeof stockChoices>
  /** The suppliers that have goods of the company to work on. These may bring anything. */
  workers: readonly (string | undefined)[]
  /** What the form begins with. */
  qty?: number
}
type PaperFields = ReturnType<typeof paperFields>

/** `wanted` is what somebody has said to the assistant. */
export async function vWNewDoc(kind: Booking['kind'], wanted?: { sku?: string; qty: number; unit: string }) {
  const [{ rows: transfers }] = await ready(
    [WSTOCK, WAREHOUSES, VENDORS, MATERIALS],
    windowOf('stockTransfers', { newest: 1 }),
    loadEmployees(),
  )
  // Of several warehouses with the wanted material, the one that holds the most is proposed.
  // Without a wish nothing matches, and `row` is undefined.
  const row = WSTOCK.filter(({ sku }) => sku === wanted?.sku).toSorted((a, b) => b.qty - a.qty)[0]
  // `chosen` has to begin with the same values as the fields, or the first change of any field
  // would look like a change of supplier and clear the material. If the wanted material is not in
  // stock, the quantity stays blank, because there is no unit to convert it to. Without a wish it
  // is 1.
  const paper: Paper = {
    kind,
    chosen: { vendor: '', stock: row && keyOf(row), wh: row?.wh ?? WAREHOUSES[0]?.id },
    offered: stockChoices(WSTOCK),
    workers: outside(transfers).map(({ vid }) => vid),
    qty: wanted ? row && inUnit(wanted.qty, wanted.unit || row.unit, row.unit) : 1,
  }
  const title = `${PAPERS[kind].icon} 新建${kind}单`
  // The type is written out because the callback uses `entry` itself, from which the compiler
  // could not infer it.
  const entry: Form<PaperFields> = form(paperFields(paper), (draft) => followChoices(paper, entry, draft))
  drawPage(
    { back: backTo('返回出入库管理', 'vWInOut'), title, sub: '提交后自动更新库存' },
    entry.panel('提交单据 · 更新库存', (values) => book(kind, values)),
    notes(
      '入库自动 +库存，出库自动 -库存，调拨变更库位',
      '出库数量超过现有量会被拦截；低于安全线自动预警',
      '单据留痕可追溯（单号/经手/关联/时间）',
    ),
  )
}

/**
 * One form serves all three directions. Fields that don't fit the kind are hidden by `when`: the
 * supplier shows only for goods coming in, the location to take from only for a move, and the
 * target location for all but goods going out.
 */
function paperFields(paper: Paper) {
  const { kind } = paper
  const { in: isIn, out: isOut } = DOCUMENT_KINDS[kind]
  const isMove = !isIn && !isOut
  // Gives a list of one location, or an empty list when the warehouse doesn't hold the material. A
  // row without a named location still counts as one, so it can be chosen as the place to move
  // from.
  const lying = () => [chosenRow(paper)?.loc ?? []].flat()
  return {
    vendor: field.select('供应商', offeredVendors(), {
      value: '',
      none: false,
      note: '选择后物料只显示该供应商的品种',
      when: () => isIn === true,
    }),
    stock: field.select('物料', () => paper.offered, {
      value: paper.chosen.stock,
      required: '请选择物料',
      // Tells a supplier without materials apart from a choice that has not been made yet.
      none: () =>
        paper.chosen.vendor && !paper.offered.length ? '— 该供应商暂无关联物料 —' : '— 选择物料 —',
      note: enteredIn('原料档案', 'vMaterials', WSTOCK),
    }),
    held: field.custom('当前库存', '', () =>
      note(paper.chosen.stock ? heldText(chosenRow(paper)) : '选择物料后显示'),
    ),
    qty: field.number('数量', {
      value: paper.qty,
      required: '请输入有效数量',
      check: (qty) => qty <= 0 && '请输入有效数量',
    }),
    wh: field.select('选择仓库', warehouseChoices(WAREHOUSES), {
      value: paper.chosen.wh,
      required: true,
      note: '（入库到 / 出库自 / 调拨所在）',
    }),
    from: field.select('从库位', () => lying().map((loc) => [loc, loc || UNPLACED] as const), {
      none: '选择物料后显示',
      when: () => isMove,
    }),
    loc: field.select(
      isMove ? '到库位' : '目标库位',
      () => locationsOf(whOf(paper.chosen.wh ?? ''), ...lying().filter(isPlaced)),
      { none: isMove ? '请选择' : UNPLACED, required: isMove, when: () => !isOut },
    ),
    rel: field.text(isIn ? '入库来源' : '关联订单/领料', {
      value: PAPERS[kind].rel,
      hint: '如 采购订单 PO-221 / 订单 A2026112401',
      max: 90,
    }),
    by: handlerField('经手人'),
  }
}

const offeredVendors = () =>
  [
    ['', '— 不指定（显示全部物料）—'],
    ...vendorChoices().map(([id, label]) => {
      const { name, cat } = VENDORS.by('id').get(id)!
      // The category is added only where the label is the bare name. Labels that already say more
      // stay as they are.
      return [id, label === name && cat ? `${name}（${cat}）` : label] as const
    }),
  ] as const

/** Whether somebody has named a location. A form offers "待分配" for none by itself. */
const isPlaced = (loc?: string) => !!loc && loc !== UNPLACED

/** What the chosen warehouse holds of the chosen material. */
function chosenRow({ chosen }: Paper) {
  // The chosen key stands for a row in one warehouse. Going by its `sku` finds the same material
  // in whichever warehouse is chosen now, or nothing if it isn't held there.
  const sku = stockByKey(chosen.stock)?.sku
  return WSTOCK.find((row) => row.sku === sku && row.wh === chosen.wh)
}

/** Another supplier brings its own materials, and another material its warehouse and location. */
function followChoices(paper: Paper, entry: Form<PaperFields>, { vendor, stock, wh }: Draft<PaperFields>) {
  // Kept for the comparisons below, since the next line replaces it.
  const before = paper.chosen
  paper.chosen = { vendor, stock, wh }
  // Nothing else is followed in this case, because `pickVendor` clears the material.
  if (vendor !== before.vendor) return pickVendor(paper, entry, vendor)
  // A new material brings the warehouse of its own row, even over one chosen before. The fields
  // are set to it further down.
  if (stock !== before.stock && stock) paper.chosen.wh = stockByKey(stock)!.wh
  // Changes to other fields, such as the quantity, end here. Otherwise each of them would reset a
  // location that the user has picked.
  if (stock === before.stock && wh === before.wh) return
  // The goods stay where they lie, unless the user says otherwise.
  const loc = chosenRow(paper)?.loc
  const { in: isIn, out: isOut } = DOCUMENT_KINDS[paper.kind]
  // For a move the target is left blank, as the goods already lie at `loc` and the user has to
  // name the new place.
  entry.set({ wh: paper.chosen.wh, from: loc, loc: (isIn || isOut) && isPlaced(loc) ? loc : undefined })
  // Not waited for, so the form stays usable meanwhile. It runs only for a new material, so a
  // warehouse chosen afterwards is not overruled.
  if (isIn && stock && stock !== before.stock) void proposeGoodsStore(paper, entry, stock)
}

/** Finished goods come into the store from which they are sold. */
async function proposeGoodsStore(paper: Paper, entry: Form<PaperFields>, stock: string) {
  // Remembered before the request, to notice afterwards whether the user has chosen another
  // warehouse.
  const { wh } = paper.chosen
  const store = await goodsStoreFor(stockByKey(stock)!)
  // The user may have gone on meanwhile.
  if (!store || paper.chosen.stock !== stock || paper.chosen.wh !== wh) return
  // Goes through `followChoices` with the same material, so only the warehouse counts as changed.
  // The location follows it, and no second proposal is started.
  followChoices(paper, entry, { ...entry.draft, wh: store })
}

function pickVendor(paper: Paper, entry: Form<PaperFields>, id = '') {
  const vendor = VENDORS.by('id').get(id)
  // What the supplier is said to deliver, and the materials that name it as their default.
  const byDefault = MATERIALS.filter(({ vid }) => vid === id).map(({ sku }) => sku)
  // Stays empty of codes for no supplier and for one that works on the company's goods, and then
  // all stock is offered.
  const codes = vendor &&
    !paper.workers.includes(id) && [...vendor.mats, ...(vendor.wsku ?? []), ...byDefault]
  paper.offered = stockChoices(WSTOCK.filter(({ sku }) => !codes || codes.includes(sku)))
  // The material is cleared because the new list may not contain it. The source text is
  // overwritten only when a supplier has been chosen.
  entry.set({ stock: undefined, ...(vendor && { rel: `${vendor.name} 采购入库` }) })
}

/**
 * Two questions can come before the booking: whether an order awaits the goods, and for which
 * order or from whom they move. Leaving either one books nothing, and the form stays open.
 */
async function book(
  kind: Booking['kind'],
  { vendor = '', stock, qty, wh, from, loc = '', rel, by }: Values<PaperFields>,
) {
  const { sku } = stockByKey(stock)!
  if (DOCUMENT_KINDS[kind].in && (await isArrival(sku))) return
  // An empty object means that there is nothing to add and the booking goes on. Only undefined
  // stops it.
  const answers = await answersFor(kind, { sku, qty, wh, rel, vendor })
  if (!answers) return
  // The answers are spread last, so they win over a field of the same name.
  const booking: Booking = {
    kind,
    sku,
    qty,
    wh,
    from,
    loc,
    by,
    rel: withVendor(rel || '—', vendor),
    vid: vendor || undefined,
    ...answers,
  }
  await saved(apiPost('/wms/doc/book', booking), {
    alert: true,
    done: (after) => bookedText(booking, after),
    next: () => show('vWInOut'),
  })
}

/**
 * For which order the goods leave, or who sends them back, and nothing for who goes back to the form. Nobody is asked about the line's
 * own store.
 */
function answersFor(
  kind: Booking['kind'],
  { sku, qty, wh, rel, vendor }: Record<'sku' | 'wh' | 'rel' | 'vendor', string> & { qty: number },
) {
  if (!PAPERS[kind].forOrder) return {}
  // The unit comes from the row in this warehouse, or from the material elsewhere if it isn't held
  // here yet. The assertion rests on `sku` having been read from a stock row in `book`.
  const { unit } = WSTOCK.find((row) => row.sku === sku && row.wh === wh) ?? stockRowOf(sku)!
  if (DOCUMENT_KINDS[kind].in) return askWhoReturns(sku, { qty, unit }, rel, vendor)
  return wh === LINE_STORE ? {} : askForOrder(sku, { qty, unit }, rel)
}

/**
 * Goods that an order awaits come in by its arrival. Booked by hand, they would have no price, and be awaited still. True
 * when the user goes there, or back to the form.
 */
async function isArrival(sku: string) {
  // If the request fails, the list is empty and the goods are booked as if no order awaited them.
  const { data = [] } = await here(apiGet(`/pur/awaited?sku=${encodeURIComponent(sku)}`))
  if (!data.length) return false
  const orders = data.slice(0, 5)
  const missing = orders.map(
    ({ no, qty, unit, mat }) => `采购单 ${no} 还有 ${fmt(qty)} ${unit} ${mat} 没有到货`,
  )
  // Who may not handle orders still reads which ones are awaited, but is offered only the direct
  // booking.
  const arrivals = may(ORDERING)
    ? orders.map((order) => [order, `采购单 ${order.no} 的到货，去登记`] as const)
    : []
  const answer = await askWhich<AwaitedGoods | false>(`${missing.join('；')}。这批货是：`, [
    ...arrivals,
    [false, '另外的货，直接入库'],
  ])
  // An awaited line with an `iid` opens directly in `vPoQC`, and others open their order in
  // `vPoDetail`.
  if (answer) await (answer.iid ? show('vPoQC', answer.iid) : show('vPoDetail', answer.no))
  // Only the explicit `false` lets `book` go on. Leaving the dialog gives undefined, which counts
  // as true here and returns the user to the form.
  return answer !== false
}

function heldText(held?: StockRow) {
  if (!held) return '该仓库还没有这种物料'
  return `${held.name}：当前 ${held.qty} ${held.unit}${usableNote(held)}（安全线 ${held.min}）｜ 库位 ${held.loc || UNPLACED}`
}

/**
 * The name is put in front only if the text doesn't contain it yet. `pickVendor` has often written
 * it there already, and it would stand twice. Without a known supplier the text stays unchanged.
 */
function withVendor(rel: string, id: string) {
  const name = VENDORS.by('id').get(id)?.name ?? ''
  return rel.includes(name) ? rel : `${name} · ${rel}`
}

function bookedText({ kind, qty, from, loc }: Booking, after: StockRow & { all: number }) {
  const done = `已${kind} ${after.name} ${qty} ${after.unit}`
  const [place, now] = [whOf(after.wh).name, `${after.qty} ${after.unit}`]
  const { in: isIn, out: isOut } = DOCUMENT_KINDS[kind]
  // A move names both locations, because the warehouse and the quantity in it remain the same.
  if (!isIn && !isOut) return `${done}\n${place}：${from} → ${loc}\n当前 ${now}`
  if (isIn) return `${done} → ${place}\n当前库存 ${now}`
  // The safety line is compared with the stock of all warehouses together, not with what is left
  // in this one. If 30 remain here and 500 in all, the 500 decide, and without a warning the
  // message gives the 30.
  return `${done} ← ${place}\n${isLow({ ...after, qty: after.all }) ? `⚠ 当前 ${after.all} ${after.unit} 已低于安全线 ${after.min}` : `当前库存 ${now}`}`
}
