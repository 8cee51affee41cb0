/** What customers owe: totals, ageing, and the most urgent receivables. */
import { RECEIVING } from '../../../api/sales/orders/duties'
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { DataOf } from '../../../api/contract'
import { saysSame } from '../../../api/edits'
import { groupBy } from '../../../api/groups'
import { percent, roundedYuan, sum, yuan } from '../../../api/money'
import type { Receipted, Unbilled } from '../../../api/sales/orders/desk'
import type { ListedReceivable } from '../../../api/sales/orders/receivables'
import { PAY_WAYS, WRITTEN_OFF } from '../../../api/sales/orders/rules'
import { shortDay, thisMonth } from '../../../api/times'
import { html, actions, adding, button, card, spread, dotted, twoLines } from '../../kit/page'
import { ymd } from '../../kit/dates'
import { ask, sheet } from '../../kit/dialogs'
import { seenOf } from '../../kit/edits'
import { kpi, kpis, progress, rateText, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, here, redraw, show, to } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { loadDirectory } from '../customers/records'
import { paymentTable } from './tables'
import { reachHere } from '../../shell/requests/reach'

/**
 * Matched to the ageing buckets by position, so the order here has to follow the order of the
 * answer. A bucket past the sixth turns grey.
 */
const BUCKET_COLOURS = ['#16a34a', '#d97706', '#f59e0b', '#f97316', '#ea580c', '#dc2626'] as const

/** `first` is how many of the most urgent ones it begins with. */
export function vAR(first = 30) {
  // The number of rows to ask for. `load` reads it for the request, and `content` compares the
  // list with it: 30 rows for 30 asked may mean more, 12 can't.
  const shown = reachHere(first)
  return service({
    head: { back: backTo('返回费控中心', 'vCost'), title: '💰 应收账款', sub: '账龄分析 · 信用额度 · 回款' },
    // The answers come back in the order of these three requests, and `content` takes them apart
    // by position.
    load: () =>
      together(apiGet(`/ar/list?most=${shown.newest}`), apiGet('/ar/aging'), apiGet('/fin/unbilled')),
    // Inside this function `sum` is the totals of the answer and hides the imported adding
    // function of that name.
    content: ([{ list, sum, advance, refunds }, { buckets }, unbilled]) => [
      kpis(
        kpi('应收余额', roundedYuan(sum.bal), '', `${sum.count} 笔`),
        kpi(
          '已回款',
          roundedYuan(sum.received),
          '',
          advance ? `累计，另预收 ${roundedYuan(advance)}` : '累计',
        ),
        kpi('逾期金额', roundedYuan(sum.overdue), '', `${sum.overdue_cnt} 笔`, sum.overdue ? 'dn' : ''),
        kpi('回款率', rateText(percent(sum.received, sum.total), sum.total), '', '已收/总额'),
      ),
      may(BOOKKEEPING) && adding('+ 应收单', editReceivable),
      actions(
        may(RECEIVING) && button('回款登记', to('vPayNew')),
        may('crm.view') && button('客户信用', to('vCRM', 'credit')),
      ),
      refunds.length > 0 && card('订单已结，待退给客户的预收款', paymentTable(refunds)),
      unbilled.length > 0 &&
        card('已发货，还没有登记应收', rows([...groupBy(unbilled, ({ cus }) => cus).values()], unbilledRow)),
      card('账龄分布', buckets.map(bucketBar)),
      list.length > 0 &&
        card('应收明细', [rows(list, receivableRow), shown.more('更多应收', list.length >= shown.newest)]),
    ],
  })
}

function bucketBar({ name, cnt, amt, pct }: DataOf<'GET /ar/aging'>['buckets'][number], at: number) {
  const colour = BUCKET_COLOURS[at] ?? 'gray'
  return html`<div>
    ${spread(`${name} (${cnt})`, tinted(roundedYuan(amt), colour))}${progress(pct, 100, colour)}
  </div>`
}

/** All that a customer has got is billed at once, unless somebody chooses otherwise. */
function unbilledRow(goods: Unbilled[]) {
  // A group exists only because some shipment is in it, so there is a first one. Its party and
  // name stand for the whole group.
  const [{ party, cus: customer }] = goods as [Unbilled]
  const amount = sum(goods, (each) => each.amount)
  const sent = goods.map(({ no }) => no)
  // They were sold on the day on which they left.
  const bill_date = goods
    .map(({ at }) => at)
    .toSorted()
    .at(-1)
  // Passing `sent` turns off the proposals in `editReceivable`, so all these goods stay chosen
  // even if the amount is changed. The bill takes the latest shipping day; sorting as text finds
  // it because the dates begin with the year.
  const bill = () => editReceivable(undefined, { customer, amount, sent, bill_date })
  return row({
    key: party,
    title: customer,
    text: goods.map(shipmentText),
    end: roundedYuan(amount),
    buttons: may(BOOKKEEPING) && button('登记应收', bill, 'small main'),
  })
}

