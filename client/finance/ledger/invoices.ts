/** 发票管理: the invoices that the company has received, from their entry to their voucher. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { ListedInvoice, Verdict } from '../../../api/finance/ledger/invoices'
import { INVOICE, INVOICE_STATES } from '../../../api/finance/ledger/states'
import { yuan } from '../../../api/money'
import { html, actions, adding, button, callout, empty, facts, dotted, toast } from '../../kit/page'
import { monthFilter } from '../../kit/choices'
import { ask, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, tag, tinted, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { reach } from '../../shell/requests/reach'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { newest, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'
import { bookInvoices } from './invoice-booking'
import { backToHub, headLine } from './book-period'

/**
 * Lists the received invoices and leads them through entry, verification and booking. The reach
 * and the chosen month live outside the screen, so they survive a redraw, and loading reads them
 * anew; a change therefore takes effect through `redraw`. The editor has each relevant change
 * checked by the back end and shows the verdict beside the form, while saving is a request of its
 * own. Booking is left to `bookInvoices`, which fetches its own list.
 */
const invoicesReach = reach()
/** The month whose invoices are shown; all without one. */
let shownMonth = ''

export function vFinInvoices() {
  return service({
    head: { back: backToHub(), title: '🧾 发票管理', sub: '录入 · 查重 · 查验 · 入账' },
    load: () =>
      together(
        apiGet(`/fin/invoice/list?newest=${invoicesReach.newest}&month=${shownMonth}`),
        apiGet('/fin/invoice/types'),
      ),
    content([{ list, sum, waiting, dated }, { types }]) {
      // The month has to be set before the redraw, because the request takes it from there.
      const pick = (month: string) => ((shownMonth = month), redraw())
      // The invoice types loaded with the page go along, so the editor opens without another
      // request.
      const edit = (invoice?: ListedInvoice) => editInvoice(invoice, types)
      // If the reply has figures for the chosen month, the button for older invoices compares the
      // list with that month's count, and otherwise with the count of all. With 50 listed of 80 in
      // the month there are more to fetch, whatever the overall number is.
      return [
        kpis(
          kpi('发票总数', sum.count, '', '张'),
          kpi('价税合计', yuan(sum.total), '', `含税 ${fmt(sum.tax)}`),
          kpi('待查验', sum.wait, '', `已查验 ${sum.verified}`, 'wn'),
          kpi('异常', sum.bad, '', '查验不符', 'dn'),
        ),
        may(BOOKKEEPING) && [
          adding('+ 录入发票', () => edit()),
          actions(
            button('查验', () => verifyWaiting(waiting), waiting.length ? 'main' : ''),
            button('入账', () => bookInvoices()),
          ),
        ],
        monthFilter('开票月份', shownMonth, pick),
        dated &&
          callout(
            `${shownMonth} 开具 ${dated.count} 张，价税合计 ${yuan(dated.total)}，可抵扣进项税额 ${yuan(dated.tax)}`,
          ),
        list.length
          ? rows(list, (invoice) => invoiceRow(invoice, () => showInvoice(invoice, edit)))
          : empty('还没有发票', headLine('录入后自动查重 + 金额勾稽 + 税率校验'), '🧾'),
        invoicesReach.more('查看更早的发票', list.length < (dated ?? sum).count),
      ]
    },
  })
}

function invoiceRow(invoice: ListedInvoice, open: () => unknown) {
  const { seller, idate, category, amount, tax, total } = invoice
  // The status must be a key of `INVOICE_STATES`, as the name and the colour are taken from its
  // entry.
  const { name, tone } = INVOICE_STATES[invoice.status]
  // The marks don't exclude each other. An invoice can be booked by itself, or along with an
  // expense claim or a purchase, and in those two cases the mark shows the value that came with
  // it.
  return row({
    title: invoice.number,
    mark: [
      tag(invoice.type_name, 'blue'),
      tag(name, tone),
      !!invoice.expense_id && tag('已入账', 'green'),
      !!invoice.later && tag('暂不入账', 'gray'),
      invoice.claim && tag(`随报销入账 ${invoice.claim}`, 'green'),
      invoice.payment && tag(`随采购记账 ${invoice.payment}`, 'green'),
    ],
    text: [
      dotted(seller || '—', idate, category),
      `金额 ${yuan(amount)}　税额 ${yuan(tax)}　价税合计 ${yuan(total)}`,
    ],
    open,
  })
}

/**
 * Both buttons close this sheet before they go on, so it isn't left behind showing the invoice as
 * it was. Verifying is offered only while the invoice waits for it, and then for this one alone.
 */
function showInvoice(invoice: ListedInvoice, edit: (invoice: ListedInvoice) => unknown) {
  sheet(
    `${invoice.type_name} ${invoice.number}`,
    (box) => [
      facts(
        ['发票类型', invoice.type_name],
        ['发票代码', invoice.code],
        ['发票号码', invoice.number],
        ['开票日期', invoice.idate],
        ['金额', yuan(invoice.amount)],
        ['税额', yuan(invoice.tax)],
        ['价税合计', html`<b>${yuan(invoice.total)}</b>`],
        ['销售方', invoice.seller],
        ['销方税号', invoice.seller_taxno],
        ['校验码', invoice.check_code],
        ['费用类别', invoice.category],
        ['报销人', invoice.applicant],
        ['查验状态', INVOICE_STATES[invoice.status].name],
        ['查验时间', invoice.verify_at],
        ['查验说明', invoice.verify_msg],
      ),
      may(BOOKKEEPING) &&
        actions(
          button('编辑', () => (box.close(), edit(invoice))),
          invoice.status === INVOICE.waiting &&
            button('查验', () => (box.close(), verifyWaiting([invoice.id])), 'main'),
        ),
    ],
    { id: 'invDetail' },
  )
}

