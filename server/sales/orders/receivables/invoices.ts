/** Sales invoices: requested, issued, and perhaps reversed, each once. */
import { round, roundedYuan, sum } from '../../../../api/money'
import { exceeds, rest } from '../../../../api/purchasing/amounts'
import type { Customer } from '../../../../api/sales/customers/parties'
import type { ChainOrder } from '../../../../api/sales/orders/chain'
import { ByInvoice, type DeskApi, type Invoice, NewInvoice } from '../../../../api/sales/orders/desk'
import { INVOICING, SEES_INVOICES } from '../../../../api/sales/orders/duties'
import { taxOf } from '../../../../api/sales/orders/rules'
import { INVOICE_STATES } from '../../../../api/sales/orders/states'
import { dayText } from '../../../../api/times'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { firstOf, type Waiting } from '../../../base/subsystem'
import { isMeant } from '../../../base/same-event'
import { postSalesTax, postTaxAhead } from '../../../finance/ledger/sale-vouchers'
import { notify, notifyThoseWho, settleNoticesOf } from '../../../messaging/notices'
import { whoSeesTo } from '../../../org/people'
import { ORDERS } from '../orders'
import { CHAIN_ORDERS, chainOrderOf, citedOrder, customerOf, ERP_EDIT, INVOICES, whoSells } from '../records'

/** The finance office issues what sales has asked for. */
const ISSUING = 'fin.edit'

type Own =
  | 'GET /sales/invoice-totals'
  | 'GET /sales/uninvoiced'
  | `POST /sales/invoice/${'save' | 'issue' | 'withdraw' | 'reverse'}`

/** How much of an invoice, with tax, is for which order. */
const ordersOf = ({ order, orders, total }: Pick<Invoice, 'order' | 'orders' | 'total'>) =>
  orders ?? (order ? { [order]: total } : {})

const invoiced = INVOICES.derived((invoice) => ({ ...invoice, orders: ordersOf(invoice) }))
const delivered = CHAIN_ORDERS.derived(
  ({ order_no: order, party, customer_name: cus, billed = 0, credited = 0 }) => {
    return { order, party, cus, billed: round(billed - credited) }
  },
)
const counts = ({ st }: Pick<Invoice, 'st'>) => INVOICE_STATES[st].waiting || INVOICE_STATES[st].issued

/** What has been invoiced of each order, with tax, or is asked for. */
export async function invoicedByOrder(reading: InCompany) {
  const asked = new Map<string, number>()
  for (const { orders } of (await invoiced(reading)).filter(counts))
    for (const [order, part] of Object.entries(orders))
      asked.set(order, round((asked.get(order) ?? 0) + part))
  return asked
}

/** What was delivered of orders and hasn't been invoiced, oldest first. */
async function uninvoiced(reading: InCompany) {
  const asked = await invoicedByOrder(reading)
  return (await delivered(reading)).flatMap(({ order, party, cus, billed }) => {
    const amount = round(billed - (asked.get(order) ?? 0))
    return exceeds(amount, 0) ? [{ order, party, cus, amount }] : []
  })
}

/** What an invoice is ahead of, under '', is for its customer's oldest deliveries that have none. Answers what it is for then. */
async function takeUp(reading: InCompany, customer: string, before: Partial<Record<string, number>>) {
  const { '': ahead = 0, ...orders } = before
  let left = ahead
  for (const { order, party, amount } of await uninvoiced(reading)) {
    const part = party === customer ? Math.min(left, amount) : 0
    orders[order] = round((orders[order] ?? 0) + part)
    left = round(left - part)
  }
  // Those that have left are told first.
  const parts = [...Object.entries(orders), ['', left] as const]
  return Object.fromEntries(parts.filter(([, part]) => part)) as Record<string, number>
}

/** Where more is invoiced than was delivered, only the user knows whether that is for goods that leave next. */
async function partsOf(change: Acting, { id, name }: Customer, total: number) {
  const orders = await takeUp(change, id, { '': total })
  const { '': left = 0, ...delivered } = orders
  if (!exceeds(left, 0) || !(await CHAIN_ORDERS.count(change, id))) return delivered
  const question = `${name} 已发货未开票的有 ${roundedYuan(round(total - left))}，这张发票多 ${roundedYuan(left)}。多出的是接下来要发的货吗？`
  const isAhead = await isMeant(change, `invoiced ahead ${id}`, question, ['接下来要发的货', '其他货款'])
  return isAhead ? orders : delivered
}

