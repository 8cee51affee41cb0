/** One customer with its account, its file, its orders and its receipts. */
import { inLargeUnit, roundedYuan } from '../../../../api/money'
import { cusDue, isCustomer } from '../../../../api/sales/customers/party-rules'
import { paidShare } from '../../../../api/sales/orders/rules'
import { html, actions, button, card, panel, facts } from '../../../kit/page'
import { kpi, kpis, tinted } from '../../../kit/records'
import { may } from '../../../shell/session/user'
import { openFile } from '../../customers/archive/context'
import { ownerFact } from '../../customers/archive/owners'
import { productsSection } from '../../customers/archive/products'
import { visitsSection } from '../../customers/archive/visits'
import { contractsSection } from '../../customers/contracts/contracts'
import { dialAddress } from '../../customers/party-details'
import { orderTable, paymentTable } from '../tables'
import { creditColour, creditUse, customerTags } from './list'
import { drawPage, backTo, show } from '../../../shell/routing/routing'

/**
 * Draws nothing unless the file opens and its party is a customer. The account figures come from
 * that party, while orders, receipts and shipments come from the opened file, which is also handed
 * to the visit, contract and product sections. A credit limit of 0 makes creditUse undefined, and
 * both places then show it as unlimited. Otherwise the limit is tinted only above 50 percent: 50
 * stays plain, 51 takes its colour from creditColour. The dial link needs at least one digit in
 * the phone. Both tables get false as their second argument.
 */
export async function vCustomerDetail(id: string) {
  const file = await openFile(id, 'erp')
  if (!file || !isCustomer(file.party)) return
  const { all, gone } = file.shipments
  const customer = file.party
  const { name, type, term, credit, contact, phone, addr, remark, amt, back, cnt } = customer
  const due = cusDue(customer)
  const use = creditUse(customer)
  const limit = use === undefined ? '不限' : roundedYuan(credit)
  const reached = html`${phone || '—'}
  ${/\d/.test(phone) && html`<a class="link" href=${dialAddress(phone)}>📞 拨打</a>`}`
  drawPage(
    {
      back: backTo('返回客户档案', 'openCustomers', { vAging: '返回账龄' }),
      title: html`🏬 ${name}`,
      sub: customerTags(customer),
    },
    html`<div class="two">
      ${panel(
        facts(
          ownerFact(customer),
          ['🔐 可见范围', '负责人 + 协同人 + 管理层'],
          ['客户编码', id],
          ['类型', type],
          ['账期', term],
          ['信用额度', use && use > 50 ? tinted(limit, creditColour(use)) : limit],
        ),
      )}
      ${card('基本信息', facts(['联系人', contact], ['联系电话', reached], ['地址', addr], ['备注', remark]))}
    </div>`,
    card(
      '账务概况',
      kpis(
        kpi('累计销售', ...inLargeUnit(amt), `${cnt} 笔订单`),
        kpi('已回款', ...inLargeUnit(back), `回款率 ${paidShare({ back, due })}%`),
        kpi(
          '应收未收',
          ...inLargeUnit(due),
          use === undefined ? '信用额度不限' : `信用占用 ${use}%`,
          due ? 'wn' : '',
        ),
        kpi('发货单', all, '笔', `已发 ${gone} 笔`),
      ),
    ),
    visitsSection(file, 'erp'),
    contractsSection(file, 'erp'),
    productsSection(file, 'erp'),
    card(`销售订单（${file.orders.length}）`, orderTable(file.orders, false)),
    card(`回款记录（${file.receipts.length}）`, paymentTable(file.receipts, false)),
    actions(
      may('erp.edit') && [
        button('💵 登记回款', () => show('vPayNew', id), 'main'),
        button('编辑', () => show('vCustomerEdit', id)),
      ],
    ),
  )
}
