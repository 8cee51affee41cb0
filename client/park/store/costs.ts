/** A shop's operating costs: the month at a glance, purchases, fixed expenses and the trend. */
import type { Reply } from '../../../api/contract'
import { percent, round, sum, yuan } from '../../../api/money'
import type { CostMonth, CostOverview, Expense, Purchase } from '../../../api/park/store'
import { COST_KINDS, type CostKind, EXPENSE_KINDS, type ExpenseKind } from '../../../api/park/store/rules'
import {
  html,
  actions,
  button,
  callout,
  card,
  empty,
  page,
  type View,
  toast,
  link,
  adding,
} from '../../kit/page'
import { monthChoice, tabs } from '../../kit/choices'
import type { Colour } from '../../kit/colours'
import { ymd } from '../../kit/dates'
import { ask } from '../../kit/dialogs'
import { barRow, kpi, kpis, tag, row, rows, toned, columns, fmt } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, here } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import '../park.css'

/**
 * The ids also make up the type Tab. A new one needs its own branch in reload, because what
 * matches no branch there is shown as the trend.
 */
const TABS = [
  ['overview', '总览'],
  ['purchase', '原料采购'],
  ['expense', '固定支出'],
  ['analysis', '成本分析'],
] as const
type Tab = (typeof TABS)[number][0]

/**
 * Typed as a full record, so a new kind of cost doesn't compile until it has a colour; ICONS does
 * the same for the expenses.
 */
const COLOURS: Record<CostKind, Colour> = {
  purchase: '#ef4444',
  salary: '#f97316',
  rent: '#eab308',
  elec: '#3b82f6',
  gas: '#8b5cf6',
  water: '#06b6d4',
  property: '#10b981',
  other: '#94a3b8',
}
const ICONS: Record<ExpenseKind, string> = {
  rent: '🏠',
  water: '💧',
  elec: '⚡',
  gas: '🔥',
  property: '🏢',
  salary: '👥',
  other: '📌',
}

// The screen opens again at the tab that was chosen last, but always in this month: else rent that is paid today
// would be entered in the month that was looked at last.
let openTab: Tab = 'overview'
/**
 * Year and month joined by a hyphen, as the requests expect it. It is empty until vStoreCost sets
 * it, so reload must not run before that.
 */
let shownMonth = ''

export function vStoreCost() {
  shownMonth = ymd().slice(0, 7)
  return reload()
}

/**
 * The default is read at each call, so reload() loads the current tab again, while the tab bar and
 * the overview's buttons pass the tab to change to.
 */
function reload(tab = openTab): Promise<void> {
  openTab = tab
  // The type parameter ties each content function to the reply of its own request, so a tab can't
  // be paired with another tab's data.
  const shown = <Data>(load: () => Promise<Reply<Data>>, content: (data: Data) => View) =>
    service({ frame, load, content })
  if (tab === 'overview') return shown(() => apiGet(`/store/cost/overview?month=${shownMonth}`), overview)
  if (tab === 'purchase') return shown(() => apiGet(`/store/cost/purchases?month=${shownMonth}`), purchases)
  if (tab === 'expense') return shown(() => apiGet(`/store/cost/expenses?month=${shownMonth}`), expenses)
  // The trend spans several months, so the chosen month is not sent and changing it leaves this
  // tab's request the same.
  return shown(() => apiGet('/store/cost/trend'), trend)
}

/**
 * Puts the same head, month choice and tab bar around whichever tab is loaded.
 */
function frame(content: View) {
  const choose = (month: string) => {
    // Must be set before reload, which builds its request from it.
    shownMonth = month
    void reload()
  }
  return page(
    {
      back: backTo('返回工作台', 'vStoreDash'),
      title: '💰 经营成本',
      sub: '原料 · 房租 · 水电燃气 · 人工',
      tools: may('store.edit') && link('示例数据', addSamples),
    },
    monthChoice('月份', shownMonth, choose),
    tabs(TABS, openTab, reload),
    content,
  )
}

