/** Orders and payments as the sales screens list them. */
import { roundedYuan, sum, typedNumber, yuan } from '../../../api/money'
import type { ListedOrder } from '../../../api/sales/orders/chain'
import type { Receipted } from '../../../api/sales/orders/desk'
import type { SalesOrder } from '../../../api/sales/orders/orders'
import { marketOf, PAY_WAYS } from '../../../api/sales/orders/rules'
import { RECEIVING } from '../../../api/sales/orders/duties'
import { html, button, link, links, empty, toast, twoLines } from '../../kit/page'
import { ask, askText, say } from '../../kit/dialogs'
import { dueDay } from '../../kit/due-day'
import { tag } from '../../kit/records'
import { askRefund } from '../../kit/refund'
import { table } from '../../kit/table'
import { may, whyNot } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { redraw, show, to } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { ORDER_STATES, SO, SO_STATES } from '../../../api/sales/orders/states'
import { shortDay } from '../../../api/times'

/**
 * A record without an amount counts as 0; one `undefined` would turn a total into NaN.
 */
export const amountOf = (records: readonly { amount?: number }[]) => sum(records, ({ amount = 0 }) => amount)

/**
 * Only a missing amount becomes a dash. An amount of 0 is still shown as money.
 */
export const money = (amount?: number) => (amount === undefined ? '—' : roundedYuan(amount))

/**
 * `split` gives at least one part, so the `!` holds: a name without a space comes back whole, and
 * an empty one stays empty.
 */
export const firstWord = (name: string) => name.split(' ')[0]!

/** All of it is made, and waits to be sent. */
export const isMade = ({ st, pg, unmade = 100 - pg }: Pick<SalesOrder, 'st' | 'pg' | 'unmade'>) =>
  !!ORDER_STATES[st].open && unmade <= 0

/**
 * What is highlighted for an order of the chain, wherever it is shown: what is there leaves before the rest is made, and what was
 * spoilt is made again after the others.
 */
export const nextOf = ({
  ready,
  unbilled,
  stocked,
  makeable,
  making,
}: Pick<ListedOrder, 'ready' | 'unbilled' | 'stocked' | 'makeable' | 'making'>) =>
  ready || unbilled || (stocked && may('erp.edit')) ? 'send' : makeable && !making ? 'make' : 'work'

/** An order of the chain bears the chain's own word for how far it is, on every screen. */
export function orderTag(order: Pick<SalesOrder, 'st' | 'pg' | 'unmade'>) {
  const { st, unmade } = order
  // This comes before the lookup by `st`, because being made depends on what is left as well. An
  // open order with `pg` 100 and no `unmade` has 100 - 100 = 0 left and gets this tag.
  if (isMade(order)) return tag(SO_STATES[SO.made].name, SO_STATES[SO.made].tone)
  // An order without `unmade` isn't looked up among the chain's states: it shows `st` itself, in
  // the tone from ORDER_STATES. The same happens when no chain state has this `st`.
  const chained = unmade === undefined ? undefined : Object.values(SO_STATES).find((each) => each.st === st)
  return tag(chained?.name ?? st, (chained ?? ORDER_STATES[st]).tone)
}

/**
 * A function and not a constant, so that the user's rights are asked each time a table is drawn.
 */
const noOrders = () =>
  may('chain.edit')
    ? empty('暂无订单', button('＋ 新建销售订单', to('vChain', 'so'), 'small main'))
    : `暂无订单。不能新建销售订单，${whyNot('chain.edit')}`

/** Without `withCustomer`, for one customer's own page. */
export function orderTable(orders: readonly SalesOrder[], withCustomer = true) {
  return table(
    orders,
    [
      ['订单号', ({ id }) => id],
      withCustomer
        ? ['客户 / 产品', ({ cus, prod }) => twoLines(marketOf(cus) || '—', prod), 'name']
        : ['产品', ({ prod }) => prod, 'name'],
      ['金额', ({ amount }) => money(amount), 'sum'],
      ['交期', ({ del, st }) => dueDay(del, !!ORDER_STATES[st].open)],
      ['状态', orderTag],
    ],
    { open: ({ id }) => show('openOrder', id), none: withCustomer ? noOrders() : '暂无订单' },
  )
}

type Paid = Receipted & { cus?: string }