const shipmentText = ({ no, item, qty, at, amount }: Unbilled) =>
  `${no} ${item} ${qty}（${shortDay(at)}，${roundedYuan(amount)}）`

function receivableRow(receivable: ListedReceivable) {
  const { id, label, order_no, amount, bill_date, due_date, bal, sent, overdue, overdue_days } = receivable
  // The right-hand side has three cases: overdue in red with its days, an open balance alone, and
  // a balance of 0 marked as settled.
  return row({
    key: [id, order_no],
    title: label || '—',
    text: [
      dotted(order_no, `到期 ${due_date || '—'}`),
      // An order may have several, of which one is to be lowered when its goods come back.
      dotted(bill_date && `${shortDay(bill_date)} 开单`, sent.join('、'), `应收 ${yuan(amount)}`),
    ],
    end: overdue
      ? twoLines(html`<b>${tinted(roundedYuan(bal), 'red')}</b>`, tinted(`逾期 ${overdue_days} 天`, 'red'))
      : twoLines(html`<b>${roundedYuan(bal)}</b>`, bal ? '' : '已结清'),
    buttons: may(BOOKKEEPING) && [
      bal > 0 && button('收款', () => receivePayment(receivable), 'small main'),
      button('编辑', () => editReceivable(receivable), 'small'),
    ],
  })
}

/** The whole balance came into the bank today, unless somebody says otherwise. */
function receivePayment(receivable: ListedReceivable) {
  const { id, bal } = receivable
  // The balance is only a proposal. A smaller payment may be typed, but it must be above 0.
  const entry = form({
    amount: field.amount('收款金额', { value: bal, required: true, above: 0 }),
    way: field.select('收款账户', [...PAY_WAYS, WRITTEN_OFF], { value: '银行转账', none: false }),
    at: field.date('收款日期', { value: ymd(), required: true }),
  })
  // `amount` is taken out of the other values because it is sent as text. `seen` tells the server
  // which `back` the user had before them.
  entry.sheet(`收款金额（应收余额 ${roundedYuan(bal)}）`, '确认', ({ amount, ...values }, box) =>
    saved(
      apiPost('/ar/receive', { id, amount: String(amount), ...values, seen: seenOf(receivable, 'back') }),
      {
        // Status 2 means that the bill is settled; any other answer names the amount just
        // received.
        done: ({ status }) => (status === 2 ? '已结清' : `已收款 ${yuan(amount)}`),
        failed: '收款失败',
        // The page then shows the new balance, and the next tap begins with it.
        refused: () => (box.leave(), redraw()),
      },
    ),
  )
}

/** Enters what nobody has billed yet; `known` fills its form in as far as the calling screen can. */
export const billFor = (known: Partial<ListedReceivable>) =>
  editReceivable(undefined, known, () => show('vAR'))

/**
 * Serves three uses: `held` edits a bill, `known` alone starts a new one partly filled in, and
 * neither gives an empty form. An edited bill is its own `known`. `after` runs once the sheet has
 * closed, by default to redraw the page.
 */
