/** The sales desk: orders, shipments and receipts at a glance. */
import type { DataOf } from '../../../../api/contract'
import { inLargeUnit, roundedYuan } from '../../../../api/money'
import type { Shipment } from '../../../../api/sales/orders/desk'
import { SHIPMENT_STATES } from '../../../../api/sales/orders/states'
import { shortDay } from '../../../../api/times'
import { TRANSPORTING } from '../../../../api/warehouse/duties'
import { button, step, ways, card, twoLines } from '../../../kit/page'
import { kpi, kpis, tag } from '../../../kit/records'
import { table } from '../../../kit/table'
import { may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { reach } from '../../../shell/requests/reach'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show, to, backTo } from '../../../shell/routing/routing'
import { orderTable, paymentTable } from '../tables'

/**
 * One for each table, so that asking for older orders leaves shipments and receipts alone. They
 * live outside vSales and therefore outlast a single drawing of the page.
 */
const [ordersReach, shipmentsReach, paymentsReach] = [reach(), reach(), reach()]

/**
 * Fetches the desk's totals and a window of each list together, and draws only when all four are
 * there.
 */
export async function vSales() {
  const [totals, orders, shipments, payments] = await ready(
    [],
    apiGet('/sales/desk'),
    windowOf('orders', { newest: ordersReach.newest }),
    windowOf('shipments', { newest: shipmentsReach.newest }),
    windowOf('payments', { newest: paymentsReach.newest }),
  )
  // The counts in the headings of shipments and receipts come from the totals, not from the loaded
  // rows, so they can be higher than the number of rows shown. Registering a receipt is the main
  // button only while something is due.
  drawPage(
    { back: backTo('返回客户档案', 'openCustomers'), title: '💰 成品销售', sub: '销售订单 · 发货 · 回款' },
    figures(totals),
    ways(
      may('erp.edit') && [
        button('💵 登记回款', () => show('vPayNew'), totals.due ? 'main' : ''),
        button('📦 新建发货单', () => show('vShipNew')),
      ],
      button('📅 账龄分析', to('vAging')),
      button('📊 销售业绩', to('vSalesPerf')),
      button('🧾 发票管理', to('vInvoices')),
      button('📑 季度对账', to('vRecon')),
    ),
    card('销售订单', [orderTable(orders.rows), ordersReach.more('查看更早的订单', orders.more)]),
    card(`发货记录（${totals.shipments}）`, [
      shipmentTable(shipments.rows),
      shipmentsReach.more('查看更早的发货', shipments.more),
    ]),
    card(`回款记录（${totals.payments}）`, [
      paymentTable(payments.rows),
      paymentsReach.more('查看更早的回款', payments.more),
    ]),
  )
}

/**
 * Shipments still waiting are derived as the difference: 40 shipments with 33 shipped leaves 7.
 * Sales and receipts bring both an amount and a count, and the due amount is marked as a warning
 * even at 0.
 */
function figures({ ordered, paid, shipments, shipped, due }: DataOf<'GET /sales/desk'>) {
  return kpis(
    kpi('本月销售额', ...inLargeUnit(ordered.amount), `${ordered.count} 笔订单`),
    kpi('已发货', shipped, '笔', `待发 ${shipments - shipped} 笔`),
    kpi('本月回款', ...inLargeUnit(paid.amount), `${paid.count} 笔到账`),
    kpi('应收未收', ...inLargeUnit(due), '需跟进催收', 'wn'),
  )
}

/**
 * The last column exists only for users with the TRANSPORTING right. Its step to a delivery note
 * depends on the shipment's state not being gone yet, and it hands the shipment number over as the
 * second argument, with the first left undefined. A shipment without a warehouse shows a dash
 * instead of a place.
 */
function shipmentTable(shipments: readonly Shipment[]) {
  return table(
    shipments,
    [
      ['发货单', ({ no }) => no],
      ['客户', ({ cus }) => cus, 'name'],
      ['品名/数量', ({ item, qty }) => twoLines(item, qty)],
      ['出货仓库', ({ wh, loc }) => (wh ? twoLines(wh, loc) : '—')],
      ['金额', ({ amount }) => roundedYuan(amount), 'sum'],
      ['日期', ({ at }) => shortDay(at)],
      ['状态', ({ st }) => tag(st, SHIPMENT_STATES[st].tone)],
      may(TRANSPORTING) && [
        '操作',
        ({ no, st }) => step('送货单', () => show('vLogiOrderNew', undefined, no), !SHIPMENT_STATES[st].gone),
        'acts',
      ],
    ],
    { none: '暂无发货' },
  )
}
