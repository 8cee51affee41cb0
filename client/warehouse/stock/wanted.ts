/** Goods that leave a store by hand, or come in: for which order they are, and who sends them back. */
import { apiGet } from '../../shell/rest'
import { here } from '../../shell/routing'
import { askWhich } from '../../kit/dialogs'
import { fmt } from '../../kit/figures'

/** More would hide the question. The order that wants just so many comes first. */
const SHOWN = 5

/**
 * The order's number, an empty text for none, and nothing when the user goes back to the form. Nobody is asked about the one
 * that they have `named`.
 */
export async function askForOrder(sku: string, handed: number, named = '') {
  const { data = [] } = await here(apiGet(`/wms/wanted?sku=${encodeURIComponent(sku)}`))
  if (!data.length) return ''
  const meant = data.filter(({ no }) => named.split(/[^\w-]+/).includes(no))
  if (meant.length === 1) return meant[0]!.no
  const orders = data.toSorted((a, b) => Number(b.qty === handed) - Number(a.qty === handed)).slice(0, SHOWN)
  return askWhich('这批货是给哪张单的？', [
    ...orders.map(({ no, whose, way, qty, unit }) => {
      const missing = qty === undefined ? '' : `，还差 ${fmt(qty)} ${unit}`
      return [no, `${way === '领料' ? '工单' : '订单'} ${no} ${whose}${missing}`] as const
    }),
    ['', '另外的用途'] as const,
  ])
}

/** The shipment from which a customer sends goods back, an empty text for other goods, and nothing for the form. */
export async function askForShipment(sku: string) {
  const { data = [] } = await here(apiGet(`/wms/sent?sku=${encodeURIComponent(sku)}`))
  if (!data.length) return ''
  return askWhich('这批货是客户退回的吗？', [
    ...data
      .slice(0, SHOWN)
      .map(
        ({ no, order, whose, qty, unit, at }) =>
          [no, `${whose} 退回（${order || no}，${at.slice(5)} 发出 ${fmt(qty)} ${unit}）`] as const,
      ),
    ['', '不是，另外的货'] as const,
  ])
}
