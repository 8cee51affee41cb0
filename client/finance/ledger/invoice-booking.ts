/** 入账: one sheet shows what each open invoice is for. The accountant changes a wrong choice, and one tap books all. */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { DataOf } from '../../../api/contract'
import type { Choice, InvoiceToBook } from '../../../api/finance/ledger/invoices'
import { toCents, yuan } from '../../../api/money'
import { actionBar, button, link } from '../../kit/buttons'
import { askText, askWhich, type Layer, sheet } from '../../kit/dialogs'
import { dropDown } from '../../kit/drop-down'
import { seenOf } from '../../kit/edits'
import { callout, facts } from '../../kit/page'
import { toast } from '../../kit/toast'
import { apiGet, apiPost } from '../../shell/rest'
import { here, newest } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { refusedIfIdle } from './pieces'

type ToBook = DataOf<'GET /fin/invoice/to-book'>

/** Every invoice can be left for later. It is doubtful where it may be for more than one thing, or isn't paid now as usual. */
const isDoubtful = ({ purposes, payments, paid }: InvoiceToBook) =>
  purposes.length > 2 || (payments.length > 1 && paid !== 'bank')

export async function bookInvoices(reload: () => unknown) {
  const { ok, msg, data } = await here(apiGet('/fin/invoice/to-book'))
  if (!ok) return toast(msg || '入账失败', false)
  if (!data.list.length) return toast('没有可入账的发票', false)
  let shown = data
  const uses: Record<string, string> = {}
  const paid: Record<string, string> = {}

  const book = (next: () => unknown, refused: () => unknown) =>
    saved(
      refusedIfIdle(
        apiPost('/fin/invoice/to-voucher', {
          ids: shown.list.map(({ id }) => id),
          uses,
          paid,
          seen: seenOf(shown, 'newest', 'pays'),
        }),
      ),
      {
        done: ({ created, vno, total }) => `已入账 ${created} 张，凭证 ${vno}，合计 ${yuan(total)}`,
        next: () => (next(), reload()),
        refused,
      },
    )
  const question = `把 ${shown.list.length} 张发票入账生成凭证？\n借：费用科目 + 应交税费（仅专票税额）\n贷：银行存款`
  let isShown = isDoubtful
  if (!shown.list.some(isDoubtful)) {
    const answer = await askWhich(question, [
      [true, '确定'],
      [false, '有还没付的，逐张看'],
    ])
    if (answer === undefined) return
    if (answer) return book(() => {}, reload)
    isShown = () => true
  }

  /** What one invoice takes, another can't be for: the back end proposes anew, by the choices so far. */
  async function look() {
    const [forWhat, how] = [uses, paid].map((choices) => encodeURIComponent(JSON.stringify(choices)))
    const asked = apiGet(`/fin/invoice/to-book?uses=${forWhat}&paid=${how}`)
    const reply = await newest('invoices to book', asked)
    if (reply.ok) shown = reply.data
    box.redraw()
  }
  const choose =
    (choices: Record<string, string>, id: number) =>
    (key = '') => {
      choices[id] = key
      return look()
    }
  const box: Layer = sheet(
    `入账 ${shown.list.length} 张发票`,
    ({ close }) => [
      summary(shown),
      html`<div class="form">
        ${shown.list
          .filter(isShown)
          .map((invoice) => choices(invoice, choose(uses, invoice.id), choose(paid, invoice.id)))}
      </div>`,
      othersOf(shown.list.filter((invoice) => !isShown(invoice)).length, () => {
        isShown = () => true
        box.redraw()
      }),
      actionBar(
        button('取消', close),
        button('入账', () => book(close, look), 'main'),
      ),
    ],
    { id: 'invBook' },
  )
}

const summary = ({ pays, tax, waiting }: ToBook) =>
  facts(
    ['现在付款', yuan(pays)],
    ['抵扣进项税额', yuan(tax)],
    ...(waiting ? [['暂不入账', `${waiting} 张`] as const] : []),
  )

const othersOf = (others: number, show: () => unknown) =>
  others ? callout(html`另有 ${others} 张没有疑问，一起入账 ${link('逐张看', show)}`, 'gray') : nothing

type Choose = (key?: string) => unknown

const OTHER: Choice = { key: 'other', text: '银行付款，另填金额…' }

/** What an invoice is for, and whether it is paid. */
function choices(
  { id, number, seller, total, deliveries, purposes, chosen, payments, paid }: InvoiceToBook,
  choosePurpose: Choose,
  choosePayment: Choose,
) {
  const oneOf = (name: string, all: Choice[], chosen: string, choose: Choose) =>
    dropDown({ id: name, choices: all.map(({ key, text }) => [key, text]), chosen, choose, none: false })
  const pay: Choose = (key) => (key === OTHER.key ? payPart() : choosePayment(key))
  const ticked = /^(goods|part) /.test(chosen) ? chosen.split(' ').slice(1) : []
  const withTick = (key: string) => {
    const keys = deliveries.map((each) => each.key).filter((each) => ticked.includes(each) !== (each === key))
    return keys.length ? `goods ${keys.join(' ')}` : undefined
  }
  const tick = ({ key, text }: Choice) =>
    html`<label class="tick"
      ><input
        type="checkbox"
        .checked=${live(ticked.includes(key))}
        @change=${() => choosePurpose(withTick(key))}
      />
      ${text}</label
    >`
  async function payPart() {
    const typed = await askText(`${seller} ${yuan(total)}，现在付多少？`)
    return choosePayment(Number(typed) > 0 ? `bank ${toCents(Number(typed))}` : paid)
  }
  return html`<div class="field invoice-use">
    <label for="use${id}"
      ><span><b>${seller}</b> ${number}</span><b>${yuan(total)}</b></label
    >
    ${oneOf(`use${id}`, purposes, chosen, choosePurpose)}
    ${
      deliveries.length > 1
        ? html`<details>
            <summary>选了 ${ticked.length} 批到货，共 ${deliveries.length} 批未开票</summary>
            ${deliveries.map(tick)}
          </details>`
        : nothing
    }
    ${payments.length > 1 ? [html`<label for="paid${id}">付款</label>`, oneOf(`paid${id}`, [...payments, OTHER], paid, pay)] : nothing}
  </div>`
}
