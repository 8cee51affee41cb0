/** The chain's work orders: their materials are issued once, and their goods are finished in one or more batches. */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import type { MaterialPick } from '../../../../api/production/orders/work-orders'
import { after } from '../../../../api/production/states'
import type { ProcessLog } from '../../../../api/production/structure/process-logs'
import { stepMeant, inOrderUnit } from '../../../../api/production/structure/routing-rules'
import {
  ChainIssue,
  type ChainWorkApi,
  type ChainWorkOrder,
  Finish,
} from '../../../../api/sales/orders/chain'
import { PLANNING } from '../../../../api/production/duties'
import { MAKING, SEES_CHAIN_WORK } from '../../../../api/sales/orders/duties'
import { rest } from '../../../../api/purchasing/amounts'
import { leftOf } from '../../../../api/sales/orders/rules'
import { WO_STATES } from '../../../../api/sales/orders/states'
import { GOODS_STORE, holdsGoods, RAW_STORE } from '../../../../api/warehouse/rules'
import { looseUnit } from '../../../../api/measures'
import { inUnit } from '../../../../api/warehouse/units'
import { type Endpoints, refuse, audit } from '../../../base/endpoints'
import type { Acting, InCompany } from '../../../base/lists'
import { dayOf } from '../../../base/same-event'
import { costMade } from '../../../finance/ledger/later-costs'
import { dropInspection, raiseInspection } from '../../../equipment/quality/door'
import { notifyThoseWho, settleNoticesOf } from '../../../messaging/notices'
import { countPick, toIssue } from '../../../production/orders/picks'
import { addedTo, keepCosts } from '../../../production/orders/progress'
import { PICKS } from '../../../production/orders/records'
import { countMadeInChain, countRunning, openWork } from '../../../production/orders/running'
import { bookWork } from '../../../production/work-done/book-work'
import { FINISHED } from '../../../production/work-done/daily-output'
import { PROCESS_LOGS } from '../../../production/structure/process-logs'
import { LINES, ROUTINGS } from '../../../production/structure/records'
import { type Booker, bookStock, type StockLine } from '../../../warehouse/stock/stock'
import { spoiltNote, takenByDate, usableRowsOf } from '../../../warehouse/stock/usable'
import { standing } from '../../../warehouse/costs/document-costs'
import { moveBack, onUndo } from '../../../warehouse/documents/undoing'
import { warehouseOf } from '../../../warehouse/masters/warehouses'
import { goodsMadeBy, type goodsOf, orderOf, storeMade, storeNotMade } from './store'
import { withMaterials } from '../materials/product-bills'
import { CHAIN_WORK, newestAndOpen, workSummary } from '../records'

/**
 * Issuing and finishing both load the work order with its materials by `workOf`, refuse if its
 * state isn't open, and only then write. A finish leaves a report in the work order, and the place
 * of that report is how `finishUndo` finds it again.
 */
