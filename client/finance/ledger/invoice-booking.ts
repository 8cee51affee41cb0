/** 入账: one sheet shows what each open invoice is for. The accountant changes a wrong choice, and one tap books all. */
import { live } from 'lit-html/directives/live.js'
import type { DataOf } from '../../../api/contract'
import type { Choice, InvoicesToBook, InvoiceToBook, SellerToPay } from '../../../api/finance/ledger/invoices'
import { numberIn } from '../../../api/measures'
import { sum, toCents, yuan } from '../../../api/money'
import { html, actionBar, button, link, callout, facts, spread, toast } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { askText, askWhich, type Layer, sheet } from '../../kit/dialogs'
import { dropDown } from '../../kit/drop-down'
import { seenOf } from '../../kit/edits'
import { tag } from '../../kit/records'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here, newest, redraw } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { refusedIfIdle } from './book-period'
import { section } from '../../kit/form'

/**
 * Books the open invoices, after a short question if all proposals are sure, and otherwise on a
 * sheet arranged by seller. `ToBook` is the back end's proposal, and `Chosen` holds the answers
 * given to it. On the sheet each answer goes back to the back end, whose new proposal replaces the
 * one shown. Booking sends the listed ids, the answers and the figures that were in view; if the
 * sheet's booking is refused, it fetches a fresh proposal.
 */
type ToBook = DataOf<'GET /fin/invoice/to-book'>

export async function bookInvoices() {
  const { ok, msg, data } = await here(apiGet('/fin/invoice/to-book'))
  if (!ok) return toast(msg || '入账失败', false)
  if (!data.list.length) return toast('没有可入账的发票', false)
  // Invoices that wait are listed but not booked now: 12 in the list with 2 waiting leave 10.
  const now = data.list.length - data.waiting
  // The short question needs something to book and no doubtful proposal. If all of them wait, the
  // sheet opens with every invoice; otherwise it starts with the doubtful ones.
  if (!now || !data.list.every(({ isSure }) => isSure)) return showInvoices(data, !now)
  const answer = await askWhich(questionFor(data, now), [
    ['book', '确定'],
    ['look', '逐张看'],
  ])
  // Nothing has been changed on this way, so the proposal is booked with empty answers. A
  // dismissed question matches neither line and books nothing.
  if (answer === 'book') await book(data, { uses: {}, paid: {} }, redraw, redraw)
  if (answer === 'look') showInvoices(data, true)
}

function questionFor({ sellers, pays, waiting }: ToBook, now: number) {
  const others = waiting ? `（另有 ${waiting} 张暂不入账）` : ''
  const isOwed = sellers.some(({ payments, paid }) => payments.length && paid === 'owed')
  // The credit side is put together from what the proposal pays. Money from the bank and an open
  // debt can both be named; with neither, the general wording stands in.
  const credited = [pays && `银行存款 ${yuan(pays)}`, isOwed && '应付账款（还没付）']
    .filter(Boolean)
    .join('、')
  return `把 ${now} 张发票入账生成凭证？${others}\n借：费用科目 + 应交税费（仅专票税额）\n贷：${credited || '已付款的科目'}`
}

/** What was chosen otherwise than proposed. */
type Chosen = Required<Pick<InvoicesToBook, 'uses' | 'paid'>> & Pick<InvoicesToBook, 'month'>

function book(shown: ToBook, chosen: Chosen, next: () => unknown, refused: () => unknown) {
  const ids = shown.list.map(({ id }) => id)
  // `newest` and `pays` are the figures from the proposal on screen. They let the back end notice
  // that it has changed since.
  const body = { ids, ...chosen, seen: seenOf(shown, 'newest', 'pays') }
  return saved(refusedIfIdle(apiPost('/fin/invoice/to-voucher', body)), {
    done: ({ created, vno, total }) => `已入账 ${created} 张，凭证 ${vno}，合计 ${yuan(total)}`,
    next,
    refused,
  })
}