async function editReceivable(
  held?: ListedReceivable,
  known: Partial<ListedReceivable> = held ?? {},
  after: () => unknown = redraw,
) {
  // The sheet opens at once; its suggestions follow.
  let names: string[] = []
  // These variables start empty and are filled when the answers arrive. The form reads them
  // through functions, so assigning them is enough.
  let receipts: Receipted[] = []
  let goods: Unbilled[] = []
  let proposed: string[] = []
  // Compares the trimmed text of the draft, so a stray space around the customer's name doesn't
  // hide the goods.
  const isTheirs = ({ cus }: Unbilled): boolean => cus === entry.draft.customer?.trim()
  // Shipments already chosen stay on offer when the customer's name is changed; otherwise they
  // would be chosen without being visible.
  const offered = (): Unbilled[] =>
    goods.filter((each) => isTheirs(each) || entry.draft.sent.includes(each.no))
  /** Proposes what is worth just the amount, first the shipment that is named, until somebody chooses otherwise. */
  function propose({ sent, amount, order_no }: { sent: string[]; amount?: number; order_no?: string }) {
    // Stops in two cases: the caller has fixed the shipments, where even an empty list counts, or
    // the ticked ones differ from the last proposal, which means that the user has stepped in.
    if (known.sent || !saysSame(sent, proposed)) return
    const own = goods.filter(isTheirs)
    // Tried in this order: the shipment named in the order number field, all the customer's goods,
    // then each alone. For goods of 300 and 700, an amount of 1000 takes both, 700 the second, and
    // 800 none.
    const ways = [own.filter(({ no }) => no === order_no), own, ...own.map((each) => [each])]
    // Without a match the proposal becomes empty, which also withdraws an earlier one that no
    // longer fits.
    proposed = (ways.find((way) => sum(way, (each) => each.amount) === amount) ?? []).map(({ no }) => no)
    // The form calls `propose` on its changes, so it is written to only when the proposal really
    // differs.
    if (!saysSame(sent, proposed)) entry.set({ sent: proposed })
  }
  // Compares year and month as text: `2026-01-31` becomes `2026-01`, which sorts before any later
  // month. A new bill, a typed one or one without a date is never late.
  const isLate = held && !held.typed && held.bill_date && held.bill_date.slice(0, 7) < thisMonth()
  const entry = form(
    {
      customer: field.text('客户', {
        value: known.customer,
        required: true,
        max: 100,
        // A function, because the names arrive after the form has been built.
        suggest: () => names,
      }),
      amount: field.amount('应收金额', { value: known.amount, required: true, above: 0 }),
      difference: field.one(
        '差额记在',
        [
          ...(held?.returned ? [['returned', `退货当天（退回 ${held.returned}）`] as const] : []),
          ['billed', '开单当月（录错了，更正）'],
          ['today', '今天（后来商定的折让）'],
        ],
        {
          value: held?.returned ? 'returned' : undefined,
          required: true,
          // Asks only when an existing bill's amount has changed, and only if the bill is of an
          // earlier month or some of its goods came back. `entry` is still being built at this
          // point, so it may be read only inside the function.
          when: (): boolean => !!(isLate || held?.returned) && entry.draft.amount !== held?.amount,
        },
      ),
      sent: field.many('对应的发货', () => offered().map((each) => [each.no, shipmentText(each)] as const), {
        value: known.sent,
        // Shown for new bills and typed ones, provided that there is something to choose. With
        // `typed` false the field stays away.
        when: (): boolean => held?.typed !== false && offered().length > 0,
        note: '安装费等另外的款项，请不要选发货',
      }),
      received: field.number('已收', { value: held?.received ?? 0, min: 0 }),
      order_no: field.text('单据号', { value: known.order_no, max: 40 }),
      invoice_no: field.text('发票号', { value: held?.invoice_no, max: 40 }),
      bill_date: field.date('开单日', { value: known.bill_date }),
      due_date: field.date('到期日', { value: held?.due_date }),
    },
    propose,
  )
  // Read at the moment of saving. If the received amount was emptied, 0 is sent in its place.
  const body = () =>
    entry.body(held && { id: held.id }, ({ received = 0, ...values }) => ({ ...values, received }))
  sheet(held ? '编辑应收' : '新增应收', (box) => {
    // Shared by saving, deleting and the table of receipts, so each of them closes the sheet
    // before the caller's page is brought up to date.
    const next = () => (box.close(), after())
    async function deleteReceivable(id: number) {
      if (await ask('删除这笔应收？')) await saved(apiPost('/ar/del', { id }), { done: '已删除', next })
    }
    return entry.view(
      '保存',
      () =>
        saved(apiPost('/ar/save', body()), {
          // The message has up to two lines. The second appears only if the order has been
          // invoiced, and filtering keeps out an empty line otherwise.
          done: ({ vno, invoiced }) =>
            [
              vno ? `已保存，收入已随之调整（${vno}）` : '已保存',
              invoiced && `该订单已开票 ${roundedYuan(invoiced)}，请红冲后重开`,
            ]
              .filter(Boolean)
              .join('\n'),
          next,
        }),
      {
        beside: held && button('删除', () => deleteReceivable(held.id), 'danger'),
        // A function, since the receipts arrive after the sheet has opened. Until then, or when
        // there are none, the card is absent.
        live: () => receipts.length > 0 && card('收款记录', paymentTable(receipts, false, next)),
      },
    )
  })
  // Runs with the sheet already open, so typing needn't wait. Receipts are asked for only when a
  // bill is being edited.
  const [listed, paid, unbilled] = await here(
    Promise.all([
      loadDirectory('customer'),
      held ? apiGet(`/ar/receipts?id=${held.id}`) : undefined,
      apiGet(`/fin/unbilled?but=${held?.id ?? 0}`),
    ]),
  )
  // An entry without a label is suggested by its name. A missing answer leaves an empty list here
  // and in the next two lines, so the form can still be used without suggestions.
  names = listed.data?.map(({ name, label = name }) => label) ?? []
  receipts = paid?.data ?? []
  goods = unbilled.data ?? []
  // The arrival of the goods is no change to the form, so the proposal has to be started by hand.
  // It covers a customer and amount typed in the meantime.
  propose(entry.draft)
}