export const invoices: Endpoints<Pick<DeskApi, Own>> = {
  'GET /sales/invoice-totals': {
    right: SEES_INVOICES,
    async run(reading, { month }) {
      const all = await invoiced(reading)
      const issued = all.filter(({ st }) => INVOICE_STATES[st].issued)
      const inMonth = (day?: string) => Boolean(month && day?.startsWith(month))
      const ofMonth = [
        ...all.filter(({ st, at, reversedAt }) => (INVOICE_STATES[st].issued || reversedAt) && inMonth(at)),
        ...all
          .filter(({ reversedAt }) => inMonth(reversedAt))
          .map(({ total, tax }) => ({ total: -total, tax: -tax })),
      ]
      return {
        all: all.length,
        issued: issued.length,
        waiting: all.filter(({ st }) => INVOICE_STATES[st].waiting).length,
        amount: sum(issued, ({ total }) => total),
        dated: month
          ? { amount: round(sum(ofMonth, ({ total }) => total)), tax: round(sum(ofMonth, ({ tax }) => tax)) }
          : undefined,
      }
    },
  },

  'GET /sales/uninvoiced': {
    right: SEES_INVOICES,
    run: async (reading) => (await uninvoiced(reading)).toReversed(),
  },

  'POST /sales/invoice/save': {
    right: ERP_EDIT,
    body: NewInvoice,
    stands: (change) =>
      INVOICES.sameSince(change, ({ id, party, order, total, st }) => {
        const { body } = change
        const isAlike = party === body.party && order === body.order && counts({ st })
        return isAlike && `${order || '该客户'} 刚申请过开票（${id} 价税合计 ${roundedYuan(total)}）`
      }),
    async run(change, body) {
      const { party, order, taxRate, left, title, confirmed } = body
      const amt = round(body.amt) || refuse('请输入金额')
      const customer = await customerOf(change, party)
      const cited = await citedOrder(change, customer, order)
      const { tax, total: asked } = taxOf(amt, taxRate, left)
      const before = (await invoicedByOrder(change)).get(order) ?? 0
      // An order without an amount has nothing to compare with.
      if (cited?.amount && exceeds(before + asked, cited.amount) && !confirmed)
        return {
          question: [
            `价税合计 ${roundedYuan(asked)} 超出订单 ${order} 未开票的金额`,
            `订单金额（含税）：${roundedYuan(cited.amount)}`,
            `已申请开票：${roundedYuan(before)}`,
            '是否继续申请？',
          ].join('\n'),
        }
      const invoice = await INVOICES.put(change, {
        id: await INVOICES.newKey(change, (count) => `IV-${1101 + count}`),
        party,
        cus: customer.name,
        order,
        ...(!order && { orders: await partsOf(change, customer, asked) }),
        amt,
        taxRate,
        tax,
        total: asked,
        title: title.trim() || customer.name,
        at: dayText(),
        st: '待开票',
        byId: change.session.user,
      })
      const { id, cus, total } = invoice
      await audit(change, '开票申请', `${id} ${cus} ${roundedYuan(total)}`)
      await tellAccountants(change, id, '🧾 开票待处理', `${cus} 价税合计 ${roundedYuan(round(total, 0))}`)
      return invoice
    },
  },

  'POST /sales/invoice/issue': {
    right: INVOICING,
    body: ByInvoice,
    async run(change, body) {
      const invoice = await moveOn(change, body.id, '待开票', '已开票')
      const { id, cus, total } = invoice
      await tellSeller(change, invoice, '🧾 发票已开具', `${id} ${cus} ${roundedYuan(total)}`, '财务', id)
      await audit(change, '开具发票', `${id} ${roundedYuan(round(total, 0))}`)
    },
  },

  'POST /sales/invoice/withdraw': {
    right: INVOICING,
    body: ByInvoice,
    async run(change, body) {
      const invoice = await invoiceIn(change, body.id, '待开票')
      const { id, cus, total } = invoice
      await INVOICES.remove(change, id)
      await followOrders(change, invoice)
      const text = `${id} ${cus} ${roundedYuan(total)}`
      await tellSeller(change, invoice, '↩ 开票申请已撤回', text, '财务')
      await audit(change, '撤回开票申请', text)
    },
  },

  'POST /sales/invoice/reverse': {
    right: INVOICING,
    body: ByInvoice,
    async run(change, body) {
      const invoice = await moveOn(change, body.id, '已开票', '已红冲')
      const { id, title } = invoice
      await audit(change, '红冲发票', id)
      const told = new Set([...(await whoSeesTo(change, ISSUING)), ...(await whoSells(change, invoice))])
      told.delete(change.session.user)
      await notify(change, [...told], '↩ 发票已红冲', `${id} ${title}`, '财务', id)
    },
  },
}

/** What of an order has left, by its bills. An invoice isn't ahead of what was taken off these later, but too high. */
const soldFor = ({ billed = 0, credited = 0 }: ChainOrder) => round(billed - Math.min(0, credited))

