/** Money paid ahead to a supplier, and its offset against a payment order. */
import { yuan } from '../../../api/money'
import { cashOf, offsetFault, prepaymentFault } from '../../../api/purchasing/hub/faults'
import { PREPAY_WAYS, REFUND_WAYS, USUAL_BUDGET_ITEM } from '../../../api/purchasing/hub/choices'
import { balanceOf } from '../../../api/purchasing/hub/figures'
import type { Prepayment } from '../../../api/purchasing/hub/records'
import { dayText } from '../../../api/times'
import { button, facts, notes, sideBySide, dotted } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { askRefund } from '../../kit/refund'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { hint } from '../texts'
import { loadPayment } from './payments'
import { evidence, formSheet, sendUnless, serialField } from './forms-and-figures'
import { loadPrepaid, prepaidOf, showHub } from './records'

/** Opens over the tab of prepayments, which has loaded `prepaidOf`: the request names how many of them the user could see there. */
export async function prepaymentForm(chosenSupplier?: string, chosenOrder?: string) {
  // The orders supply the suppliers to choose from and the archive supplies their current names.
  // The form needs both, so it does not open if either is lacking.
  const [orders, archive] = await Promise.all([
    loaded(apiGet('/pur/po/numbers')),
    loaded(apiGet('/pur/po/suppliers')),
  ])
  if (!orders || !archive) return
  const names = new Map(archive.map(({ id, name }) => [id, name]))
  // One choice for each supplier that has orders: the Map keeps a single entry per id. Two orders
  // of supplier A and one of B give two choices. The archive's name goes before the one written on
  // the order, and orders without a supplier id are dropped.
  const suppliers = [...new Map(orders.map(({ supId, sup }) => [supId, names.get(supId) ?? sup]))].filter(
    ([id]) => id,
  )
  // Callers may preselect a supplier or an order; otherwise the first supplier stands and no order
  // is linked. With no suppliers at all the value is undefined, and the required field is left for
  // the user to fill.
  const entry = form({
    supId: field.select('供应商', suppliers, { value: chosenSupplier ?? suppliers[0]?.[0], required: true }),
    po: field.select(
      '关联采购单（可选）',
      orders.map(({ no, sup }) => [no, dotted(no, sup)] as const),
      { value: chosenOrder, none: '— 不关联 —' },
    ),
    amt: field.amount('预付金额', { hint: '0.00', required: true }),
    date: field.date('付款日期', { value: dayText(), required: true }),
    way: field.select('付款方式', PREPAY_WAYS, { value: '银行转账', none: false }),
    budgetItem: field.select('预算科目', [USUAL_BUDGET_ITEM, '设备维修', '办公费用'], {
      value: USUAL_BUDGET_ITEM,
      none: false,
    }),
    serial: serialField(),
    memo: field.text('预付说明', { hint: '如：合同约定预付 40%', max: 200 }),
    proof: evidence('打款凭证截图', '预付款为资金支出，必须上传银行回单/转账截图（1-3 张）'),
  })

  const save = () => {
    // The draft can lack fields the user has emptied, so each one that the request needs gets a
    // plain default and `prepaymentFault` judges the result.
    const { supId = '', po = '', amt = 0, way = '银行转账', budgetItem = '', ...others } = entry.draft
    // Counted at the moment of saving for the supplier then chosen. A refusal reloads the sums, so
    // the next attempt sends the up-to-date count.
    const seen = { prepayments: prepaidOf(supId).count }
    const prepayment = { ...others, supId, seen, po, amt, way, budgetItem }
    return sendUnless(prepaymentFault(prepayment), entry, () =>
      saved(apiPost('/pur/prepay/save', prepayment), {
        done: ({ sup }) => `预付款已登记 ${yuan(amt)}（${sup}）`,
        next: () => showHub('预付款'),
        refused: loadPrepaid,
      }),
    )
  }

  formSheet(
    '登记供应商预付款',
    () => [
      hint('预付款可在后续付款时冲抵货款'),
      entry.fields('supId', 'po'),
      sideBySide(entry.fields('amt', 'date', 'way', 'budgetItem')),
      entry.fields('serial', 'memo', 'proof'),
    ],
    () => button('确认预付', save, 'main'),
  )
}

