/** Stock by batch: what lies where and until when, a receipt, and an issue from the oldest batches. */
import { groupBy } from '../../api/groups'
import { signed, sum, yuan } from '../../api/money'
import { shortTime } from '../../api/times'
import type { Batch, BatchAlerts, BatchMove, Issued } from '../../api/warehouse/batches'
import { KEEPS_BATCHES } from '../../api/warehouse/duties'
import { html, actions, button, link, callout, card, type View, toast, spread, dotted } from '../kit/page'
import { search } from '../kit/choices'
import { sheet } from '../kit/dialogs'
import { seenOf } from '../kit/edits'
import { fmt, kpi, kpis, tag, toned, row, rows } from '../kit/records'
import { field, form } from '../kit/form'
import { pause } from '../kit/pause'
import { table } from '../kit/table'
import { may } from '../shell/session/user'
import { loadLists } from '../shell/requests/mirrors'
import { apiGet, apiPost } from '../shell/requests/rest'
import { ready, saved, service, together } from '../shell/requests/service'
import { backTo, chosenHere, here, newest, screenNow, show, redraw } from '../shell/routing/routing'
import { MATERIALS } from './materials/records'
import { placeOf, WAREHOUSES, WSTOCK } from './stock/records'
import { isFound } from '../shell/words/demo-words'
import './warehouse.css'

/**
 * The first reply is split into the batch list and the rest, `known`, which both forms take along
 * so that what they post can say in `seen` which state the user was looking at.
 */
export function vInvBatch() {
  const view = chosenHere({ query: '' })
  const home = may('mes.view') ? backTo('返回物料', 'vMatHome') : backTo('返回保质期预警', 'vLotExpiry')
  return service({
    head: { back: home, title: '📦 批次库存', sub: '批次 · 库位 · 效期 · 安全库存' },
    // The four requests run together. `findMoves` is given the current search text rather than an
    // empty one, so a load after a search fetches movements for the text that the search field
    // shows.
    load: () =>
      together(apiGet('/inv/batch'), apiGet('/inv/alerts'), findMoves(view.query), loadLists(WAREHOUSES)),
    // The outer function takes the replies, the inner one builds the page from them and reads
    // `view.query` and `moves.list` each time it runs. The search handler depends on this: it
    // changes just those two and loads neither batches nor alerts again.
    content:
      ([{ list, ...known }, alerts, moves]) =>
      () => [
        figures(list, alerts),
        may(KEEPS_BATCHES) &&
          actions(
            button('+ 入库', () => receiveForm(known), 'main'),
            button('出库', () => issueForm(list, known)),
          ),
        callout(
          [
            '· 采购到货不会自动登记批次：有保质期的物料，请在这里入库并填有效期',
            '· 完工入库已有批次的，或有效期填错的：按原批次号再入库一次，选「是这批货」，只更新日期，不重复计数',
            '· 领料、发货等出库会自动扣减最早的批次',
            '· 在这里入库、出库只改批次，不改库存；需要改库存时请到「出入库管理」开单',
            '· 出库单的「关联」里写明批次号，就从该批次扣减',
          ].join('\n'),
          'gray',
        ),
        shortages(alerts),
        search(view.query, '搜索批次号、物料、成品或工单', async (text) => {
          // Set before the request, so that the batches are filtered by the new text even if the
          // movements can't be fetched. In that case the earlier movements stay and a toast gives
          // the reason.
          view.query = text
          const reply = await newest('batch moves', findMoves(text))
          if (!reply.ok) return toast(reply.msg || '加载失败', false)
          // The list is replaced inside the loaded reply, because that is where the inner function
          // looks for it.
          moves.list = reply.data.list
        }),
        rows([...groupBy(found(list, view.query), ({ sku }) => sku).values()], materialRow, noBatches(list)),
        card('批次流水', movesTable(moves.list)),
      ],
  })
}

/**
 * Expects the unfiltered list: if that has entries, the search matched nothing; if it is empty,
 * there is no stock at all, and whoever may keep batches is told to receive some first.
 */
