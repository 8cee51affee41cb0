/** The customers from the sales side: what each has bought, paid and still owes. */
import type { DataOf } from '../../../../api/contract'
import { inLargeUnit, percent, roundedYuan } from '../../../../api/money'
import type { Customer } from '../../../../api/sales/customers/parties'
import { cusDue, isCustomer } from '../../../../api/sales/customers/party-rules'
import { customerState } from '../../../../api/sales/customers/states'
import { paidShare } from '../../../../api/sales/orders/rules'
import { html, adding, card, spread, dotted } from '../../../kit/page'
import { search } from '../../../kit/choices'
import { kpi, kpis, progress, tag, tinted, row, rows, entrances } from '../../../kit/records'
import { loadBehind, restComing } from '../../../shell/requests/behind'
import { may } from '../../../shell/session/user'
import { ready } from '../../../shell/requests/service'
import { apiGet, settled } from '../../../shell/requests/rest'
import { backTo, chosenHere, drawPage, here, show, to } from '../../../shell/routing/routing'
import { keeperAndVisit } from '../../customers/archive/owners'
import { CUSTOMERS, topOf } from '../../customers/records'
import { isFound } from '../../../shell/words/demo-words'

/**
 * Draws from one of two sources: the whole CUSTOMERS list, or only its top while the rest is still
 * loading. The variable first decides which, and the page's figures, rows and empty message all
 * follow it.
 */
export async function openCustomers() {
  // Whoever may not use the ERP gets no totals, but still sees their own customers.
  const counting = settled(apiGet('/sales/account-totals'))
  // A long list takes a while to reach a new page, so its top is drawn first.
  const top = CUSTOMERS.length ? undefined : await topOf('customer')
  // The top is used alone only when there are more customers than it carries: 300 seen with 50 in
  // hand draws early, 50 with 50 does not. In that second case, or when CUSTOMERS was already
  // filled, first stays undefined and the list is made ready before drawing.
  let first = top && top.seen > top.first.length ? top.first.filter((party) => isCustomer(party)) : undefined
  if (!first) await ready([CUSTOMERS])
  const { data: totals } = await here(counting)
  const view = chosenHere({ query: '' })
  const matches = ({ name, contact, phone }: Customer) => isFound(view.query, name, contact, phone)
  // The page is given as a function, so each drawing reads the query, first and CUSTOMERS as they
  // are then. Searching while the rest is coming looks through the top only, so the message that
  // nothing was found is held back until the list is whole.
  drawPage(() => [
    {
      back: backTo('返回', 'vErp'),
      title: '👥 客户档案',
      sub: `${totals?.all ?? (first ? top!.seen : CUSTOMERS.length)} 家客户 · 信用 · 账期 · 回款`,
    },
    may('erp.edit') && adding('＋ 新增客户', to('vCustomerNew')),
    totals && figures(totals),
    search(view.query, '搜索客户 / 联系人 / 电话', (text) => (view.query = text)),
    card(
      '销售管理',
      entrances(
        ['💰', '成品销售', '订单 · 发货 · 回款', to('vSales')],
        ['💵', '回款登记', '登记到账并更新客户应收', to('vPayNew')],
      ),
    ),
    card('客户列表', [
      rows((first ?? CUSTOMERS).filter(matches), customerRow, !first && '未找到符合条件的客户'),
      restComing(!!first),
    ]),
  ])
  // Once the list is there, clearing first switches the rows over to CUSTOMERS.
  if (first) loadBehind([CUSTOMERS], () => (first = undefined))
}

/**
 * Draws the totals as the server counted them, so they do not change with the search or with how
 * much of the list has loaded. The receivables are marked as a warning as soon as anything is due.
 */
function figures({ all, active, paused, amt, back, due }: DataOf<'GET /sales/account-totals'>) {
  return kpis(
    kpi('客户总数', all, '家', `合作中 ${active} 家`),
    kpi('累计销售', ...inLargeUnit(amt), '含在产订单'),
    kpi('已回款', ...inLargeUnit(back), `回款率 ${paidShare({ back, due })}%`),
    kpi('应收未收', ...inLargeUnit(due), paused ? `${paused} 家异常` : '全部正常', due ? 'wn' : ''),
  )
}

export const customerTags = ({ level, st }: Customer) =>
  html`${tag(level, level === 'A 级' ? 'green' : level === 'B 级' ? 'blue' : 'gray')}
  ${tag(st, customerState({ st }).tone)}`

/** The percentage of the credit limit that a customer has used. A limit of 0 stands for none. */
export const creditUse = (customer: Customer) =>
  customer.credit ? percent(cusDue(customer), customer.credit) : undefined

/**
 * The bounds are exclusive: 50 is still blue, 51 to 80 is amber and 81 is red.
 */
export const creditColour = (use: number) => (use > 80 ? 'red' : use > 50 ? 'amber' : 'blue')

function customerRow(customer: Customer) {
  const { id, name, type, contact, phone, amt, back, term, credit } = customer
  const due = cusDue(customer)
  // A customer without a limit has no percentage. Taking 0 for it keeps the bar empty and the
  // credit text untinted.
  const use = creditUse(customer) ?? 0
  // The text is tinted only above 80, amber up to 100 and red beyond. A use of 120 also gets the
  // mark for being over the limit, while exactly 100 does not.
  const used = credit
    ? `信用占用 ${use}%（额度 ${roundedYuan(credit)}）${use > 100 ? ' ⚠超限' : ''}`
    : '信用额度 不限'
  return row({
    title: name,
    mark: customerTags(customer),
    text: [
      dotted(id, type, `${contact} ${phone}`.trim()),
      keeperAndVisit(customer),
      spread(
        `累计 ${roundedYuan(amt)}`,
        `已回 ${roundedYuan(back)}`,
        due ? tinted(`应收 ${roundedYuan(due)}`, 'red') : '应收 ¥0',
        `账期 ${term}`,
      ),
      spread(
        `回款率 ${paidShare({ back, due })}%`,
        use > 80 ? tinted(used, use > 100 ? 'red' : 'amber') : used,
      ),
      progress(use, 100, creditColour(use)),
    ],
    open: () => show('vCustomerDetail', id),
  })
}
