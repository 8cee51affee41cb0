/** The warehouse's purchase orders: the list with its returns, a new order, and the approval above the limit. */
import type { Reply } from '../../../api/contract'
import { inLargeUnit, sum, yuan } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import { APPROVING, BUYING, MRP_EDIT, ORDERING } from '../../../api/purchasing/duties'
import type { AwaitedGoods } from '../../../api/purchasing/orders/arrivals'
import type { Purchase } from '../../../api/purchasing/orders/orders'
import { amountOf, APPROVAL_LIMIT } from '../../../api/purchasing/orders/rules'
import { PURCHASE_STATES, type PurchaseState, RETURN_STATES } from '../../../api/purchasing/orders/states'
import { shortName } from '../../../api/warehouse/vendors'
import { statesWith } from '../../../api/states'
import { dayText, shortDay } from '../../../api/times'
import { inUnit } from '../../../api/warehouse/units'
import {
  html,
  adding,
  button,
  decision,
  link,
  links,
  step,
  ways,
  callout,
  card,
  panel,
  type View,
  spread,
} from '../../kit/page'
import type { Colour } from '../../kit/colours'
import { ask, askText, say } from '../../kit/dialogs'
import { dueDay } from '../../kit/due-day'
import { fmt, kpi, kpis, tag, tinted, toned } from '../../kit/records'
import { seenOf } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { enteredIn } from '../../shell/words/hints'
import { worded } from '../../shell/words/industry-words'
import { decidesOn, may } from '../../shell/session/user'
import { newestIn, windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { WEIGHTS } from '../../production/goods'
import { MATERIALS } from '../../warehouse/materials/records'
import { amount, correctPrice } from '../../warehouse/stock/goods-and-papers'
import { goodsChoices, WAREHOUSES, stockRowOf, WSTOCK, usableStores } from '../../warehouse/stock/records'
import { below, lockPanel, named, supplierField } from '../texts'
import { isPriceMeant, usualPrice } from '../usual-price'
import { VENDORS } from '../../warehouse/vendors'
import { RETURNS } from '../records'
import { receiptForm } from '../hub/deliveries'

/**
 * Kept outside vPurchases, so the same reach serves the request for the lines and the link to
 * earlier orders each time the screen is drawn.
 */
const ordersReach = reach()

/**
 * Draws the whole order screen for those who see prices and hands everyone else to receiving. The
 * order list's buttons come from nextStep, which leads on to approve, reject or end.
 */
export async function vPurchases() {
  const head = { back: backTo('返回仓储', 'vWms'), sub: '下单 → 到货 → 入库' }
  // This has to come before the requests below: whoever may not see prices then never asks for the
  // figures or the priced lines.
  if (!may('prices')) return receiving(head)
  // The three results stand in the order of the three requests. RETURNS is only waited for and
  // yields no result here; the page reads the list itself further down.
  const [{ orders, amount, states }, lines, toCome] = await ready(
    [RETURNS],
    apiGet('/pur/order/figures'),
    windowOf('purchases', { newest: ordersReach.newest }),
    loadAwaited(),
  )
  // Goods with an iid are left out, since the order list offers its own inspection step for lines
  // by their iid. Those without one are registered by their number through receiptForm.
  const ofHub = toCome.filter(({ iid }) => !iid)
  // A state that the figures don't mention counts as zero, so the sums below never meet undefined.
  const count = (st: PurchaseState) => states[st] ?? 0
  // States are picked by their flag in PURCHASE_STATES and not by name. A state that gains the
  // flag is counted here and handled in nextStep without a change to either.
  const waiting = sum(statesWith(PURCHASE_STATES, 'undecided'), count)
  const awaited = statesWith(PURCHASE_STATES, 'awaited')
  // A part whose condition fails passes false in place of a view. The two lower cards therefore
  // appear only when they have rows, and the button for a new order only for buyers.
  drawPage(
    { ...head, title: '📑 采购订单' },
    kpis(
      kpi('采购单数', fmt(orders), '单', '累计'),
      kpi('采购金额', ...inLargeUnit(amount), '含在途'),
      kpi('待审批', waiting, '单', `超 ${yuan(APPROVAL_LIMIT)} 需总经理`, waiting ? 'wn' : ''),
      kpi('待收货', sum(awaited, count), '单', awaited.map((st) => `${st} ${count(st)}`).join(' / '), 'wn'),
      kpi('已入库', count('已入库'), '单', '完成闭环'),
    ),
    may(BUYING) && adding('＋ 新建采购单', to('vPoNew')),
    ways(
      may(MRP_EDIT) && button('🎯 按销售订单算料', to('vMRP')),
      button('⚖ 供应商比价', to('vPriceCompare')),
      button('📊 质量趋势', to('vQCTrend')),
      button('⭐ 供应商评级', () => show('vVendorRating')),
      button('🏭 供应商档案', to('vVendors')),
      button('📄 供应商报价单', to('vQuotation')),
      button('💳 采购付款', to('vPurchase')),
    ),
    card('采购单列表', [orderTable(lines.rows), ordersReach.more('查看更早的采购单', lines.more)]),
    ofHub.length > 0 && card('采购付款的货，待收货', awaitedTable(ofHub)),
    RETURNS.length > 0 && card('退货单', returnTable()),
  )
}

/** Who sees no stores takes nothing in, and the page opens without it. */
const loadAwaited = async (): Promise<Reply<AwaitedGoods[]>> =>
  may({ module: 'wms' }) ? apiGet('/pur/awaited') : { ok: true, data: [] }

/** The screen of whoever may not see prices: they can still take goods in. */
async function receiving(head: { back: ReturnType<typeof backTo>; sub: string }) {
  // Both outcomes below share this locked page. Views handed in stand under the notice, so the
  // receiving tables can be added without showing any price.
  const lock = (...below: View[]) =>
    lockPanel(
      { ...head, title: '采购订单' },
      '价格数据仅管理层可见',
      '采购单价与金额属于敏感数据。',
      ...below,
    )
  // Goods are taken in only by those who may edit in the warehouse. Others get the notice alone,
  // and no list is loaded for them.
  if (!may({ module: 'wms', edit: true })) return lock()
  const [awaited] = await ready([RETURNS], apiGet('/pur/awaited'))
  // Neither table has a price column, which must stay so: this page is for people without the
  // price right.
  lock(card('待收货', awaitedTable(awaited)), RETURNS.length > 0 && card('退货单', returnTable()))
}

/** What both offices have ordered: whoever is at the gate needn't know which. */
const awaitedTable = (goods: AwaitedGoods[]) =>
  table(
    goods,
    [
      ['单号', ({ no }) => no],
      ['供应商', ({ vendor }) => shortName(vendor)],
      ['物料', ({ mat }) => named(mat), 'name'],
      ['还要到', amount, 'sum'],
      may(ORDERING) && [
        '操作',
        ({ iid, no }) =>
          step(iid ? '到货质检' : '登记到货', () => (iid ? show('vPoQC', iid) : receiptForm(no)), true),
        'acts',
      ],
    ],
    { key: ({ no }) => no, none: '没有待收货的采购单' },
  )

/**
 * One row stands for one line of an order, not for the whole order. Its price and 不再到货 act on that
 * line by iid, while approving and rejecting act on the order by oid.
 */
function orderTable(lines: Purchase[]) {
  // In the quantity cell, !! turns a zero or absent number into false, so the small lines for
  // arrived and first ordered quantities appear only when there is something to tell. amountOf
  // takes a list, hence the single line in brackets.
  return table(
    lines,
    [
      ['单号', ({ no }) => no],
      ['供应商', ({ vendor }) => shortName(vendor)],
      ['物料', ({ mat }) => named(mat), 'name'],
      [
        '数量',
        (line) => [
          amount(line),
          !!line.got && below(`到 ${fmt(line.got)}`, 'green'),
          !!line.ordered && below(`原订 ${fmt(line.ordered)}`),
        ],
        'n',
      ],
      ['单价', unitPrice, 'n'],
      ['金额', (line) => yuan(amountOf([line])), 'sum'],
      // Where no day was agreed on, the record names that of the order: nothing is late by it.
      ['交期', ({ at, due, st }) => dueDay(due, !!PURCHASE_STATES[st].awaited && due !== at)],
      ['状态', ({ st }) => tag(st, COLOURS[st])],
      ['操作', nextStep, 'acts'],
    ],
    { key: ({ no }) => no, none: '还没有采购单' },
  )
}

/**
 * Shows the price as plain text, or as a link that opens the correction for those who buy. A line
 * without a price reads as zero in both the text and the dialog.
 */
function unitPrice(line: Purchase) {
  const text = yuan(line.price ?? 0)
  // correctPrice calls back with the edit, which is joined with the line's iid into one request.
  // Nothing is sent until then.
  const correct = () =>
    correctPrice(line.price ?? 0, (edit) => apiPost('/pur/order/price', { iid: line.iid, ...edit }))
  return may(BUYING) ? link(text, correct) : text
}

/**
 * The Record type demands an entry for every PurchaseState, so a newly added state fails to
 * compile until it has a colour.
 */
const COLOURS: Record<PurchaseState, Colour> = {
  待审批: 'amber',
  已下单: 'blue',
  部分到货: 'amber',
  已入库: 'green',
  已驳回: 'red',
}

/**
 * Chooses what the last cell offers from the state's flags first and the user's duties second. The
 * order of the checks matters: goods on their way come first, then finished states, and what is
 * left awaits a decision.
 */
function nextStep(line: Purchase) {
  const { undecided, placed, awaited } = PURCHASE_STATES[line.st]
  // The two links depend on different duties, so a user may see both, one or neither.
  if (awaited)
    return links(
      may(ORDERING) && step('到货质检', () => show('vPoQC', line.iid), true),
      may(BUYING) && link('不再到货', () => end(line)),
    )
  // A state flagged as placed reads 已完成; one without that flag shows its own name.
  if (!undecided) return tinted(placed ? '已完成' : line.st, 'gray')
  // From here on the order is undecided. Without the approving duty there is nothing to press,
  // only the remark that it waits.
  if (!may(APPROVING)) return tinted('等待审批', 'gray')
  // Kept as a fixed pair, because it is used in two ways below: whole, as one side of a decision,
  // and spread into the arguments of a plain link.
  const no = ['驳回', () => reject(line)] as const
  // Approval is offered only if decidesOn accepts the one named by byId. Otherwise an approver can
  // still reject, so the rejecting link stays.
  return links(decidesOn(line.byId) ? decision(no, ['审批', () => approve(line)], 'link') : link(...no))
}

/**
 * Both the full page and the receiving page draw this table, so it shows no price. The link for
 * handling a return needs an open state and the ordering duty.
 */
function returnTable() {
  // toReversed makes a copy. RETURNS is shared with other screens, and reversing it in place would
  // change its order for them too and flip it at every drawing.
  return table(RETURNS.toReversed(), [
    ['单号', ({ no }) => no],
    ['采购单', ({ po }) => po],
    ['供应商', ({ vendor }) => shortName(vendor)],
    ['物料', ({ mat }) => named(mat), 'name'],
    ['数量', (sentBack) => tinted(amount(sentBack), 'red'), 'n'],
    ['原因', ({ why }) => worded(why)],
    [
      '状态',
      ({ no, st }) =>
        RETURN_STATES[st].open
          ? html`${tag(st, 'amber')} ${may(ORDERING) && step('处理', () => show('vReturnDeal', no), true)}`
          : tag(st, 'green'),
    ],
  ])
}

/**
 * Approves the whole order, though it is started from one of its lines. The question therefore
 * lists all its goods and their total before anything is sent.
 */
async function approve({ oid, no, vendor }: Purchase) {
  // The table may hold only part of the order, so its lines are asked for by oid. MATERIALS is
  // waited for because the lookup of missing prices below reads it.
  const [{ rows }] = await ready([MATERIALS], windowOf('purchases', { of: oid }))
  const lines = rows.toReversed()
  const goods = lines.map(({ mat, qty, unit }) => `${mat} ${qty}${unit}`).join('\n')
  // Goods that had no price when they were ordered are bought at the price that their material has now.
  const priced = lines.map((line) => ({
    ...line,
    price: line.price || MATERIALS.by('sku').get(line.sku)?.price,
  }))
  // The total uses the filled-in prices: a line with price 0 whose material now costs 12 is
  // reckoned at 12. Only the question uses them; the request carries no price.
  const question = `通过采购单 ${no}？\n${vendor}\n${goods}\n金额 ${yuan(amountOf(priced))}\n\n通过后将向供应商下单`
  // Declining leaves the order undecided and sends nothing.
  if (!(await ask(question))) return
  const done = `已通过，采购单已下达\n${no}`
  // The order's oid goes out, not the line's iid, so the decision holds for every line listed in
  // the question.
  await saved(apiPost('/pur/order/status', { id: oid, status: 1 }), { alert: true, done })
}

/**
 * Gives up the outstanding part of a single line. It sends the iid, so other lines of the same
 * order go on waiting for their goods.
 */
async function end({ iid, no, mat, qty, got, unit }: Purchase) {
  // Worked out once from the ordered and the arrived quantity, so the question and the closing
  // message name the same amount.
  const missing = `${mat} ${fmt(rest(qty, got))} ${unit}`
  if (await ask(`${no} 还差 ${missing}，确认不再到货？\n物料计划将不再等待这部分，之后需要请另下采购单`))
    await saved(apiPost('/pur/order/end', { iid }), { done: `已登记：${missing} 不再到货` })
}

/**
 * Rejects the whole order by its oid. A reason is required, and it is sent along and repeated in
 * the closing message.
 */
async function reject({ oid, no }: Purchase) {
  const reason = await askText('驳回原因（必填）')
  // null stands for a cancelled dialog, which ends quietly. An empty answer is a different case
  // and gets a message.
  if (reason === null) return undefined
  // Spaces alone don't count as a reason. The trimmed text serves this check only; what is sent is
  // the text as typed.
  if (!reason.trim()) return say('驳回必须填写原因')
  const done = `已驳回\n${no}\n原因：${reason}`
  const request = apiPost('/pur/order/status', { id: oid, status: 4, reason })
  return saved(request, { alert: true, done })
}

/**
 * Builds the form for an order of one material. Material, unit and price hang together: changing
 * either of the first two fills in the price anew, while the supplier, store and day are left
 * alone.
 */
export async function vPoNew() {
  // newest is fetched as the form opens and goes back with the order as seen, so the request tells
  // which orders were known at that time. Fetching it at saving would lose that.
  const [newest] = await ready([VENDORS, WSTOCK, WAREHOUSES, MATERIALS, WEIGHTS], newestIn('purchases'))
  const materials = goodsChoices()
  // The list of orders is locked for whoever may not see prices.
  const seesOrders = may('prices')
  /** What weighs something can be bought by weight, too. */
  const inOwn = (sku: string, unit: string) =>
    inUnit(1, unit, stockRowOf(sku)!.unit, WEIGHTS.by('sku').get(sku)?.kg)
  // The stock's own unit comes first, since callers take entry 0 as the default. Goods counted in
  // 卷 with a known weight give 卷, 公斤, 吨; goods kept in 吨 don't list 吨 twice. Without a stock row
  // the list is empty.
  const unitsOf = (sku?: string) => {
    const own = sku && stockRowOf(sku)?.unit
    return own ? [own, ...['公斤', '吨'].filter((unit) => unit !== own && inOwn(sku, unit))] : []
  }
  // chosen and counted remember the material and unit last dealt with. The unit choices, the usual
  // price and the change handler all read them, so they must be kept in step with the form.
  let chosen = materials[0]?.[0]
  let counted = unitsOf(chosen)[0]
  // The price follows the unit: 5 per 公斤 becomes 5000 per 吨. Where no price is known the result is
  // undefined and the field stays unfilled.
  const usual = () => usualPrice(chosen ?? '', counted ?? '')
  const fields = {
    vid: supplierField(),
    sku: field.select('物料', materials, {
      value: chosen,
      required: true,
      note: enteredIn('原料档案', 'vMaterials', materials),
    }),
    qty: field.number('数量', { value: 100 }),
    unit: field.select('单位', () => unitsOf(chosen), {
      value: counted,
      // With a single unit there is nothing to choose, so the field is shown only from two units
      // on.
      when: () => unitsOf(chosen).length > 1,
    }),
    price: field.number('单价（元）', { value: usual(), hint: '0.00' }),
    wh: field.select('入库仓库', usableStores(), { value: usableStores()[0]?.id, required: true }),
    due: field.date('交期', { value: dayText(7), required: true }),
  }
  const entry = form(fields, ({ sku, unit }) => {
    // An edit to quantity or price ends here. Without this check, a price typed by hand would be
    // replaced by the usual one.
    if (sku === chosen && unit === counted) return
    // This must run before chosen is overwritten, as it compares the two. The same material keeps
    // the unit just picked; another one starts with its own unit, because the old unit may not
    // apply to it.
    counted = sku === chosen ? unit : unitsOf(sku)[0]
    chosen = sku
    entry.set({ unit: counted, price: usual() })
  })
  const view = entry.view(
    '提交采购单',
    async ({ vid = '', sku, qty = 0, price = 0, unit: given, wh, due }) => {
      // Emptied fields default to 0 and so fail here, as does any negative number.
      if (!(qty > 0 && price > 0)) return say('请填写有效数量与单价')
      const { name, unit: own } = stockRowOf(sku)!
      // The unit may be absent from the form's values, in which case the stock's own unit applies.
      const unit = given ?? own
      // Asks again about a price far above the usual one, with three times that price as the
      // bound: usually 10 gives 30. Without a usual price there is no question. A refusal leaves
      // the form as it is.
      if (!(await isPriceMeant({ sku, name, unit, price }))) return undefined
      const vendor = VENDORS.by('id').get(vid)?.name ?? '—'
      const message = `供应商：${vendor}\n物料：${name} ${qty}${unit}\n金额：${yuan(qty * price)}`
      const order = { supplier_id: vid, expect_date: due, wh, items: [{ sku, qty, unit, price }] }
      const body = { ...order, seen: seenOf(newest, 'newest') }
      return saved(apiPost('/pur/order/save', body), {
        alert: true,
        // The wording follows waits from the reply, so the server decides whether the order needs
        // approval. The due shown is the reply's as well, not the one entered.
        done: ({ no, due, waits }) =>
          waits
            ? `采购单已提交：${no}\n${message}\n\n⚠ 超过 ${yuan(APPROVAL_LIMIT)} 限额，需总经理审批后下单`
            : `采购单已生成：${no}\n${message}\n交期：${shortDay(due)}\n\n金额在限额内，已直接下单`,
        // Whoever may not see prices would only meet a locked list of orders, so they go to the
        // materials instead.
        next: () => show(seesOrders ? 'vPurchases' : 'vMaterials'),
      })
    },
    { live: ({ qty = 0, price = 0 }) => callout(spread('采购金额', toned(yuan(qty * price), 'blue'))) },
  )
  const head = {
    back: seesOrders
      ? backTo('返回采购订单', 'vPurchases', { vReplenish: '返回补货建议' })
      : backTo('返回原料档案', 'vMaterials', { vReplenish: '返回补货建议' }),
    title: '新建采购单',
    sub: '选供应商与物料，自动算金额',
  }
  drawPage(head, panel(view))
}