export const chainWork: Endpoints<ChainWorkApi> = {
  'GET /wo/list': {
    right: SEES_CHAIN_WORK,
    async run(reading, { newest }) {
      const { rows, more } = await newestAndOpen(reading, CHAIN_WORK, newest)
      // Both counts are made without regard to `newest`, so they don't change with how many rows
      // the list shows.
      const [running, made] = [await countRunning(reading), await countMadeInChain(reading)]
      return { list: (await withMaterials(reading, rows)).map(workSummary), running, made, more }
    },
  },

  'GET /wo/detail': {
    right: SEES_CHAIN_WORK,
    async run(reading, { id }) {
      const work = await workOf(reading, Number(id))
      const mats = []
      for (const { sku, name: mat_name, need_qty, issued_qty } of await toIssue(reading, work)) {
        const held = await usableRowsOf(reading, sku)
        // The unit comes from the first usable row in the stores, so it is empty for a material of
        // which there is none.
        const { unit = '' } = held[0] ?? {}
        mats.push({ sku, mat_name, need_qty, issued_qty, stock: heldIn(held), unit })
      }
      return { wo: workSummary(work), mats, reports: work.reports }
    },
  },

  'GET /wo/board': {
    right: SEES_CHAIN_WORK,
    async run(reading) {
      const byLine = groupBy(await openWork(reading), ({ line_name }) => line_name || '未排产')
      // Lines with open work come first, then the others, which show an empty list. A name that
      // work orders still bear stays on the board even if no line in `LINES` has it.
      const names = new Set([...byLine.keys(), ...(await LINES.all(reading)).map(({ name }) => name)])
      const groups = [...names].map((line_name) => ({ line_name, list: byLine.get(line_name) ?? [] }))
      return { total: await countRunning(reading), groups }
    },
  },

  'POST /wo/issue': {
    right: MAKING,
    body: ChainIssue,
    async run(change, { wo_id, wh: only, part }) {
      const work = await workOf(change, wo_id)
      if (work.issued) refuse('该工单已领过料')
      refuseUnlessOpen(work, '不可领料')
      if (!work.mats.length)
        refuse('该产品没有 BOM，无料可领。用料由仓库开「出库单」；BOM 可在「成本核算」中录入')
      // Its bill may have been entered since it was made.
      await CHAIN_WORK.put(change, work)
      // Materials of which nothing is to be issued are dropped, so they neither count in the reply
      // nor can be short.
      const needs = (await toIssue(change, work)).filter(({ qty }) => qty)
      const available = part ? await availableOf(change, needs, only) : []
      // With `part`, what the stores have is enough: of 10 needed and 6 there, 6 are issued. If
      // they have nothing at all, the full needs go on to `issueAll`, which then refuses and names
      // what is short, rather than book an empty pick.
      const issued = available.length ? available : needs
      await issueAll(change, work, issued, only)
      const label = `${work.wo_no} ${issued.length} 项${available.length ? '（部分）' : ''}`
      await settleNoticesOf(change, '生产', work.wo_no)
      await audit(change, '工单领料', label)
      return { issued: issued.length }
    },
  },

  'POST /wo/finish': {
    right: MAKING,
    body: Finish,
    async stands(change, { wo_id }) {
      const work = await CHAIN_WORK.get(change, wo_id)
      return work && { done_qty: work.done_qty }
    },
    async run(change, body) {
      const { wo_id, bad_qty, hours } = body
      const work = await workOf(change, wo_id)
      refuseUnlessOpen(work, '不可再完工')
      // Materials may also have been drawn by single picks, without the one issue that sets
      // `issued`; one such pick is enough to finish goods.
      const isSupplied = work.issued || (await PICKS.count(change, work.wo_no)) > 0
      if (work.mats.length && !isSupplied) refuse('该工单尚未领料，请先领料')
      const qty = round(body.good_qty, 6)
      if (!qty && !bad_qty) refuse('数量无效')
      const order = await orderOf(change, work.order_id)
      const wh = body.wh || GOODS_STORE
      if (!holdsGoods(await warehouseOf(change, wh))) refuse('成品只能入成品仓')
      const goods = goodsMadeBy(order, work, qty)
      // Spoilt pieces use up what is left just as good ones do. With 100 left, 95 good and 5
      // spoilt, `left` is 95 and nothing remains after the good ones, so the work order ends.
      const left = rest(leftOf(work), bad_qty)
      const report = { wd: dayOf(change), op_name: FINISHED, good_qty: qty, bad_qty, hours }
      const done_qty = round(work.done_qty + qty, 6)
      const taken = addedTo(work.hours, FINISHED, hours)
      const status = after(WO_STATES, work.status, rest(left, qty) ? 'begins' : 'ends')
      // The new report must be the last one in `now` before the goods are stored, as `storeGoods`
      // takes its place in the list for the undo.
      const now = { ...work, done_qty, reports: [...work.reports, report], hours: taken, status }
      // If all pieces are spoilt, nothing enters a store, and there is no batch and no inspection.
      const batch_no = qty ? await storeGoods(change, now, goods, wh) : undefined

      const line = order.items[work.item]!
      const { unit } = work.part ? work : line
      // What was reported at the product's last step has been counted as made already, also the spoilt pieces: of 100 that were
      // reported there, 95 may be good, and then 5 fewer were made.
      const reported = await finishedBy(change, await PROCESS_LOGS.all(change, { of: work.wo_no }), unit)
      // With 100 reported, 95 good and 5 spoilt, this is 0 + 95 − 100 = −5. With nothing reported
      // it is all 95. With 100 reported and only 40 good so far, −60 is raised to 0, as the others
      // may still come. It never exceeds this batch, nor falls below its spoilt pieces.
      const finished = Math.min(qty, Math.max(-bad_qty, round(work.done_qty + qty - reported, 6)))
      // The record takes `finished` with its sign, but the work itself is never below 0 here: in
      // the example with −5, it is 0 good and 5 bad.
      const made = { qty: Math.max(0, finished), bad: bad_qty, unit }
      const record = { no: work.wo_no, finished }
      if (finished || bad_qty) await bookWork(change, { at: report.op_name, record, ...made })
      await CHAIN_WORK.put(change, now)
      await costMade(change, work.wo_no, report.wd)
      const produced_qty = round(line.produced_qty + qty, 6)
      // A part is only a piece of the line's product, so finishing it doesn't make the order's
      // line any more complete.
      if (!work.part) await storeMade(change, order, order.items.with(work.item, { ...line, produced_qty }))
      await audit(
        change,
        '工单完工',
        [work.wo_no, qty, bad_qty && `不良 ${bad_qty}`, batch_no].filter(Boolean).join(' '),
      )
      // Only a work order without materials gets this far unsupplied, so this tells that its goods
      // were finished with nothing drawn.
      return { batch_no, unissued: !isSupplied || undefined }
    },
  },
}

