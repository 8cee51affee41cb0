/** Stock counts. Only a supervisor's approval changes the stock. */
import { figureText, round, signed, sum } from '../../../api/money'
import { ByNumber } from '../../../api/schemas'
import { instantOf, monthBefore, thisMonth } from '../../../api/times'
import {
  type CountsApi,
  MOST_IN_COUNT,
  NewCount,
  Rejection,
  type StockCount,
} from '../../../api/warehouse/counts'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { COUNT_STATES } from '../../../api/warehouse/states'
import type { Warehouse } from '../../../api/warehouse/stock'
import { mayDecideOn } from '../../base/caller'
import { timeOfId } from '../../base/database'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { countOn, dayOf, isSame } from '../../base/same-event'
import { heard } from '../../base/hears'
import { firstOf, type Waiting } from '../../base/subsystem'
import { dayInBooks } from '../../finance/ledger/balances'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { activeMembers, memberByName, membersWho } from '../../org/people'
import { COUNTED, countedAt, countsOf, isOf, STOCK_COUNTS } from '../stock/counted'
import { freeAtLine } from '../stock/line-store'
import { addDocument, undoOf } from './document-log'
import { type Booked, type Booker, bookStock, type StockLine } from '../stock/stock'
import { stockAt, stockRowOf } from '../stock/rows'
import { inStockUnit } from '../stock/units'
import { type Paper, placeBefore, putRight } from '../costs/document-costs'
import { everHeld } from '../costs/values'
import { keepersOf, warehouseNames, warehouseOf } from '../masters/warehouses'

/** Only a supervisor of the warehouse decides what its stock is. */
const decide = { role: 'manager', module: 'wms', edit: true } as const

export const waitingCounts: Waiting<'count'> = {
  type: 'count',
  icon: '📋',
  name: '盘点审批',
  title: '盘点单通过后才调整库存',
  sub: '有盘点单待审批',
  right: decide,
  async find(reading, most) {
    const { session } = reading
    const open = await STOCK_COUNTS.open(reading)
    const waiting = open.filter(({ byId, filedBy }) => mayDecideOn(session, byId, filedBy))
    const nameOf = await warehouseNames(reading)
    return firstOf(waiting, most, ({ no, wh, items, by }) => ({ no, store: nameOf(wh), items, by }))
  },
}

export const counts: Endpoints<CountsApi> = {
  'POST /wms/count/submit': {
    right: { module: 'wms', edit: true },
    body: NewCount,
    async run(change, { wh, by, lines }) {
      const warehouse = await warehouseOf(change, wh)
      const diffs = lines
        .map(({ sku, sys, real }) => ({ sku, wh, sys, real, diff: round(real - sys, 6) }))
        .filter(({ diff }) => diff)
      if (!diffs.length) refuse('未发现差异\n所有物料实盘数与系统一致，无需生成盘点单')
      if (new Set(diffs.map(({ sku }) => sku)).size < diffs.length) refuse('同一物料只能盘点一次')
      await refuseStale(change, diffs)
      await refuseTwice(change, diffs)
      const openings = await mistypedOpenings(change, diffs)
      const found = diffs.map((diff) => ({ ...diff, opening: openings.get(diff.sku) }))

      const counts: StockCount[] = []
      for (let from = 0; from < found.length; from += MOST_IN_COUNT)
        counts.push(await submitted(change, warehouse, by, found.slice(from, from + MOST_IN_COUNT)))
      const [count, ...others] = counts
      const approvers = await approversOf(change, count!)
      const names = (await activeMembers(change)).flatMap(({ id, name }) =>
        approvers.includes(id) ? name : [],
      )
      return { count: count!, others, approver: names.join('、') }
    },
  },

  'POST /wms/count/approve': {
    right: decide,
    body: ByNumber,
    async passes(change, { no }) {
      const { byId, filedBy } = (await STOCK_COUNTS.get(change, no)) ?? {}
      return [byId, filedBy]
    },
    async run(change, { no }) {
      const count = (await STOCK_COUNTS.get(change, no)) ?? refuse('盘点单不存在')
      if (!COUNT_STATES[count.st].undecided) refuse(`该盘点单状态为「${count.st}」，不可审批`)
      if (!count.diffs.length) refuse('该盘点单无差异明细')
      // What was missing then is a loss of that month, whenever somebody approves the count.
      const date = await dayInBooks(change, count.at)
      // From now on, its goods may be moved back.
      await STOCK_COUNTS.put(change, { ...count, st: '已完成' })
      const booked = await bookDifferences(change, count, date)
      await noteCounted(change, count, booked)
      await STOCK_COUNTS.put(change, { ...count, diff: signed(netOf(booked)), st: '已完成' })
      await audit(change, '审批盘点单', count.no)
      await settleNoticesOf(change, '盘点', count.no)
      await notify(change, count.byId, '✅ 盘点单已通过', `${count.no} 库存已按实盘调整`, '盘点', count.no)
    },
  },

  'POST /wms/count/reject': {
    right: decide,
    body: Rejection,
    async run(change, body) {
      const count = (await STOCK_COUNTS.get(change, body.no)) ?? refuse('盘点单不存在')
      if (!COUNT_STATES[count.st].undecided) refuse(`该盘点单状态为「${count.st}」`)
      const reason = body.reason.trim() || refuse('驳回必须填写原因')
      await STOCK_COUNTS.put(change, { ...count, st: '已驳回' })
      await audit(change, '驳回盘点单', `${count.no} ${reason}`, {
        day: count.at,
        named: count.diffs.map(({ sku }) => sku),
      })
      await settleNoticesOf(change, '盘点', count.no)
      await notify(change, count.byId, '❌ 盘点单被驳回', `${count.no}：${reason}`, '盘点', count.no)
    },
  },
}

