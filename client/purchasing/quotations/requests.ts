/** Requests for quotation: several suppliers' prices for one material, and the award. */
import { round, sum, unitYuan, yuan } from '../../../api/money'
import { ORDERING } from '../../../api/purchasing/duties'
import { shortDay } from '../../../api/times'
import {
  html,
  adding,
  button,
  buttons,
  link,
  links,
  step,
  ways,
  callout,
  card,
  panel,
  empty,
  facts,
  notes,
  dotted,
} from '../../kit/page'
import { ask, say } from '../../kit/dialogs'
import { kpi, kpis, tag, toned, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { table } from '../../kit/table'
import { enteredIn } from '../../shell/words/hints'
import { inTrade } from '../../shell/words/industry-words'
import { logAudit } from '../../shell/session/audit'
import { may } from '../../shell/session/user'
import { loadLists } from '../../shell/requests/mirrors'
import { formSaved } from '../../shell/routing/giving-way'
import { backTo, drawPage, here, show, to } from '../../shell/routing/routing'
import { onlyHere, remove } from '../../shell/storage/only-here'
import { goodsNames, stockRowOf, WSTOCK } from '../../warehouse/stock/records'
import { marketEntryOf } from '../market/prices'
import { below, named, supplierField } from '../texts'
import { VENDORS } from '../../warehouse/vendors'
import {
  averageSaving,
  type Quote,
  type QuoteRequest,
  highestQuote,
  lowestQuote,
  QUOTE_REQUESTS,
} from './request-records'

/** The requests are on the device, so their screens also open when the company's lists can't be loaded. */
async function begin(...lists: (readonly object[])[]) {
  await here(loadLists(...lists))
}

/**
 * Falls back to the bare id when the supplier isn't in the list, which also covers a list that
 * couldn't be loaded.
 */
const vendorNameOf = (vid: string) => VENDORS.by('id').get(vid)?.name ?? vid
const stateTag = ({ st }: QuoteRequest) => tag(st, st === '已定标' ? 'green' : 'amber')
const back = () => backTo('返回采购比价', 'vRfqHome')

/**
 * Lists the requests with their figures. Only the suppliers' names come from the company's lists;
 * everything else is read from QUOTE_REQUESTS.
 */
export async function vRfqHome() {
  await begin(VENDORS)
  // A function is handed over in place of finished parts, so each drawing counts the requests as
  // they stand then.
  drawPage(() => {
    const awarded = QUOTE_REQUESTS.filter(({ st }) => st === '已定标').length
    // The average saving takes in awarded requests with at least two quotes. An award at 680
    // against a dearest quote of 720 saves 5.6 per cent.
    return [
      {
        back: backTo('返回仓储管理', 'vWms'),
        title: '💱 采购比价',
        sub: '同一物料 · 多家报价 · 横向对比定标',
        tools: onlyHere(),
      },
      kpis(
        kpi('询价单', QUOTE_REQUESTS.length, '单', `询价中 ${QUOTE_REQUESTS.length - awarded} 单`),
        kpi(
          '报价条数',
          sum(QUOTE_REQUESTS, ({ quotes }) => quotes.length),
          '条',
          '多家供应商比价',
        ),
        kpi('已定标', awarded, '单', '已选定供应商'),
        kpi('平均降本', averageSaving(QUOTE_REQUESTS), '%', '对比最高报价'),
      ),
      adding('＋ 新建询价单', to('vRfqNew')),
      ways(button('📈 市场行情', to('vMarketHome'))),
      rows(QUOTE_REQUESTS, requestCard, '暂无询价单'),
      notes('询价单只保存在这台设备上'),
    ]
  })
}

function requestCard(request: QuoteRequest) {
  const { id, mat, qty, unit, need, spec, quotes, win } = request
  // null means that there are no quotes yet. It is tested as such below, so a number is always
  // shown as a price.
  const low = lowestQuote(request)
  // Optional parts go in as empty text when they are missing: the specification, and the winner
  // while the request is open. A missing day shows a dash.
  return row({
    title: mat,
    mark: stateTag(request),
    text: [
      dotted(id, `数量 ${qty} ${unit}`, `需求日 ${shortDay(need) || '—'}`, spec),
      dotted(
        `报价 ${quotes.length} 家`,
        `最低 ${low === null ? '—' : yuan(low)}`,
        win && `中标 ${vendorNameOf(win)}`,
      ),
    ],
    open: () => show('vRfqDetail', id),
  })
}

/**
 * Shows one request with its comparison and actions. Awarding, reopening, adding and removing
 * quotes all go through change.
 */
export async function vRfqDetail(id: string) {
  await begin(VENDORS)
  const request = QUOTE_REQUESTS.find((each) => each.id === id)
  // The id may belong to a request that has been deleted meanwhile; then nothing is drawn.
  if (!request) return
  drawPage(() => {
    // Read inside the drawing function, so that a redraw after a change shows the new state and
    // quotes.
    const { mat, qty, unit, need, spec, quotes, st } = request
    // Emphasis follows the work: adding a quote is the main button until there are two quotes or a
    // winner, and after the award the new order takes its place. Reopening keeps the quotes and
    // clears only state and winner.
    return [
      { back: back(), title: html`💱 ${mat} ${stateTag(request)}` },
      panel(
        facts(['询价单号', id], ['需求数量', `${qty} ${unit}`], ['需求日期', shortDay(need)], ['规格', spec]),
      ),
      quotes.length
        ? [card('报价对比（按单价升序）', quoteTable(request)), conclusion(request), marketPanel(request)]
        : panel(empty('还没有报价，点击下方按钮录入')),
      buttons(
        button('＋ 录入供应商报价', () => quoteForm(request), request.win || quotes[1] ? '' : 'main'),
        st === '已定标' && [
          button('重新询价', () => change(request, () => OPEN)),
          may(ORDERING) && button('📑 新建采购单', to('vPoNew'), 'main'),
        ],
        button('删除询价单', () => forget(request), 'small danger'),
      ),
    ]
  })
}

/**
 * Deletes the request along with its quotes after asking. The question mentions quotes only if
 * there are some.
 */
async function forget(request: QuoteRequest) {
  const { id, quotes } = request
  if (!(await ask(`删除询价单 ${id}？${quotes.length ? `\n${quotes.length} 条报价一并删除` : ''}`))) return
  // Removed before the list is shown, so the list is drawn without it.
  remove(QUOTE_REQUESTS, request)
  await show('vRfqHome')
}

/**
 * State and winner belong together: an open request has no winner. Setting both from here keeps
 * them from drifting apart in a new request, a reopened one, or one that loses its winning quote.
 */
const OPEN = { st: '询价中', win: '' } as const

/** Reckons from the request as it stands now, with what another window has changed since it was drawn. */
function change(request: QuoteRequest, changed: (held: QuoteRequest) => Partial<QuoteRequest>) {
  const held = QUOTE_REQUESTS.now(request)
  // held is missing if the request no longer exists, and then nothing is altered. changed receives
  // held and must build on it; building on the drawn request would drop quotes added elsewhere.
  if (held) Object.assign(held, changed(held))
  QUOTE_REQUESTS.save()
}

/**
 * Sorted by price, so row 0 is the cheapest and at serves as the test for it. Quotes of 52, 55 and
 * 49 appear as 49, 52, 55, and the first gets the mark.
 */
function quoteTable(request: QuoteRequest) {
  const vendorCell = ({ vid, note }: Quote, at: number) =>
    named(
      html`${vendorNameOf(vid)} ${!at && tag('最低', 'green')} ${vid === request.win && tag('中标', 'blue')}
      ${note && below(note)}`,
      !at,
    )
  // A supplier can be picked only while there is no winner. The cheapest row's button is
  // emphasised, but only if there is a second quote to compare it with.
  const actions = (quote: Quote, at: number) =>
    links(
      !request.win && step('选定', () => award(request, quote), !at && !!request.quotes[1]),
      link('删除', () => removeQuote(request, quote)),
    )
  // toSorted leaves the stored quotes in the order of entry. Among equal prices the one entered
  // first stays ahead, and it alone is marked as lowest.
  return table(
    request.quotes.toSorted((a, b) => a.price - b.price),
    [
      ['供应商', vendorCell],
      ['单价', ({ price }, at) => (at ? html`<b>${yuan(price)}</b>` : toned(yuan(price), 'green')), 'n'],
      ['总价', ({ price }) => yuan(price * request.qty), 'sum'],
      ['起订', ({ moq }) => `${moq} ${request.unit}`, 'n'],
      ['交期', ({ lead }) => `${lead} 天`, 'n'],
      ['账期', ({ term }) => term],
      ['操作', actions, 'acts'],
    ],
  )
}

/**
 * Needs two quotes to compare; false draws nothing. Quotes of 49 and 55 for 500 units give a gap
 * of 6, which is 10.9% of the dearest, and a saving of up to 3000.
 */
function conclusion(request: QuoteRequest) {
  if (request.quotes.length < 2) return false
  const [low, high] = [lowestQuote(request)!, highestQuote(request)!]
  // Subtracting decimals leaves tiny remainders, such as 0.19999999999999998 for 0.3 − 0.1.
  // Rounding here keeps them out of the text and the saving.
  const gap = round(high - low, 6)
  const spread = `${unitYuan(gap)}（${round((gap / high) * 100, 1).toFixed(1)}%）`
  const saving = `按 ${request.qty} ${request.unit} 计，最多可省 ${yuan(gap * request.qty)}`
  return callout(
    html`${`比价结论：最低 ${yuan(low)} / 最高 ${yuan(high)}，价差 ${spread}；${saving}`}`,
    'green',
  )
}

/**
 * Finds the market entry by the material's name, not its code. Without an entry the panel is left
 * out.
 */
function marketPanel(request: QuoteRequest) {
  const entry = marketEntryOf(request.mat)
  if (!entry) return false
  const { lo, hi, unit, date, trend } = entry
  const range = `📈 市场参考价：${yuan(lo)} ~ ${yuan(hi)} 元/${unit}（${shortDay(date)} · ${trend}）`
  // The prices aren't converted, so a market price per another unit than the request's carries a
  // caution.
  const caution = unit === request.unit ? '' : ' · 计量单位不同，仅供参考'
  return callout([`${range}${caution}\n`, link('查看市场行情 →', () => show('vMarketHome', request.mat))])
}

/**
 * Settles the request on one supplier and tells the outcome. All quotes are kept, which the
 * comparison and the average saving still need.
 */
async function award(request: QuoteRequest, { vid, price }: Quote) {
  const { mat, qty, unit } = request
  const vendor = vendorNameOf(vid)
  // Stored before the entry in the log and the message, so the award already holds while the
  // message is open.
  change(request, () => ({ st: '已定标', win: vid }))
  logAudit('询价定标', `${mat} → ${vendor} ${yuan(price)}`)
  await say(`已定标：${vendor}\n单价 ${yuan(price)} × ${qty} ${unit} = ${yuan(price * qty)}`)
}

/**
 * Removes by supplier, which is enough to name one quote because quoteForm refuses a second from
 * the same supplier. Removing the winner's quote reopens the request, so win doesn't point to a
 * quote that is gone.
 */
function removeQuote(request: QuoteRequest, { vid }: Quote) {
  return change(request, ({ quotes, win }) => ({
    quotes: quotes.filter((quote) => quote.vid !== vid),
    ...(vid === win && OPEN),
  }))
}

/**
 * Opens a sheet for one more quote. The least quantity starts at the requested one, and both share
 * the request's unit.
 */
function quoteForm(request: QuoteRequest) {
  const { qty, unit } = request
  const entry = form({
    vid: supplierField(),
    price: field.number(`单价（元/${unit}）`),
    moq: field.number(`起订量（${unit}）`, { value: qty, min: 0 }),
    lead: field.number('交期（天）', { value: 3, min: 0 }),
    term: field.text('账期', { value: '月结 30 天', max: 40 }),
    note: field.text('备注（含运/预付等）', { max: 100 }),
  })
  entry.sheet('＋ 录入报价', '保存报价', ({ vid, price = 0, moq, lead = 0, term, note }, box) => {
    if (!(price > 0)) return say('请输入有效单价')
    // Checks the request as it is held now, so a quote entered in another window since the drawing
    // is found too.
    if (QUOTE_REQUESTS.now(request)?.quotes.some((quote) => quote.vid === vid))
      return say('该供应商已报价，请先删除原报价再录入')
    // Comes after the checks: a refused entry leaves the sheet open with what was typed.
    box.close()
    // An empty or zero least quantity becomes the requested quantity.
    const quote = { vid, price, moq: moq || qty, lead, term, note }
    // Appends to the quotes held at this moment, so that others added meanwhile are kept.
    return change(request, ({ quotes }) => ({ quotes: [...quotes, quote] }))
  })
}

/**
 * Creates an open request without quotes and goes on to its own screen, where quotes are entered.
 */
export async function vRfqNew() {
  await begin(WSTOCK)
  const goods = [...goodsNames()]
  // 件 stands in where the material has no stock row, or none is chosen.
  const unitOf = (sku = '') => stockRowOf(sku)?.unit ?? '件'
  let chosen = goods[0]?.[0]
  const fields = {
    sku: field.select('采购物料', goods, {
      value: chosen,
      required: '请选择物料',
      none: '暂无库存物料',
      note: enteredIn('原料档案', 'vMaterials', goods),
    }),
    spec: field.text('规格（选填）', {
      hint: inTrade('如 787×1092', '如 1220×2440', '如 40×30×25cm'),
      max: 60,
    }),
    qty: field.number('数量', { value: 100 }),
    unit: field.text('单位', { value: unitOf(chosen), max: 20 }),
    need: field.date('需求日期'),
  }
  const entry = form(fields, ({ sku }) => {
    // Edits to other fields end here. A unit typed by hand therefore lasts until another material
    // is chosen.
    if (sku === chosen) return
    chosen = sku
    entry.set({ unit: unitOf(sku) })
  })
  const view = entry.view('创建询价单', ({ sku, qty = 0, unit, ...others }) => {
    if (!(qty > 0)) return say('请输入有效数量')
    const id = freeId()
    // Put at the front, so the newest request leads the list. An emptied unit falls back to the
    // stock's, and the name is stored beside the code because market prices are looked up by it.
    QUOTE_REQUESTS.unshift({
      id,
      sku,
      mat: stockRowOf(sku)!.name,
      ...others,
      qty,
      unit: unit || unitOf(sku),
      ...OPEN,
      quotes: [],
    })
    QUOTE_REQUESTS.save()
    formSaved()
    return show('vRfqDetail', id)
  })
  drawPage({ back: back(), title: '＋ 新建询价单', sub: '选物料 · 定数量 · 邀多家报价' }, panel(view))
}

/** The clock's last six digits come round every seventeen minutes. */
function freeId(time = Date.now()): string {
  // Milliseconds 1700000123456 give RFQ-123456. Cutting the text and not the number keeps leading
  // zeros.
  const id = `RFQ-${String(time).slice(-6)}`
  // A taken id moves the time on by one millisecond and tries again, so ids stay unique within
  // this device's list.
  return QUOTE_REQUESTS.some((each) => each.id === id) ? freeId(time + 1) : id
}