function overview({ total: cost, revenue, gross, grossRate, unitCost, byCat }: CostOverview) {
  // Walks through COST_KINDS rather than byCat, so the bars keep a fixed order whatever the order
  // of the reply. A kind without an amount gets no bar.
  const shares = (Object.keys(COST_KINDS) as CostKind[]).flatMap((kind) => {
    const amount = byCat[kind]
    if (!amount) return []
    // The share is measured against the month's total cost: 300 out of 1200 gives 25, which fills
    // a quarter of the bar's 100 and is repeated in its label.
    const share = percent(amount, cost)
    return barRow(COST_KINDS[kind], share, 100, COLOURS[kind], `${yuan(amount)} · ${share}%`)
  })
  // The minus of a loss is written by hand before the rounded absolute value, so −1234.4 shows as
  // a minus and 1234. The gross rate becomes a dash without revenue or beyond 999 either way,
  // where a tiny revenue would give a meaningless figure. The warning needs some revenue too, so a
  // month that has costs but no sales yet doesn't raise it.
  return [
    kpis(
      kpi('本月总成本', yuan(cost)),
      kpi('营业额', yuan(revenue), '', '已完成的网店和门店订单'),
      kpi('毛利', `${gross < 0 ? '−' : ''}${yuan(round(Math.abs(gross), 0))}`, '', '', gross < 0 ? 'dn' : ''),
      kpi('毛利率', revenue > 0 && Math.abs(grossRate) <= 999 ? `${grossRate}%` : '—'),
      kpi('单均成本', yuan(round(unitCost, 0))),
    ),
    card('成本构成', shares.length ? html`<div class="park-bars">${shares}</div>` : empty('暂无数据')),
    revenue > 0 &&
      gross < 0 &&
      callout(
        '⚠ 本月成本高于营业额\n固定支出（房租、人工）占大头时，单靠网店订单很难覆盖。建议：提高客单价、增加外卖渠道、或把固定支出摊到更多订单上。',
        'amber',
      ),
    may('store.edit') &&
      actions(
        button('＋ 记一笔采购', () => reload('purchase'), 'main'),
        button('＋ 记固定支出', () => reload('expense')),
      ),
  ]
}

/**
 * The total is added up from the same list that is shown, so it agrees with the rows. A purchase
 * that was entered with its amount alone has a quantity of 0 and shows no quantity and price.
 */
function purchases({ list }: { list: Purchase[] }) {
  return [
    may('store.edit') && adding('＋ 新增采购', openPurchaseForm),
    kpis(kpi('本月采购合计', yuan(sum(list, ({ amount }) => amount)))),
    rows(
      list,
      ({ id, item, qty, unit, price, amount, pdate, supplier }) =>
        row({
          title: html`${item} ${!!qty && html`<small class="note">${qty}${unit} × ${yuan(price)}</small>`}`,
          text: supplier ? `${pdate} · ${supplier}` : pdate,
          end: yuan(amount),
          buttons: may('store.edit') && button('删除', () => deletePurchase(id), 'small danger'),
        }),
      '本月还没有采购记录',
    ),
  ]
}

function expenses({ list }: { list: Expense[] }) {
  return [
    may('store.edit') && adding('＋ 新增', openExpenseForm),
    kpis(kpi('本月固定支出合计', yuan(sum(list, ({ amount }) => amount)))),
    rows(
      list,
      ({ id, category, note, amount }) =>
        row({
          icon: ICONS[category],
          title: COST_KINDS[category],
          text: note,
          end: yuan(amount),
          buttons: may('store.edit') && button('删除', () => deleteExpense(id), 'small danger'),
        }),
      empty('还没有记录固定支出', html`<p>房租、水电燃气、员工工资都在这里记</p>`),
    ),
  ]
}

/**
 * The chart takes the months in the order of the reply and the details run the other way.
 * toReversed makes a copy, so the list itself keeps its order.
 */
function trend({ list }: { list: CostMonth[] }) {
  // Two bars for each month, the cost and then the revenue. The second has an empty label, so the
  // month is written once for the pair.
  const bars = list.flatMap(({ month, cost, revenue }) => [
    [`${month.slice(5)}月`, cost, 'red'] as const,
    ['', revenue, 'green'] as const,
  ])
  // A month that breaks even counts as no loss: it is green and gets a plus, like a profit.
  return [
    card(
      '近 6 个月成本趋势',
      columns(bars, () => ''),
      [tag('成本', 'red'), tag('营业额', 'green')],
    ),
    card(
      '明细',
      rows(list.toReversed(), ({ month, cost, revenue, gross }) =>
        row({
          title: month,
          text: `成本 ${yuan(cost)} · 营收 ${yuan(revenue)}`,
          end: toned(`${gross < 0 ? '' : '+'}${fmt(gross)}`, gross < 0 ? 'red' : 'green'),
        }),
      ),
    ),
  ]
}