function editInvoice(invoice: ListedInvoice | undefined, types: Record<string, string>) {
  const choices = Object.entries(types)
  // The back end's last word on the draft. It is undefined before the first answer and after a
  // failed check, and the box then shows its grey prompt instead of an outdated verdict.
  let verdict: Verdict | undefined
  const editor = form(
    {
      itype: field.select('发票类型', choices, { value: invoice?.itype ?? choices[0]![0], none: false }),
      code: field.text('发票代码', { value: invoice?.code, hint: '10或12位', keys: 'numeric' }),
      number: field.text('发票号码', {
        value: invoice?.number,
        required: '请填发票号码',
        hint: '8或20位',
        keys: 'numeric',
      }),
      idate: field.date('开票日期', { value: invoice?.idate }),
      category: field.text('费用类别', { value: invoice?.category, hint: '办公费/差旅费' }),
      amount: field.amount('金额（不含税）', { value: invoice?.amount }),
      tax: field.amount('税额', { value: invoice?.tax }),
      total: field.amount('价税合计（留空自动算）', { value: invoice?.total }),
      seller: field.text('销售方名称', { value: invoice?.seller }),
      seller_taxno: field.text('销方税号', { value: invoice?.seller_taxno, hint: '18位' }),
      check_code: field.text('校验码', { value: invoice?.check_code, hint: '20位', keys: 'numeric' }),
      applicant: field.text('报销人', { value: invoice?.applicant }),
    },
    () => void checkNow(),
  )

  // Empty fields are undefined in the draft and go out as empty texts. So an amount that was left
  // out stays different from a typed 0, which matters for the total: the form offers to work it
  // out if it is empty.
  function typed(draft: typeof editor.draft) {
    const { itype = '', amount = '', tax = '', total = '', ...texts } = draft
    return { ...texts, itype, amount, tax, total }
  }

  // The fields of the last check as one text, to tell whether anything relevant has changed since.
  let checked = ''
  async function checkNow(): Promise<void> {
    // These three are blanked for the check. Typing a seller, a category or an applicant therefore
    // leaves the text the same and sends no request.
    const unchecked = { seller: '', category: '', applicant: '' }
    // The blanks are spread last, so they win over what was typed. An id of 0 stands for an
    // invoice that hasn't been saved yet.
    const fields = { id: invoice?.id ?? 0, ...typed(editor.draft), ...unchecked }
    if (checked === JSON.stringify(fields)) return
    // Noted before the request and not after it, so a change event that arrives during the wait
    // with the same fields doesn't send them twice.
    checked = JSON.stringify(fields)
    const reply = await newest('invoice check', apiPost('/fin/invoice/check', fields))
    // A failed check clears the verdict, since the old one belonged to other fields.
    verdict = reply.ok ? reply.data : undefined
  }

  // The verdict isn't consulted here, so saving doesn't wait for a check that is still under way.
  // The back end's reply to the save decides.
  function save() {
    return saved(apiPost('/fin/invoice/save', editor.body(invoice && { id: invoice.id }, typed)), {
      alert: true,
      next: () => (toast('已保存'), redraw()),
    })
  }

  async function remove({ id }: ListedInvoice) {
    if (await ask('删除这张发票？')) await saved(apiPost('/fin/invoice/del', { id }), { done: '已删除' })
  }

  const box = editor.sheet(invoice ? '编辑发票' : '录入发票', '保存', save, {
    id: 'invEdit',
    // A function, so each drawing reads the verdict of that moment and not the one from when the
    // sheet was opened.
    live: () => verdictBox(verdict),
    beside: [
      invoice && button('删除发票', () => remove(invoice), 'danger'),
      button('取消', () => box.close()),
    ],
  })
}

/**
 * Errors come before warnings, and a single error turns the whole box red: two warnings alone are
 * amber, the same two with one error are red. Only a verdict without either says that the invoice
 * can be saved.
 */
function verdictBox(verdict: Verdict | undefined) {
  if (!verdict) return callout('填写后自动校验', 'gray')
  const { errs, warns } = verdict
  if (!errs.length && !warns.length) return callout('✓ 校验通过，可以保存', 'green')
  const lines = [
    ...errs.map((text) => tinted(`✕ ${text}\n`, 'red')),
    ...warns.map((text) => tinted(`! ${text}\n`, 'amber')),
  ]
  return callout(lines, errs.length ? 'red' : 'amber')
}

/**
 * Serves the button above the list, with all the waiting ids, and the detail sheet, with a single
 * one. An empty list ends in a toast, before any question or request.
 */
async function verifyWaiting(ids: number[]) {
  if (!ids.length) return toast('没有待查验的发票', false)
  if (!(await ask(`查验 ${ids.length} 张发票？`))) return
  await saved(apiPost('/fin/invoice/verify', { ids }), {
    done({ results }) {
      // Only results with the failed status count as bad: 5 results with 1 of them read as 5
      // verified and 1 abnormal. The total is taken from the reply and not from the ids that were
      // sent.
      const bad = results.filter(({ status }) => status === INVOICE.failed).length
      return `查验完成 ${results.length} 张，${bad ? `${bad} 张异常` : '全部通过'}（本地校验）`
    },
    failed: '查验失败',
  })
}