function noBatches(list: readonly Batch[]) {
  if (list.length) return '没有找到在库的批次'
  return may(KEEPS_BATCHES) ? '还没有批次，先入库' : '还没有批次'
}

/**
 * Filters the loaded batches in the browser, by SKU, material name and batch number. The movements
 * are searched by the back end instead, with the same text.
 */
const found = (list: readonly Batch[], text: string) =>
  list.filter(({ sku, mat_name, batch_no }) => isFound(text, sku, mat_name, batch_no))

/**
 * `URLSearchParams` encodes the text, so an `&` or `#` typed into the search stays part of `kw`.
 */
const findMoves = (kw: string) => apiGet(`/inv/moves?${new URLSearchParams({ kw })}`)

/** Where a batch came from and where it went, also one that is used up. */
function movesTable(moves: BatchMove[]) {
  // The sign of `qty` decides the colour, and the wording where `rel` is empty: 5 is green and
  // reads 登记入库, -5 is red and reads 登记出库. The trace column is there only for those with
  // `mes.view`.
  return table(
    moves,
    [
      ['批次', ({ batch_no }) => batch_no, 'name'],
      ['数量', ({ qty, unit }) => toned(`${signed(qty)} ${unit}`, qty > 0 ? 'green' : 'red'), 'sum'],
      ['物料', ({ mat_name }) => mat_name],
      ['来源 / 去向', ({ rel, qty }) => rel || (qty > 0 ? '登记入库' : '登记出库')],
      ['时间', ({ at }) => shortTime(at)],
      ['经手', ({ by }) => by],
      may('mes.view') && ['追溯', ({ record }) => traceOf(record), 'acts'],
    ],
    { none: '没有找到批次流水' },
  )
}

/**
 * Only record numbers that begin with `WO-` or `MO-` get a link; any other gives false, and so no
 * link.
 */
const traceOf = (no: string) => /^[WM]O-/.test(no) && link('工单追溯', () => show('vQTrace', no))

/**
 * Gets the whole list, not the search result, so the figures stay the same during a search. A
 * batch without an amount counts as 0, and without the right to see prices the total isn't worked
 * out at all.
 */
function figures(list: Batch[], { low_stock, expiring }: BatchAlerts) {
  return kpis(
    kpi('批次数', fmt(list.length), '个'),
    may('prices')
      ? kpi('库存金额', yuan(sum(list, ({ amount = 0 }) => amount)), '', '按批次价')
      : kpi('库存金额', '🔒 隐藏', '', '需授权查看'),
    kpi('低库存', fmt(low_stock.length), '', '需补货', 'dn'),
    kpi('临期', fmt(expiring.length), '', '30 天内', 'wn'),
  )
}

/**
 * False when nothing is short, which leaves the callout out. At most six materials are named: with
 * eight short, two are missing here, while the figure above still says 8.
 */
function shortages({ low_stock }: BatchAlerts) {
  if (!low_stock.length) return false
  const lines = low_stock
    .slice(0, 6)
    .map(({ name, qty, safe_qty, unit }) => spread(name, `现 ${qty} / 安全 ${safe_qty} ${unit}`))
  return callout([html`<b>⚠ 低于安全库存</b>`, lines], 'red')
}

/**
 * Needs at least one batch, since the first one supplies name, SKU and unit for the row; groups
 * made by SKU fulfil that. Batches of 30 and 20 give a total of 50. An expired batch shows only
 * the red tag, even if it also counts as expiring.
 */
function materialRow(batches: Batch[]) {
  const { mat_name, sku, unit } = batches[0]!
  return row({
    title: html`${mat_name || sku} <small class="note">${sku}</small>`,
    end: html`<b>${fmt(sum(batches, ({ qty }) => qty))} ${unit}</b>`,
    text: batches.map(
      (batch) =>
        html`<code>${batch.batch_no}</code> · ${dotted(priced(batch), placeOf(batch))}
          ${batch.expired ? tag('已过期', 'red') : batch.expiring && tag(`${batch.exp_days}天到期`, 'amber')}`,
    ),
  })
}