/**
 * `next` is handed down to the row actions and runs after a change; by default it redraws the
 * screen. Users without the RECEIVING right get no column of actions.
 */
export function paymentTable(payments: readonly Paid[], withCustomer = true, next: () => unknown = redraw) {
  const customer = ['客户', ({ cus }: Paid) => cus, 'name'] as const
  return table(
    payments,
    [
      ['单号', ({ no }) => no],
      ...(withCustomer ? [customer] : []),
      ['金额', ({ amount }) => roundedYuan(amount), 'sum'],
      ['方式', ({ way }) => way],
      [withCustomer ? '日期' : '时间', ({ at }) => shortDay(at)],
      ['说明', ({ note }) => note],
      ...(may(RECEIVING) ? [['操作', (payment: Paid) => waysBack(payment, next), 'acts'] as const] : []),
    ],
    { key: ({ no }) => no, none: '暂无回款' },
  )
}

/**
 * An `advance` or `goesBack` that is 0 or missing hides its link. Undoing is offered on every row.
 */
const waysBack = (payment: Paid, next: () => unknown) =>
  links(
    !!payment.advance && link('退款', () => refund(payment, next)),
    !!payment.goesBack && link('不退，抵货款', () => keep(payment, next)),
    link('撤销', () => takeBack(payment, next)),
  )

const keep = ({ no }: Paid, next: () => unknown) =>
  saved(apiPost('/sales/payment/keep', { no }), { done: `${no} 留作货款`, next })

/** The customer gets back what no receivable has taken. */
function refund({ no, advance = 0, goesBack = advance, cus = '' }: Paid, next: () => unknown) {
  const text = `${no} ${cus} 多收 ${yuan(advance)}，可以全部或部分退给客户。不退的，会抵客户下一笔货款`
  // The dialog gets `goesBack`, or the whole advance where that is missing: with an advance of 300
  // and no `goesBack`, it gets 300. `seen` sends along the advance that the user had in view when
  // deciding.
  askRefund(html`<p class="note">${text}</p>`, goesBack, PAY_WAYS, ({ amount, way }, box) =>
    saved(apiPost('/sales/payment/refund', { no, amount, way, seen: { advance } }), {
      done: `已登记退款 ${yuan(amount)}`,
      next,
      // The box was filled from the advance as it stood when opened, so a refusal leaves it before
      // `next` runs.
      refused: () => (box.leave(), next()),
    }),
  )
}

/**
 * A negative amount is a refund and takes another path: -200 goes to `correctRefund`, which asks
 * for the true sum instead of a plain yes or no.
 */
async function takeBack({ no, amount, cus = '' }: Paid, next: () => unknown) {
  if (amount < 0) return correctRefund({ no, amount, cus }, next)
  const what = `${no} ${cus} ${roundedYuan(amount)}`
  if (await ask(`撤销回款 ${what}？\n用于登记有误、款项并未到账：它结清的应收会重新待收，凭证同时冲回`))
    await saved(apiPost('/sales/payment/undo', { no }), { done: `已撤销回款 ${no}`, next })
}

async function correctRefund(
  { no, amount, cus = '' }: Pick<Paid, 'no' | 'amount' | 'cus'>,
  next: () => unknown,
) {
  const text = `退款 ${no} ${cus} ${yuan(-amount)}\n实际退了多少元？没有退的，留空`
  const answer = await askText(text, String(-amount))
  // `null` ends here with nothing sent. An empty answer is different: it goes on and counts as 0,
  // meaning that nothing was paid back.
  if (answer === null) return
  const paidBack = answer.trim() ? typedNumber(answer) : 0
  // Written as a negation so that NaN is turned away along with negative numbers; `paidBack < 0`
  // would let NaN through.
  if (!(paidBack >= 0)) return say('请输入有效金额')
  if (paidBack === -amount) return toast('没有变化', false)
  const done = paidBack ? `已更正为 ${yuan(paidBack)}` : `已撤销退款 ${no}`
  // For a refund of -200, the answer 150 sends `paidBack` 150, and 200 has already ended above as
  // no change. An empty answer or 0 sends `undefined`, which leaves `no` alone to say that the
  // whole refund is undone.
  await saved(apiPost('/sales/payment/undo', { no, paidBack: paidBack || undefined }), { done, next })
}