async function bookDifferences(change: Acting, { no, by, diffs }: StockCount, date: string) {
  const rightened = []
  for (const diff of diffs) if (diff.opening) rightened.push(await correctOpening(change, diff))
  // The difference is booked, not the counted figure: goods may have moved since the count.
  const corrections = diffs
    .filter(({ opening }) => !opening)
    .map(({ sku, wh, diff: qty }) => ({ sku, wh, qty, short: 'takeAll' as const }))
  for (const { sku, wh, qty } of corrections) if (wh === LINE_STORE) await freeAtLine(change, sku, -qty)
  // A company's first count takes in what it has brought along. That is no gain: its opening balances hold it.
  const held = await everHeld(change)
  const brought = corrections.filter(({ sku, qty }) => qty > 0 && !held.has(sku))
  const others = corrections.filter((line) => !brought.includes(line))
  countOn(change, date)
  const serves = { kind: 'count', no } as const
  const paper = { as: 'count', no, by, rel: '盘点调整（已审批）', st: '已完成', date, serves } as const
  return [
    ...rightened,
    ...(await bookStock(change, brought, { ...paper, as: 'other', kind: '盘盈', undo: 'hand' })).lines,
    ...(await bookStock(change, others, paper)).lines,
  ]
}

type Diff = StockCount['diffs'][number]

/**
 * Which papers have told wrongly what the company had brought along of these goods, by code. Only who counts knows whether that is so or some
 * have gone since, and is asked where it was this month or the last one.
 */
async function mistypedOpenings(change: Acting, diffs: readonly Diff[]) {
  const { sql, session } = change
  const papers = await sql<Paper>`select * from stock_docs as own
    where company = ${session.company} and at >= ${monthBefore(thisMonth())} and undo = 'hand' and moved > 0
      and not exists (select 1 from stock_docs as other where other.company = own.company and other.sku = own.sku
        and other.wh = own.wh and other.id <> own.id and other.moved <> 0 and (other.id < own.id or other.kind in ${COUNTED}))`
  const found = papers.filter((paper) =>
    diffs.some(({ sku, wh, diff }) => sku === paper.sku && wh === paper.wh && paper.qty + diff >= 0),
  )
  if (!found.length) return new Map<string, number>()
  const goods = found.slice(0, 5).map(({ mat, qty, unit }) => `「${mat}」${figureText(qty)} ${unit}`)
  const isWrong = await isSame(change, {
    id: 'opening',
    question: `首次登记为 ${goods.join('、')}${found.length > 5 ? ` 等 ${found.length} 项` : ''}，与实盘不符。是当时就错了吗？`,
    same: '当时就错了（更正首次登记）',
    other: '当时没错，是后来的盘盈盘亏',
    again: true,
  })
  return new Map(isWrong ? found.map(({ sku, id }) => [sku, id]) : [])
}

async function correctOpening(change: Acting, { sku, wh, diff, opening }: Diff): Promise<Booked> {
  const { sql, session } = change
  const [paper] =
    await sql<Paper>`select * from stock_docs where company = ${session.company} and id = ${opening!}`
  const own = { ...change, entry: undefined }
  await undoOf('hand')!(own, '', [putRight(paper!, round(paper!.qty + diff, 6))])
  return { row: await stockAt(change, sku, wh), moved: diff, converted: diff }
}

/**
 * These goods turn out to have moved where that paper stands. Whoever has counted them since has found what there really was, so the count
 * has missed as much less, or more.
 */
export async function countFollows(change: Booker, place: number, moved: readonly StockLine[]) {
  const { sql, session } = change
  const [paper] = await sql<{ at: string }>`
    select at from stock_docs where company = ${session.company} and id = ${place}`
  // Of goods that a count had found, the paper came later than their place tells.
  const since = Math.min(paper ? instantOf(paper.at) : Infinity, timeOfId(place))
  // Nothing tells when the oldest outputs at the line were made.
  for (const line of place ? moved : []) {
    for (const { no, id } of await countsOf(change, line, place)) {
      const count = (await STOCK_COUNTS.get(change, no))!
      if (countedAt(count) < since) continue
      const { sku, wh } = line
      const row = (await stockAt(change, sku, wh))!
      const { unit } = row
      const qty = await inStockUnit(change, line, row)
      await (id ? bookMissed : findLess)(change, count, { sku, wh, unit, qty }, id)
      break
    }
  }
}

