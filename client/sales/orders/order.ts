/** One sales order: its product, its progress, and what was spent on it. */
import { DISPATCHING } from '../../../api/production/duties'
import { stateOf } from '../../../api/approval/documents/record'
import type { DataOf } from '../../../api/contract'
import { roundedYuan } from '../../../api/money'
import type { OrderExpense, SalesOrder } from '../../../api/sales/orders/orders'
import { ORDER_STATES } from '../../../api/sales/orders/states'
import { shortTime } from '../../../api/times'
import { statusTag } from '../../approval/documents/centre/items'
import { html, actionBar, button, decision, card, dotted, panel, empty, facts, spread } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { dueDay } from '../../kit/due-day'
import { barRow, timeline } from '../../kit/records'
import { table } from '../../kit/table'
import { inTrade } from '../../shell/words/industry-words'
import { bringIntoSight } from '../../shell/routing/in-sight'
import { may, state } from '../../shell/session/user'
import { rowOf } from '../../shell/requests/mirrors'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { deliverOrder } from './chain/delivery'
import { amountOf, isMade, money, nextOf, orderTag } from './tables'

/**
 * A step not reached yet has the empty string as its state and gets no colour of its own.
 */
const STEP_COLOURS = { done: 'green', cur: 'blue', '': undefined } as const

export async function openOrder(id: string) {
  // The three requests depend only on the id, so they are awaited together. The id is encoded
  // because it becomes part of a query string.
  const [order, expenses, { made, work, listed }] = await ready(
    [],
    rowOf('orders', id),
    apiGet(`/sales/expenses?order=${encodeURIComponent(id)}`),
    apiGet(`/sales/made?order=${encodeURIComponent(id)}`),
  )
  // This stands before the check for a missing order, hence the leading `order &&`. A closed order
  // gets no next steps.
  const next = order && ORDER_STATES[order.st].open && nextSteps(order, work, listed)
  const back = backTo('返回订单列表', 'vErp', { vSales: '返回成品销售', vCustomerDetail: '返回客户详情' })
  if (!order) return drawPage({ back, title: '订单详情' }, empty('订单不存在'))
  const { del, st, cus, amount, prod, qty, size, paper, proc, pg, tl, note } = order
  const isOpen = !!ORDER_STATES[st].open
  // The larger of the recorded progress and the share made counts. With `pg` 60 and `made` 80 the
  // page says 80%, and a second bar shows the 60% already in stock; when they are equal, that bar
  // is left out.
  const progress = Math.max(pg, made)
  const reached = tl.filter(([, , reached]) => reached === 'done')
  // Closed with steps undone means that the order ended early. With 3 of 5 steps done, the
  // timeline shows those 3 and then the order's state in grey. A closed order with every step done
  // keeps its ordinary timeline.
  const isCutShort = !isOpen && reached.length < tl.length
  const steps: Parameters<typeof timeline>[0] = (isCutShort ? reached : tl).map(([title, time, reached]) => {
    // The shipping step is recognised by its title, so renaming it in the data would lose the note
    // of what was sent.
    const text = dotted(shortTime(time), title === '发货' && listed?.sent)
    return { title, text, colour: STEP_COLOURS[reached] }
  })
  return drawPage(
    { back, title: '订单详情', tools: orderTag(order) },
    isCutShort && card(`订单${st}`, html`<p class="note">不再生产和发货</p>`),
    html`<div class="two">
      ${panel(facts(['订单号', id], ['交期', dueDay(del, isOpen)], ['客户', cus], ['订单金额', money(amount)]))}
      ${card('产品与工艺', facts(['产品', prod], ['数量', qty], ['成品尺寸', size], [inTrade('用纸', '用料'), paper], ['工艺', proc]))}
    </div>`,
    card(`生产进度 ${progress}%`, [
      barRow('总进度', progress, 100, isCutShort ? 'gray' : 'blue', `${progress}%`),
      progress > pg && barRow('其中已入库', pg, 100, 'green', `${pg}%`),
      timeline(isCutShort ? [...steps, { title: st, colour: 'gray' }] : steps),
    ]),
    card('该订单已报销费用（成本核算）', spentOn(order, expenses)),
    card('备注', html`<p class="lines">${note || '—'}</p>`),
    state.role === 'staff'
      ? !next && card('提示', html`<p class="note">当前角色无订单审核权限，仅可查看。</p>`)
      : card('订单操作', orderActions(order)),
    next && actionBar(next),
  )
}

type Made = DataOf<'GET /sales/made'>

