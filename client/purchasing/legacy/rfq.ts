/** Requests for quotation: several suppliers' prices for one material, and the award. */
import { html, nothing } from 'lit-html'
import { round, sum, yuan } from '../../../api/money'
import { button, link, links } from '../../kit/buttons'
import { say, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, toned } from '../../kit/figures'
import { field, form } from '../../kit/form'
import { callout, card, empty, facts, notes, page } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { table } from '../../kit/table'
import { dotted } from '../../kit/texts'
import { inTrade } from '../../shell/industry-words'
import { logAudit } from '../../shell/audit'
import { loadLists } from '../../shell/mirrors'
import { formSaved } from '../../shell/giving-way'
import { backTo, c, here, redraw, show } from '../../shell/routing'
import { onlyHere } from '../../shell/storage/only-here'
import { state } from '../../shell/state'
import { followWindows } from '../../shell/storage/lists'
import { goodsNames, wStockOf, WSTOCK } from '../../warehouse/stock/records'
import { mktMatch } from '../market/prices'
import { below, monthDay, named, tools } from '../pieces'
import { vendorChoices, VENDORS } from '../vendors'
import { averageSaving, type Quote, type Rfq, rfqHigh, rfqLow, RFQS } from './rfq-records'

/** The requests are on the device, so their screens also open when the company's lists can't be loaded. */
async function begin(...lists: (readonly object[])[]) {
  state.v = 'rfq'
  // Each screen names just the lists it draws with: suppliers for the list and the details, stock
  // for a new request.
  await here(loadLists(...lists))
}

/**
 * A supplier that is no longer in the archive is shown by its id, so old quotes stay readable.
 */
const rfqVendorName = (vid: string) => VENDORS.by('id').get(vid)?.name ?? vid
const stateTag = ({ st }: Rfq) => tag(st, st === '已定标' ? 'green' : 'amber')
const back = () => backTo('返回采购比价', 'vRfqHome')

/**
 * Draws once the suppliers are there, then hands the same drawing function to `followWindows`, so
 * that a change made in another window shows without loading again.
 */
export async function vRfqHome() {
  await begin(VENDORS)
  drawRequests()
  followWindows(drawRequests)
}

function drawRequests() {
  // Requests not awarded count as open, so 5 requests with 2 awarded show 3 still being asked.
  const awarded = RFQS.filter(({ st }) => st === '已定标').length
  c(
    page(
      {
        back: backTo('返回仓储管理', 'vWms'),
        title: '💱 采购比价',
        sub: '同一物料 · 多家报价 · 横向对比定标',
        tools: onlyHere(),
      },
      kpis(
        kpi('询价单', RFQS.length, '单', `询价中 ${RFQS.length - awarded} 单`),
        kpi(
          '报价条数',
          sum(RFQS, ({ quotes }) => quotes.length),
          '条',
          '多家供应商比价',
        ),
        kpi('已定标', awarded, '单', '已选定供应商'),
        kpi('平均降本', averageSaving(RFQS), '%', '对比最高报价'),
      ),
      tools(
        button('＋ 新建询价单', () => show('vRfqNew'), 'main'),
        button('📈 市场行情', () => show('vMarketHome')),
      ),
      rows(RFQS, rfqCard, '暂无询价单'),
      notes('询价单只保存在这台设备上'),
    ),
  )
}

function rfqCard(rfq: Rfq) {
  const { id, mat, qty, unit, need, spec, quotes, win } = rfq
  // Null while there are no quotes, which the card shows as a dash.
  const low = rfqLow(rfq)
  return row({
    title: mat,
    mark: stateTag(rfq),
    text: [
      dotted(id, `数量 ${qty} ${unit}`, `需求日 ${monthDay(need) || '—'}`, spec),
      dotted(
        `报价 ${quotes.length} 家`,
        `最低 ${low === null ? '—' : `¥${low}`}`,
        win && `中标 ${rfqVendorName(win)}`,
      ),
    ],
    open: () => show('vRfqDetail', id),
  })
}

export async function vRfqDetail(id: string) {
  await begin(VENDORS)
  const draw = () => drawRequest(id)
  draw()
  followWindows(draw)
}

