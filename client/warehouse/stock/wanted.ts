/** Goods that leave a store by hand, or come in: for which order they are, and who sends them back. */
import type { Reply } from '../../../api/contract'
import { round, typedNumber } from '../../../api/money'
import { shortDay } from '../../../api/times'
import { GOODS_STORE, holdsGoods } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { type GoodsOut, OUTSIDE, soundsOutside, type WantedGoods } from '../../../api/warehouse/wanted'
import { apiGet } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { askText, askWhich } from '../../kit/dialogs'
import { toast } from '../../kit/page'
import { fmt } from '../../kit/records'
import { whOf, WSTOCK } from './records'

/** More would hide the question. The order that wants just so many comes first. */
const SHOWN = 5

/**
 * The order's number, `OUTSIDE` for what comes back, an empty text for none, and nothing when the user goes back to the form. Nobody is
 * asked about the one that `text` names, unless it is a customer's: what goes out to be painted names that, too.
 */
export async function askForOrder(sku: string, handed: number, text = '') {
  const data = await found(apiGet(`/wms/wanted?${new URLSearchParams({ sku, text })}`))
  if (!data || (!data.length && !soundsOutside(text))) return data && ''
  const meant = data.filter(({ named }) => named)
  if (meant.length === 1 && !['发货', '返修'].includes(meant[0]!.way)) return meant[0]!.no
  const isLikely = ({ named, qty }: WantedGoods) => Number(named || qty === handed)
  const orders = data.toSorted((a, b) => isLikely(b) - isLikely(a)).slice(0, SHOWN)
  return askWhich('这批货是给哪张单的？', [
    ...orders.map(({ no, whose, way, qty, unit }) => {
      if (way === '退货') return [no, `退回 ${whose}（采购单 ${no}）`] as const
      if (way === '返修') return [no, `修好送回 ${whose}（退回 ${fmt(qty!)} ${unit}），不另收款`] as const
      const missing = qty === undefined ? '' : `，还差 ${fmt(qty)} ${unit}`
      return [no, `${way === '领料' ? '工单' : '发给客户，订单'} ${no} ${whose}${missing}`] as const
    }),
    [OUTSIDE, '委外加工，还会回来'] as const,
    ['', '另外的用途'] as const,
  ])
}

/**
 * Where goods belong that lie in another kind of store: what production has made, or a customer has ordered, is sold from the
 * stores of finished goods.
 */
export async function goodsStoreFor({ sku, cat, wh }: StockRow) {
  if (holdsGoods(whOf(wh))) return undefined
  const { data = [] } =
    cat === '成品' ? {} : await here(apiGet(`/wms/wanted?${new URLSearchParams({ sku })}`))
  if (cat !== '成品' && !data.some(({ way }) => way === '发货')) return undefined
  return WSTOCK.find((row) => row.sku === sku && holdsGoods(whOf(row.wh)))?.wh ?? GOODS_STORE
}

/**
 * The shipment, the work order or the transfer from which so many goods come back, an empty text for other goods, and nothing for the
 * form. Nobody is asked about the work order that `text` names.
 */
export async function askWhoReturns(sku: string, came: number, text = '') {
  const data = await found(apiGet(`/wms/sent?${new URLSearchParams({ sku, text })}`))
  if (!data?.length) return data && ''
  const meant = data.filter(({ named }) => named)
  if (meant.length === 1 && meant[0]!.way !== '退货') return meant[0]!.no
  const [outside, others] = [data.filter(isOutside), data.filter((each) => !isOutside(each))]
  const returned = [...meant, ...others.filter(({ named }) => !named)].slice(0, SHOWN)
  const answer = await askWhich('这批货是退回来的吗？', [
    ...outside.flatMap((each) => waysBack(each, came)),
    ...returned.map((each) => [each.no, returnText(each)] as const),
    ['', '不是，另外的货'] as const,
  ])
  const made = outside.find(({ no, from }) => from && no === answer)
  return made ? usedFor(made) : answer
}

const isOutside = ({ way }: GoodsOut) => way === '加工'

/** All that is outside has come back, or a part of it. Of the others, only who enters them knows. */
function waysBack(out: GoodsOut, came: number) {
  const [text, missing] = [returnText(out), `${fmt(round(out.qty - came, 6))} ${out.unit}`]
  if (out.from || came >= out.qty) return [[out.no, text] as const]
  return [
    [out.no, `${text}，其余 ${missing} 以后回来`] as const,
    [`${out.no} ${out.qty}`, `${text}，其余 ${missing} 已损耗，不再回来`] as const,
  ]
}

/** So much of the material was used for what others have made of it. */
async function usedFor({ no, from, qty, unit }: GoodsOut) {
  const used = await askText(`这批货用了多少 ${unit} ${from}？（在外 ${fmt(qty)}）`, `${qty}`)
  return used === null ? undefined : `${no} ${typedNumber(used)}`
}

/** Without an answer, as on a bad network, nobody knows which orders there are: the form stays, to be sent again. */
async function found<Each>(request: Promise<Reply<Each[]>>) {
  const reply = await here(request)
  if (!reply.ok) toast(reply.msg || '网络不稳，没有查到相关单据，请再试一次', false)
  return reply.data
}

function returnText({ no, order, whose, way, from, qty, unit, at }: GoodsOut) {
  const amount = `${fmt(qty)} ${unit}`
  if (way === '退料') return `车间退料（工单 ${no} ${whose}，已领 ${amount}）`
  if (way === '加工')
    return `${whose} ${from ? `用 ${from} 做的` : '回来的'}（${shortDay(at)} 出库，在外 ${amount}）`
  return `${whose} 退回（${order || no}，${shortDay(at)} 发出 ${amount}）`
}