/** What is made goes to the customer, and the rest is still to be made. */
function nextSteps(order: SalesOrder, work: Made['work'], listed: Made['listed']) {
  // Goods can go out before the whole order is made: it is enough that the chain entry's next step
  // is `send`. Either way the user needs `chain.edit`.
  const isToSend = (isMade(order) || (listed && nextOf(listed) === 'send')) && may('chain.edit')
  // With nothing to send the making button is the main one. An order that is fully made gives
  // `false`, and so no action bar.
  if (!isToSend) return !isMade(order) && toMake(order, work, 'main')
  // Goods ready to leave come before billing: the text turns to settling only when something is
  // unbilled and nothing is ready. Both texts lead through `send`, which tests `ready` again.
  const text = listed?.unbilled && !listed.ready ? '🧾 去结算' : '🚚 去发货'
  // A partly made order keeps its making button beside this one, but without the main look.
  return [!isMade(order) && toMake(order, work, ''), button(text, () => send(order.id, listed), 'main')]
}

/** Whoever dispatches the work leads on to it, and whoever only sells hands it over in the chain. */
function toMake({ id, st, unmade }: SalesOrder, work: Made['work'], look: '' | 'main') {
  const isOurs = work === 'production'
  // `show` is handed over without awaiting it here, together with the id of the order to be found
  // on the screen it opens.
  const toWork = () => bringIntoSight(isOurs ? show('vWorkOrders') : show('vChain', 'wo'), id)
  if (!may(DISPATCHING)) {
    // Someone without the dispatching right is led on only within the chain, and only if the order
    // says what is unmade.
    if (isOurs || unmade === undefined || !may('chain.edit')) return false
    const toOrder = () => bringIntoSight(show('vChain', 'so'), id)
    return work ? button('🏭 去领料、完工', toWork, look) : button('🏭 去转生产', toOrder, look)
  }
  const before = { quote: ['🧮 去报价', to('vQuote')], materials: ['📦 去备料', to('vMRP')] } as const
  const { awaits } = ORDER_STATES[st]
  // Existing work goes first, then what the order's state waits for. If neither applies, the empty
  // array leaves both names undefined, and dispatching is the only button below.
  const [text, act] = work
    ? [isOurs ? '🏭 去领料、报工、入库' : '🏭 去领料、完工', toWork]
    : awaits
      ? before[awaits]
      : []
  const dispatch = (look: '' | 'main') => button('📋 派工安排生产', () => show('vDispatch', id), look)
  if (!text || !act) return dispatch(look)
  // Work already in the chain leaves no dispatch button. Otherwise dispatching stands beside the
  // more pressing step, in a plain look.
  return [work !== 'chain' && dispatch(''), button(text, act, look)]
}

/** What can't leave yet says so in the list, beside what is due before. */
const send = (id: string, listed: Made['listed']) =>
  listed?.ready ? deliverOrder(listed) : bringIntoSight(show('vChain', 'so'), id)

function spentOn(order: SalesOrder, expenses: OrderExpense[]) {
  if (!expenses.length) {
    const hint = html`<p class="note">费用报销时在「关联订单/项目」选择本订单后，会自动统计到这里</p>
      ${button('费用报销', to('vNewDocForm', 'claim'), 'small')}`
    return empty('该订单暂无关联费用报销', hint)
  }
  // The total takes in expenses of every state, including those refused.
  const total = amountOf(expenses)
  // Only passed expenses count here, and the line below calls the remainder pending or refused. Of
  // 1000 in all with 600 passed, it shows 400.
  const approved = amountOf(expenses.filter(({ st }) => stateOf(st).passed))
  return [
    table(
      expenses,
      [
        ['单号', ({ no }) => no],
        ['报销人', ({ by }) => by, 'name'],
        ['类型', ({ kind }) => kind],
        ['金额', ({ amount }) => html`<b>${roundedYuan(amount)}</b>`, 'sum'],
        ['状态', ({ st }) => statusTag(st)],
      ],
      { total: ['合计', '', '', roundedYuan(total), ''] },
    ),
    spread(
      `其中已通过：${roundedYuan(approved)}`,
      `审批中/驳回：${roundedYuan(total - approved)}`,
      `订单金额：${money(order.amount)}`,
    ),
  ]
}

/**
 * Both actions are pairs of text and handler, so the same two serve either as a decision or as
 * plain buttons.
 */
function orderActions({ st }: SalesOrder) {
  // An order has no review of its own, so only the demonstration shows these two.
  const reject = ['驳回改价', () => say('演示：已驳回，退回销售改价')] as const
  const pass = ['审核通过', () => say('演示：已通过审核')] as const
  // The form of a decision is kept for states marked `unaudited`; in other states the same two
  // appear as ordinary buttons.
  const review = ORDER_STATES[st].unaudited ? decision(reject, pass) : [button(...reject), button(...pass)]
  return html`<div class="buttons">
    ${isDemoCompany() && review} ${button('重新报价', () => show('vQuote'))}
  </div>`
}
