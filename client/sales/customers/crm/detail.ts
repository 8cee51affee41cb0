/** The sheet with everything about one customer, and the two small sheets that open from it. */
import { yuan, percent, round } from '../../../../api/money'
import type { Product } from '../../../../api/sales/customers/archive'
import type { CrmDetail, CustomerFields } from '../../../../api/sales/customers/crm'
import { CRM_STAGES, FOLLOW_WAYS, type FollowWay } from '../../../../api/sales/customers/crm-rules'
import { SO_STATES } from '../../../../api/sales/orders/states'
import { html, button, link, card, facts, spread, dotted, minuteOf } from '../../../kit/page'
import { sheet } from '../../../kit/dialogs'
import { kpi, kpis, progress, tag, tinted, countedRows, row } from '../../../kit/records'
import { field, form } from '../../../kit/form'
import { may } from '../../../shell/session/user'
import { apiGet, apiPost } from '../../../shell/requests/rest'
import { redraw } from '../../../shell/routing/routing'
import { dialAddress, priceText } from '../party-details'
import { editCustomer } from './customer-sheet'
import { editOpportunity } from './opportunities'
import { freeCredit, levelColour, orderedNotBilled } from './customer-lists'
import { loaded, saved } from '../../../shell/requests/service'

/**
 * Opens only once the customer has been loaded; if that fails there is no sheet. The sheet's
 * content is a function that reads `detail` whenever it is drawn, so replacing that variable is
 * how new data reaches a sheet that is already open.
 */
export async function openCustomer(id: number) {
  const first = await loadDetail(id)
  if (!first) return
  let detail = first
  // The small sheets get this to call after they have saved. It redraws the screen without waiting
  // for it and loads the customer again. If that load fails, the earlier detail stays, so the
  // sheet never loses its content.
  async function changed() {
    void redraw()
    detail = (await loadDetail(id)) ?? detail
  }
  // The title is a plain text taken at the opening, unlike the content. Editing closes this sheet
  // first, since `editCustomer` isn't given `changed` and couldn't bring new data back into it.
  sheet(
    detail.customer.name,
    (self) =>
      html`<div class="stacked">
        ${head(detail)}
        ${
          may('crm.edit') &&
          html`<div class="buttons">
            ${button('+ 写跟进', () => addFollowUp(id, changed), 'small main')}
            ${button('+ 建商机', () => editOpportunity(undefined, id, changed), 'small')}
            ${button('+ 产品', () => editProduct(id, changed), 'small')}
            ${button('编辑', () => (self.close(), editCustomer(detail.customer)), 'small')}
          </div>`
        }
        ${basics(detail)} ${products(detail, changed)} ${business(detail)} ${follows(detail)}
      </div>`,
    { id: 'cdMask' },
  )
}

/**
 * Gives nothing when the load fails, so both callers in `openCustomer` have to deal with an absent
 * result.
 */
const loadDetail = (id: number) => loaded(apiGet(`/crm/customer/detail?id=${id}`))

/**
 * What is free is worked out here from the limit and the unpaid balance, and may be negative: 1000
 * less 1200.5 gives -200.5, which turns the bar red. A limit of 0 stands for none, so the colour
 * also tests the limit; otherwise every customer who owes something without having a limit would
 * be red.
 */
