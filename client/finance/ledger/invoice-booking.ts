/** 入账: one sheet shows what each open invoice is for. The accountant changes a wrong choice, and one tap books all. */
import { html, nothing } from 'lit-html'
import type { DataOf } from '../../../api/contract'
import type { InvoiceToBook, Uses } from '../../../api/finance/ledger/invoices'
import { yuan } from '../../../api/money'
import { actionBar, button } from '../../kit/buttons'
import { ask, type Layer, sheet } from '../../kit/dialogs'
import { dropDown } from '../../kit/drop-down'
import { seenOf } from '../../kit/edits'
import { callout, facts } from '../../kit/page'
import { toast } from '../../kit/toast'
import { apiGet, apiPost } from '../../shell/rest'
import { here, newest } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { refusedIfIdle } from './pieces'

type ToBook = DataOf<'GET /fin/invoice/to-book'>

/** Every invoice can be left for later. It is doubtful where it may be for more than one thing. */
const isDoubtful = ({ purposes }: InvoiceToBook) => purposes.length > 2

export async function bookInvoices(reload: () => unknown) {
  const { ok, msg, data } = await here(apiGet('/fin/invoice/to-book'))
  if (!ok) return toast(msg || '入账失败', false)
  if (!data.list.length) return toast('没有可入账的发票', false)
  let shown = data
  const uses: Uses = {}

  const book = (next: () => unknown, refused: () => unknown) =>
    saved(
      refusedIfIdle(
        apiPost('/fin/invoice/to-voucher', {
          ids: shown.list.map(({ id }) => id),
          uses,
          seen: seenOf(shown, 'newest', 'pays'),
        }),
      ),
      {
        done: ({ created, vno, total }) => `已入账 ${created} 张，凭证 ${vno}，合计 ${yuan(total)}`,
        next: () => (next(), reload()),
        refused,
      },
    )
  const doubtful = shown.list.filter(isDoubtful)
  const question = `把 ${shown.list.length} 张发票入账生成凭证？\n借：费用科目 + 应交税费（仅专票税额）\n贷：银行存款`
  if (!doubtful.length) return (await ask(question)) && book(() => {}, reload)

  /** What one invoice takes, another can't be for: the back end proposes anew, by the choices so far. */
  async function look() {
    const asked = apiGet(`/fin/invoice/to-book?uses=${encodeURIComponent(JSON.stringify(uses))}`)
    const reply = await newest('invoices to book', asked)
    if (reply.ok) shown = reply.data
    box.redraw()
  }
  function choose({ id }: InvoiceToBook, key = '') {
    uses[id] = key
    return look()
  }
  const box: Layer = sheet(
    `入账 ${shown.list.length} 张发票`,
    ({ close }) => [
      summary(shown),
      html`<div class="form">
        ${shown.list.filter(isDoubtful).map((invoice) => choice(invoice, (key) => choose(invoice, key)))}
      </div>`,
      othersOf(shown),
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

function othersOf({ list }: ToBook) {
  const others = list.filter((invoice) => !isDoubtful(invoice)).length
  return others ? callout(`另有 ${others} 张没有疑问，一起入账`, 'gray') : nothing
}

function choice(
  { id, number, seller, total, purposes, chosen }: InvoiceToBook,
  choose: (key?: string) => unknown,
) {
  const choices = purposes.map(({ key, text }) => [key, text] as const)
  return html`<div class="field invoice-use">
    <label for="use${id}"
      ><span><b>${seller}</b> ${number}</span><b>${yuan(total)}</b></label
    >
    ${dropDown({ id: `use${id}`, choices, chosen, choose, none: false })}
  </div>`
}
