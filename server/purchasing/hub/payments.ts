/** Payment orders, prepayments and offsets. Each step works out again what is open, whatever the device showed. */
import { plainInvoiceNo } from '../../../api/approval/documents/invoices'
import { groupBy } from '../../../api/groups'
import { round, toCents, yuan } from '../../../api/money'
import { foldedName } from '../../../api/names'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { BILLED, BUYERS, PAYING, REQUESTING } from '../../../api/purchasing/duties'
import {
  cashOf,
  invoiceLeft,
  doublePaymentFault,
  gateFault,
  offsetFault,
  prepaymentFault,
  proofFault,
  purchaseInvoiceFault,
  usedInvoice,
  withoutOverpaid,
} from '../../../api/purchasing/hub/checks'
import { USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import {
  balanceOf,
  openAmount,
  orderFigures,
  paidAhead,
  prepaidBalance,
} from '../../../api/purchasing/hub/figures'
import {
  ByPayment,
  ByRefund,
  type HubApi,
  NewPayment,
  NewPrepayment,
  Offset,
  PaymentProof,
  PrepaymentRefund,
} from '../../../api/purchasing/hub/hub'
import type { Payment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { cusDue } from '../../../api/sales/customers/party-rules'
import { AGAINST_DEBT } from '../../../api/sales/orders/rules'
import { dayText, timeText } from '../../../api/times'
import { invoiceUse, useInvoice } from '../../approval/documents/invoices'
import { audit, type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import { checkedDay } from '../../base/days'
import { newId } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Waiting } from '../../base/subsystem'
import { dayOf } from '../../base/twins'
import { postPayment, postSettledAhead, postPrepayment } from '../../finance/ledger/automatic'
import { dayInBooks, isClosed } from '../../finance/ledger/balances'
import { bookedInvoice } from '../../finance/ledger/invoice-uses'
import { drawerOf } from '../../finance/ledger/parties'
import { reverseVouchers } from '../../finance/ledger/vouchers'
import { notifyThoseWho } from '../../messaging/notices'
import { CUSTOMERS } from '../../sales/customers/parties'
import { openReceivables } from '../../sales/orders/bill-rows'
import { PAYMENTS } from '../../sales/orders/records'
import { bookPayment, takeBackPayment } from '../../sales/orders/receipts'
import { SUPPLIERS } from '../suppliers'
import { keepPictures } from '../../base/files'
import { askIfCorrected, enteredMoney, noteMistake } from '../../warehouse/documents/entered-anew'
import { forgetInvoice, noteInvoice } from '../../warehouse/costs/invoiced'
import { atInvoicedPrice, costingMore } from './priced'
import {
  fileOf,
  overpaidBeside,
  placedFile,
  PREPAYMENTS,
  saveOrder,
  SUPPLIER_PAYMENTS,
  WITH_PICTURES,
} from './records'
import {
  followReceipts,
  offsetBy,
  offsetOwn,
  payee,
  paymentOf,
  paymentsTo,
  takeOverpaid,
  unpaid,
} from './requests'
import { tellBuyersAndPayers } from './notices'

type Own = Exclude<
  Extract<keyof HubApi, `${string} /pur/${'pay' | 'prepay'}${string}`>,
  'POST /pur/pay/withdraw'
>

const prepaidSums = reckonedFrom(['prepayments'], async (reading) => {
  const suppliers = groupBy(await PREPAYMENTS.all(reading), ({ supId }) => supId)
  return Object.fromEntries(
    [...suppliers].map(([supId, own]) => [supId, { count: own.length, balance: prepaidBalance(own) }]),
  )
})

export const payments: Endpoints<Pick<HubApi, Own>> = {
  'GET /pur/pay': {
    right: 'prices',
    run: (reading) => paymentOf(reading, reading.query.no ?? ''),
  },

  'POST /pur/pay/request': {
    right: REQUESTING,
    body: NewPayment,
    limit: WITH_PICTURES,
    async stands(change) {
      const open = openAmount(orderFigures(await fileOf(change, change.body.po)))
      return { open, why: `可付金额已变为 ${yuan(open)}` }
    },
    async run(change) {
      const { po, planDate, budgetItem, memo, invoice: typed } = change.body
      const file = await placedFile(change, po)
      refuseFor(gateFault(file))
      const figures = orderFigures(file)
      const open = openAmount(figures)
      if (!exceeds(figures.payable, figures.paid)) refuse('无可付金额：已验收的金额都已生成付款单')
      const amt = round(change.body.amt ?? open)
      if (!(amt > 0) || exceeds(amt, open)) refuse(`本次付款金额要大于 0，且不超过可付金额 ${yuan(open)}`)
      const overpaid = await overpaidBeside(change, file.order)
      const earlier = withoutOverpaid(await paymentsTo(change, file.order.supId), overpaid)
      const fault = purchaseInvoiceFault(typed, amt, await invoiceUse(change, typed.no), earlier, po)
      if (fault) refuse(`${fault.title}\n${fault.detail}`)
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
        grns: file.receipts.map((receipt) => receipt.no),
        budgetItem: budgetItem.trim() || USUAL_BUDGET_ITEM,
        memo: memo.trim(),
        invoice: { ...invoice, img: await keepPictures(change, typed.img) },
        offset: 0,
      })
      const covered = await takeOverpaid(change, await offsetOwn(change, payment), overpaid)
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
    async run(change) {
      const payment = await unpaid(change, change.body)
      await placedFile(change, payment.po)
      const newestFirst = (await PREPAYMENTS.all(change, { of: payment.supId })).toReversed()
      refuseFor(offsetFault(payment, prepaidBalance(newestFirst), change.body.amt))
      return offsetBy(change, payment, newestFirst, round(change.body.amt))
    },
  },

  'POST /pur/pay/confirm': {
    right: PAYING,
    body: PaymentProof,
    limit: WITH_PICTURES,
    stands: offsetSoFar,
    async run(change) {
      const { cash, date, way, serial, proof, isFinal } = change.body
      const payment = await unpaid(change, change.body)
      if (payment.asked && !payment.amt) refuse('验收单已撤回，重新验收后才能付款；不用付的，请撤回付款单')
      refuseFor(proofFault(payment, change.body))
      const [, left] = invoiceLeft(await paymentsTo(change, payment.supId), payment.invoice.no)
      refuseFor(doublePaymentFault(await placedFile(change, payment.po), payment, cash, left))
      const booked = newId()
      const paid = await SUPPLIER_PAYMENTS.put(change, {
        ...payment,
        amt: round(cash + payment.offset),
        st: '已付款',
        paidDate: checkedDay(date, '付款日期') || dayText(),
        paidWay: way,
        serial: serial.trim(),
        proof: await keepPictures(change, proof),
        paidBy: change.session.name,
        due: payment.amt,
        booked,
      })
      const ahead = paidAhead(await fileOf(change, paid.po), paid, cash)
      const summary = `付款 ${paid.no} ${paid.sup}`
      const head = { key: paidKey(booked), date: paid.paidDate, summary, party: payee(paid) }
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
      await saveOrder(change, await atInvoicedPrice(change, paid, isFinal))
      // The tax of the others is booked with 发票管理.
      if (!paid.invoice.type.includes('专用'))
        await noteInvoice(change, {
          voucher: booked,
          cents: 0,
          bought: toCents(paid.amt),
          vids: [paid.supId],
        })
      await notifyThoseWho(
        change,
        BUYERS,
        '💳 供应商已付款',
        `${paid.po} ${paid.sup} ${yuan(cash)}`,
        '采购单',
        paid.po,
      )
      return paid
    },
  },

  'POST /pur/pay/confirm/undo': {
    right: PAYING,
    body: ByPayment,
    async run(change) {
      const paid = await paymentOf(change, change.body.no)
      const { no, po, sup, amt, due = amt, paidDate = '', booked, dearer, moved } = paid
      if (!PAYMENT_STATES[paid.st].paid) refuse('该付款单还没有付款')
      if (!booked) refuse('这笔付款确认较早，不能撤回')
      if (moved) refuse(`${no} 多付的 ${yuan(moved)} 已用于其他采购单，不能撤回`)
      const month = paidDate.slice(0, 7)
      if (await isClosed(change, month)) refuse(`${month} 已结转损益，付款不能再撤回`)

      const summary = `撤回付款 ${no} ${sup}`
      if (paid.paidWay === '抵应收') await reopenBills(change, paid)
      await reverseVouchers(change, paidKey(booked), summary)
      await forgetInvoice(change, booked)
      const file = await fileOf(change, po)
      const { order } = dearer ? await costingMore(change, file, paid, -dearer) : file
      await SUPPLIER_PAYMENTS.put(change, { ...paid, ...UNPAID, amt: due })
      const { payments } = await fileOf(change, po)
      await saveOrder(change, await followReceipts(change, { ...file, order, payments }))
      await audit(change, '撤回付款', `${no} ${sup} ${yuan(amt)}`)
      await tellBuyersAndPayers(change, '↩ 付款已撤回，仍待付款', `${po} ${sup} · ${no} ${yuan(due)}`, po)
    },
  },

  'GET /pur/prepay/sums': { right: 'prices', run: prepaidSums },

  'POST /pur/prepay/save': {
    right: PAYING,
    body: NewPrepayment,
    limit: WITH_PICTURES,
    async stands(change) {
      const earlier = await PREPAYMENTS.all(change, { of: change.body.supId })
      const { by, amt = 0 } = earlier.at(-1) ?? {}
      return { prepayments: earlier.length, why: `${by}刚为该供应商登记了预付款 ${yuan(amt)}` }
    },
    async run(change) {
      const { supId, po, amt, date, way, budgetItem, serial, memo, proof } = change.body
      refuseFor(prepaymentFault(change.body))
      const [ordered] = await change.sql<{ sup: string }>`
        select sup from hub_orders where company = ${change.session.company} and sup_id = ${supId} limit 1`
      const name = (await SUPPLIERS.get(change, supId))?.name ?? ordered?.sup
      if (!ordered || !name) refuse('请选择供应商')
      const file = po ? await placedFile(change, po) : undefined
      const prepaid = await PREPAYMENTS.put(change, {
        no: await PREPAYMENTS.newKey(change, monthly('PRE')),
        supId,
        sup: name,
        po,
        date: checkedDay(date, '付款日期') || dayText(),
        amt: round(amt),
        used: 0,
        way,
        budgetItem: budgetItem.trim() || USUAL_BUDGET_ITEM,
        by: change.session.name,
        memo: memo.trim(),
        serial: serial.trim(),
        proof: await keepPictures(change, proof),
        paidAt: timeText().slice(0, 16),
      })
      await postPrepayment(change, {
        amount: amt,
        way,
        date: prepaid.date,
        summary: `预付款 ${prepaid.no} ${name}`,
        party: payee(prepaid),
        ...(po && { names: { order: po } }),
      })
      const waiting = file?.payments.find(({ st }) => !PAYMENT_STATES[st].paid)
      if (waiting) await offsetOwn(change, waiting)
      return prepaid
    },
  },

  'POST /pur/prepay/refund': {
    right: PAYING,
    body: PrepaymentRefund,
    async stands(change) {
      const balance = balanceOf(await prepaymentOf(change, change.body.no))
      return { balance, why: `这笔预付款的余额已变为 ${yuan(balance)}` }
    },
    async run(change) {
      const { no, amt, way } = change.body
      const prepaid = await prepaymentOf(change, no)
      const balance = balanceOf(prepaid)
      if (!(amt > 0) || exceeds(amt, balance)) refuse(`退款金额要大于 0，且不超过余额 ${yuan(balance)}`)
      await askIfCorrected(change, [enteredMoney('refund', no, amt)])
      await PREPAYMENTS.put(change, { ...prepaid, used: round(prepaid.used + amt) })
      const refund = await PREPAYMENTS.put(change, {
        ...prepaid,
        no: await PREPAYMENTS.newKey(change, monthly('PRE')),
        date: dayOf(change),
        amt: -amt,
        used: -amt,
        way,
        by: change.session.name,
        memo: `退回 ${no}`,
        serial: '',
        proof: [],
        paidAt: timeText().slice(0, 16),
        refunds: no,
      })
      const summary = `供应商退款 ${refund.no} ${prepaid.sup}`
      await postPrepayment(change, { amount: -amt, way, summary, party: payee(prepaid) })
    },
  },

  'POST /pur/prepay/refund/undo': {
    right: PAYING,
    body: ByRefund,
    async run(change) {
      const refund = await prepaymentOf(change, change.body.no)
      const { no, refunds = refuse('只有供应商退款可以撤回'), amt, date, way, sup } = refund
      const prepaid = await prepaymentOf(change, refunds)
      await PREPAYMENTS.put(change, { ...prepaid, used: round(prepaid.used + amt) })
      await PREPAYMENTS.remove(change, no)
      const head = { date: await dayInBooks(change, date), summary: `撤回供应商退款 ${no} ${sup}` }
      await postPrepayment(change, { ...head, amount: -amt, way, party: payee(refund) })
      const told = `供应商退款 ${no}（${sup} ${yuan(-amt)}）已撤回`
      await noteMistake(change, enteredMoney('refund', refunds, -amt), { day: head.date, told })
      await audit(change, '撤回供应商退款', `${no} ${sup} ${yuan(-amt)}`)
    },
  },
}

/** The supplier is a customer, too: what they owe is settled with what they are owed. */
async function settleBills(change: Acting, { no, sup, paidDate }: Payment, amount: number) {
  const customer = (await CUSTOMERS.all(change)).find(({ name }) => foldedName(name) === foldedName(sup))
  if (!customer) return refuse(`客户档案中没有「${sup}」，不能抵应收`)
  const due = cusDue(customer)
  if (exceeds(amount, due)) refuse(`${sup} 的应收只有 ${yuan(due)}，不能抵 ${yuan(amount)}`)
  const { id: party, name: cus } = customer
  const offset = { party, cus, amount, at: paidDate ?? dayText(), way: AGAINST_DEBT, note: againstDebt(no) }
  await bookPayment(change, offset, await openReceivables(change, party))
}

/** What a payment order had settled of the supplier's own bills is owed again. */
async function reopenBills(change: Acting, { no, sup }: Payment) {
  const customer = (await CUSTOMERS.all(change)).find(({ name }) => foldedName(name) === foldedName(sup))
  const settled = await PAYMENTS.all(change, { of: customer?.id ?? '' })
  const own = settled.find(({ way, note }) => way === AGAINST_DEBT && note === againstDebt(no))
  if (own) await takeBackPayment(change, own.no, true)
}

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

export const waitingPayments: Waiting<'payment'> = {
  type: 'payment',
  icon: '💳',
  name: '采购付款',
  title: '货已验收、发票已到，等待付款',
  sub: '有付款单待付款',
  right: PAYING,
  async find(reading, most) {
    const waiting = await SUPPLIER_PAYMENTS.open(reading)
    return firstOf(waiting, most, (payment) => {
      const { no, sup, planDate: due } = payment
      return { no, sup, amt: cashOf(payment), due }
    })
  },
}

export const unaskedPayments: Waiting<'payable'> = {
  type: 'payable',
  icon: '🧾',
  name: '待申请付款',
  title: '货已验收，收到供应商发票后申请付款',
  sub: '有已验收的采购单还没有申请付款',
  right: BILLED,
  async find({ sql, session: { company } }, most) {
    const orders = await sql<{ no: string; sup: string; payable: number; paid: number }>`
      select no, sup, payable, paid from hub_orders
      where company = ${company} and payable > paid and notes > 0 order by place`
    const unasked = orders.filter(({ payable, paid }) => exceeds(payable, paid))
    return firstOf(unasked, most, ({ no, sup, payable, paid }) => ({ no, sup, amt: rest(payable, paid) }))
  },
}

async function prepaymentOf(reading: InCompany, no: string) {
  return (await PREPAYMENTS.get(reading, no)) ?? refuse('预付款不存在')
}

async function offsetSoFar(reading: InCompany & { body: { no: string } }) {
  const { offset, amt, asked } = await paymentOf(reading, reading.body.no)
  if (asked) return { offset, amt, why: `验收更正后，该付款单应付 ${yuan(amt)}（已冲抵 ${yuan(offset)}）` }
  return { offset, why: `该付款单刚被冲抵（累计 ${yuan(offset)}）` }
}