/** The supplier pays back what no payment has drawn. */
export function refundForm(prepayment: Prepayment) {
  const { no, sup } = prepayment
  // Taken once, when the form opens, and used for the note, for `askRefund` and for `seen`, so the
  // user and the server are told the same figure.
  const balance = balanceOf(prepayment)
  const note = hint(`${sup} 退回 ${no} 的余额 ${yuan(balance)} 或其中一部分。没有退的，会冲抵下一笔货款`)
  askRefund(note, balance, REFUND_WAYS, ({ amount: amt, way }, box) =>
    saved(apiPost('/pur/prepay/refund', { no, amt, way, seen: { balance } }), {
      done: `已登记供应商退款 ${yuan(amt)}`,
      next: () => (box.close(), showHub('预付款')),
      // A refusal leads back to the tab as well, because the balance held here is not refreshed.
      // The user starts again from the row with its new figure.
      refused: () => (box.leave(), showHub('预付款')),
    }),
  )
}

/** It was entered by mistake. */
export async function takeBackPrepayment({ no, sup, amt, refunds }: Prepayment) {
  // A refund is stored as an entry with a negative amount, so its sign is turned for the text: an
  // amount of -500 reads as 500. Taking back a refund restores the balance, while taking back a
  // prepayment says the money was never paid.
  const why = refunds ? `${sup} 并未退回 ${yuan(-amt)}：余额恢复` : `并未付给 ${sup} ${yuan(amt)}`
  if (await ask(`撤回 ${no}？\n用于登记有误、${why}，凭证同时冲回`))
    await saved(apiPost('/pur/prepay/undo', { no }), {
      done: `已撤回 ${no}`,
      next: () => showHub('预付款'),
    })
}

/**
 * Draws on a supplier's prepaid balance to lower the cash due on a payment order. It loads the
 * payment and the balances itself, so it can be opened from anywhere.
 */
export async function offsetForm(no: string) {
  // Waits for both requests but passes on only the payment's reply, as the balances go to the
  // store behind `prepaidOf`. If the balances fail to load, those from before stay in use, or 0 if
  // there are none.
  const load = () => Promise.all([here(loadPayment(no)), loadPrepaid()]).then(([reply]) => reply)
  const payment = await loaded(load())
  if (!payment) return
  // Read anew at each use, since a refused request reloads the sums while the form is open.
  const balance = () => prepaidOf(payment.supId).balance
  // Suggests the most that can be offset: the smaller of the balance and the cash still due, never
  // below 0. A balance of 800 against 500 due gives 500; a balance of 300 gives 300.
  const entry = form({
    amt: field.amount('本次冲抵金额', { value: Math.max(0, Math.min(balance(), cashOf(payment))) }),
  })

  const save = () => {
    const { amt = 0 } = entry.draft
    // Checked against the payment and balance as last loaded, not as they were when the sheet
    // opened.
    return sendUnless(offsetFault(payment, balance(), amt), entry, () =>
      saved(apiPost('/pur/pay/offset', { no, seen: { offset: payment.offset, amt: payment.amt }, amt }), {
        done: (after) => `已冲抵 ${yuan(amt)}，实付 ${yuan(cashOf(after))}`,
        next: () => showHub('付款单'),
        // Updates the payment in place, so both the sheet and the next request's `seen` use the
        // new state. The amount typed is left alone.
        refused: async () => Object.assign(payment, (await load()).data),
      }),
    )
  }

  formSheet(
    '预付款冲抵货款',
    () => [
      hint(dotted(no, payment.sup || '—')),
      facts(['付款单金额', yuan(payment.amt)], ['该供应商可用预付款余额', toned(yuan(balance()), 'blue')]),
      hint(payment.offset > 0 && `已冲抵 ${yuan(payment.offset)}`),
      entry.fields(),
      notes('冲抵金额不能超过预付款余额，也不能超过付款单金额', '冲抵后实付金额 = 付款单金额 − 冲抵金额'),
    ],
    () => button('确认冲抵', save, 'main'),
  )
}
