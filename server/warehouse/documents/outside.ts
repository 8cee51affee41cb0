/**
 * Goods on which others work, as to plate, slice or sew them. All that a firm has of one code is on one transfer from its store back into
 * it: still the company's, their orders' own, and at their cost. What comes back says how many aren't there any more, so the others were
 * spoilt or lost there, or have become what has come.
 */
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { holdsGoods } from '../../../api/warehouse/rules'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import type { StockRow } from '../../../api/warehouse/stock'
import type { StockTransfer } from '../../../api/warehouse/transfers'
import { type GoodsOut, isUntold, OUTSIDE, soundsOutside } from '../../../api/warehouse/wanted'
import { heard, type Hears } from '../../base/hears'
import type { Acting, InCompany } from '../../base/lists'
import { monthly } from '../../base/numbers'
import { refuse } from '../../base/refusal'
import { dayOf } from '../../base/same-event'
import { correctCosts } from '../../finance/ledger/later-costs'
import { hadLeft, type Paper, papersOf } from '../costs/document-costs'
import { awaitAgain, takeOverFee } from '../costs/invoiced'
import { vendorName, VENDORS } from '../masters/vendors'
import { WAREHOUSES } from '../masters/warehouses'
import { goodsFollow } from '../stock/batches-follow'
import { STOCK_TRANSFERS } from '../stock/in-transit'
import { keepAgain, keptLeave, keptOf } from '../stock/kept'
import { bookStock, type Movement, type StockLine } from '../stock/stock'
import { stockAt } from '../stock/rows'
import { inStockUnit } from '../stock/units'
import { documentNumber } from './document-log'
import { moveBack, onWholeUndo } from './undoing'

/** A supplier, or somebody whom only a paper's text names. */
type Firm = Pick<StockTransfer, 'vid' | 'carrier'>

type Way = Omit<StockTransfer, 'qty' | 'st'>

const firmOf = ({ vid, carrier }: Firm) => vid ?? carrier

/** How many the firm still has. */
const heldOn = ({ st, qty }: StockTransfer) => (TRANSFER_STATES[st].outside ? qty : 0)

/** By a paper of these goods, which names the firm and their transfer. */
const paperOf = (as: Movement['as'], { no, carrier, vid }: Way) =>
  ({ as, rel: `${carrier} ${no}`, vid, serves: { kind: 'transfer', no, party: carrier } }) as const

/** The firm has so many of these goods now, of so many that ever went there. */
async function keep(change: Acting, transfer: Way, held: number, sent = transfer.sent!) {
  if (!sent) return STOCK_TRANSFERS.remove(change, transfer.no)
  const st = held ? '委外加工' : '已入库'
  return STOCK_TRANSFERS.put(change, { ...transfer, sent, qty: held || sent, st })
}

/** So many more of these goods are with that firm. Answers their transfer, and what is left in the store. */
async function send(
  change: Acting,
  { sku, name, unit, wh, loc }: StockRow,
  { qty, by, date, vid, carrier }: Firm & Pick<StockTransfer, 'qty' | 'by' | 'date'>,
) {
  const sending = { by, date, vid, carrier }
  const kept = await keptOf(change, sku)
  const before = (await STOCK_TRANSFERS.all(change)).find(
    (each) => each.sent && each.sku === sku && firmOf(each) === firmOf(sending),
  )
  const no = before?.no ?? (await STOCK_TRANSFERS.newKey(change, monthly('TR')))
  const place = { fromWh: wh, fromLoc: loc, toWh: wh, toLoc: loc, eta: '—', note: '' }
  const way = { sku, name, unit, ...before, ...place, ...sending, no }
  const more = await inStockUnit(change, { qty, unit }, way)
  const [held, sent] = before ? [heldOn(before), before.sent!] : [0, 0]
  const transfer = (await keep(change, way, round(held + more, 6), round(sent + more, 6)))!
  const { lines } = await bookStock(change, [{ sku, wh, qty: -qty, unit }], {
    ...paperOf('outside', transfer),
    serves: { kind: 'transfer', party: carrier },
    by,
    date,
    undo: `outside ${no}`,
  })
  const left = lines[0]!.row!
  await keptLeave(change, kept, left, { wh, qty, left: left.qty }, no)
  await goodsFollow(change, sku, no)
  return { transfer, left }
}

export const outsideWork: Hears['wanted'] = {
  // Only whoever takes them out knows.
  wanting: async () => [],

  async handOut(change, order, { row, qty, by = change.session.name, vid, rel }) {
    if (order !== OUTSIDE) return undefined
    const carrier = (await vendorName(change, vid)) || rel || OUTSIDE
    const { left } = await send(change, row, { vid, carrier, qty, by, date: dayOf(change) })
    return left
  },
}