function head({ customer, sales_total, order_count, ar, unbilled, opps }: CrmDetail) {
  const { level, status, cus_type, industry, credit_days, owner, collabs, credit_limit } = customer
  // Subtracting decimals can leave tiny remainders, as 0.3 - 0.1 does, so the result is rounded
  // before it is shown and compared with 0.
  const free = round(credit_limit - ar.balance)
  return html`<div>
      ${tag(`${level || 'B'} 级`, levelColour(level))} ${status ? tag('合作中', 'green') : tag('暂停', 'red')}
      <p class="note">
        ${dotted(cus_type || industry, `账期 ${credit_days} 天`, `负责人 ${owner || '未分配'}`, collabs && `协同 ${collabs}`)}
      </p>
    </div>
    ${kpis(
      kpi('累计销售', yuan(sales_total)),
      kpi('已回款', yuan(ar.received)),
      kpi('应收未收', yuan(ar.balance)),
      kpi('订单/商机', `${order_count}/${opps.length}`),
    )}
    <div>
      ${spread(`信用额度 ${yuan(credit_limit)}`, `占用 ${yuan(ar.balance)}`, freeCredit(credit_limit, free))}
      ${orderedNotBilled(credit_limit, unbilled)}
      ${progress(percent(ar.balance, credit_limit), 100, credit_limit && free < 0 ? 'red' : 'green')}
    </div>`
}

/** The head of the sheet shows most of these; the others are only in the form. */
type ShownElsewhere =
  | 'name'
  | 'short_name'
  | 'level'
  | 'industry'
  | 'source'
  | 'owner'
  | 'collabs'
  | 'cus_type'
  | 'status'
  | 'credit_limit'
  | 'credit_days'
  | 'next_follow'

/**
 * The type keeps this card complete: a key added to `CustomerFields` must either get an entry here
 * or be listed in `ShownElsewhere`, or the code won't compile. An empty remark becomes undefined
 * and is dropped from the card, while the other entries are passed on even when they are empty.
 */
function basics({ customer: { contact, phone, addr, taxno, remark }, contacts }: CrmDetail) {
  const details = {
    contact: ['联系人', contact],
    phone: ['电话', phone && html`${phone} <a href=${dialAddress(phone)} aria-label="拨打 ${phone}">📞</a>`],
    addr: ['地址', addr],
    taxno: ['税号', taxno],
    remark: remark ? ['备注', remark] : undefined,
  } satisfies Record<Exclude<keyof CustomerFields, ShownElsewhere>, [string, unknown] | undefined>
  return [
    card('基本信息', facts(...Object.values(details).filter((fact) => fact !== undefined))),
    countedRows('联系人', contacts, ({ name, title, is_primary, phone }) =>
      row({ title: dotted(name, title), mark: is_primary && tag('主', 'blue'), end: phone }),
    ),
  ]
}

/**
 * `edit` returns the handler instead of opening the sheet itself. `edit(product)` is for changing
 * that product and `edit()` for adding one; called directly in the drawing, `editProduct` would
 * open at once.
 */
function products({ customer: { id }, products }: CrmDetail, changed: () => unknown) {
  const edit = (product?: Product) => () => editProduct(id, changed, product)
  return countedRows(
    '销售产品',
    products,
    (product) =>
      row({
        title: product.name,
        text: dotted(product.spec, product.moq && `起订 ${product.moq}`),
        end: html`${priceText(product)} ${may('crm.edit') && link('改', edit(product))}`,
      }),
    '暂无协议产品',
    may('crm.edit') && link('＋ 添加', edit()),
  )
}

/**
 * Four lists of the customer's business, from opportunities to payments. A bill counts as settled
 * once the amount received reaches its own: 500 of 500 is green, 499 of 500 is red. Money received
 * while there are no bills to list is named in the text for the empty list, so that it isn't lost
 * from view.
 */
