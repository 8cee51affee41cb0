/** What lists, boards, traces and the to-do board read of the work orders. */
import { percent, strictPercent } from '../../../api/money'
import { PLANNING } from '../../../api/production/duties'
import type { Batch, OverviewsApi } from '../../../api/production/orders/overviews'
import type { MaterialPick, WorkOrder } from '../../../api/production/orders/work-orders'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { rest } from '../../../api/purchasing/amounts'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { WO } from '../../../api/sales/orders/states'
import { shortDay } from '../../../api/times'
import type { Figure } from '../../../api/workbench/workbench'
import type { Endpoints } from '../../base/endpoints'
import { limitOf } from '../../base/input'
import { type Acting, type InCompany, isDemoCompany } from '../../base/lists'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { inspectedOf } from '../../purchasing/orders/arrivals'
import { goodsOf, orderOf } from '../../sales/orders/chain/store'
import { countOrders, ORDERS } from '../../sales/orders/orders'
import { CHAIN_WORK } from '../../sales/orders/records'
import { wayOfLot, workShippedAs } from '../../sales/orders/traced'
import { batchesUsed } from '../../warehouse/stock/batches'
import { receiptsOf } from '../../warehouse/documents/document-log'
import { originsFor } from '../../warehouse/stock/origins'
import { VENDORS } from '../../warehouse/masters/vendors'
import { recipeFor } from '../materials/recipes/products'
import { FINISHED, finishedToday } from '../work-done/daily-output'
import { PROCESS_LOGS, seesWagesOf } from '../structure/process-logs'
import { LINES } from '../structure/records'
import { asOwn, chainedOf } from './chained'
import { countRunning, countWorkOrders } from './running'
import { forCaller, PICKS, unfinishedWorkOrders, workOrderCounts, workOrderOf, WORKORDERS } from './records'

const read = { module: 'mes' } as const

/**
 * Both kinds of work order are cut down to the same few fields, so that they can be merged and
 * searched as one list. `at` is kept because the merge goes by it.
 */
const nameOf = ({ no, prod, at, order, cus }: WorkOrder) => ({ no, prod, at, order, cus })
const names = WORKORDERS.derived(nameOf)
/**
 * Closed work orders of the chain yield nothing here and so can't be found by name. Those of
 * production stay, whatever their state.
 */
const chainedNames = CHAIN_WORK.derived((work) =>
  work.status === WO.closed ? undefined : nameOf(asOwn(work)),
)
/** Whoever wants an older work order searches for it. */
const MOST_NAMES = 100

