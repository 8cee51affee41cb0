/** This month's orders and receipts, and its largest customers, products and orders. */
import { groupBy } from '../../../../api/groups'
import { inLargeUnit, percent } from '../../../../api/money'
import type { SalesOrder } from '../../../../api/sales/orders/orders'
import { marketOf, paidShare } from '../../../../api/sales/orders/rules'
import { html, actions, button, link, card, empty } from '../../../kit/page'
import type { Colour } from '../../../kit/colours'
import { ymd } from '../../../kit/dates'
import { barRow, kpi, kpis } from '../../../kit/records'
import { table } from '../../../kit/table'
import { windowOf } from '../../../shell/requests/mirrors'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show, to, backTo } from '../../../shell/routing/routing'
import { isDemoCompany } from '../../../shell/storage/lists'
import { amountOf, firstWord, money, orderTag } from '../tables'

/**
 * Applied after sorting, so the smallest sums are the ones dropped.
 */
const MOST_BARS = 30

/** An order's products, each with its own amount. The demonstration's bear their size behind a blank. */
const soldOf = ({ prod, amount = 0, sold }: SalesOrder): { prod: string; amount: number }[] =>
  sold ?? [{ prod: firstWord(prod), amount }]

/**
 * Orders and payments are both limited to the current month, and all sums here are made from those
 * rows, apart from `due`, which the sales desk supplies.
 */
export async function vSalesPerf() {
  // The first seven characters of a day such as 2026-11-24 give the month 2026-11.
  const month = ymd().slice(0, 7)
  const [{ due }, ordered, payments] = await ready(
    [],
    apiGet('/sales/desk'),
    windowOf('orders', { during: month }),
    windowOf('payments', { during: month }),
  )
  // Puts the newest order last, which ranking relies on when it takes a name from the end of a
  // group. toReversed makes a copy, so the rows of the window keep their order.
  const orders = ordered.rows.toReversed()
  const [sales, received] = [amountOf(orders), amountOf(payments.rows)]
  // The share is taken from receipts and what is due, not from sales; the page shows 0% when the
  // month has no sales.
  const rate = paidShare({ back: received, due })
  // Dividing by at least 1 gives an average of 0 in a month without orders, where 0 / 0 would show
  // NaN. For the demonstration company the target is the rate plus 18, capped: a rate of 50 shows
  // 68, and one of 90 shows 100. Orders without an amount count as 0 in sorting and in their
  // share.
  drawPage(
    { back: backTo('返回成品销售', 'vSales'), title: '📊 销售业绩', sub: `${month} · 订单 / 回款 / 结构` },
    kpis(
      kpi('销售总额', ...inLargeUnit(sales), `${orders.length} 笔订单`),
      kpi('已回款', ...inLargeUnit(received), `回款率 ${sales ? rate : 0}%`),
      kpi('平均单值', ...inLargeUnit(sales / (orders.length || 1)), '单笔均值'),
      isDemoCompany()
        ? kpi('目标完成', Math.min(rate + 18, 100), '%', '月目标 120 万')
        : kpi('目标完成', '—', '', '未设月目标'),
    ),
    html`<div class="two">
      ${card(
        '客户销售额 TOP',
        ranking(
          orders,
          ({ party, cus }) => party || cus,
          // In full, since several customers may belong to one market.
          ({ cus }) => cus || '—',
          'blue',
        ),
      )}
      ${card(
        '产品销售结构',
        ranking(
          orders.flatMap(soldOf),
          ({ prod }) => prod,
          ({ prod }) => prod,
          'pur',
        ),
      )}
    </div>`,
    card(
      '订单明细（按金额）',
      table(
        orders.toSorted(({ amount: a = 0 }, { amount: b = 0 }) => b - a),
        [
          ['订单号', ({ id }) => id],
          ['客户', ({ cus }) => marketOf(cus), 'name'],
          ['金额', ({ amount }) => money(amount), 'sum'],
          ['占比', ({ amount = 0 }) => `${percent(amount, sales)}%`, 'n'],
          ['状态', orderTag],
        ],
        { open: ({ id }) => show('openOrder', id), none: '本月暂无订单' },
      ),
    ),
    actions(button('📅 账龄分析', to('vAging')), button('💰 回销售管理', to('vSales'))),
  )
}

/** Sums the orders by `keyOf`. Each bar bears the name that its newest order has. */
function ranking<Sold extends { amount?: number }>(
  all: readonly Sold[],
  keyOf: (sold: Sold) => string,
  nameOf: (sold: Sold) => string,
  colour: Colour,
) {
  // Grouping goes by key and not by name, so an order whose customer was renamed still adds to the
  // same bar. A group holds at least one entry, which is why its last one can be taken without a
  // check. The sort works on the new array from map and leaves the caller's list alone.
  const ranked = [...groupBy(all, keyOf).values()]
    .map((own) => ({ name: nameOf(own.at(-1)!), amount: amountOf(own) }))
    .sort((a, b) => b.amount - a.amount)
    .slice(0, MOST_BARS)
  // Bars are drawn relative to the first, which is the largest after sorting. The check of the
  // length makes sure that there is a first one.
  return ranked.length
    ? ranked.map(({ name, amount }) => barRow(name, amount, ranked[0]!.amount, colour))
    : empty('本月暂无订单', link('业务全链路 ›', to('vChain')))
}
