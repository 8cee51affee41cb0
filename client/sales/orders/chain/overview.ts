/** The whole chain in figures, from purchasing to finance. */
import { yuan } from '../../../../api/money'
import type { ChainOverview } from '../../../../api/sales/orders/chain'
import { tinted } from '../../../kit/records'
import { html, card, facts, note } from '../../../kit/page'

/**
 * Only undefined turns into the lock; an amount of 0 still goes through yuan and shows as a
 * figure.
 */
const priced = (amount?: number) => (amount === undefined ? '🔒' : yuan(amount))

/**
 * Purchase and stock amounts and the payables go through priced, since they can be undefined;
 * sales amounts and receivables go straight to yuan. An undefined ap_balance is also falsy, so its
 * lock is drawn in gray.
 */
export function overviewTab({ purchase, stock, production, sales, finance }: ChainOverview) {
  // The rest parameter borrows its type from facts, so a figure that facts would not accept fails
  // to compile here.
  const panel = (title: string, sub: string, ...figures: Parameters<typeof facts>) =>
    card(title, [note(sub), facts(...figures)])
  // Zero is the good case: a count of 0 is green, while 3 gives a red "3 项".
  const alarm = (count: number, unit: string) => tinted(`${count} ${unit}`, count ? 'red' : 'green')
  return html`<div class="two">
    ${panel(
      '📥 采购',
      '供应商下单 → 到货入库',
      ['在途采购单', `${purchase.open_orders} 单`],
      ['在途金额', priced(purchase.open_amount)],
      ['本月采购', tinted(priced(purchase.month_amount), 'blue')],
    )}
    ${panel(
      '📦 库存',
      '原料 · 批次 · 安全库存',
      ['物料种类', `${stock.sku_count} 种`],
      ['库存金额', priced(stock.value)],
      ['低于安全库存', alarm(stock.low_stock, '项')],
    )}
    ${panel('🏭 生产', '工单 · 领料 · 完工入库', ['在产工单', `${production.open_wo} 个`], ['逾期工单', alarm(production.late_wo, '个')])}
    ${panel(
      '💰 销售',
      '订单 → 生产 → 发货',
      ['在途订单', `${sales.open_orders} 单`],
      ['在途金额', yuan(sales.open_amount)],
      ['本月销售', tinted(yuan(sales.month_amount), 'green')],
    )}
    ${panel(
      '📊 财务',
      '应收 · 应付',
      ['应收账款', tinted(yuan(finance.ar_balance), finance.ar_balance ? 'red' : 'gray')],
      ['应付账款', tinted(priced(finance.ap_balance), finance.ap_balance ? 'amber' : 'gray')],
    )}
  </div>`
}