type Needs = Awaited<ReturnType<typeof toIssue>>

const heldIn = (rows: readonly { qty: number }[]) => sum(rows, ({ qty }) => qty)

/** How much of what is needed the stores have. */
async function availableOf(reading: InCompany, needs: Needs, only?: string) {
  const available = []
  for (const need of needs) {
    const rows = (await usableRowsOf(reading, need.sku)).filter(({ wh }) => !only || wh === only)
    const qty = Math.min(need.qty, heldIn(rows))
    if (qty) available.push({ ...need, qty })
  }
  return available
}

/** Takes these materials out of the stores, or all out of the one that is named. What isn't used returns to its `wh` by itself. */
async function issueAll(change: Acting, { wo_no, order_no }: ChainWorkOrder, needs: Needs, only?: string) {
  const [lines, items, short]: [StockLine[], MaterialPick['items'], string[]] = [[], [], []]
  for (const { sku, name, qty, unit } of needs) {
    const rows = (await usableRowsOf(change, sku)).filter(({ wh }) => !only || wh === only)
    // Spoilt stock is told along with the shortage, so that whoever sees goods on the shelf learns
    // why they don't count.
    const spoilt = spoiltNote(sum(rows, (row) => row.spoilt))
    if (heldIn(rows) < qty) short.push(`${name} 需 ${qty}，现有 ${heldIn(rows)}${spoilt}`)
    const taken = await takenByDate(change, rows, qty, RAW_STORE)
    lines.push(...taken)
    // Stock lines that leave are below 0, while a pick counts upwards, so the sign is turned. Each
    // item keeps the store it came from, because what isn't used is later given back by it.
    items.push(...taken.map((line) => ({ sku, name, qty: -line.qty, unit, wh: line.wh })))
  }
  const place = only ? `「${(await warehouseOf(change, only)).name}」` : ''
  if (short.length) refuse(`${place}库存不足：${short.join('；')}`)

  // The pick comes first, since the stock is booked under its number and is undone by it.
  const pick = await countPick(change, wo_no, { items })
  const booked = await bookStock(change, lines, {
    as: 'issue',
    order: order_no,
    no: pick.no,
    rel: `工单领料 ${wo_no}`,
    serves: { kind: 'work', no: wo_no, rest: true },
    undo: `pick ${pick.no}`,
  })
  // What the materials cost is known only from the booked lines, so the pick gets its costs last.
  await keepCosts(change, pick, booked.lines)
}