function business({ opps, contracts, orders, payments, ar }: CrmDetail) {
  return [
    countedRows('商机', opps, ({ title, stage, win_rate, expect_date, amount }) => {
      // The stage must be a key of `CRM_STAGES`. There is no fallback here, so an unknown one
      // would throw, unlike the way of a follow-up in `follows`.
      const { name, colour } = CRM_STAGES[stage]
      const text = html`${tinted(name, colour)} ·
      ${dotted(`赢率 ${win_rate}%`, expect_date && `预计 ${expect_date}`)}`
      return row({ title, text, end: yuan(amount) })
    }),
    countedRows('销售合同', contracts, ({ no, title, amount, sign_date }) =>
      row({ title: no, text: dotted(title, sign_date && `签订 ${sign_date}`), end: yuan(amount) }),
    ),
    countedRows(
      '销售订单',
      orders,
      ({ order_no, od, item_count, status, amount }) =>
        row({
          title: order_no,
          text: dotted(od, `${item_count} 项`, SO_STATES[status].name),
          end: yuan(amount),
        }),
      '暂无订单',
    ),
    countedRows(
      '回款 / 应收',
      payments,
      ({ order_no, invoice_no, bd, dd, amount, received }) =>
        row({
          title: order_no || invoice_no,
          text: `账单 ${bd} · 到期 ${dd} · ${received >= amount ? '已结清' : '未结清'}`,
          end: tinted(`${yuan(received)} / ${yuan(amount)}`, received >= amount ? 'green' : 'red'),
        }),
      ar.received ? `已预收 ${yuan(ar.received)}，发货时抵扣应收` : '暂无回款记录',
    ),
  ]
}

/**
 * The way is stored as a key, and the second entry under it in `FOLLOW_WAYS` is shown. A key that
 * isn't in the table falls back to a general word instead of breaking the list. The content is in
 * a span of its own, apart from the date of the next contact.
 */
function follows({ follows }: CrmDetail) {
  return countedRows(
    '跟进记录',
    follows,
    ({ at, type, owner, content, next_date }) =>
      row({
        title: dotted(minuteOf(at), FOLLOW_WAYS[type as FollowWay]?.[1] ?? '跟进', owner),
        text: [html`<span class="lines">${content}</span>`, next_date && `下次跟进 ${next_date}`],
      }),
    '暂无跟进',
  )
}

/**
 * Serves for adding and for changing: `held` fills the fields, and its id goes with the request.
 * Without it the fields start empty and no id is given.
 */
function editProduct(customer_id: number, changed: () => unknown, held?: Product) {
  const product = form({
    name: field.text('品名', { value: held?.name, required: '请填品名', max: 100 }),
    spec: field.text('规格', { value: held?.spec, max: 100 }),
    unit: field.text('单位', { value: held?.unit, hint: '套/张/个', max: 20 }),
    price: field.number('协议单价', { value: held?.price, min: 0 }),
    moq: field.text('起订量', { value: held?.moq, max: 40 }),
  })
  // The customer's id isn't a field of the form, so it is added here. A price left empty is sent
  // as 0.
  const body = () =>
    product.body(held && { id: held.id }, ({ price = 0, ...values }) => ({ customer_id, price, ...values }))
  // The body is built inside the handler, so it has what the fields hold at the time of saving.
  // `changed` is handed over as the next step, which is how the product list in the sheet below
  // gets loaded again.
  product.sheet(
    held ? '编辑产品' : '添加协议产品',
    '保存',
    () => saved(apiPost('/crm/product/save', body()), { done: '已保存', next: changed }),
    { id: 'cpMask' },
  )
}

/**
 * Follow-ups are only added here, never changed, so there is no held record and no id. `changed`
 * then brings the new entry into the customer's sheet.
 */
function addFollowUp(customer_id: number, changed: () => unknown) {
  // `Object.entries` gives its keys as plain strings, hence the cast back to `FollowWay`. The
  // choice is labelled with the first entry of each way, whereas the list of follow-ups shows the
  // second.
  const ways = Object.entries(FOLLOW_WAYS).map(([way, [label]]) => [way as FollowWay, label] as const)
  const follow = form({
    type: field.select('方式', ways, { value: 'visit', required: true }),
    content: field.text('内容', {
      hint: '沟通了什么，客户什么态度，下一步',
      required: '请填写跟进内容',
      lines: 3,
      max: 2000,
    }),
    next_date: field.date('下次跟进日'),
  })
  follow.sheet(
    '写跟进',
    '保存',
    (values) =>
      saved(apiPost('/crm/follow/save', { customer_id, ...values }), { done: '已记录', next: changed }),
    { id: 'cfMask' },
  )
}