function drawRequest(id: string) {
  // Looked up by id at every drawing, so the screen shows the request as it now is. If it is gone,
  // the screen is left as it stands.
  const rfq = RFQS.find((each) => each.id === id)
  if (!rfq) return
  const { mat, qty, unit, need, spec, quotes, st } = rfq
  c(
    page(
      { back: back(), title: html`💱 ${mat} ${stateTag(rfq)}` },
      card(
        '',
        facts(['询价单号', id], ['需求数量', `${qty} ${unit}`], ['需求日期', monthDay(need)], ['规格', spec]),
      ),
      quotes.length
        ? [card('报价对比（按单价升序）', quoteTable(rfq)), conclusion(rfq), marketPanel(rfq)]
        : card('', empty('还没有报价，点击下方按钮录入')),
      tools(
        button('＋ 录入供应商报价', () => vQuoteNew(rfq), 'main'),
        st === '已定标' ? button('重新询价', () => change(rfq, () => OPEN)) : nothing,
      ),
    ),
  )
}

/**
 * State and winner belong together: a request has a winner only while it is awarded. New requests,
 * reopened ones and those that lose their winning quote all take both fields from here, so neither
 * is reset alone.
 */
const OPEN = { st: '询价中', win: '' } as const

/** Reckons from the request as it stands now, with what another window has changed since it was drawn. */
function change(rfq: Rfq, changed: (held: Rfq) => Partial<Rfq>) {
  // `changed` gets the request as held now and must build on that, not on the copy the screen was
  // drawn from; otherwise a quote added in another window would be lost. If the request no longer
  // exists, nothing is altered and the redraw shows it.
  const held = RFQS.now(rfq)
  if (held) Object.assign(held, changed(held))
  RFQS.save()
  return redraw()
}

function quoteTable(rfq: Rfq) {
  // `at` is the row's place in the sorted table, so 0 is the lowest price. If two quotes tie, only
  // the first carries the mark.
  const supplier = ({ vid, note }: Quote, at: number) =>
    named(
      html`${rfqVendorName(vid)} ${at ? nothing : tag('最低', 'green')}
      ${vid === rfq.win ? tag('中标', 'blue') : nothing} ${note ? below(note) : nothing}`,
      !at,
    )
  // Choosing is offered only while there is no winner, so changing the award means reopening the
  // request first. Deleting stays possible throughout.
  const actions = (quote: Quote) =>
    links(
      rfq.win ? nothing : link('选定', () => rfqWin(rfq, quote)),
      link('删除', () => rfqDelQuote(rfq, quote)),
    )
  // Sorts a copy, which leaves the stored order of the quotes untouched.
  return table(
    rfq.quotes.toSorted((a, b) => a.price - b.price),
    [
      ['供应商', supplier],
      ['单价', ({ price }, at) => (at ? html`<b>¥${price}</b>` : toned(`¥${price}`, 'green')), 'n'],
      ['总价', ({ price }) => yuan(price * rfq.qty), 'sum'],
      ['起订', ({ moq }) => `${moq} ${rfq.unit}`, 'n'],
      ['交期', ({ lead }) => `${lead} 天`, 'n'],
      ['账期', ({ term }) => term],
      ['操作', actions, 'acts'],
    ],
  )
}

function conclusion(rfq: Rfq) {
  // A single quote has nothing to be compared with. From two on, the lowest and the highest surely
  // exist, which the assertions below rely on.
  if (rfq.quotes.length < 2) return nothing
  const [low, high] = [rfqLow(rfq)!, rfqHigh(rfq)!]
  // Rounding removes the residue of binary fractions: 0.3 - 0.1 gives 0.19999999999999998, which
  // would otherwise be carried into the saving.
  const gap = round(high - low, 6)
  // The percentage is taken of the highest price. Quotes of 8 and 10 for 100 pieces give a gap of
  // 2.00, 20.0% and a saving of 200. The divisor is not zero, since a quote is accepted only with
  // a price above 0.
  const spread = `¥${round(gap).toFixed(2)}（${round((gap / high) * 100, 1).toFixed(1)}%）`
  const saving = `按 ${rfq.qty} ${rfq.unit} 计，最多可省 ${yuan(gap * rfq.qty)}`
  return callout(html`${`比价结论：最低 ¥${low} / 最高 ¥${high}，价差 ${spread}；${saving}`}`, 'green')
}

/**
 * Finds the market entry by the material's name and shows nothing if there is none. The prices are
 * not converted between units, so a differing unit only adds a caution.
 */
function marketPanel(rfq: Rfq) {
  const entry = mktMatch(rfq.mat)
  if (!entry) return nothing
  const { lo, hi, unit, date, trend } = entry
  const range = `📈 市场参考价：¥${fmt(lo)} ~ ¥${fmt(hi)} 元/${unit}（${date} · ${trend}）`
  const caution = unit === rfq.unit ? '' : ' · 计量单位不同，仅供参考'
  return callout([`${range}${caution}\n`, link('查看市场行情 →', () => show('vMarketHome', rfq.mat))])
}