/**
 * Takes back a finish, or corrects it to the quantity that really came. The order is corrected
 * first, then the work order, then the stock, and last the work that was counted and the costs. A
 * `left` other than 0 means a correction, otherwise the whole finish goes.
 */
export const finishUndo = onUndo('finish', async (change, record, papers) => {
  // The record is the one that `storeGoods` gave, such as `12/0` for the first report of work
  // order 12.
  const [id, place] = record.split('/').map(Number)
  const [{ left }] = papers
  const work = await workOf(change, id!)
  const report = work.reports[place!] ?? refuse('没有这次完工')
  const { order_id, order_no, wo_no: no, item, reports, done_qty, status } = work
  // If 8 of 10 pieces stand, `right` is 8 and 2 are taken back. If 12 had come instead of 10,
  // `good_qty` below is −2, so everything that subtracts it adds 2.
  const right = round(report.good_qty * standing(papers), 6)
  // The spoilt pieces are withdrawn only when no good one stands; a mere correction leaves them as
  // reported.
  const [good_qty, bad_qty] = [round(report.good_qty - right, 6), right ? 0 : report.bad_qty]
  const order = await orderOf(change, order_id)
  const line = order.items[item]!
  const ordered = work.part ? work.unit : line.unit
  // Before the goods leave, or their order would be thought to have lost them.
  const produced_qty = rest(line.produced_qty, good_qty)
  if (!work.part) await storeNotMade(change, order, order.items.with(item, { ...line, produced_qty }))
  const made = rest(done_qty, good_qty)
  // The report is changed in its place and not removed, or the places by which other finishes are
  // undone would shift. Its hours are given back only when the whole finish is withdrawn.
  const now = {
    ...work,
    done_qty: made,
    hours: right ? work.hours : addedTo(work.hours, FINISHED, -(report.hours ?? 0)),
    reports: reports.with(place!, {
      ...report,
      op_name: right ? FINISHED : `${FINISHED}（已撤回）`,
      good_qty: right,
      bad_qty: right && report.bad_qty,
    }),
  }
  // It goes on before its material comes back, or an order that has ended would bear that.
  if (leftOf(now)) now.status = after(WO_STATES, status, 'reopens')
  await CHAIN_WORK.put(change, now)
  const serves = { kind: 'work', no } as const
  await moveBack(change, papers, { as: 'made', order: order_no, serves })
  const { sku, qty, unit } = goodsMadeBy(order, work, good_qty)
  // The inspection that was asked for when the goods were stored is settled too, with the quantity
  // that is left.
  await dropInspection(change, { source_type: 'finish', source_no: no, sku, qty, left })

  // What was reported at the product's last step has been made all the same.
  const logs = await PROCESS_LOGS.all(change, { of: no })
  // Work counted by finishing itself is set apart, as only reports at the product's own steps can
  // vouch for products that have no finish any more.
  const atSteps = logs.filter(({ step }) => step !== FINISHED)
  // What still counts as made is the larger of the good pieces that stand and the products
  // reported at the last step.
  const kept = Math.max(made, await finishedBy(change, atSteps, ordered))
  const least = Math.min(0, good_qty)
  // Ten finished without other reports and withdrawn give 10 − 0 = 10, to be taken off. Where 100
  // were reported and the finish had counted −5 for its spoilt pieces, it is 95 − 100 = −5, which
  // puts those 5 back. A correction from 10 to 12 gives −2, so 2 more are counted.
  const finished = Math.max(least - bad_qty, round((await finishedBy(change, logs, ordered)) - kept, 6))
  // This is booked on the day of the report and not on today's, so that the day with the mistake
  // is the one that changes.
  const undone = { qty: -Math.max(least, finished), bad: -bad_qty, unit: ordered, day: report.wd }
  if (finished || bad_qty)
    await bookWork(change, { at: FINISHED, record: { no, finished: -finished }, ...undone })
  await costMade(change, no, report.wd)
  const [how, what] = left ? ['已更正', `实际 ${left}`] : ['已撤回', qty]
  const text = `${no} ${work.product_name} ${what} ${unit}${left ? '' : '，请按实际数量重新完工'}`
  await notifyThoseWho(change, PLANNING, `↩ 完工登记有误，${how}`, text, '生产', no)
})

