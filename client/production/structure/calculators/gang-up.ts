/** Ganging several orders on one press sheet. What was entered stays until the page is loaded anew. */
import { repeat } from 'lit-html/directives/repeat.js'
import { gangUp } from '../../../../api/production/structure/imposition'
import type { GangOrder, GangResult, PlatePlan } from '../../../../api/production/structure/plate-plans'
import {
  html,
  stack,
  actionBar,
  button,
  link,
  callout,
  card,
  heading,
  page,
  sideBySide,
  type View,
} from '../../../kit/page'
import { chips } from '../../../kit/choices'
import { ask, askText, say } from '../../../kit/dialogs'
import { fmt, toned, row, rows } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { saved, service } from '../../../shell/requests/service'
import { note } from '../layout'

/**
 * The first text of each pair is also data: `sheetFields` splits it at "×" and compares it with
 * the entered size. A new size must use the same sign, width first and without blanks.
 */
const PRESETS = [
  ['787×1092', '正度 787×1092'],
  ['889×1194', '大度 889×1194'],
] as const

/**
 * Starts with the size of the first preset, so that its chip matches from the beginning.
 */
const pressSheet = form({
  w: field.number('宽', { value: 787 }),
  h: field.number('高', { value: 1092 }),
  add: field.number('加放%', { value: 3 }),
})
/**
 * Each order is a form of its own. The array is changed in place when one is added or removed, and
 * replaced as a whole by `loadPlan`.
 */
let orders = [
  orderForm({ name: '订单A', w: 210, h: 297, qty: 1000 }),
  orderForm({ name: '订单B', w: 210, h: 297, qty: 800 }),
]
/**
 * Filled by `calculate` or by `loadPlan`. While it is undefined, the result card is left out and
 * `savePlan` asks for a calculation first.
 */
let result: GangResult | undefined

function orderForm({ name, w, h, qty }: GangOrder) {
  return form({
    name: field.text('名称', { value: name, max: 100 }),
    qty: field.number('数量', { value: qty }),
    w: field.number('宽mm', { value: w }),
    h: field.number('高mm', { value: h }),
  })
}

/**
 * Turns the forms into plain orders, for reckoning as well as for saving. A number left empty
 * becomes 0.
 */
const enteredOrders = () => orders.map(({ draft: { name, w = 0, h = 0, qty = 0 } }) => ({ name, w, h, qty }))

export function vPlate() {
  return service({
    frame: (history) =>
      page(
        { title: '🧩 合版拼版', sub: '多订单拼大版，省纸省版费' },
        card('大版规格', sheetFields()),
        card('订单明细（成品尺寸 mm）', orderFields()),
        actionBar(
          button('计算拼版', calculate, 'main'),
          button('保存方案', () => savePlan()),
        ),
        result && card('📊 拼版结果', resultOf(result)),
        heading('历史方案'),
        history,
      ),
    load: () => apiGet('/plate/plans'),
    content: (plans) => rows(plans, planRow, '暂无历史方案'),
  })
}

function sheetFields() {
  // "889×1194" becomes 889 and 1194. The same text is built again from the draft below to find the
  // matching chip; a typed 800×1000 matches neither preset.
  const choose = (size: string) => {
    const [w, h] = size.split('×').map(Number)
    pressSheet.set({ w, h })
  }
  const { w, h } = pressSheet.draft
  return stack(chips<string>(PRESETS, `${w}×${h}`, choose), sideBySide(pressSheet.fields()))
}

function orderFields() {
  const add = () => {
    // The letter follows from how many orders there are: with two, 65 + 2 is 67, "C". After 26 the
    // letters begin again at "A", so a name does not identify an order.
    const name = `订单${String.fromCodePoint(65 + (orders.length % 26))}`
    orders.push(orderForm({ name, w: 210, h: 297, qty: 500 }))
  }
  const entry = (order: (typeof orders)[number], at: number) =>
    html`<div class="line" role="group" aria-label="第 ${at + 1} 行">
      ${order.fields()}
      <button class="off" aria-label="删除第 ${at + 1} 行" @click=${() => orders.splice(at, 1)}>×</button>
    </div>`
  // The form itself is the key, so that lit keeps each line's inputs with their own order when one
  // above it is removed. Keyed by position, the inputs would pass to the neighbour.
  return stack(
    repeat(orders, (order) => order, entry),
    link('+ 添加订单', add),
  )
}

/**
 * Checks the sheet first and then the orders one after another, and stops at the first form that
 * is not complete. The earlier result stays on the screen in that case.
 */
async function calculate() {
  const press = await pressSheet.complete()
  if (!press) return
  for (const order of orders) if (!(await order.complete())) return
  const { w = 0, h = 0, add = 0 } = press
  result = gangUp({ w, h, add }, enteredOrders())
}

function resultOf({ items, sheet_w, sheet_h, add, total, single, save }: GangResult): View {
  return stack(
    table(items, [
      ['订单', ({ name }) => name],
      ['成品', ({ w, h }) => `${w}×${h}`, 'name'],
      ['数量', ({ qty }) => qty, 'n'],
      ['N拼', ({ nup }) => toned(nup, 'blue'), 'n'],
      ['用纸', ({ sheets }) => sheets, 'n'],
    ]),
    note(
      `大版：${sheet_w}×${sheet_h} mm · 加放 ${add}%\n总用纸：${fmt(total)} 张（不拼版需 ${fmt(single)} 张）`,
    ),
    callout(html`<b>省纸 ${save}%</b>`, 'green'),
  )
}

async function savePlan() {
  if (!result) return say('请先计算')
  const name = await askText('方案名称', `拼版方案 ${new Date().toLocaleDateString()}`)
  // Null ends without saving. An empty name is not stopped here; `planRow` shows "未命名" for it.
  if (name === null) return undefined
  const plan = { name, sheet_w: result.sheet_w, sheet_h: result.sheet_h, orders: enteredOrders(), result }
  return saved(apiPost('/plate/plans', plan), { alert: true, done: '已保存' })
}

function planRow(plan: PlatePlan) {
  // The plan is deleted only after the question has been confirmed.
  const removePlan = async () =>
    (await ask('删除该方案？')) && saved(apiPost('/plate/plans/del', { id: plan.id }))
  return row({
    title: plan.name || '未命名',
    text: `${plan.sheet_w}×${plan.sheet_h} · ${plan.orders.length} 个订单 · 省纸 ${plan.result.save}%`,
    end: html`<button class="icon" aria-label="删除方案" @click=${removePlan}>×</button>`,
    open: () => loadPlan(plan),
  })
}

/**
 * Puts a stored plan back without reckoning again, and replaces the orders entered so far. The
 * allowance comes from the result, because `savePlan` stores it nowhere else.
 */
function loadPlan(plan: PlatePlan) {
  orders = plan.orders.map(orderForm)
  result = plan.result
  pressSheet.set({ w: plan.sheet_w, h: plan.sheet_h, add: plan.result.add })
}