/** By their seller: how they are paid, and what they are for, where that is doubtful or somebody has answered. */
function showInvoices(shown: ToBook, showsAll: boolean) {
  const chosen: Chosen = { uses: {}, paid: {} }
  // An answered invoice stays in view even if the new proposal calls it sure. Otherwise its card
  // would vanish after the tap, and the answer couldn't be corrected.
  const isShown = (isSure: boolean, choice?: string) => showsAll || !isSure || choice !== undefined

  /** What one invoice takes, another can't be for: the back end proposes anew, by the choices so far. */
  async function look() {
    const { uses, paid, month } = chosen
    const query = new URLSearchParams({ uses: JSON.stringify(uses), paid: JSON.stringify(paid) })
    if (month) query.set('month', month)
    const reply = await newest('invoices to book', apiGet(`/fin/invoice/to-book?${query}`))
    // A failed request leaves the last proposal in place, and the sheet stays usable.
    if (reply.ok) shown = reply.data
    if (shown.list.length) return
    // Somebody else has booked them.
    toast('没有可入账的发票', false)
    box.close()
    await redraw()
  }
  // The answer is recorded first, because `look` builds its request from `chosen`.
  const choose = (choices: Record<string, string>, of: number | string, key: string) => {
    choices[of] = key
    return look()
  }
  function cardOf(seller: SellerToPay) {
    const { uses, paid } = chosen
    // `all` are the seller's invoices, `own` those worth showing. The payment gets `all`, since it
    // also covers the ones that are hidden as sure.
    const all = shown.list.filter(({ id }) => seller.invoices.includes(id))
    const own = all.filter(({ id, isSure }) => isShown(isSure, uses[id]))
    // A seller without a doubtful invoice still gets a card if there is a payment to choose.
    if (!own.length && !seller.payments.length) return false
    // The set names a seller once, however many invoices there are. The callbacks also write the
    // key into the present proposal, so the choice shows before the new one arrives.
    return section(
      [...new Set(all.map((invoice) => invoice.seller))].join('、') || '没有写明销售方',
      own.map((invoice) => purposeOf(invoice, (key) => choose(uses, invoice.id, (invoice.chosen = key)))),
      paymentOf(seller, all, (key) => choose(paid, seller.seller, (seller.paid = key))),
    )
  }
  const box: Layer = sheet(
    `入账 ${shown.list.length} 张发票`,
    ({ close }) => {
      const { list, sellers, lastMonth, pays, tax, waiting } = shown
      const done = () => (close(), redraw())
      // Counted by the same rule as the cards, so the line with the link disappears once
      // everything is shown.
      const hidden = list.filter(({ id, isSure }) => !isShown(isSure, chosen.uses[id])).length
      const showAll = link('逐张看', () => (showsAll = true))
      const waits = waiting ? [['暂不入账', `${waiting} 张`] as const] : []
      // No month stands for the current one, and `look` then leaves it out of the query. `Number`
      // drops the leading zero, so a month ending in 03 reads 3 月.
      const months = [undefined, lastMonth].map((month) => {
        return [month, month ? `记入 ${Number(month.slice(5))} 月` : '记入本月'] as const
      })
      return [
        lastMonth && tabs(months, chosen.month, (month) => ((chosen.month = month), look())),
        facts(['现在付款', yuan(pays)], ['抵扣进项税额', yuan(tax)], ...waits),
        sellers.map(cardOf),
        !!hidden && callout(html`另有 ${hidden} 张没有疑问 ${showAll}`, 'gray'),
        actionBar(
          button('取消', close),
          button('入账', () => book(shown, chosen, done, look), 'main'),
        ),
      ]
    },
    { id: 'invBook' },
  )
}

type Choose = (key: string) => unknown

function oneOf(id: string, all: readonly Choice[], chosen: string, choose: Choose) {
  const choices = all.map(({ key, text }) => [key, text] as const)
  // If the drop-down reports no key, the present choice is handed on again.
  return dropDown({ id, choices, chosen, choose: (key = chosen) => choose(key), none: false })
}

/** What an invoice is for. Several deliveries may be ticked. */
function purposeOf(invoice: InvoiceToBook, choose: Choose) {
  const { id, number, total, deliveries, purposes, chosen, isSure } = invoice
  // The keys of the deliveries follow the first word: `goods 5 8` ticks 5 and 8. A choice such as
  // `expense` ticks nothing.
  const ticked = /^(goods|part) /.test(chosen) ? chosen.split(' ').slice(1) : []
  function turn(key: string) {
    // Flips the tapped delivery and keeps the others, in the order of the list. With 5 ticked, a
    // tap on 8 gives `goods 5 8`, and another tap on 5 leaves `goods 8`.
    const keys = deliveries.map((each) => each.key).filter((each) => ticked.includes(each) !== (each === key))
    return choose(keys.length ? `goods ${keys.join(' ')}` : '')
  }
  // The space before the key matters: `goods 15` ends in 5 but not in a space and 5, so it doesn't
  // pass for delivery 5. The tick list is shown only if the drop-down lacks some delivery.
  const isOffered = (delivery: Choice) => purposes.some(({ key }) => key.endsWith(` ${delivery.key}`))
  // A tap changes the checkbox before any drawing does. `live` compares with the box as it stands
  // and not with the value drawn last, so the box returns to the proposal even if that hasn't
  // changed.
  const ticks = html`<details ?open=${chosen === 'ask'}>
    <summary>
      ${ticked.length ? `选了 ${ticked.length} 批到货，共` : '选择到货：'} ${deliveries.length} 批未开票
    </summary>
    ${deliveries.map(
      ({ key, text }) =>
        html`<label class="tick-line">
          <input type="checkbox" .checked=${live(ticked.includes(key))} @change=${() => turn(key)} /> ${text}
        </label>`,
    )}
  </details>`
  return html`<div class="field invoice-use">
    <label for="use${id}">
      ${spread(html`${number} ${!isSure && tag('请核对', 'amber')}`, html`<b>${yuan(total)}</b>`)}
    </label>
    ${oneOf(`use${id}`, purposes, chosen, choose)} ${!deliveries.every(isOffered) && ticks}
  </div>`
}

/**
 * This key stays in the browser: `pay` replaces it with a `bank` choice that carries the typed
 * amount.
 */
const OTHER: Choice = { key: 'other', text: '银行付款，另填金额…' }

/** How a seller's invoices are paid together. */
function paymentOf({ seller, payments, paid }: SellerToPay, own: readonly InvoiceToBook[], choose: Choose) {
  if (!payments.length) return false
  async function pay(key: string) {
    if (key !== OTHER.key) return choose(key)
    // A cancelled question becomes an empty text. Without an amount above zero the present payment
    // is chosen again.
    const typed = numberIn((await askText('现在付多少？')) ?? '', '元')
    return choose(typed > 0 ? `bank ${toCents(typed)}` : paid)
  }
  // Invoices that wait aren't paid now, so they stay out of the sum. It is named only for several:
  // 100 and 13 read as 2 invoices of 113 together, while one alone already shows its total.
  const now = own.filter(({ waits }) => !waits)
  const together = now.length > 1 ? `（${now.length} 张共 ${yuan(sum(now, ({ total }) => total))}）` : ''
  return html`<div class="field">
    <label for="paid${seller}">付款${together}</label>
    ${oneOf(`paid${seller}`, [...payments, OTHER], paid, pay)}
  </div>`
}
