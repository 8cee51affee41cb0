/** Gathers what costing needs of a work order, whether production dispatched it or the chain made it. */
import { costOf, type Job } from '../../../api/finance/costing/cost-rules'
import type { IssuedMaterial } from '../../../api/finance/costing/work-costs'
import { groupBy } from '../../../api/groups'
import type { Lists } from '../../../api/records'
import { round, sum, toYuan } from '../../../api/money'
import {
  enteredHours,
  itemsOf,
  labourOf,
  operationsCost,
  ratesOf,
  wholeOf,
} from '../../../api/production/orders/cost-rules'
import type { Goods } from '../../../api/production/materials/assembly/line-side'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import type { ChainWorkOrder } from '../../../api/sales/orders/chain'
import { WORK_ORDER_STATES } from '../../../api/production/states'
import { WO, WO_STATES } from '../../../api/sales/orders/states'
import { lastDayOf } from '../../../api/times'
import { refuse } from '../../base/endpoints'
import { inSteps } from '../../base/in-steps'
import type { InCompany } from '../../base/lists'
import { asOwn, labourAtSteps } from '../../production/orders/chained'
import { materialPrices } from '../../production/orders/costs'
import { outsideFees } from '../../production/orders/outside-fees'
import { PICKS, WORKORDERS } from '../../production/orders/records'
import { WHOLE_ORDER } from '../../production/work-done/daily-output'
import { kwhPricesOf } from '../../production/structure/factories'
import { CHAIN_ORDERS, CHAIN_WORK } from '../../sales/orders/records'
import { configOf, lineStepsFor } from './config'
import { SEGMENT_RUNS } from './records'

export interface NamedJob extends Job {
  wo_no: string
  /** The product's name where it has no code. */
  product_code: string
  product_name: string
  /** The month in which the work order was made, as YYYY-MM. */
  month: string
  /**
   * Hours bear no date, so these months share its labour, by the pieces that were reported in each. Without a report it
   * belongs to the month in which the work order was made.
   */
  worked: (readonly [month: string, pieces: number])[]
  /** What production names for its material and operations. */
  direct?: number
}

type Work = Omit<NamedJob, 'steps' | 'reports'>

export async function allJobs(reading: InCompany): Promise<NamedJob[]> {
  const works = await worksOf(reading)
  const stepsFor = await lineStepsFor(reading)
  const runs = new Map((await SEGMENT_RUNS.all(reading)).map((run) => [run.wo_no, run]))
  return inSteps(works, (work) => withRun(work, stepsFor, runs.get(work.wo_no)))
}

function withRun(
  work: Work,
  stepsFor: Awaited<ReturnType<typeof lineStepsFor>>,
  { steps = stepsFor(work.unit, work.product_code), reports = [] }: Partial<Lists['segmentRuns']> = {},
): NamedJob {
  const worked = [...work.worked, ...reports.map((report) => monthOf(report.at, report))]
  const isReported = worked.some(([, pieces]) => pieces)
  return { ...work, worked: isReported ? worked : [[work.month, 1]], steps, reports }
}

/** The last month in which pieces of the job were reported. */
export const endOf = ({ worked }: Pick<NamedJob, 'worked'>) =>
  worked.reduce((last, [month, pieces]) => (pieces && month > last ? month : last), '')

/** Answers what a job costs by the company's settings. Its electricity has the price of the month in which it ended. */
export async function costing(reading: InCompany) {
  const [config, priceOn] = [await configOf(reading), await kwhPricesOf(reading)]
  return (job: NamedJob) => costOf(job, { ...config, energy_price: priceOn(lastDayOf(endOf(job))) })
}

const finishedWork = WORKORDERS.derived(({ no, st }) => (WORK_ORDER_STATES[st].open ? undefined : no))

/** The numbers of the jobs that are finished. One that was closed before anything was made of it has no cost. */
export async function finishedJobs(reading: InCompany) {
  const chained = (await CHAIN_WORK.all(reading)).filter(
    ({ status, done_qty, reports }) => !WO_STATES[status].open && (done_qty || reports.length),
  )
  return [...(await finishedWork(reading)), ...chained.map(({ wo_no }) => wo_no)]
}