export const overviews: Endpoints<OverviewsApi> = {
  'GET /prod/wos': {
    right: read,
    async run(reading, { open, newest }) {
      const most = limitOf(newest, Number.MAX_SAFE_INTEGER)
      // Without `open`, finished ones come as well, and the reading itself applies the limit. The
      // branch below can't do that, since it has to sort before it cuts.
      if (!open) return (await WORKORDERS.shown(reading, { newest: most })).toReversed()
      // Work that has begun sorts as 0, before work that waits as 1. The sort is stable, so each
      // group keeps its order: waiting A, begun B, waiting C, begun D become B, D, A, C.
      const waits = ({ st }: WorkOrder) => (WORK_ORDER_STATES[st].begun ? 0 : 1)
      const unfinished = (await unfinishedWorkOrders(reading)).toSorted((a, b) => waits(a) - waits(b))
      // Cutting after the sort means that a small limit drops waiting work first. With a limit of
      // 2, the example above leaves B and D.
      return unfinished.slice(0, most).map((order) => forCaller(reading, order))
    },
  },

  'GET /prod/wo': {
    right: read,
    run: async (reading) => forCaller(reading, await workOrderOf(reading, reading.query.no)),
  },

  'GET /prod/wo/counts': {
    right: read,
    async run(reading) {
      // None of these needs another's answer, so they are read together. The names on the left
      // must stay in the order of the calls.
      const [output, counts, all, running, openOrders, undispatched] = await Promise.all([
        finishedToday(reading),
        workOrderCounts(reading),
        countWorkOrders(reading),
        countRunning(reading),
        countOrders(reading, 'open'),
        countOrders(reading, 'undispatched'),
      ])
      // `all` takes in the chain's work orders and `counts` doesn't, so the difference is the
      // chain's share: 12 in all and 9 of production give 3. The fields named after the spread win
      // over any of the same name in `counts`.
      return { ...counts, inChain: all.total - counts.total, running, openOrders, undispatched, output }
    },
  },

  'GET /prod/wo/names': {
    right: read,
    async run(reading, { kw = '', no, sku }) {
      // The merge runs from oldest to newest. Turning it round puts the newest first, so the cut
      // to `MOST_NAMES` below drops the oldest.
      const all = inTurn(await names(reading), await chainedNames(reading)).toReversed()
      const wanted = kw.trim().toLowerCase()
      const shipped = wanted ? await workShippedAs(reading, wanted) : new Set()
      // Lots are looked up in capitals, while the text comparison below is in lower case. Without
      // a keyword nothing is looked up, and `sent` and `parts` stay undefined.
      const lot = wanted ? await wayOfLot(reading, kw.trim().toUpperCase(), sku) : undefined
      // A work order fits by what it was shipped as, by the lot, or by its text. The four fields
      // are joined by spaces, so a keyword may run from the number into the product's name. `cus`
      // defaults to empty, or else a search for "undefined" would find orders without a customer.
      const fitting = wanted
        ? all.filter(
            ({ no, prod, order, cus = '' }) =>
              shipped.has(no) ||
              lot?.origins.has(no) ||
              `${no} ${prod} ${order} ${cus}`.toLowerCase().includes(wanted),
          )
        : all
      // Taken from `all` rather than `fitting`, so that the work order asked for by number is
      // among the rows even if the keyword misses it or it is too old for the cut.
      const chosen = all.filter((each) => each.no === no)
      // The set drops the chosen one where it is already among the first hundred; this works
      // because both lists hold the same objects. With 250 fitting, `count` says 250 while 100
      // rows are sent, or 101 with an older chosen one.
      const found = [...new Set([...fitting.slice(0, MOST_NAMES), ...chosen])]
      return {
        rows: found.map((each) => ({ no: each.no, prod: each.prod })),
        count: fitting.length,
        sent: lot?.shipments.map(({ no, cus, item, qty, at }) => ({ no, cus, item, qty, at })),
        parts: lot?.parts,
      }
    },
  },

  'GET /prod/wo/origin': {
    right: read,
    async run(reading, { no }) {
      const chained = await chainedOf(reading, no)
      // For a chain's work order the receipt is looked up in the stock documents and replaces
      // whatever `asOwn` gave, even where none is found.
      const workOrder = chained
        ? { ...forCaller(reading, asOwn(chained)), receipt: await receiptOf(reading, chained) }
        : forCaller(reading, await workOrderOf(reading, no))
      const picks = (await PICKS.shown(reading, { of: workOrder.no })).toReversed()
      const order = await ORDERS.get(reading, workOrder.order)
      const batches = await batchesOf(reading, workOrder.no, picks)
      const reports = await reportsOf(reading, workOrder.no)
      const recipe = (await recipeFor(reading, workOrder))?.code
      const traced = { workOrder, picks, reports, batches, recipe }
      // A work order without a sales order that can be found is still traced, only without
      // `order`.
      if (!order) return traced
      const { id, prod, cus, del, st } = order
      return { ...traced, order: { id, prod, cus, del, st } }
    },
  },

  'GET /prod/gantt': {
    right: read,
    async run(reading) {
      // The demonstration deals its work orders out to the lines that have none, so that the chart is full.
      const spare = isDemoCompany(reading) ? await unfinishedWorkOrders(reading) : []
      const occupied = []
      for (const [at, line] of (await LINES.all(reading)).entries()) {
        const own = await WORKORDERS.get(reading, line.wo)
        // A line keeps its own work order while that is open. Otherwise its position picks a spare
        // one: with 3 spare, the line at 4 gets number 1. Outside the demonstration `spare` is
        // empty, the index is NaN, and the line is left out.
        const workOrder = own && WORK_ORDER_STATES[own.st].open ? own : spare[at % spare.length]
        if (workOrder) occupied.push({ lineId: line.id, workOrder: forCaller(reading, workOrder) })
      }
      return occupied
    },
  },
}

/** Two lists, each in the order in which it was made, as one. */
function inTurn<Each extends { at: string }>(one: readonly Each[], other: readonly Each[]) {
  // Both lists must already ascend by `at`, as they are merged in a single pass. On a tie `one`
  // goes first: 1, 3 and 2, 3 give 1, 2, 3 of `one`, 3 of `other`.
  const all: Each[] = []
  let next = 0
  for (const each of one) {
    while (next < other.length && other[next]!.at < each.at) all.push(other[next++]!)
    all.push(each)
  }
  return [...all, ...other.slice(next)]
}