/** An order was invoiced, delivered, or neither after all: the tax for what is still to be delivered doesn't lower any sale yet. */
export async function awaitGoods(change: InCompany, order?: ChainOrder, since?: string) {
  if (!order) return
  await followDeliveries(change, order, since)
  const { order_no, party: id, customer_name: name } = order
  const issued = (await invoiced(change)).filter(
    ({ orders, st }) => orders[order_no] && INVOICE_STATES[st].issued,
  )
  const total = sum(issued, ({ orders }) => orders[order_no]!)
  const share = total && rest(total, soldFor(order)) / total
  const amount = round(
    sum(issued, ({ tax, orders, total: whole }) => (tax * orders[order_no]!) / whole) * share,
  )
  const date = since && [since, ...issued.map(({ at }) => at)].toSorted().at(-1)
  await postTaxAhead(change, { amount, date, party: { id, name } }, order_no)
}

/** What invoices without an order are ahead of follows the deliveries: one that was taken back frees its part, and others take it up. */
async function followDeliveries(change: InCompany, order: ChainOrder, since?: string) {
  const { order_no, party } = order
  const own = (await invoiced(change)).filter((each) => !each.order && each.party === party && counts(each))
  for (const { id, orders } of own) {
    const before = orders[order_no] ?? 0
    const free = Math.min(before, rest((await invoicedByOrder(change)).get(order_no) ?? 0, soldFor(order)))
    const ahead = round((orders[''] ?? 0) + free)
    if (!ahead) continue
    const freed = { ...orders, [order_no]: round(before - free), '': ahead }
    const invoice = await INVOICES.put(change, { ...(await INVOICES.get(change, id))!, orders: freed })
    const after = { ...invoice, orders: await takeUp(change, party, freed) }
    await awaitDeliveries(change, await INVOICES.put(change, after), since)
  }
}

/** The same for what an invoice without an order is ahead of: its tax waits under its own number. */
function awaitDeliveries(
  change: InCompany,
  { id, party, cus, st, tax, total, orders, at }: Invoice,
  since?: string,
) {
  const amount = INVOICE_STATES[st].issued ? round((tax * (orders?.[''] ?? 0)) / total) : 0
  const date = since && [since, at].toSorted().at(-1)
  return postTaxAhead(change, { amount, date, party: { id: party, name: cus } }, id)
}

export const waitingInvoices: Waiting<'invoice'> = {
  type: 'invoice',
  icon: '🧾',
  name: '待开票',
  title: '销售提交的开票申请，等待财务开具',
  sub: '有发票待开具',
  right: ISSUING,
  async find(reading, most) {
    const waiting = await INVOICES.open(reading)
    return firstOf(waiting, most, ({ id: no, cus: customer, total }) => ({ no, customer, total }))
  },
}

/** Whoever was told of the invoice has done with it. */
async function invoiceIn(change: InCompany, id: string, st: Invoice['st']) {
  const invoice = (await INVOICES.get(change, id)) ?? refuse('发票不存在')
  if (invoice.st !== st) refuse(`该发票状态为「${invoice.st}」，不可再操作`)
  await settleNoticesOf(change, '财务', id)
  return invoice
}

async function moveOn(change: InCompany, id: string, from: Invoice['st'], to: Invoice['st']) {
  const invoice = await invoiceIn(change, id, from)
  const { tax } = invoice
  // An invoice bears the day on which it was issued.
  const [day, amount, why] = INVOICE_STATES[to].issued
    ? [{ at: dayText() }, tax, '开票']
    : [{ reversedAt: dayText() }, -tax, '红冲']
  const moved = await INVOICES.put(change, { ...invoice, st: to, ...day })
  await postSalesTax(change, { amount, summary: `${why} ${id} 销项税额` })
  await awaitDeliveries(change, moved)
  await followOrders(change, moved)
  return moved
}

/** An invoice counts, or doesn't any more. Where that frees deliveries, others that were ahead of theirs are for these. */
async function followOrders(change: InCompany, invoice: Invoice) {
  for (const id of Object.keys(ordersOf(invoice))) {
    // It may have turned out to be another customer's.
    const row = await ORDERS.get(change, id)
    await awaitGoods(change, row && (await chainOrderOf(change, row)))
  }
}

/** Whoever has entered an order or an invoice hears what a colleague has done with it. */
export async function tellSeller(
  change: Acting,
  entered: Pick<Invoice, 'byId' | 'party'>,
  ...notice: [title: string, text: string, kind: '订单' | '财务', record?: string]
) {
  const { byId } = entered
  if (byId && byId !== change.session.user) await notify(change, await whoSells(change, entered), ...notice)
}

const tellAccountants = (change: InCompany, id: string, title: string, text: string) =>
  notifyThoseWho(change, ISSUING, title, `${id} ${text}`, '财务', id)
