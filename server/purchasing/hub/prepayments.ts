/** What suppliers were paid ahead: it covers their later payment orders, or is paid back. */
import { groupBy } from '../../../api/groups'
import { round, sum, takenInTurn, yuan } from '../../../api/money'
import { exceeds } from '../../../api/purchasing/amounts'
import { PAYING } from '../../../api/purchasing/duties'
import { cashOf, prepaymentFault } from '../../../api/purchasing/hub/faults'
import { USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import { balanceOf, prepaidBalance, drawOn } from '../../../api/purchasing/hub/figures'
import {
  ByPrepayment,
  type HubApi,
  NewPrepayment,
  PrepaymentRefund,
  type Overpaid,
} from '../../../api/purchasing/hub/hub'
import type { Payment, Order, Prepayment } from '../../../api/purchasing/hub/records'
import { PAYMENT_STATES } from '../../../api/purchasing/hub/states'
import { dayText, timeText } from '../../../api/times'
import { chosenDay } from '../../base/days'
import { audit, type Endpoints, refuse, refuseFor } from '../../base/endpoints'
import { keepPictures } from '../../base/files'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { reckonedFrom } from '../../base/reports'
import { dayOf } from '../../base/same-event'
import { postPrepayment, postOffset } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { SUPPLIERS } from '../suppliers'
import {
  fileOf,
  placedFile,
  PREPAYMENTS,
  saveOrder,
  SUPPLIER_PAYMENTS,
  WITH_PICTURES,
  payee,
  paymentOf,
} from './records'

const prepaidSums = reckonedFrom(['prepayments'], async (reading) => {
  const suppliers = groupBy(await PREPAYMENTS.all(reading), ({ supId }) => supId)
  return Object.fromEntries(
    [...suppliers].map(([supId, own]) => [supId, { count: own.length, balance: prepaidBalance(own) }]),
  )
})

export const prepayments: Endpoints<Pick<HubApi, Extract<keyof HubApi, `${string} /pur/prepay${string}`>>> = {
  'GET /pur/prepay/sums': { right: 'prices', run: prepaidSums },

  'POST /pur/prepay/save': {
    right: PAYING,
    body: NewPrepayment,
    limit: WITH_PICTURES,
    async stands(change, { supId }) {
      const earlier = await PREPAYMENTS.all(change, { of: supId })
      const { by, amt = 0 } = earlier.at(-1) ?? {}
      return { prepayments: earlier.length, why: `${by}刚为该供应商登记了预付款 ${yuan(amt)}` }
    },
    async run(change, body) {
      const { supId, po, amt, date, way, budgetItem, serial, memo, proof } = body
      refuseFor(prepaymentFault(body))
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
        date: chosenDay(change, date, '付款日期'),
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
    async stands(change, { no }) {
      const balance = balanceOf(await prepaymentOf(change, no))
      return { balance, why: `这笔预付款的余额已变为 ${yuan(balance)}` }
    },
    async run(change, { no, amt, way }) {
      const prepaid = await prepaymentOf(change, no)
      const balance = balanceOf(prepaid)
      if (!(amt > 0) || exceeds(amt, balance)) refuse(`退款金额要大于 0，且不超过余额 ${yuan(balance)}`)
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

  'POST /pur/prepay/undo': {
    right: PAYING,
    body: ByPrepayment,
    async run(change, body) {
      const mistake = await prepaymentOf(change, body.no)
      const { no, refunds, amt, used, date, way, sup, paidAt } = mistake
      if (refunds) {
        const prepaid = await prepaymentOf(change, refunds)
        await PREPAYMENTS.put(change, { ...prepaid, used: round(prepaid.used + amt) })
      } else if (used || !paidAt) refuse('已冲抵、已退回或由退货转来的预付款不能撤回')
      await PREPAYMENTS.remove(change, no)
      const action = `撤回${refunds ? '供应商退款' : '预付款'}`
      const head = { date: await dayInBooks(change, date), summary: `${action} ${no} ${sup}` }
      await postPrepayment(change, { ...head, amount: -amt, way, party: payee(mistake) })
      await audit(change, action, `${no} ${sup} ${yuan(Math.abs(amt))}`, {
        day: head.date,
        named: [refunds ?? mistake.supId, Math.abs(amt)],
      })
    },
  },
}

async function prepaymentOf(reading: InCompany, no: string) {
  return (await PREPAYMENTS.get(reading, no)) ?? refuse('预付款不存在')
}

/** It was paid ahead for the same order, or by the same invoice for goods that never came. */
const isFor = (payment: Payment) => (prepaid: Prepayment) =>
  prepaid.po === payment.po || prepaid.invoice === payment.invoice.no

/** Nobody pays again what was paid ahead. */
export async function offsetOwn(change: InCompany, payment: Payment) {
  const prepaid = (await PREPAYMENTS.all(change, { of: payment.supId })).filter(isFor(payment))
  const amt = Math.min(cashOf(payment), prepaidBalance(prepaid))
  return amt > 0 ? offsetBy(change, payment, prepaid.toReversed(), amt) : payment
}

/** What another order has overpaid by the same invoice is a prepayment for this one. */
export async function takeOverpaid(change: Acting, payment: Payment, overpaid: readonly Overpaid[]) {
  let left = cashOf(payment)
  for (const each of overpaid.filter(({ invoice }) => invoice === payment.invoice.no)) {
    const amt = Math.min(left, each.amt)
    if (amt <= 0) break
    left = round(left - amt)
    await freeOverpaid(change, { ...each, amt }, payment.po)
  }
  return offsetOwn(change, payment)
}

/** What an order has overpaid is there for the supplier's next bill, or for that of the order `to`. */
export async function freeOverpaid(change: Acting, { payment, po, invoice, amt }: Overpaid, to = po) {
  const earlier = await paymentOf(change, payment)
  await SUPPLIER_PAYMENTS.put(change, { ...earlier, moved: round((earlier.moved ?? 0) + amt) })
  const file = await fileOf(change, po)
  const { order } = file
  const memo = `${po} 多付的货款`
  const why = { way: '多付货款', serial: '', memo, invoice, summary: `${memo} ${order.sup}` }
  await keepCredit(change, { ...order, no: to }, amt, why)
  order.credited = round((order.credited ?? 0) + amt)
  await saveOrder(change, file)
}

export async function offsetBy(
  change: InCompany,
  payment: Payment,
  prepayments: readonly Prepayment[],
  amt: number,
) {
  for (const drawn of drawOn(prepayments, amt)) await PREPAYMENTS.put(change, drawn)
  await postOffset(change, { amount: amt, summary: offsetText(payment), party: payee(payment) })
  const offset = round(payment.offset + amt)
  return SUPPLIER_PAYMENTS.put(change, { ...payment, offset, offsetAt: dayText() })
}

/** So much of what prepayments had covered is theirs again, first of those for the same order. */
export async function giveBackOffset(change: InCompany, payment: Payment, amt: number): Promise<Payment> {
  if (amt <= 0) return payment
  const all = await PREPAYMENTS.all(change, { of: payment.supId })
  const isOwn = isFor(payment)
  // A refund is one below 0, and the prepayment that it pays back counts it among what was used.
  const drawnFrom = ({ no, used, refunds }: Prepayment) =>
    refunds ? 0 : round(used + sum(all, (each) => (each.refunds === no ? each.amt : 0)))
  const inTurn = [...all.filter(isOwn), ...all.filter((other) => !isOwn(other))]
  const back = takenInTurn(amt, inTurn.map(drawnFrom))
  for (const [at, each] of inTurn.entries())
    if (back[at]) await PREPAYMENTS.put(change, { ...each, used: round(each.used - back[at]) })
  const date = await dayInBooks(change, payment.offsetAt ?? dayText())
  const summary = `撤回${offsetText(payment)}`
  await postOffset(change, { amount: -amt, date, summary, party: payee(payment) })
  return { ...payment, offset: round(payment.offset - amt) }
}

/** What was paid for goods that the company doesn't keep is there for the supplier's next bill. */
export async function keepCredit(
  change: Acting,
  { no: po, supId, sup }: Order,
  amt: number,
  { summary, ...why }: Pick<Prepayment, 'way' | 'serial' | 'memo' | 'invoice'> & { summary: string },
) {
  const no = await PREPAYMENTS.newKey(change, monthly('PRE'))
  const by = change.session.name
  await PREPAYMENTS.put(change, { no, supId, sup, po, date: dayText(), amt, used: 0, by, ...why, proof: [] })
  await postOffset(change, { amount: -amt, summary, party: payee({ supId, sup }) })
}

const offsetText = ({ no, sup }: Pick<Payment, 'no' | 'sup'>) => `预付款冲抵 ${no} ${sup}`