/**
 * The stock list is fetched before the form is built, since it supplies the suggested names and
 * their units. If no data comes back the form still opens, just without suggestions.
 */
async function openPurchaseForm() {
  const { data } = await here(apiGet('/store/stock/list'))
  const items = data?.list ?? []
  // What the form last reacted to: factors holds the quantity and price as one text, chosen the
  // stock item whose unit was filled in.
  let [factors, chosen] = ['', '']
  const purchase = form(
    {
      item: field.text('原料名称', {
        hint: '如：五花肉',
        required: true,
        max: 60,
        suggest: items.map(({ name }) => name),
      }),
      qty: field.number('数量', { min: 0 }),
      unit: field.text('单位', { value: '斤', max: 10 }),
      price: field.number('单价', { min: 0 }),
      amount: field.amount('金额（自动算，可改）'),
      pdate: field.date('日期', { value: ymd(), required: true }),
      supplier: field.text('供应商', { hint: '选填', max: 100 }),
    },
    // An amount that the user has overwritten stays until the quantity or the price changes.
    ({ item, qty, price }) => {
      // The name has to match exactly, apart from spaces around it.
      const chosenItem = items.find(({ name }) => name === item.trim())
      // The unit is filled in once when an item is recognised, so a unit that the user then
      // changes is not put back at the next keystroke. chosen is noted before set, so the check
      // already fails should set run this function again.
      if (chosenItem && chosen !== chosenItem.name) {
        chosen = chosenItem.name
        purchase.set({ unit: chosenItem.unit })
      }
      // With 3 at 2.5 the amount becomes 7.5. If the user makes it 7 and then types a supplier,
      // the factors are still the same and the 7 stays; a quantity of 4 makes it 10.
      if (factors === `${qty} ${price}`) return
      factors = `${qty} ${price}`
      // With the quantity or the price empty or zero the amount is left alone, so a purchase can
      // be entered by its total.
      if (qty && price) purchase.set({ amount: round(qty * price) })
    },
  )
  // Numbers left empty are sent as 0 rather than left out.
  purchase.sheet(
    '新增采购',
    '保存',
    ({ qty = 0, price = 0, amount = 0, ...texts }) =>
      saved(apiPost('/store/cost/purchase/save', { ...texts, qty, price, amount }), { done: '已记录' }),
    { id: 'store' },
  )
}

/**
 * The month starts as the one on the screen, so an expense for an earlier month can be entered
 * while looking at that month.
 */
function openExpenseForm() {
  const kinds = EXPENSE_KINDS.map((kind) => [kind, `${ICONS[kind]} ${COST_KINDS[kind]}`] as const)
  const expense = form({
    category: field.one('类别', kinds, { value: 'rent', required: true }),
    amount: field.amount('金额', {
      hint: '0.00',
      required: true,
      // Refuses an amount of zero as well as an empty one.
      check: (amount) => !amount && '请填写金额',
    }),
    ymonth: field.month('月份', { value: shownMonth, required: true }),
    note: field.text('备注', { hint: '选填，如：12月房租', max: 200 }),
  })
  expense.sheet(
    '新增固定支出',
    '保存',
    (values) =>
      saved(apiPost('/store/cost/expense/save', values), {
        done: '已记录',
        // Goes to the month the expense was booked in, which may differ from the one shown before,
        // so that the new entry is in sight.
        next: () => ((shownMonth = values.ymonth), reload()),
      }),
    { id: 'store' },
  )
}

async function deletePurchase(id: number) {
  if (!(await ask('删除这条采购记录？'))) return
  // short is the part of the deleted purchase that had already left the stock and couldn't be
  // deducted. With 2 the message names that number; with 0 it is a plain confirmation.
  const done = ({ short }: { short: number }) =>
    short ? `已删除，其中 ${short} 已出库，未能从库存扣回` : '已删除'
  await saved(apiPost('/store/cost/purchase/del', { id }), { done })
}

async function deleteExpense(id: number) {
  if (await ask('删除这条记录？')) await saved(apiPost('/store/cost/expense/del', { id }), { done: '已删除' })
}

async function addSamples() {
  if (!(await ask('生成一套演示成本数据？（本月采购 6 笔 + 固定支出 6 项）'))) return
  await saved(apiPost('/store/cost/demo'), {
    // When the reply says skipped nothing was created, so there is a message and no reload.
    next: ({ skipped }) =>
      skipped ? toast('已有数据，未重复生成', false) : (toast('已生成演示数据'), reload()),
  })
}
