/** Sales invoices and the request for one. */
import { MOST_IN_WINDOW } from '../../../../api/lists'
import { roundedYuan } from '../../../../api/money'
import type { CustomerOrder, Invoice } from '../../../../api/sales/orders/desk'
import { INVOICING } from '../../../../api/sales/orders/duties'
import { netOf, taxOf } from '../../../../api/sales/orders/rules'
import { INVOICE_STATES } from '../../../../api/sales/orders/states'
import { shortDay } from '../../../../api/times'
import { html, adding, button, link, step, callout, card, panel, facts } from '../../../kit/page'
import { monthFilter } from '../../../kit/choices'
import { ask } from '../../../kit/dialogs'
import { kpi, kpis, tag, row, rows } from '../../../kit/records'
import { seenOf } from '../../../kit/edits'
import { field, form } from '../../../kit/form'
import { table } from '../../../kit/table'
import { begunBy, may } from '../../../shell/session/user'
import { newestIn, windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready, saved, savedAfterAsking } from '../../../shell/requests/service'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { backTo, drawPage, redraw, show, to } from '../../../shell/routing/routing'
import { firstWord, money } from '../tables'
import { loadCustomerNames, loadOrdersOf, customerField, offerOrdersOf } from '../customer-choice'

/**
 * Both this and the chosen month live outside vInvoices, which runs again on each redraw, so the
 * list keeps its reach and its month.
 */
const invoicesReach = reach()
/** The month whose invoices are shown; all without one. */
let shownMonth = ''
/**
 * The month has to be stored before redraw, because vInvoices reads it while building its
 * requests.
 */
const pick = (month: string) => ((shownMonth = month), redraw())

/**
 * The rows are a limited window of invoices, so the figures at the top come from their own request
 * instead of being added up from the rows. The month is applied twice: the server gets it for the
 * totals, and the table filters the loaded rows by it.
 */
export async function vInvoices() {
  // The month filter works on rows that are already loaded, so with a month chosen the window asks
  // for MOST_IN_WINDOW instead of the reach. That is also why the link to earlier invoices is
  // withheld while a month is shown.
  const [invoices, totals, titles, uninvoiced] = await ready(
    [],
    windowOf('salesInvoices', { newest: shownMonth ? MOST_IN_WINDOW : invoicesReach.newest }),
    apiGet(`/sales/invoice-totals?month=${shownMonth}`),
    apiGet('/sales/invoice-titles'),
    apiGet('/sales/uninvoiced'),
  )
  // An uninvoiced order without a party gets no button, since the form would then begin with the
  // first customer. In the list, an invoice dated 2026-02-27 and reversed on 2026-03-04 appears
  // under both months, as either date may match. With no month chosen, startsWith accepts whatever
  // date there is.
  drawPage(
    {
      back: may('erp.view') ? backTo('返回成品销售', 'vSales') : backTo('返回费控中心', 'vCost'),
      title: '🧾 发票管理',
      sub: '开票 · 税率 · 客户抬头',
    },
    may('erp.edit') && adding('＋ 新增开票', to('vInvNew')),
    kpis(
      kpi('发票总数', totals.all, '张', '含待开票'),
      kpi('已开票', totals.issued, '张', '开票完成'),
      kpi('待开票', totals.waiting, '张', '尽快开票', 'wn'),
      kpi('开票金额', roundedYuan(totals.amount), '', '含税累计'),
    ),
    uninvoiced.length > 0 &&
      card(`已发货未开票（${uninvoiced.length}）`, [
        begunBy('erp.edit', undefined, '开票'),
        rows(uninvoiced, ({ order, party, cus, amount }) =>
          row({
            title: cus,
            text: order,
            end: roundedYuan(amount),
            buttons:
              party && may('erp.edit') && button('开票', to('vInvNew', party, order, amount), 'small main'),
          }),
        ),
      ]),
    card('开票列表', [
      monthFilter('开票月份', shownMonth, pick),
      totals.dated &&
        callout(
          `${shownMonth} 已开票 ${roundedYuan(totals.dated.amount)}，销项税额 ${roundedYuan(totals.dated.tax)}`,
        ),
      table(
        invoices.rows.filter(({ at, reversedAt }) =>
          [at, reversedAt].some((day) => day?.startsWith(shownMonth)),
        ),
        [
          ['票号', ({ id }) => id],
          ['客户', ({ cus }) => firstWord(cus), 'name'],
          ['日期', ({ at }) => shortDay(at)],
          ['订单', ({ order, orders = {} }) => order || ordersText(orders) || '—'],
          ['不含税', ({ amt }) => roundedYuan(amt), 'n'],
          ['税率', ({ taxRate }) => `${taxRate}%`, 'n'],
          ['税额', ({ tax }) => roundedYuan(tax), 'n'],
          ['含税价税合计', ({ total }) => html`<b>${roundedYuan(total)}</b>`, 'sum'],
          [
            '状态',
            ({ st, reversedAt }) =>
              tag(
                [st, reversedAt && shortDay(reversedAt)].filter(Boolean).join(' '),
                INVOICE_STATES[st].tone,
              ),
          ],
          ['操作', nextStep, 'acts'],
        ],
        {
          // Number and order go into the key together, so two rows with one number but different
          // orders get different keys.
          key: ({ id, order }) => [id, order],
          none: may('erp.edit')
            ? '暂无发票'
            : '暂无发票。开票申请由业务在「ERP 业务 → 成品销售 → 发票管理」提交，提交后在这里开具',
        },
      ),
      invoicesReach.more('查看更早的发票', invoices.more && !shownMonth),
    ]),
    card(
      '客户开票抬头',
      table(
        titles,
        [
          ['客户', ({ name }) => firstWord(name), 'name'],
          ['发票抬头', ({ name }) => name],
          ['税号', ({ taxno }) => taxno || '—'],
          ['开户行账号', () => '—'],
        ],
        { none: '暂无客户' },
      ),
    ),
  )
}