/** Takes good pieces into a finished-goods warehouse as a batch, and asks for their inspection. */
async function storeGoods(
  change: Acting,
  now: ChainWorkOrder,
  { sku, name, unit, qty }: ReturnType<typeof goodsOf>,
  wh: string,
) {
  const { id, wo_no, order_no, reports } = now
  const fresh = { name, cat: '成品', unit: looseUnit(unit) }
  const line = { sku, wh, qty, unit, fresh, paid: 0 }
  const date = dayOf(change)
  // The undo names the last report of `now`, so this must get the work order with the new report
  // already in it.
  const { lines } = await bookStock(change, [{ ...line, batch: { prod_date: date } }], {
    as: 'made',
    order: order_no,
    serves: { kind: 'work', no: wo_no, rest: true },
    loc: '—',
    rel: `完工入库 ${wo_no}`,
    date,
    undo: `finish ${id}/${reports.length - 1}`,
  })
  const batch_no = lines[0]!.batch!
  await raiseInspection(change, {
    source_type: 'finish',
    source_no: wo_no,
    mat_name: name,
    sku,
    unit,
    qty,
    batch_no,
  })
  // The stock gives the batch its number. The inspection, the audit and the reply all use that
  // one.
  return batch_no
}

function refuseUnlessOpen({ status }: ChainWorkOrder, message: string) {
  const { name, open } = WO_STATES[status]
  if (!open) refuse(`该工单状态为「${name}」，${message}`)
}

async function workOf(reading: InCompany, id: number) {
  const work = (await CHAIN_WORK.get(reading, id)) ?? refuse('工单不存在')
  // The materials are filled in on the way out, so what callers get may differ from what is stored
  // until they put it back.
  return (await withMaterials(reading, [work]))[0]!
}

/**
 * A report was a mistake, and had stood for products that were finished since: these count by themselves now, on the day
 * on which they were.
 */
export async function countFinished(change: Booker, work: ChainWorkOrder) {
  // This must run after the mistaken report is out of the logs. If 10 are done and the logs now
  // vouch for only 4, the other 6 are booked here. If they still vouch for all, nothing is.
  const { wo_no: no, done_qty, unit, reports } = work
  const reported = await finishedBy(change, await PROCESS_LOGS.all(change, { of: no }), unit)
  const qty = round(done_qty - reported, 6)
  // The day is that of the newest finish, also when the products came in several batches.
  const day = reports.at(-1)?.wd
  if (qty > 0) await bookWork(change, { at: FINISHED, record: { no, finished: qty }, qty, unit, day })
}

/** How many products have left their last step by these reports. */
async function finishedBy(reading: InCompany, logs: readonly ProcessLog[], unit: string) {
  // Each log is converted by itself, since logs may differ in their unit and routing. Logs with
  // `finished` below 0 lower the sum.
  let all = 0
  for (const log of logs) all += await productsIn(reading, log, log.finished, unit)
  return all
}

/** Pieces of a report in the unit in which their product is ordered; 0 where they can't be converted to that. */
export async function productsIn(reading: InCompany, log: ProcessLog, pieces: number, ordered: string) {
  const { rt, stepId, seq, step: name, unit } = log
  const routing = await ROUTINGS.get(reading, rt)
  const step = routing && stepMeant(routing, { id: stepId, seq, name })
  // With a known step, its routing helps to convert, as a step may count in other pieces than the
  // order does. If the routing or the step can't be found, only the units themselves are compared.
  const converted = step
    ? inOrderUnit({ routing, step }, pieces, unit, ordered)
    : inUnit(pieces, unit, ordered)
  return converted ?? 0
}
