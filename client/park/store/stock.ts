/** A shop's stock: its items with their warnings, and for each a receipt, an issue, a count and its log. */
import { round, roundPrice, signed, yuan } from '../../../api/money'
import type { StoreItem, StoreMove } from '../../../api/park/store'
import { isWarned } from '../../../api/park/store/rules'
import { html, adding, button, empty, page, type View, note } from '../../kit/page'
import { chips, search } from '../../kit/choices'
import { ask, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpisInLine, tag, row, rows } from '../../kit/records'
import { seenOf } from '../../kit/edits'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { loaded, saved, service } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { isFound } from '../../shell/words/demo-words'

// The filters stay when the screen is left.
let searched = ''
let onlyWarned = false

/**
 * Loads the whole stock list once; searching and filtering then work on that list without another
 * request.
 */
export function vStoreStock() {
  return service({
    frame: (content) =>
      page(
        { title: '📦 库存台账', sub: '原料 · 商品 · 预警' },
        content,
        may('store.edit') && [
          adding('＋ 新增品类', () => openItemForm()),
          button('从采购单生成', () => bookFromPurchases()),
        ],
      ),
    load: () => apiGet('/store/stock/list'),
    // Returns a function rather than a finished view, so searched and onlyWarned are read afresh
    // on each draw. The key figures come from the reply and don't change with the filters. An
    // empty list has two texts: no match if there are items at all, otherwise no items yet.
    content:
      ({ kinds, warnCount, totalVal, list }) =>
      () => [
        kpisInLine(
          kpi('品类', fmt(kinds)),
          kpi('预警', fmt(warnCount), '', '', warnCount ? 'dn' : ''),
          kpi('库存总值', yuan(totalVal)),
        ),
        search(searched, '搜索名称', (text) => (searched = text)),
        chips([[true, '⚠ 预警']], onlyWarned, () => (onlyWarned = !onlyWarned)),
        rows(
          list.filter((item) => isFound(searched, item.name) && (!onlyWarned || isWarned(item))),
          (item) => itemRow(item),
          empty(
            kinds ? '没有匹配的品类' : '还没有库存品类',
            may('store.edit') && html`<p>记一笔采购会自动入库，或点「从采购单生成」</p>`,
          ),
        ),
      ],
  })
}

function itemRow(item: StoreItem) {
  const { qty, unit, cost, warn_qty } = item
  // Rounded to whole yuan: 2.5 at a cost of 3.2 gives 8, whereas 0.1 gives 0.32, which rounds to 0
  // and drops the value from the line.
  const value = round(qty * cost, 0)
  // A cost, value or warning line of 0 is falsy and is filtered out below. The quantity is already
  // a text, so it stays even at 0.
  const detail = [
    `${qty}${unit}`,
    cost && ` × ${yuan(roundPrice(cost))}`,
    value && ` = ${yuan(value)}`,
    warn_qty && ` · 预警 ${warn_qty}${unit}`,
  ]
  return row({
    title: item.name,
    mark: isWarned(item) && tag('缺', 'red'),
    text: html`<span class="lines">${detail.filter(Boolean).join('')}</span>`,
    // The log opens for whoever sees the row, while the three booking buttons need the right to
    // edit.
    open: () => showMoves(item),
    buttons: may('store.edit') && [
      button('入', () => bookIn(item), 'small'),
      button('出', () => bookOut(item), 'small'),
      button('盘', () => countItem(item), 'small'),
    ],
  })
}

/** A sheet with a line of text above its form. */
const entrySheet = (title: string, line: string, view: () => View) =>
  sheet(title, () => [line && note(line), view()], { id: 'store' })

/**
 * Quantities count to three decimals, so 0.0004 rounds to 0 and is refused like an empty field,
 * while 0.001 passes.
 */
const quantity = (label: string) =>
  field.number(label, { required: '请填写数量', min: 0, check: (qty) => !round(qty, 3) && '请填写数量' })

/**
 * Asks for no quantity: an item is created first and its stock is booked by a receipt or a count.
 * An empty warning line is sent as 0, which itemRow then leaves out.
 */