export async function jobOf(reading: InCompany, no = ''): Promise<NamedJob> {
  const [work = refuse('工单不存在')] = await worksOf(reading, no)
  return withRun(work, await lineStepsFor(reading), await SEGMENT_RUNS.get(reading, no))
}

/** All work orders of production and of the chain, or the one of that number. Picks are priced as on production's own cost page. */
async function worksOf(reading: InCompany, only?: string): Promise<Work[]> {
  const own = only === undefined ? await WORKORDERS.all(reading) : [await WORKORDERS.get(reading, only)]
  const chained = (await CHAIN_WORK.all(reading)).filter(({ wo_no }) => only === undefined || wo_no === only)
  const works = [...own.flatMap((order) => (order ? ofProduction(order) : [])), ...chained.map(ofChain)]
  if (!works.length) return []
  const picks = groupBy(await PICKS.all(reading, { of: only }), ({ wo }) => wo)
  const priceOf = await materialPrices(reading)
  const fees = await outsideFees(reading)
  const sold = new Map((await CHAIN_ORDERS.all(reading)).map(({ order_no, items }) => [order_no, items]))
  return inSteps(works, ({ order, worked, paid }) => {
    const items = picks.get(order.no)?.flatMap((pick) => itemsOf(pick, priceOf)) ?? []
    // An older one for several products has no code of its own.
    const product = sold.get(order.order)?.[order.item ?? -1]
    const fee = fees.get(order.no)
    // The shop floor may count in 万, while the order and the bill go by the piece.
    const { unit, each } = product?.dispatched
      ? { unit: product.unit, each: product.dispatched.each }
      : { unit: order.unit, each: 1 }
    return {
      wo_no: order.no,
      product_code: product?.product_code || order.prod,
      product_name: order.prod,
      month: order.at.slice(0, 7),
      worked,
      qty: round(order.qty * each, 6),
      done: round(order.done * each, 6),
      unit,
      finished: !WORK_ORDER_STATES[order.st].open,
      mats: [...pricedOnce(items), ...(fee ? [{ name: '外协加工', qty: 1, amount: toYuan(fee) }] : [])],
      booked: order.ops.flatMap((op) => {
        const hours = enteredHours(order, op)
        return hours ? { name: op.name, hours, wage: ratesOf(order, op).laborRate, planned: !op.actH } : []
      }),
      paid,
      direct: sum([operationsCost(order), ...items.map(({ amount }) => amount)]),
    }
  })
}

const inWhole = (order: WorkOrder) => ({ name: WHOLE_ORDER, ...labourOf(order, wholeOf(order)) })

/** What people have cost where no operation has hours of its own. */
const paidFor = (order: WorkOrder) =>
  [
    inWhole(order),
    ...order.ops
      .filter((op) => !enteredHours(order, op))
      .map((op) => ({ name: op.name, ...labourOf(order, op) })),
  ].filter(({ amount }) => amount)

/** What both kinds of work orders keep in forms of their own. */
const ofProduction = (order: WorkOrder) => ({
  order,
  worked: Object.entries(order.reported ?? {}),
  paid: paidFor(order),
})

function ofChain(work: ChainWorkOrder) {
  const { reports, status, done_qty } = work
  // Nothing more will be made for a closed work order.
  const order = asOwn(status === WO.closed ? { ...work, qty: done_qty } : work)
  return {
    order,
    worked: reports.map((report) => monthOf(report.wd, report)),
    paid: enteredHours(order, wholeOf(order)) ? [inWhole(order)] : labourAtSteps(work),
  }
}

type Used = Pick<Goods, 'sku' | 'name' | 'qty'> & { amount: number }

/** The materials of a work order, each once. */
function pricedOnce(items: readonly Used[]) {
  return [...groupBy(items, ({ sku, name }) => sku || name).values()].map((same): IssuedMaterial => {
    const [qty, amount] = [sum(same, (each) => each.qty), sum(same, (each) => each.amount)]
    return { name: same[0]!.name, qty, amount: round(amount), unpriced: !amount || undefined }
  })
}

const monthOf = (day: string, { good_qty, bad_qty }: { good_qty: number; bad_qty: number }) =>
  [day.slice(0, 7), good_qty + bad_qty] as const

export function priced(name: string, qty: number, price = 0): IssuedMaterial {
  return { name, qty, amount: round(qty * price), unpriced: !price || undefined }
}
