/**
 * Accepted goods that go back to their supplier, by a paper of the store that names their order. Nobody pays for them any
 * more, and what was paid already is there for the supplier's next bill.
 */
import { round, yuan } from '../../../api/money'
import { exceeds, rest } from '../../../api/purchasing/amounts'
import { orderFigures, orderLines } from '../../../api/purchasing/hub/figures'
import type { Order, OrderFile, OrderLine } from '../../../api/purchasing/hub/records'
import type { WantedGoods } from '../../../api/warehouse/wanted'
import type { Hears } from '../../base/hears'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { postOffset } from '../../finance/ledger/automatic'
import { dayInBooks } from '../../finance/ledger/balances'
import { documentNumber } from '../../warehouse/documents/document-log'
import { inStockUnit } from '../../warehouse/stock/units'
import { onUndo } from '../../warehouse/documents/undoing'
import { type Handed } from '../../warehouse/documents/wanted'
import { isReturn, LATELY, returnGoods, undoReturn } from '../goods-back'
import { fileOf, orderByNumber, payee, PREPAYMENTS, saveOrder } from './records'
import { followReceipts } from './waiting-payments'
import { keepCredit } from './prepayments'
import { tellBuyersAndPayers } from './notices'

export const hubReturns: Hears['wanted'] = {
  async wanting(reading, { sku }, numbers, text) {
    if (!isReturn(text)) return []
    const rows = await reading.sql<{ data: string }>`select data from hub_orders
      where company = ${reading.session.company} and notes > 0 order by place desc limit ${LATELY}`
    return rows.flatMap(({ data }): WantedGoods[] => {
      const { no, sup, items }: Order = JSON.parse(data)
      const named = numbers.includes(no) || undefined
      return items.some((item) => item.sku === sku) ? [{ no, whose: sup, way: '退货', unit: '', named }] : []
    })
  },

  handOut: async (change, po, handed) => (await orderByNumber(change, po)) && sendBack(change, po, handed),
}

/** Answers the goods' row after that. */
async function sendBack(change: Acting, po: string, { row, qty, by, batch, paper }: Handed) {
  const file = await fileOf(change, po)
  const { sku, name, unit } = row
  const { item, returned, worth } = await partOf(change, file, { sku, qty, unit })
  const { received } = orderLines(file).find((line) => line.name === item.name)!
  const left = rest(received, item.back ?? 0)
  if (exceeds(returned, left)) refuse(`${po} 验收的 ${name} 只有 ${left} ${item.unit}，退回的不能更多`)

  const own = paper ?? { by, undo: `sentBack ${po}`, no: await documentNumber(change) }
  const { no } = own
  const { sup } = file.order
  const goods = { row, qty, worth, batch }
  const { after } = await returnGoods(change, po, goods, { ...bookedFor(file.order), ...own })

  const { payable, settled } = orderFigures(file)
  const unpaid = Math.min(worth, rest(payable, settled))
  const credit = round(worth - unpaid)
  const why = { way: '退货款', serial: no, memo: `${po} 退货 ${name} ${qty} ${unit}` }
  if (credit) await keepCredit(change, file.order, credit, { ...why, summary: `退回供应商 ${no} ${sup}` })
  await keepBack(change, file, { item, returned, credit })
  const money = credit ? `，已付的 ${yuan(credit)} 转为预付款` : `，少付 ${yuan(worth)}`
  await tellBuyersAndPayers(change, '↩ 货已退回供应商', `${po} ${sup} · ${name} ${qty} ${unit}${money}`, po)
  return after
}

export const sentBackUndo = onUndo('sentBack', async (change, po, papers) => {
  const [{ no, sku, qty, unit, at }] = papers
  const file = await fileOf(change, po)
  const { item, returned } = await partOf(change, file, { sku, qty, unit })
  const { supId } = file.order
  const prepaid = await PREPAYMENTS.all(change, { of: supId })
  const credit = prepaid.find(({ serial }) => serial === no)
  const refund = credit && prepaid.find(({ refunds }) => refunds === credit.no)
  const told = (amount: number) => (change.session.seesPrices ? ` ${yuan(amount)}` : '')
  if (refund) refuse(`供应商已退款${told(-refund.amt)}（${refund.no}）\n请先在「预付款」撤回这笔退款`)
  if (credit?.used)
    refuse(`这批退货的款项${told(credit.amt)}已冲抵货款，不能撤回\n供应商又送来的，请另下采购单`)
  const date = await dayInBooks(change, at.slice(0, 10))
  const { summary } = await undoReturn(change, papers, { ...bookedFor(file.order), date })
  if (credit) {
    await PREPAYMENTS.remove(change, credit.no)
    await postOffset(change, { amount: credit.amt, date, summary, party: payee(file.order) })
  }
  await keepBack(change, file, { item, returned: -returned, credit: -(credit?.amt ?? 0) })
})

const bookedFor = ({ supId: vid, sup: vendor }: Order) => ({ as: 'purchase' as const, vid, vendor })

/** The order's line of these goods, with so much of them in its unit and at its price. */
async function partOf(
  reading: InCompany,
  { order }: OrderFile,
  { sku, ...goods }: { sku: string; qty: number; unit: string },
) {
  const item = order.items.find((each) => each.sku === sku) ?? refuse(`${order.no} 没有采购这种物料`)
  const returned = await inStockUnit(reading, goods, { sku, unit: item.unit })
  return { item, returned, worth: round(returned * item.price) }
}

/** Nobody has to pay for these goods, and what was paid for them is a `credit`. Below 0, they are the company's again. */
async function keepBack(
  change: Acting,
  file: OrderFile,
  { item, returned, credit }: { item: OrderLine; returned: number; credit: number },
) {
  const { order } = file
  const items = order.items.map((each) =>
    each === item ? { ...each, back: round((each.back ?? 0) + returned, 6) || undefined } : each,
  )
  const credited = round((order.credited ?? 0) + credit)
  const now = { ...file, order: { ...order, items, credited } }
  await saveOrder(change, await followReceipts(change, now))
}
