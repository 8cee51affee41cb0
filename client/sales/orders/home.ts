/** The landing page of the sales side. */
import { entrances, kpi, kpis, tinted } from '../../kit/records'
import type { DataOf } from '../../../api/contract'
import { inLargeUnit } from '../../../api/money'
import { paidShare } from '../../../api/sales/orders/rules'
import { html, card } from '../../kit/page'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { inTrade } from '../../shell/words/industry-words'
import { drawPage, to } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { orderTable } from './tables'

/**
 * Held at module level, so how far the list has been extended outlives one drawing of the page.
 * The same object gives `newest` for the request and draws the control for older orders.
 */
const ordersReach = reach()

export async function vErp() {
  // Nothing is drawn until both answers are in, so `totals` and `orders` can be used below without
  // checks for loading.
  const [totals, orders] = await ready(
    [],
    apiGet('/sales/home'),
    windowOf('orders', { newest: ordersReach.newest }),
  )
  drawPage(
    { title: 'ERP 业务管理', sub: '接单 → 报价 → 排产 → 出货' },
    isDemoCompany() ? demoFigures() : figures(totals),
    card(
      '功能入口',
      entrances(
        ['🧮', '智能报价', inTrade('拼版算料 · 实时出价', '排样算料 · 实时出价'), to('vQuote')],
        ['👥', '客户档案', '档案 · 信用 · 回款', to('openCustomers')],
        ['📑', '合同台账', '销售 · 供应 · 到期', to('vContracts')],
        ['💰', '成品销售', '订单 · 发货 · 回款', to('vSales')],
        ['✅', '报价审批', `待审批 ${totals.waitingQuotes} 单`, to('vQuoteList')],
      ),
    ),
    card('订单列表（点击查看详情）', [
      orderTable(orders.rows),
      ordersReach.more('查看更早的订单', orders.more),
    ]),
  )
}

/**
 * `inTransit` may be undefined, and then the fourth figure gives way to `false` instead of showing
 * a zero.
 */
function figures({ ordered, unaudited, received, due, inTransit }: DataOf<'GET /sales/home'>) {
  const rate = paidShare({ back: received, due })
  // Each `inLargeUnit` spread fills two places, the number and its unit, so the argument after it
  // is the small note. With `unaudited` at 0 the second figure loses its `wn` look.
  return kpis(
    kpi('本月订单额', ...inLargeUnit(ordered)),
    kpi('待审核订单', unaudited, '单', '', unaudited ? 'wn' : ''),
    kpi('本月回款', ...inLargeUnit(received), ordered ? `回款率 ${rate}%` : ''),
    inTransit !== undefined && kpi('在途采购', ...inLargeUnit(inTransit)),
  )
}

/**
 * Only these four figures are fixed: the count of waiting quotes and the order list still come
 * from the answers.
 */
function demoFigures() {
  return kpis(
    kpi('本月订单额', 486, '万元', html`同比 ${tinted('+26%', 'green')}`),
    kpi('待审核订单', 12, '单', '3 单需改价', 'wn'),
    kpi('本月回款', 312, '万元', '回款率 64%'),
    kpi('在途采购', 96, '万元', '纸卷 84 万'),
  )
}