function openItemForm() {
  const item = form({
    name: field.text('名称', { hint: '如：五花肉 / 可乐', required: true, max: 60 }),
    unit: field.text('单位', { value: '斤', max: 10 }),
    warn_qty: field.number('预警线', { hint: '低于此数提醒', min: 0 }),
  })
  entrySheet('新增库存品类', '', () =>
    item.view('保存', ({ name, unit, warn_qty = 0 }) =>
      saved(apiPost('/store/stock/save', { name, unit, warn_qty }), { done: '已添加' }),
    ),
  )
}

/**
 * Names the item by name and unit, whereas an issue and a count go by id. An empty price is sent
 * as 0.
 */
function bookIn(item: StoreItem) {
  const { name, unit } = item
  const receipt = form({
    qty: quantity('数量'),
    price: field.number('单价', { min: 0 }),
    note: field.text('备注', { hint: '选填', max: 200 }),
  })
  entrySheet(`入库 · ${name}`, `单位：${unit}`, () =>
    receipt.view('确认入库', ({ qty, price = 0, note }) =>
      saved(apiPost('/store/stock/in', { name, unit, qty, price, note, seen: seenOf(item, 'qty') }), {
        done: '已入库',
        failed: '入库失败',
      }),
    ),
  )
}

/**
 * The quantity on hand in the heading comes from the loaded list, not from a new request.
 */
function bookOut(item: StoreItem) {
  const { id, name, unit, qty } = item
  const issue = form({
    qty: quantity('出库数量'),
    note: field.text('用途', { hint: '如：今日备料 / 报损', max: 200 }),
  })
  entrySheet(`出库 · ${name}`, `现有 ${qty}${unit}`, () =>
    issue.view('确认出库', (values) =>
      saved(apiPost('/store/stock/out', { id, ...values, seen: seenOf(item, 'qty') }), { done: '已出库' }),
    ),
  )
}

function countItem(item: StoreItem) {
  const { id, name, qty } = item
  // Doesn't use quantity(), because that refuses 0 and an empty shelf is a valid count. The field
  // starts at the book quantity, so an item that agrees needs just a confirmation.
  const count = form({
    qty: field.number('实际数量', { value: qty, required: true, min: 0 }),
    note: field.text('备注', { hint: '差异说明（选填）', max: 200 }),
  })
  // The difference comes from the reply, not from the form: −1.5 reads as a shortage of 1.5, a
  // positive figure as a surplus, and 0 as a match.
  const done = ({ diff }: { diff: number }) =>
    diff ? `${diff > 0 ? '盘盈' : '盘亏'} ${Math.abs(diff)}` : '账实相符'
  entrySheet(`盘点 · ${name}`, `账面 ${qty}，请填实际数量`, () =>
    count.view('确认盘点', (values) =>
      saved(apiPost('/store/stock/check', { id, ...values, seen: seenOf(item, 'qty') }), {
        done,
        failed: '盘点失败',
      }),
    ),
  )
}

async function showMoves({ id, name }: StoreItem) {
  // Loaded before the sheet opens, so a request that brings no data opens no empty sheet.
  const data = await loaded(apiGet(`/store/stock/logs?id=${id}`))
  if (!data) return
  sheet(`${name} · 流水`, () => rows(data.list, moveRow, '还没有出入库记录'), { id: 'store' })
}

/**
 * Shows the change and then the stock after it. A receipt without a note is labelled as a
 * purchase; the other kinds get a dash.
 */
function moveRow({ ltype, qty, note, t, after_qty }: StoreMove) {
  const [kind, colour] = (
    { in: ['入库', 'green'], check: ['盘点', 'blue'], out: ['出库', 'amber'] } as const
  )[ltype]
  return row({
    title: html`${tag(kind, colour)} ${note || (ltype === 'in' ? '采购' : '—')}`,
    text: t,
    end: `${signed(qty)} → ${after_qty}`,
  })
}

async function bookFromPurchases() {
  if (!(await ask('把采购单里出现过的原料全部建进库存台账？已存在的会跳过。'))) return
  // The message counts what was newly created, so it can be 0 when each material already has an
  // item.
  await saved(apiPost('/store/stock/frompurchase'), { done: ({ created }) => `新建 ${created} 个品类` })
}