async function rfqWin(rfq: Rfq, { vid, price }: Quote) {
  const { mat, qty, unit } = rfq
  const vendor = rfqVendorName(vid)
  // State and winner are set in one change. The audit entry and the message wait for it, so they
  // come after the award is stored and drawn.
  await change(rfq, () => ({ st: '已定标', win: vid }))
  logAudit('询价定标', `${mat} → ${vendor} ¥${price}`)
  await say(`已定标：${vendor}\n单价 ¥${price} × ${qty} ${unit} = ${yuan(price * qty)}`)
}

function rfqDelQuote(rfq: Rfq, { vid }: Quote) {
  // Removes by supplier id, which picks out one quote because `vQuoteNew` refuses a second from
  // the same supplier. Deleting the winner's quote also reopens the request; for any other,
  // spreading `false` adds nothing.
  return change(rfq, ({ quotes, win }) => ({
    quotes: quotes.filter((quote) => quote.vid !== vid),
    ...(vid === win && OPEN),
  }))
}

function vQuoteNew(rfq: Rfq) {
  const { qty, unit } = rfq
  const entry = form({
    vid: field.select('供应商', vendorChoices(), {
      value: VENDORS[0]?.id,
      required: true,
      none: '暂无供应商档案',
    }),
    price: field.number(`单价（元/${unit}）`),
    moq: field.number(`起订量（${unit}）`, { value: qty, min: 0 }),
    lead: field.number('交期（天）', { value: 3, min: 0 }),
    term: field.text('账期', { value: '月结 30 天', max: 40 }),
    note: field.text('备注（含运/预付等）', { max: 100 }),
  })
  sheet('＋ 录入报价', (box) =>
    entry.view('保存报价', ({ vid, price = 0, moq, lead = 0, term, note }) => {
      // Written as a negation so that NaN is caught along with 0 and negative numbers; an empty
      // field has already become 0.
      if (!(price > 0)) return say('请输入有效单价')
      // Asks the request as held now, so a quote entered in another window since this form opened
      // also counts.
      if (RFQS.now(rfq)?.quotes.some((quote) => quote.vid === vid))
        return say('该供应商已报价，请先删除原报价再录入')
      // Closed only after both checks have passed, so a refused entry stays on screen to be
      // corrected.
      box.close()
      // An empty or zero minimum order becomes the full quantity asked for, the same value that
      // the form suggests.
      const quote = { vid, price, moq: moq || qty, lead, term, note }
      return change(rfq, ({ quotes }) => ({ quotes: [...quotes, quote] }))
    }),
  )
}

export async function vRfqNew() {
  await begin(WSTOCK)
  // Pairs of id and name from the stock. The first is preselected; with an empty stock the field
  // has no value and, being required, holds the form back.
  const goods = [...goodsNames()]
  const entry = form({
    sku: field.select('采购物料', goods, {
      value: goods[0]?.[0],
      required: '请选择物料',
      none: '暂无库存物料',
    }),
    spec: field.text('规格（选填）', { hint: inTrade('如 787×1092', '如 1220×2440'), max: 60 }),
    qty: field.number('数量', { value: 100 }),
    unit: field.text('单位', { value: '卷', max: 20 }),
    need: field.date('需求日期'),
  })
  const view = entry.view('创建询价单', ({ sku, qty = 0, unit, ...others }) => {
    if (!(qty > 0)) return say('请输入有效数量')
    const id = freeId()
    // Placed at the front, so the newest request heads the list. The material's name is copied in
    // beside its `sku`, and the later screens read that copy without needing the stock list.
    RFQS.unshift({
      id,
      sku,
      mat: wStockOf(sku)!.name,
      ...others,
      qty,
      unit: unit || '件',
      ...OPEN,
      quotes: [],
    })
    // Must come before the detail page opens, because that page finds the request by its id in the
    // stored list.
    RFQS.save()
    formSaved()
    return show('vRfqDetail', id)
  })
  c(page({ back: back(), title: '＋ 新建询价单', sub: '选物料 · 定数量 · 邀多家报价' }, card('', view)))
}

/** The clock's last six digits come round every seventeen minutes. */
function freeId(time = Date.now()): string {
  // A time ending in 123456 gives RFQ-123456. If that is taken, the next millisecond is tried,
  // giving RFQ-123457, and so on until one is free. Ids must be unique because the screens look a
  // request up by id alone.
  const id = `RFQ-${String(time).slice(-6)}`
  return RFQS.some((each) => each.id === id) ? freeId(time + 1) : id
}