/**
 * Tests for undefined, not for a falsy price, so a price of 0 is still shown as a price. Without
 * one, the quantity stands alone.
 */
const priced = ({ qty, price }: { qty: number; price?: number }) =>
  price === undefined ? `${qty}` : `${qty} × ${yuan(price)}`

/**
 * Both lists must be there before the form is made, because the SKU suggestions are built from
 * them at that moment.
 */
async function receiveForm(known: { newest: number }) {
  await ready([MATERIALS, WSTOCK])
  const required = '物料和数量必填'
  // The suggestions go through a Map by SKU, so a SKU found in both lists is offered once.
  // `MATERIALS` comes second and its name therefore wins.
  const receipt = form({
    sku: field.text('物料 SKU', {
      hint: 'M001',
      required,
      max: 100,
      suggest: [...new Map([...WSTOCK, ...MATERIALS].map(({ sku, name }) => [sku, name]))],
    }),
    qty: field.number('数量', { required, above: 0 }),
    price: field.number('单价', { min: 0, hint: '留空按参考单价' }),
    batch_no: field.text('批次号（留空自动）', { max: 40 }),
    loc: field.text('库位', { hint: 'A-01-03', max: 40 }),
    prod_date: field.date('生产日期'),
    exp_date: field.date('有效期至'),
  })
  receipt.sheet(
    '入库',
    '确认入库',
    (values) =>
      saved(apiPost('/inv/batch/in', { ...values, seen: seenOf(known, 'newest') }), {
        // This `known` comes from the reply and hides the parameter of the same name: it tells
        // whether the batch number existed already, so that an update isn't reported as a new
        // receipt.
        done: ({ batch_no, known }) => (known ? `批次 ${batch_no} 已更新` : `入库成功，批次 ${batch_no}`),
        failed: '入库失败',
      }),
    { id: 'batch' },
  )
}

/**
 * Suggests each SKU of the loaded batches once. The form asks for no batch: the reply to the
 * request names the batches that were used.
 */
function issueForm(list: Batch[], known: { newest: number }) {
  const required = '请填完整'
  const suggest = [...new Map(list.map((batch) => [batch.sku, batch.mat_name]))]
  const issue = form({
    sku: field.text('物料 SKU', { required, max: 100, suggest }),
    qty: field.number('出库数量', { required, above: 0 }),
  })
  // Kept outside the function that draws the sheet, which reads it at every drawing. The status
  // element is there from the start, still empty, because screen readers announce changes in a
  // live region that already exists.
  let result: View
  const box = sheet(
    '出库（先进先出）',
    () => [issue.view('确认出库', issueBatches), html`<div role="status">${result}</div>`],
    { id: 'batch' },
  )

  async function issueBatches(values: { sku: string; qty: number }) {
    const reply = await here(apiPost('/inv/batch/out', { ...values, seen: seenOf(known, 'newest') }))
    result = reply.ok ? issued(reply.data) : callout(reply.msg || '出库失败', 'red')
    // After a failure the sheet stays open with the message in it, so the entries can be corrected
    // and sent again.
    if (!reply.ok) return
    // The button rests while the result is read, so that a second tap issues nothing more.
    const stillShown = screenNow()
    // The user may go elsewhere during this second and a half. `stillShown` was taken before the
    // pause, so the sheet is closed in any case, but the page is redrawn only if it is still the
    // same screen.
    await pause(1500)
    box.close()
    if (stillShown()) await redraw()
  }
}

/**
 * Without a cost in the reply, the whole part about cost and average price is dropped. Each batch
 * used starts a line of its own, so an issue of 50 may read as 30 from one batch and 20 from the
 * next.
 */
function issued({ cost, avg_price, used }: Issued) {
  const value = cost === undefined ? '' : `，成本 ${yuan(cost)}（均价 ${yuan(avg_price ?? 0)}）`
  return callout(
    html`<b>出库成功${value}</b>${used.map((each) => `\n${each.batch_no} 扣 ${priced(each)}`)}`,
    'green',
  )
}
