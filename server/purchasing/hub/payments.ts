/** Payment orders: requested, covered by prepayments, paid. Each step works out again what is open, whatever the device showed. */
import { plainInvoiceNo } from '../../../api/approval/documents/invoices'
import { round, sum, toCents, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { BUYERS, PAYING, REQUESTING } from '../../../api/purchasing/duties'
import {
  invoiceLeft,
  doublePaymentFault,
  gateFault,
  offsetFault,
  proofFault,
  purchaseInvoiceFault,
  usedInvoice,
  withoutOverpaid,
} from '../../../api/purchasing/hub/faults'
import { USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import {
  openAmount,
  openReceipts,
  orderFigures,
  paidAhead,
  prepaidBalance,
} from '../../../api/purchasing/hub/figures'
import { ByPayment, type HubApi, NewPayment, Offset, PaymentProof } from '../../../api/purchasing/hub/hub'
import type { Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { cusDue } from '../../../api/sales/customers/party-rules'
import { AGAINST_DEBT } from '../../../api/sales/orders/rules'
import { dayText } from '../../../api/times'
import { invoiceUse, useInvoice } from '../../approval/documents/invoices'
import { newId } from '../../base/database'
import { checkedDay, chosenDay } from '../../base/days'
import { audit, type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import { keepPictures } from '../../base/files'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { postPayment, postSettledAhead } from '../../finance/ledger/automatic'
import { isClosed } from '../../finance/ledger/balances'
import { bookedInvoice } from '../../finance/ledger/invoices/invoices'
import { asCustomer } from '../../finance/ledger/names'
import { drawerOf } from '../../finance/ledger/parties'
import { reverseVouchers } from '../../finance/ledger/vouchers'
import { notifyThoseWho } from '../../messaging/notices'
import { CUSTOMERS } from '../../sales/customers/parties'
import { bookPayment, takeBackPayment } from '../../sales/orders/receivables/receipts'
import { PAYMENTS } from '../../sales/orders/records'
import { forgetInvoice, noteInvoice } from '../../warehouse/costs/invoiced'
import { tellBuyersAndPayers } from './notices'
import { offsetBy, offsetOwn, takeOverpaid } from './prepayments'
import { costingMore, toldByPayment } from './prices'
import {
  fileOf,
  overpaidBeside,
  placedFile,
  deliveriesPaidBy,
  PREPAYMENTS,
  saveOrder,
  SUPPLIER_PAYMENTS,
  WITH_PICTURES,
  payee,
  paymentOf,
  paymentsTo,
} from './records'
import { followReceipts, unpaid } from './waiting-payments'

/**
 * Taken by prefix: a new `/pur/pay…` key in HubApi belongs here too, unless it is excluded by name
 * like the withdrawal.
 */
type Own = Exclude<Extract<keyof HubApi, `${string} /pur/pay${string}`>, 'POST /pur/pay/withdraw'>

/**
 * A payment order is requested for accepted deliveries, takes up prepayments as its offset, and is
 * confirmed once the remaining cash is paid. Undoing a confirmation makes it wait again, with its
 * offset kept. Steps that change an order's figures end in `saveOrder`.
 */
export const payments: Endpoints<Pick<HubApi, Own>> = {
  'GET /pur/pay': {
    right: 'prices',
    run: (reading) => paymentOf(reading, reading.query.no ?? ''),
  },

  'POST /pur/pay/request': {
    right: REQUESTING,
    body: NewPayment,
    limit: WITH_PICTURES,
    async stands(change, { po }) {
      const open = openAmount(orderFigures(await fileOf(change, po)))
      return { open, why: `可付金额已变为 ${yuan(open)}` }
    },
    async run(change, body) {
      const { po, planDate, budgetItem, memo, grns, invoice: typed } = body
      const file = await placedFile(change, po)
      refuseFor(gateFault(file))
      const { payable, paid } = orderFigures(file)
      if (!exceeds(payable, paid)) refuse('无可付金额：已验收的金额都已生成付款单')
      // Without a choice of deliveries, all open ones are meant. A chosen one that is no longer
      // open drops out; if none remains, `open` is 0 and the request is refused below.
      const deliveries = openReceipts(file).filter(({ no }) => !grns || grns.includes(no))
      const open = sum(deliveries, (delivery) => delivery.amt)
      const amt = round(body.amt ?? open)
      // Part of the open amount may be requested, but not more. Written as `!(amt > 0)`, the test
      // also refuses NaN.
      if (!(amt > 0) || exceeds(amt, open)) refuse(`本次付款金额要大于 0，且不超过可付金额 ${yuan(open)}`)
      const overpaid = await overpaidBeside(change, file.order)
      // What other orders overpaid is taken out of the earlier payments before the invoice is
      // checked against them, as `takeOverpaid` brings that part over to this order below.
      const earlier = withoutOverpaid(await paymentsTo(change, file.order.supId), overpaid)
      const fault = purchaseInvoiceFault(typed, amt, await invoiceUse(change, typed.no), earlier, po)
      if (fault) refuse(`${fault.title}\n${fault.detail}`)
      // An invoice can be paid in parts. If an earlier payment has begun it, it is in use already
      // and must not be registered again further down.
      const [begun] = invoiceLeft(earlier, typed.no)
      // Once its first part was paid, 发票管理 may have booked its tax, and before that, the debt.
      const booked = begun ? undefined : await bookedInvoice(change, typed)
      if (booked && !booked.owed)
        refuse('发票已入账\n这张发票已在「发票管理」入账付款，不能再付一次。入账有误时，请先删除它的凭证。')

      const no = await SUPPLIER_PAYMENTS.newKey(change, monthly('PAY'))
      const { supId, sup } = file.order
      const { type, code, date } = typed
      const invoice = { type, code: code.trim(), no: plainInvoiceNo(typed.no), date, amt: round(typed.amt) }
      if (!begun) await useInvoice(change, { ...invoice, sup, used: no }, (used) => usedInvoice(used))
      // With 500 open and 300 requested, `left` is 200; it stays undefined when nothing is left.
      // The deliveries are all named, even when only part of their sum is requested.
      const payment = await SUPPLIER_PAYMENTS.put(change, {
        no,
        po,
        supId,
        sup,
        date: dayText(),
        planDate: checkedDay(planDate, '计划付款日期') || dayText(),
        amt,
        st: '待付款',
        by: change.session.name,
        grns: deliveries.map((delivery) => delivery.no),
        left: round(open - amt) || undefined,
        budgetItem: budgetItem.trim() || USUAL_BUDGET_ITEM,
        memo: memo.trim(),
        invoice: { ...invoice, img: await keepPictures(change, typed.img) },
        offset: 0,
      })
      // The inner call runs first: prepayments for the same order or invoice cover what they can.
      // Only the cash still open after that is taken from what other orders overpaid, so each step
      // needs the payment that the one before returned.
      const covered = await takeOverpaid(change, await offsetOwn(change, payment), overpaid)
      // The file was read before this payment order existed, so its number and its covered state
      // are put in by hand, newest first, before the order is saved.
      file.order.pays.unshift(no)
      file.payments.unshift(covered)
      await saveOrder(change, file)
      return covered
    },
  },

  'POST /pur/pay/offset': {
    right: PAYING,
    body: Offset,
    stands: offsetSoFar,
    async run(change, body) {
      const payment = await unpaid(change, body)
      await placedFile(change, payment.po)
      // Any prepayment to the supplier may be drawn on here, while `offsetOwn` takes only those
      // for the same order or invoice.
      const newestFirst = (await PREPAYMENTS.all(change, { of: payment.supId })).toReversed()
      refuseFor(offsetFault(payment, prepaidBalance(newestFirst), body.amt))
      return offsetBy(change, payment, newestFirst, round(body.amt))
    },
  },

  'POST /pur/pay/confirm': {
    right: PAYING,
    body: PaymentProof,
    limit: WITH_PICTURES,
    stands: offsetSoFar,
    async run(change, body) {
      const { cash, date, way, serial, proof, isFinal } = body
      const payment = await unpaid(change, body)
      // `asked` marks an order whose amount followed a correction of the deliveries. At 0 there is
      // nothing to pay until they are accepted again.
      if (payment.asked && !payment.amt) refuse('验收单已撤回，重新验收后才能付款；不用付的，请撤回付款单')
      refuseFor(proofFault(payment, body))
      const [, left] = invoiceLeft(await paymentsTo(change, payment.supId), payment.invoice.no)
      refuseFor(doublePaymentFault(await placedFile(change, payment.po), payment, cash, left))
      // A fresh id for each confirmation. The vouchers and the invoice note are filed under it, so
      // an undo finds just those, and a second confirmation doesn't mix with the first.
      const booked = newId()
      // The amount holds the offset: 650 in cash and 300 offset make 950. What was requested, say
      // 1000, is kept as `due`, for an undo to restore.
      const paid = await SUPPLIER_PAYMENTS.put(change, {
        ...payment,
        amt: round(cash + payment.offset),
        st: '已付款',
        paidDate: chosenDay(change, date, '付款日期'),
        paidWay: way,
        serial: serial.trim(),
        proof: await keepPictures(change, proof),
        paidBy: change.session.name,
        due: payment.amt,
        booked,
      })
      // Read again, so that the file holds the payment as it was just confirmed.
      const ahead = paidAhead(await fileOf(change, paid.po), paid, cash)
      const summary = `付款 ${paid.no} ${paid.sup}`
      const head = { key: paidKey(booked), date: paid.paidDate, summary, party: payee(paid) }
      // Here no money moves: the supplier's own debt as a customer pays the bill, so only what was
      // settled ahead is posted.
      if (way === '抵应收') {
        await settleBills(change, paid, cash)
        await postSettledAhead(change, ahead, head)
      } else
        await postPayment(change, {
          ...head,
          amount: cash,
          ahead,
          way,
          drawer: way === '票据背书' ? await drawerOf(change, cash) : undefined,
          names: { payment: paid.no, order: paid.po },
        })
      // Deliveries worth 500 paid with 530 leave 30 that may be their price or an advance for
      // other goods; `toldByPayment` may have to ask. `costingMore` writes the whole record, so it
      // must get `paid`: with `payment` it would store the unpaid state again.
      const dearer = await toldByPayment(change, paid, isFinal)
      if (dearer) await costingMore(change, paid, dearer)
      await saveOrder(change, await fileOf(change, paid.po))
      // The tax of the others is booked with 发票管理.
      const docs = (await deliveriesPaidBy(change, [paid])).map(({ id }) => id)
      // No tax is split off, so the whole amount, offset included, counts as the goods' price.
      const untaxed = { voucher: booked, cents: 0, bought: toCents(paid.amt), docs }
      if (!paid.invoice.type.includes('专用')) await noteInvoice(change, untaxed)
      const text = `${paid.po} ${paid.sup} ${yuan(cash)}`
      await notifyThoseWho(change, BUYERS, '💳 供应商已付款', text, '采购单', paid.po)
      return paid
    },
  },

  'POST /pur/pay/confirm/undo': {
    right: PAYING,
    body: ByPayment,
    async run(change, body) {
      const paid = await paymentOf(change, body.no)
      const { no, po, sup, amt, due = amt, paidDate = '', booked, dearer, moved } = paid
      if (!PAYMENT_STATES[paid.st].paid) refuse('该付款单还没有付款')
      // Without this id, the vouchers of the confirmation can't be found.
      if (!booked) refuse('这笔付款确认较早，不能撤回')
      // `freeOverpaid` has turned this part into a prepayment, on which another order may have
      // drawn.
      if (moved) refuse(`${no} 多付的 ${yuan(moved)} 已用于其他采购单，不能撤回`)
      // The month of the payment, as in 2024-05 from 2024-05-17. Once it is closed, its vouchers
      // stay.
      const month = paidDate.slice(0, 7)
      if (await isClosed(change, month)) refuse(`${month} 已结转损益，付款不能再撤回`)

      const summary = `撤回付款 ${no} ${sup}`
      if (paid.paidWay === '抵应收') await reopenBills(change, paid)
      await reverseVouchers(change, paidKey(booked), summary)
      await forgetInvoice(change, booked)
      // The negative sum takes the added cost off the goods again. This must come before the
      // record is reset, because `costingMore` stores `paid` as it was and would mark it paid once
      // more.
      if (dearer) await costingMore(change, paid, -dearer)
      // The offset isn't reset, as those prepayments still cover the order: with 1000 due and 300
      // offset, 700 waits to be paid again.
      await SUPPLIER_PAYMENTS.put(change, { ...paid, ...UNPAID, amt: due })
      await saveOrder(change, await followReceipts(change, await fileOf(change, po)))
      await audit(change, '撤回付款', `${no} ${sup} ${yuan(amt)}`, { day: paidDate, named: [no, amt] })
      await tellBuyersAndPayers(change, '↩ 付款已撤回，仍待付款', `${po} ${sup} · ${no} ${yuan(due)}`, po)
    },
  },
}

/** The supplier is a customer, too: what they owe is settled with what they are owed. */
async function settleBills(change: Acting, { no, sup, supId, paidDate }: Payment, amount: number) {
  const customer = await CUSTOMERS.get(change, (await asCustomer(change, supId)) ?? '')
  if (!customer) return refuse(`客户档案中没有「${sup}」，不能抵应收`)
  const due = cusDue(customer)
  // A bill can't be settled with more than the supplier owes; the rest would have no debt to stand
  // against.
  if (exceeds(amount, due)) refuse(`${sup} 的应收只有 ${yuan(due)}，不能抵 ${yuan(amount)}`)
  const { id: party, name: cus } = customer
  const offset = { party, cus, amount, at: paidDate ?? dayText(), way: AGAINST_DEBT, note: againstDebt(no) }
  await bookPayment(change, offset)
}

/** What a payment order had settled of the supplier's own bills is owed again. */
async function reopenBills(change: Acting, { no }: Payment) {
  // The receipt carries no field for the payment order, only the note that `settleBills` wrote.
  // Both build it with `againstDebt`, and a change of that wording would leave earlier receipts
  // unfound.
  const own = (await PAYMENTS.all(change)).find(
    ({ way, note }) => way === AGAINST_DEBT && note === againstDebt(no),
  )
  if (own) await takeBackPayment(change, own.no, { isWithDebt: true })
}

/**
 * Spread over a record, an explicit undefined replaces the old value, while a missing key would
 * let it stand. So a field that a confirmation sets needs its entry here; only `amt` is restored
 * apart, from `due`.
 */
const UNPAID = {
  st: '待付款',
  paidDate: undefined,
  paidWay: undefined,
  paidBy: undefined,
  serial: undefined,
  proof: undefined,
  due: undefined,
  booked: undefined,
  dearer: undefined,
} as const satisfies Partial<Payment>

const againstDebt = (no: string) => `抵付款单 ${no}`

const paidKey = (booked: number) => `hub payment ${booked}`

async function offsetSoFar(reading: InCompany & { body: { no: string } }) {
  const { offset, amt, asked } = await paymentOf(reading, reading.body.no)
  // After a correction of the deliveries the amount may have changed too, so it is given along
  // with the offset.
  if (asked) return { offset, amt, why: `验收更正后，该付款单应付 ${yuan(amt)}（已冲抵 ${yuan(offset)}）` }
  return { offset, why: `该付款单刚被冲抵（累计 ${yuan(offset)}）` }
}
