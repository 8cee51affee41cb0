/** Goods that leave a store by hand, or come in: for which order they are, and who sends them back. */
import type { Reply } from '../../../api/contract'
import { groupBy } from '../../../api/groups'
import { round, sum, typedNumber } from '../../../api/money'
import { shortDay } from '../../../api/times'
import { GOODS_STORE, holdsGoods } from '../../../api/warehouse/rules'
import type { Booking, StockRow } from '../../../api/warehouse/stock'
import { PAPERS } from '../../../api/warehouse/states'
import {
  type GoodsOut,
  isUntold,
  OUTSIDE,
  soundsOutside,
  type WantedGoods,
} from '../../../api/warehouse/wanted'
import { inUnit } from '../../../api/warehouse/units'
import { apiGet } from '../../shell/requests/rest'
import { loadLists } from '../../shell/requests/mirrors'
import { here } from '../../shell/routing/routing'
import { askText, askWhich, type Layer, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { toast } from '../../kit/page'
import { fmt } from '../../kit/records'
import { vendorChoices, VENDORS } from '../vendors'
import { whOf, WSTOCK } from './records'

/** What the booking is told of the goods, and its text, where the user has named somebody. */
type Answers = Pick<Booking, 'order' | 'vid' | 'settles'> & { rel?: string }

type Amount = Pick<StockRow, 'qty' | 'unit'>

/** More would hide the question. The order that wants just so many comes first. */
const SHOWN = 5

/**
 * For which order the goods leave, if any, and nothing when the user goes back to the form. Nobody is asked about the one that `text`
 * names, unless it is a customer's: what goes out to be painted names that, too. Where no order wants the goods, only a text can tell that they
 * stay away.
 */
export async function askForOrder(sku: string, handed: Amount, text = ''): Promise<Answers | undefined> {
  const data = await found(apiGet(`/wms/wanted?${new URLSearchParams({ sku, text })}`))
  await loadLists(VENDORS)
  const firm = VENDORS.find(({ name }) => text.includes(name))
  if (!data || (!data.length && !firm && !isUntold(text) && !soundsOutside(text))) return data && {}
  const meant = data.filter(({ named }) => named)
  if (meant.length === 1 && !['发货', '返修'].includes(meant[0]!.way)) return { order: meant[0]!.no }
  const isLikely = ({ named, qty }: WantedGoods) => Number(named || qty === handed.qty)
  const orders = data.toSorted((a, b) => isLikely(b) - isLikely(a)).slice(0, SHOWN)
  const order = await askWhich(data.length ? '这批货是给哪张单的？' : '这批货还会回来吗？', [
    ...orders.map(({ no, whose, way, qty, unit }) => {
      if (way === '退货') return [no, `退回 ${whose}（采购单 ${no}）`] as const
      if (way === '返修') return [no, `修好送回 ${whose}（退回 ${fmt(qty!)} ${unit}），不另收款`] as const
      const missing = qty === undefined ? '' : `，还差 ${fmt(qty)} ${unit}`
      return [no, `${way === '领料' ? '工单' : '发给客户，订单'} ${no} ${whose}${missing}`] as const
    }),
    [OUTSIDE, '委外加工，还会回来'] as const,
    ['', '另外的用途'] as const,
  ])
  if (order === OUTSIDE) return askForFirm(firm?.id)
  // Nobody is asked about these again.
  if (order === '' && isUntold(text)) return { rel: `${PAPERS.出库.rel}，不再回来` }
  return order === undefined ? undefined : { order: order || undefined }
}

/** To whom the goods go. A firm that is no supplier yet is known by the name that the paper then has. */
function askForFirm(id?: string): Promise<Answers | undefined> {
  const firm = form({
    vid: field.select('加工厂', vendorChoices(), { value: id, none: '— 还不是供应商 —' }),
    rel: field.text('厂名', { required: true, max: 40, when: (): boolean => !firm.draft.vid }),
  })
  return new Promise((done) => {
    let answer: Answers | undefined
    const choose = ({ vid, rel }: typeof firm.draft, box: Layer) => {
      answer = vid ? { order: OUTSIDE, vid } : { order: OUTSIDE, rel }
      box.close()
    }
    firm.sheet('送到哪家加工？', '确定', choose, { closed: () => done(answer) })
  })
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
 * Who sends so many goods back, if anybody, and nothing for who goes back to the form. Nobody is asked about the work order that `text`
 * names. What a supplier brings comes back only if it has worked on that.
 */
export async function askWhoReturns(
  sku: string,
  came: Amount,
  text = '',
  vendor = '',
): Promise<Answers | undefined> {
  const all = await found(apiGet(`/wms/sent?${new URLSearchParams({ sku, text })}`))
  const data = all?.filter(({ vid }) => !vendor || vid === vendor)
  if (!data?.length) return data && {}
  const meant = data.filter(({ named }) => named)
  if (meant.length === 1 && meant[0]!.way !== '退货') return { order: meant[0]!.no }
  const outside = data.filter(({ way }) => way === '加工')
  // A firm may make one thing of several materials.
  const firms = groupBy(outside, ({ vid, whose, from }) => `${vid ?? whose} ${!from}`)
  const others = data.filter((each) => !each.named && !outside.includes(each))
  const returned = [...meant, ...others].slice(0, SHOWN).map((each) => [each])
  const answer = await askWhich('这批货是退回来的吗？', [
    ...[...firms.values(), ...returned].map((goods) => [goods, returnText(goods)] as const),
    [[], '不是，另外的货'] as const,
  ])
  const [first] = answer ?? []
  if (!first) return answer && {}
  const settles = first.way === '加工' ? await askWhatIsGone(answer!, came) : undefined
  return settles === null ? undefined : { order: first.no, settles }
}

/** How much the firm hasn't got any more: what has come back, and only the user knows what was lost there, or used for these goods. */
async function askWhatIsGone(goods: readonly GoodsOut[], came: Amount) {
  const settles: { no: string; qty: number }[] = []
  for (const { no, whose, from, each, unit, qty } of goods) {
    // The store into which they come may count them otherwise.
    const back = inUnit(came.qty, came.unit, unit) ?? came.qty
    const rest = round(qty - back, 6)
    const used = Math.min(qty, each ? round(each * came.qty, 6) : qty)
    const question = from
      ? `这批货用了多少 ${unit} ${from}？（${whose} 现有 ${fmt(qty)}）`
      : `${whose} 还有 ${fmt(rest)} ${unit}。其中报废、丢失，不再回来的有多少？`
    const answer = from || rest > 0 ? await askText(question, `${from ? used : 0}`) : '0'
    if (answer === null) return null
    const gone = typedNumber(answer.trim() || '0')
    if (!(gone >= 0)) return say('请输入有效数量').then(() => null)
    const ended = from ? gone : round(back + gone, 6)
    if (ended) settles.push({ no, qty: ended })
  }
  return settles
}

/** Without an answer, as on a bad network, nobody knows which orders there are: the form stays, to be sent again. */
async function found<Each>(request: Promise<Reply<Each[]>>) {
  const reply = await here(request)
  if (!reply.ok) toast(reply.msg || '网络不稳，没有查到相关单据，请再试一次', false)
  return reply.data
}

function returnText(goods: readonly GoodsOut[]) {
  const [{ no, order, whose, way, from, unit, at }] = goods as [GoodsOut]
  const amount = `${fmt(sum(goods, ({ qty }) => qty))} ${unit}`
  if (way === '退料') return `车间退料（工单 ${no} ${whose}，已领 ${amount}）`
  if (from) return `${whose} 用 ${[...new Set(goods.map((each) => each.from))].join('、')} 做的`
  if (way === '加工') return `${whose} 加工好的（${shortDay(at)} 送出，在外 ${amount}）`
  return `${whose} 退回（${order || no}，${shortDay(at)} 发出 ${amount}）`
}