/** Those whose deliveries an invoice without an order is for. */
const ordersText = (orders: object) =>
  Object.keys(orders)
    .map((order) => order || '待发的货')
    .join('、')

/**
 * What the row offers follows from its state: a waiting request can be issued or withdrawn, an
 * issued invoice reversed. Users without the invoicing duty get nothing. The state must be a key
 * of INVOICE_STATES, or the destructuring throws.
 */
function nextStep(invoice: Invoice) {
  if (!may(INVOICING)) return false
  const { waiting, issued } = INVOICE_STATES[invoice.st]
  if (waiting)
    return [step('开票', () => issueInvoice(invoice), true), link('撤回', () => withdrawRequest(invoice))]
  // In a state that is neither waiting nor issued this yields the falsy flag itself, so the cell
  // stays without an action.
  return issued && link('红冲', () => reverseInvoice(invoice))
}

/**
 * Nothing is sent unless the question is confirmed. The id alone goes to the server; title and
 * total come from the loaded row and serve both the question and the closing message.
 */
async function issueInvoice({ id, title, total }: Invoice) {
  const message = `${title}\n价税合计 ${roundedYuan(total)}`
  if (await ask(`确认开具发票 ${id}？\n${message}`))
    await saved(apiPost('/sales/invoice/issue', { id }), {
      alert: true,
      done: `发票已开具\n${id}\n${message}`,
    })
}

/**
 * Offered by nextStep for waiting requests, which is why the question can say that nothing has
 * been issued yet.
 */
async function withdrawRequest({ id, title }: Invoice) {
  if (await ask(`撤回开票申请 ${id}？\n${title}\n还没有开具，撤回后不再等待开票`))
    await saved(apiPost('/sales/invoice/withdraw', { id }), { done: '已撤回' })
}

/**
 * Offered for issued invoices. The list shows the day of reversal beside the state where a row has
 * one.
 */
async function reverseInvoice({ id }: Invoice) {
  if (await ask(`红冲发票 ${id}？\n将作废该发票，需重新开具`))
    await saved(apiPost('/sales/invoice/reverse', { id }), {
      alert: true,
      done: `已红冲\n${id}\n状态：已红冲`,
    })
}

/** Something of it is left to invoice. */
const isOpen = ({ uninvoiced }: CustomerOrder) => uninvoiced > 0