type Goods = Pick<StockRow, 'sku' | 'name'>

/** What others have of these goods, or of the material that they may be making them of: once for each firm and code. */
export async function outsideFor(reading: InCompany, goods: Goods) {
  const takes = await madeOf(reading, goods)
  const out = [...(await STOCK_TRANSFERS.open(reading)).filter(heldOn), ...(await sentByHand(reading, goods))]
  const alike = groupBy(out, (sent) => `${firmOf(sent)} ${sent.sku} ${sent.unit}`)
  return [...alike.values()].flatMap((all): GoodsOut[] => {
    const [sent] = all as [(typeof out)[number]]
    const { no, sku, name, carrier: whose, vid, unit, date: at } = sent
    const qty = sum(all, (each) => each.qty)
    const own = { no, order: '', whose, vid, way: '加工', qty, unit, at } as const
    if (sku === goods.sku) return [own]
    const each = takes(sent)
    return each === undefined ? [] : [{ ...own, from: name, each: each || undefined }]
  })
}

export const outsideGoods: Hears['handedOut'] = {
  holding: outsideFor,

  async takeBack(change, order, { sku, name, qty, unit, wh, loc, by, settles = [] }) {
    const transfers: StockTransfer[] = []
    const gone: StockLine[] = []
    let back = 0
    for (const { no, qty: given } of settles.length ? settles : [{ no: order, qty: 0 }]) {
      const transfer = await transferOf(change, no, { sku, name }, given || qty)
      if (!transfer) return undefined
      const [first = transfer] = transfers
      // An older page may name several papers of one account.
      if (transfers.some((each) => each.no === transfer.no) || firmOf(transfer) !== firmOf(first))
        refuse('加工记录有变化，请重新打开页面再登记')
      transfers.push(transfer)
      const own = transfer.sku === sku ? await inStockUnit(change, { qty, unit }, transfer) : 0
      back ||= own
      const [held, ended] = [heldOn(transfer), Math.max(own, given)]
      if (!ended) refuse(`请填写用了多少 ${transfer.name}`)
      if (ended > held)
        refuse(`${transfer.carrier} 的 ${transfer.name} 还有 ${held} ${transfer.unit}没回来，回库的不能更多`)
      await keep(change, transfer, round(held - ended, 6))
      const left = round(ended - own, 6)
      if (!left) continue
      const { fromWh } = transfer
      await arrive(change, transfer, { wh: fromWh, qty: left }, paperOf('transit', transfer))
      gone.push({ sku: transfer.sku, wh: fromWh, qty: -left, unit: transfer.unit })
    }
    const [first] = transfers as [StockTransfer]
    const undo = `outside ${transfers.map(({ no }) => no).join()}`
    const paper = { ...paperOf('outside', first), by, no: await documentNumber(change), undo }
    if (!back) {
      const made = { sku, wh, loc, qty, unit, fresh: { name }, paid: 'parts' } as const
      const { lines } = await bookStock(change, [...gone, made], { ...paper, as: 'other' })
      return withBill(change, first, lines.at(-1)!)
    }
    const came = await arrive(change, first, { wh, loc, qty: back }, paper)
    if (gone.length) await bookStock(change, gone, { ...paper, as: 'scrap', kind: '报废' })
    return withBill(change, first, came)
  },
}

async function billOf(reading: InCompany, goods: Goods) {
  const bills = await Promise.all(heard('madeOf').map((takes) => takes(reading, goods)))
  return bills.find((each) => each !== undefined)
}

/** Finds how much of what is outside one of these takes: 0 where no bill tells that, and nothing where it can't be in these. */
async function madeOf(reading: InCompany, goods: Goods) {
  const bill = await billOf(reading, goods)
  const stores = new Set((await WAREHOUSES.all(reading)).filter(holdsGoods).map(({ id }) => id))
  return ({ sku, fromWh }: Pick<StockTransfer, 'sku' | 'fromWh'>) => {
    if (bill?.size) return bill.get(sku)
    return bill && !stores.has(fromWh) ? 0 : undefined
  }
}

/**
 * These goods, or their materials, that went out lately by a paper that doesn't say that they return: it is older, or they weren't to. Its
 * text names the firm.
 */
