/** The link to the company's public inquiry page, and what customers have asked for there. */
import type { Inquiry } from '../../api/commerce/inquiries'
import { INQUIRY_STATES, type InquiryStatus } from '../../api/commerce/rules'
import { editOf } from '../../api/edits'
import { backendAddress } from '../kit/backend'
import { html, button, empty, dotted } from '../kit/page'
import type { Colour } from '../kit/colours'
import { kpi, kpisInLine, row, rows } from '../kit/records'
import { myCompany, may } from '../shell/session/user'
import { reach } from '../shell/requests/reach'
import { apiGet, apiPost } from '../shell/requests/rest'
import { saved, service, together } from '../shell/requests/service'
import { sendAfterAsking, handOut, statusTag } from './merchant-orders'
import { askText, say } from '../kit/dialogs'
import { yuan, typedNumber } from '../../api/money'

/**
 * Typed by InquiryStatus, so a status added to that type won't compile until it has a colour here.
 */
const COLOURS: Record<InquiryStatus, Colour> = { 待报价: 'amber', 已报价: 'blue', 已下单: 'blue' }
const COUNTED = [
  ['待报价', 'wn'],
  ['已报价', ''],
  ['已下单', 'ok'],
] as const
/**
 * Made once, when the module loads, so that a later run of vPortal reads the same `newest` instead
 * of starting over.
 */
const shown = reach()

export function vPortal() {
  return service({
    head: { title: '🌐 客户自助门户', sub: '客户在线询价 · 你这边接单报价' },
    load: () => together(apiGet(`/portal/orders?limit=${shown.newest}`), apiGet('/portal/stats')),
    content([inquiries, counted]) {
      // Work is due when a quote is awaited or a loaded inquiry has a customer to call. The share
      // button then gives up its emphasis to the buttons in the rows: with 待报价 at 0 and one
      // `to_call` of 1, it is already plain.
      const isDue = counted.待报价 || inquiries.some(({ to_call }) => to_call > 0)
      const share = button('📋 复制客户询价链接', sharePage, isDue ? '' : 'main')
      if (!inquiries.length)
        return [
          share,
          empty(
            html`<b>还没有客户询价</b>
              <p>点上方按钮复制链接，发给客户</p>`,
          ),
        ]
      const counts = COUNTED.map(([name, mark]) => kpi(name, counted[name] ?? 0, '', '', mark))
      // A list as long as the limit may have been cut off by it. With `newest` at 50, 50 rows
      // offer the older ones and 49 don't.
      return [
        share,
        kpisInLine(...counts),
        rows(inquiries, inquiryRow),
        shown.more('更早的询价', inquiries.length >= shown.newest),
      ]
    },
  })
}

function sharePage() {
  const address = backendAddress(`/factory/portal.html?cid=${myCompany().id ?? ''}`)
  return handOut(
    address,
    `客户询价链接已复制：\n${address}\n\n发给客户，他打开就能填需求`,
    '复制这个链接发给客户：',
  )
}

function inquiryRow(inquiry: Inquiry) {
  const { id, customer, status, product, qty, spec, phone, need_date } = inquiry
  const { remark, created_at, quote, to_call } = inquiry
  // editOf gets the status and quote that this row was drawn with, beside the change, so a caller
  // passes just what differs.
  const update = (to: Partial<Pick<Inquiry, 'status' | 'quote'>>) =>
    apiPost('/portal/orders/update', { id, ...editOf({ status, quote }, to) })
  /** An empty answer is 0. */
  const poQuote = async (typed = ''): Promise<unknown> => {
    // Null means that the question was dismissed, and nothing is sent. An empty answer goes on to
    // be read as a number.
    const answer = await askText('报价金额（元）', typed)
    if (answer === null) return
    const quote = typedNumber(answer)
    // A comparison with NaN is false, so an answer that came to NaN would be refused as -5 is. 0
    // passes, and the status goes in the same request as the quote.
    if (quote >= 0) return saved(update({ status: '已报价', quote }), { alert: true })
    await say('请填写不小于 0 的数字')
    // Asks again with the refused answer filled in, so that it can be corrected.
    return poQuote(answer)
  }
  // Empty details come out as falsy values, which the filter drops from the text. Of the buttons,
  // calling comes first: while `to_call` is above 0, neither 报价 nor 成交 is emphasised. Once it is
  // 0, an inquiry at 已报价 has 成交 emphasised.
  return row({
    key: id,
    title: customer,
    mark: statusTag(status, COLOURS),
    text: [
      dotted(`需求：${product || '—'}`, qty),
      spec && `规格：${spec}`,
      phone && `电话：${phone}`,
      need_date && `期望交期：${need_date}`,
      remark && `备注：${remark}`,
      dotted(`提交：${created_at}`, quote && `已报 ${yuan(quote)}`),
    ].filter(Boolean),
    buttons: may('crm.edit') && [
      to_call > 0 &&
        button('📞 已联系客户', () => saved(apiPost('/portal/orders/called', { id })), 'small main'),
      button('报价', poQuote, INQUIRY_STATES[status].waiting && !to_call ? 'small main' : 'small'),
      button(
        '成交',
        () => saved(update({ status: '已下单' })),
        status === '已报价' && !to_call ? 'small main' : 'small',
      ),
      button(
        '删',
        () => sendAfterAsking('删除该询价单？', () => apiPost('/portal/orders/del', { id })),
        'small danger',
      ),
    ],
  })
}
