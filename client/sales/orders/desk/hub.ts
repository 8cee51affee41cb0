/** The sales desk: orders, shipments and receipts at a glance. */
import { html } from 'lit-html'
import { inWan, roundedYuan, sum } from '../../../../api/money'
import { orderedAt } from '../../../../api/sales/orders/rules'
import { button } from '../../../kit/buttons'
import { ymd } from '../../../kit/dates'
import { kpi, kpis, tag } from '../../../kit/figures'
import { card, page } from '../../../kit/page'
import { table } from '../../../kit/table'
import { ready } from '../../../shell/ready'
import { c, show } from '../../../shell/routing'
import { state } from '../../../shell/state'
import { ORDERS } from '../orders'
import { amountOf, monthDay, orderTable, over, paymentTable, toCustomers } from '../pieces'
import { loadAccounts, PAYMENTS, SHIPMENTS } from '../records'

export async function vSales() {
  state.v = 'cus'
  const [accounts] = await ready([ORDERS, SHIPMENTS, PAYMENTS], loadAccounts())
  const month = ymd().slice(0, 7)
  const ordered = ORDERS.filter((order) => orderedAt(order).startsWith(month))
  const paid = PAYMENTS.filter(({ at }) => at.startsWith(month))
  const shipped = SHIPMENTS.filter(({ st }) => st === '已发货').length
  c(
    page(
      { back: toCustomers(), title: '💰 成品销售', sub: '销售订单 · 发货 · 回款' },
      kpis(
        kpi('本月销售额', inWan(amountOf(ordered)), '万元', `${ordered.length} 笔订单`),
        kpi('已发货', shipped, '笔', `待发 ${SHIPMENTS.length - shipped} 笔`),
        kpi('本月回款', inWan(amountOf(paid)), '万元', `${paid.length} 笔到账`),
        kpi('应收未收', inWan(sum(accounts, ({ due }) => due)), '万元', '需跟进催收', 'wn'),
      ),
      html`<div class="buttons">
        ${button('💵 登记回款', () => show('vPayNew'), 'main')}
        ${button('📦 新建发货单', () => show('vShipNew'))} ${button('📅 账龄分析', () => show('vAging'))}
        ${button('📊 销售业绩', () => show('vSalesPerf'))} ${button('🧾 发票管理', () => show('vInvoices'))}
        ${button('📑 季度对账', () => show('vRecon'))}
      </div>`,
      card('销售订单', orderTable(ORDERS.toReversed())),
      card(`发货记录（${SHIPMENTS.length}）`, shipmentTable()),
      card(`回款记录（${PAYMENTS.length}）`, paymentTable(PAYMENTS.toReversed())),
    ),
  )
}

function shipmentTable() {
  return table(
    SHIPMENTS.toReversed(),
    [
      ['发货单', ({ no }) => no],
      ['客户', ({ cus }) => cus],
      ['品名/数量', ({ item, qty }) => over(item, qty)],
      ['出货仓库', ({ wh, loc }) => (wh ? over(wh, loc) : '—')],
      ['金额', ({ amount }) => roundedYuan(amount), 'n'],
      ['日期', ({ at }) => monthDay(at)],
      ['状态', ({ st }) => tag(st, st === '已发货' ? 'green' : 'amber')],
    ],
    { none: '暂无发货' },
  )
}