async function bookMissed(
  change: Booker,
  { no, by, at }: StockCount,
  line: StockLine & { unit: string },
  id: number,
) {
  const qty = -line.qty
  await bookStock({ ...change, entry: undefined }, [{ ...line, qty }], {
    as: 'count',
    no,
    by,
    rel: '盘点调整（之前的单据已更正）',
    st: '已完成',
    date: await dayInBooks(change, at),
    // What was found is there first, so that as much less of it can be.
    place: qty > 0 ? placeBefore(id) : id,
  })
  // They are nobody's loss.
  if (qty > 0) for (const listener of heard('goodsBack')) await listener(change, [{ ...line, no, qty }])
}

/** The supervisor decides about what is still too much or lacking. */
function findLess(change: Booker, count: StockCount, line: StockLine) {
  const diffs = count.diffs.map((each) => {
    if (!isOf(each, line)) return each
    return { ...each, sys: round(each.sys + line.qty, 6), diff: round(each.diff - line.qty, 6) }
  })
  return STOCK_COUNTS.put(change, { ...count, diffs, diff: signed(sum(diffs, ({ diff }) => diff)) })
}

async function submitted(
  change: Acting,
  { id: wh, name }: Warehouse,
  by: string,
  diffs: StockCount['diffs'],
) {
  const count = await STOCK_COUNTS.put(change, {
    no: await STOCK_COUNTS.newKey(change, (count) => `PD-${1099 + count}`),
    wh,
    by: by || change.session.name,
    byId: (await memberByName(change, by))?.id ?? change.session.user,
    filedBy: change.session.user,
    at: dayOf(change),
    items: diffs.length,
    diff: signed(sum(diffs, ({ diff }) => diff)),
    st: '待审批',
    diffs,
    since: Date.now(),
  })
  const found = `${name} ${count.items} 项差异`
  await audit(change, '提交盘点单', found)
  const label = `${count.no} · ${found}，净${count.diff}`
  await notify(change, await approversOf(change, count), '📋 盘点单待审批', label, '盘点', count.no)
  return count
}

/** Whoever decides for the stores, but not about what they have counted themselves, unless nobody else may. */
async function approversOf(reading: InCompany, { byId, filedBy }: StockCount) {
  const deciding = await keepersOf(reading, await warehouseOf(reading, RAW_STORE), decide)
  const all = (await membersWho(reading, decide)).map(({ id }) => id)
  const others = [deciding, all].map((people) => people.filter((id) => id !== byId && id !== filedBy))
  return others.find(({ length }) => length) ?? deciding
}

/** A count that began before goods moved would book that movement once more. */
async function refuseStale(change: InCompany, diffs: StockCount['diffs']) {
  const moved = []
  for (const { sku, wh, sys } of diffs) {
    const known = (await stockAt(change, sku, wh)) ?? (await stockRowOf(change, sku))
    const row = known ?? refuse(`该仓库没有物料 ${sku}`)
    const qty = row.wh === wh ? row.qty : 0
    if (qty !== sys) moved.push(`${row.name} ${sys} → ${qty} ${row.unit}`)
  }
  if (moved.length)
    refuse(`盘点期间库存有变动，系统数量已更新，请核对实盘数后重新提交：\n${moved.join('\n')}`)
}

async function refuseTwice(change: InCompany, diffs: StockCount['diffs']) {
  for (const { no, by, diffs: found } of await STOCK_COUNTS.open(change)) {
    const { sku, wh, real } = found.find((each) => diffs.some((diff) => isOf(diff, each))) ?? {}
    if (!sku) continue
    const { name = sku, unit = '' } = (await stockAt(change, sku, wh!)) ?? {}
    refuse(
      `「${name}」${by} 已盘为 ${real} ${unit}，盘点单 ${no} 待主管审批。请与对方核对，这一项先清空，其余可以提交`,
    )
  }
}

const netOf = (booked: readonly Booked[]) => sum(booked, ({ moved }) => moved)

async function noteCounted(change: Acting, { no, items, by, wh }: StockCount, booked: readonly Booked[]) {
  const moves = booked.flatMap(({ row, moved }) => (row ? `${row.name} ${signed(moved)} ${row.unit}` : []))
  const more = moves.length > 20 ? ' …' : ''
  await addDocument(change, {
    no,
    kind: '盘点',
    mat: `${items} 项`,
    sku: '—',
    qty: Math.abs(netOf(booked)),
    unit: '',
    loc: (await warehouseOf(change, wh)).name,
    by,
    rel: `盘盈盘亏调整（已审批）：${moves.slice(0, 20).join('、')}${more}`,
    st: '已完成',
  })
}