/** The newest document by which the goods of a chain's work order were received. */
async function receiptOf(reading: InCompany, work: ChainWorkOrder) {
  const { wo_no, order_id, item, done_qty: qty, unit } = work
  const { sku } = goodsOf(await orderOf(reading, order_id), item)
  const [received] = await receiptsOf(reading, sku, [wo_no])
  // Quantity and unit are those of the work order, put over the document's own.
  return received && { ...received, qty, unit }
}

/** Who traces a work order sees who has worked on it, but colleagues' wages only where they may. */
async function reportsOf(reading: Acting, no: string) {
  const logs = (await PROCESS_LOGS.all(reading, { of: no })).filter(({ step }) => step !== FINISHED)
  return logs.toReversed().map(({ no, seq, step, qty, unit, by, worker, wage }) => {
    // Spreading `false` adds nothing, so a wage that may not be seen is missing from the answer
    // altogether. This is decided for each entry by its worker.
    return { no, seq, step, qty, unit, by, ...(seesWagesOf(reading.session, worker) && { wage }) }
  })
}

/** What was picked for a work order, each item with its suppliers and what the inspection of their goods found. */
async function batchesOf(
  reading: InCompany,
  no: string,
  picks: readonly Pick<MaterialPick, 'no' | 'items' | 'at'>[],
) {
  const batches: Batch[] = []
  for (const { no: paper, items, at } of picks) {
    for (const { sku, name, qty, unit } of items) {
      // Asked by the picking paper too, so that an item picked twice is traced for each pick. The
      // batch numbers below are asked for the whole work order.
      const purchases = await originsFor(reading, { usedBy: no, sku, paper })
      const found = await inspectedOf(reading, { sku, name, until: at, purchases })
      const nos = await batchesUsed(reading, no, sku)
      const vendors = []
      for (const { vid, vendor } of found?.from ?? [])
        vendors.push((await VENDORS.get(reading, vid))?.name ?? vendor)
      // Where no inspection is found, the rate stays undefined, which is not the same as 0.
      const rate = found && strictPercent(found.good, found.total)
      batches.push({ name, qty, unit, at, nos, vendors, rate })
    }
  }
  return batches
}

export const openWorkOrders: Waiting<'wo'> = {
  type: 'wo',
  icon: '🏭',
  name: '生产工单',
  title: '已派工、尚未完工的工单',
  sub: '有工单尚未完工',
  // Workers hear of their own operations by notices; the company's work orders are their supervisors' matter.
  right: PLANNING,
  async find(reading, most) {
    const own = (await unfinishedWorkOrders(reading)).toReversed().map(({ no, prod, qty, unit, due, st }) => {
      return { no, name: prod, qty, unit, due: shortDay(due), status: WORK_ORDER_STATES[st].begun ? 1 : 0 }
    })
    // These carry the chain's own status rather than the 0 or 1 set above; `chained` tells the
    // reader which it is.
    const chained = (await CHAIN_WORK.open(reading)).map(({ wo_no, product_name, qty, unit, pe, status }) => {
      return { no: wo_no, name: product_name, qty, unit, due: shortDay(pe), status, chained: true as const }
    })
    return firstOf([...own, ...chained], most, (item) => item)
  },
}

/** Also while the rest is still being made. */
const unstored = WORKORDERS.derived(({ no, prod, done, unit, inDone, receipt }) => {
  // What is done less what has been received: 80 done and 50 received leave 30. Without a receipt,
  // all that is done still waits.
  const qty = rest(done, receipt?.qty ?? 0)
  // Once receiving is declared complete, the order drops out even if fewer pieces came in than
  // were made.
  return inDone || !qty ? undefined : { no, name: prod, qty, unit }
})

export const finishedWorkOrders: Waiting<'receive'> = {
  type: 'receive',
  icon: '📥',
  name: '完工待入库',
  title: '已做好、还没有入库的成品',
  sub: '有成品等待入库',
  right: PLANNING,
  async find(reading, most) {
    return firstOf(await unstored(reading), most, (item) => item)
  },
}

export const runningWorkOrders: Teller<Figure> = {
  right: read,
  async tell(reading) {
    const { total, finished } = await countWorkOrders(reading)
    const running = await countRunning(reading)
    // A company without work orders gets no figure at all, rather than a 0.
    if (!total && !running) return undefined
    return {
      label: '在产工单',
      value: running,
      unit: '单',
      note: `完成率 ${percent(finished, total)}%`,
    }
  },
}