/** Begins with that customer's order, of which so much is delivered and has no invoice, or with the first customer. */
export async function vInvNew(wanted?: string, delivered?: string, amount?: number) {
  // The newest known invoice is read together with the lists and goes back with the request as
  // what the user had seen when the form opened.
  const [customers, firstOrders, newest] = await ready(
    [],
    loadCustomerNames(),
    loadOrdersOf(wanted),
    newestIn('salesInvoices'),
  )
  // An unknown customer id falls back to the first customer. Without any customers this is
  // undefined, and the form begins without customer and title.
  const first = customers.find(({ id }) => id === wanted) ?? customers[0]
  let chosen = first?.id
  let orders = firstOrders
  /** What is left to invoice of the order, with tax. */
  const leftOf = (id = '') =>
    id === delivered ? amount : orders.find((order) => order.id === id)?.uninvoiced
  // What is left includes tax while the field excludes it, hence netOf. With nothing left, or no
  // order found, the 0 or undefined is passed on without a calculation.
  const proposed = (id = '', taxRate = 0) => {
    const left = leftOf(id)
    return left && netOf(left, taxRate)
  }
  // The order handed in wins; otherwise it is the first loaded order with something left to
  // invoice, and none if there is no such order.
  const about = delivered ?? orders.find(isOpen)?.id
  // The amount last written by the form itself, against which typed input is told apart. Its rate
  // must match the initial value of the tax field, or the first edit of any field would already
  // change the amount.
  let offered = proposed(about, 13)
  const entry = form(
    {
      party: customerField(customers, chosen),
      order: field.select(
        '订单',
        () => orders.map(({ id, prod, amount }) => [id, `${id} · ${prod} ${money(amount)}`] as const),
        {
          value: about,
          none: '不关联订单',
        },
      ),
      amt: field.amount('不含税金额（元）', { value: offered, required: '请输入金额', above: 0 }),
      taxRate: field.number('税率(%)', { value: 13, min: 0, max: 100 }),
      title: field.text('发票抬头', { value: first?.title, required: true, max: 100 }),
    },
    ({ party, order, taxRate, amt }) => {
      // Suppose 1000 was offered. If the field still holds 1000, another order or rate replaces
      // it; if it holds 500, the 500 stays and so does the remembered 1000. The new value is
      // remembered before entry.set is called, so a nested run of this function finds nothing to
      // change.
      const next = proposed(order, taxRate)
      // What the user has typed stays.
      if (next !== offered && amt === offered) entry.set({ amt: (offered = next) })
      // What follows concerns a change of customer. Without this return, each edit of an amount or
      // a title would load the orders again.
      if (party === chosen) return
      const titleOf = (id?: string) => customers.find((customer) => customer.id === id)?.title ?? ''
      // A title is replaced while it is still the former customer's own. The comparison needs the
      // former id, so `chosen` may be updated only afterwards.
      if (entry.draft.title === titleOf(chosen)) entry.set({ title: titleOf(party) })
      chosen = party
      // The orders arrive later, and the form stays usable meanwhile. They are stored before the
      // order is set, because the choices of the field and leftOf both read them.
      void offerOrdersOf(party, (own) => {
        orders = own
        // After a reload, the order that was chosen stands there already.
        const stays = own.find(({ id }) => id === entry.draft.order)
        // If the draft's order isn't among the new customer's, the first one with something left
        // takes its place, or none.
        entry.set({ order: (stays ?? own.find(isOpen))?.id })
      })
    },
  )
  const showList = () => show('vInvoices')
  // The request takes `confirmed` as a parameter, so the same values can be sent again once the
  // user has agreed to a question. It also carries what the form took to be left of the order.
  const view = entry.view(
    '保存开票申请',
    ({ order = '', taxRate = 0, ...values }) =>
      savedAfterAsking(
        (confirmed) =>
          apiPost('/sales/invoice/save', {
            ...values,
            order,
            taxRate,
            left: leftOf(order),
            seen: seenOf(newest, 'newest'),
            confirmed,
          }),
        {
          alert: true,
          // An invoice without an order may come back with the deliveries it covers. A blank key
          // among them reads as goods still to be sent, and an empty object as other payments.
          done: ({ id, cus, amt, tax, total, orders }) =>
            `开票申请已提交\n${id}\n${firstWord(cus)}\n不含税 ${roundedYuan(amt)}\n税额 ${roundedYuan(tax)}\n价税合计 ${roundedYuan(total)}${orders ? `\n用于 ${ordersText(orders) || '其他货款'}` : ''}`,
          next: showList,
        },
      ),
    {
      // Tax and total are worked out from the same remainder that is sent on saving, so both rest
      // on one figure.
      live({ amt = 0, taxRate = 0, order }) {
        const { tax, total } = taxOf(amt, taxRate, leftOf(order))
        return facts(['税额', roundedYuan(tax)], ['价税合计', roundedYuan(total)])
      },
    },
  )
  drawPage({ back: ['返回发票', showList], title: '新增开票', sub: '录入开票信息自动算税' }, panel(view))
}