async function sentByHand(reading: InCompany, goods: Goods) {
  const skus = new Set([goods.sku, ...((await billOf(reading, goods))?.keys() ?? [])])
  const papers = await Promise.all(
    [...skus].map(
      (sku) => reading.sql<Paper & { handler: string }>`select * from stock_docs
      where company = ${reading.session.company} and sku = ${sku} and kind = '出库' and undo = 'hand' and qty > 0
        and at >= ${dayText(-93)} order by id desc`,
    ),
  )
  const suppliers = papers.some(({ length }) => length) ? await VENDORS.all(reading) : []
  return papers.flat().flatMap((paper) => {
    const { no, sku, mat: name, qty, unit, wh: fromWh, handler: by, at, rel } = paper
    const firm = suppliers.find((each) => rel.includes(each.name))
    // What comes back as it was, without a word, may be left over.
    const isUnknown = sku !== goods.sku && isUntold(rel)
    if (!firm && !isUnknown && !soundsOutside(rel)) return []
    const sent = { no, sku, name, qty, unit, fromWh, by, date: at.slice(0, 10) }
    return { ...sent, vid: firm?.id, carrier: firm?.name ?? (isUnknown ? OUTSIDE : rel), paper }
  })
}

/** The firm's transfer of these goods. So many that had gone out by papers are on it from now on as it takes for that quantity. */
async function transferOf(change: Acting, no: string, goods: Goods, qty: number) {
  const papers = await sentByHand(change, goods)
  let transfer = await STOCK_TRANSFERS.get(change, no)
  const meant = transfer?.sent ? transfer : papers.find((each) => each.no === no)
  if (!meant) return undefined
  const own = { ...change, entry: undefined }
  for (const each of papers.filter(({ sku }) => sku === meant.sku)) {
    if (firmOf(each) !== firmOf(meant) || (transfer && heldOn(transfer) >= qty)) continue
    await moveBack(own, [each.paper], { as: each.paper.reason as Movement['as'] })
    const row = (await stockAt(change, each.sku, each.fromWh))!
    transfer = (await send(own, row, each)).transfer
  }
  return transfer
}

async function arrive(
  change: Acting,
  { sku, name, unit }: StockTransfer,
  place: { wh: string; loc?: string; qty: number },
  movement: Movement,
) {
  const { lines } = await bookStock(change, [{ ...place, sku, unit, fresh: { name } }], movement)
  await goodsFollow(change, sku, place.wh)
  return lines[0]!
}

/** What the firm has billed for a paper that was taken back is for this one. */
async function withBill(
  change: Acting,
  { vid = '', carrier }: Firm,
  { row, doc }: { row?: StockRow; doc?: number },
) {
  const { sku } = row!
  const more = await takeOverFee(change, { doc: doc!, sku, vid })
  if (more.get(doc!)) await correctCosts(change, { sku, more, summary: `${carrier} 的加工费` })
  return row
}

/** The bill for these goods waits for the paper by which they are entered anew. */
async function leaveBill(change: Acting, { id, sku, rel }: Paper) {
  const cents = await awaitAgain(change, id)
  if (cents) await correctCosts(change, { sku, more: new Map([[id, -cents]]), summary: `${rel} 的加工费` })
}

/** They hadn't gone out, or hadn't come back. */
export const outsideUndo = onWholeUndo('outside', async (change, named, papers) => {
  const found = await Promise.all(named.split(',').map((no) => STOCK_TRANSFERS.get(change, no)))
  const transfers = found.flatMap((each) => each ?? [])
  const [{ kind, reason, sku, wh, no, at, undo }] = papers
  if (hadLeft(kind) && reason === 'outside') {
    const transfer = transfers[0]!
    const qty = await inStockUnit(change, papers[0], transfer)
    const left = round(heldOn(transfer) - qty, 6)
    if (left < 0) refuse(`${transfer.no} 的货已有回库，不能撤回\n回库也登记错了的，请先撤回那张入库单`)
    await keep(change, transfer, left, round(transfer.sent! - qty, 6))
    await moveBack(change, papers, { as: 'outside' })
    await goodsFollow(change, sku, wh)
    return keepAgain(change, sku, transfer.no, qty)
  }
  for (const paper of papers) await leaveBill(change, paper)
  // Some of them cost less now.
  const own = (await papersOf(change, undo, at.slice(0, 10)))!.filter((paper) => paper.no === no)
  for (const [as, some] of groupBy(own, (paper) => paper.reason))
    await moveBack(change, some as [Paper, ...Paper[]], { as: as as Movement['as'] })
  for (const transfer of transfers) {
    const settled = own.filter((paper) => paper.sku === transfer.sku)
    // What was lost there, or used, lies in its store again.
    for (const { kind, wh, qty, unit } of settled)
      if (hadLeft(kind))
        await bookStock(change, [{ sku: transfer.sku, wh, qty: -qty, unit }], paperOf('transit', transfer))
    const again = await Promise.all(settled.map((paper) => inStockUnit(change, paper, transfer)))
    await keep(change, transfer, round(heldOn(transfer) + sum(again), 6))
    await goodsFollow(change, transfer.sku, transfer.no)
  }
})
