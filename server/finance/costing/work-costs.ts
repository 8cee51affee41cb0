/** Costs all work orders on demand, keeps the result, and sums it up into the month's cost sheets. */
import { OVERHEAD, WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { areAlike, meanUnitCost, sharedOverhead, totalsOf } from '../../../api/finance/costing/cost-rules'
import type { WorkCost, WorkCostsApi } from '../../../api/finance/costing/work-costs'
import { groupBy } from '../../../api/groups'
import type { Lists } from '../../../api/records'
import { percent, sum, toCents, toYuan } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import type { Caller } from '../../base/caller'
import type { Database } from '../../base/database'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { inSteps } from '../../base/in-steps'
import { limitOf } from '../../base/input'
import type { InCompany } from '../../base/lists'
import { configOf } from './config'
import { productsIn } from '../../sales/orders/materials/product-bills'
import { allJobs, costing, endOf, type NamedJob } from './jobs'
import { COSTS, COSTS_EDIT, isHeld, SHEETS, WORK_COSTS } from './records'
import { keepSheet } from './sheets'

type Amount = 'qty' | `${'mat' | 'labor' | 'energy' | 'oh' | 'total'}_cost`
const total = (costs: readonly WorkCost[], field: Amount) => sum(costs, (cost) => cost[field])

/** For the sums over all work orders, of which a screen lists the newest. */
const amountsOf = WORK_COSTS.derived(
  ({ mat_cost: mat, labor_cost: labor, energy_cost: energy, oh_cost: oh }) => ({ mat, labor, energy, oh }),
)

export const workCosts: Endpoints<WorkCostsApi> = {
  'GET /cost/wo/list': {
    right: COSTS,
    async run(reading, query) {
      const newest = limitOf(query.newest, Number.MAX_SAFE_INTEGER)
      const list = (await WORK_COSTS.all(reading, { newest })).map(({ detail: _detail, ...cost }) => cost)
      const all = await amountsOf(reading)
      const summary = {
        count: all.length,
        mat: sum(all, ({ mat }) => mat),
        labor: sum(all, ({ labor }) => labor),
        energy: sum(all, ({ energy }) => energy),
        oh: sum(all, ({ oh }) => oh),
      }
      return { list: list.toReversed(), summary }
    },
  },

  'GET /cost/wo/detail': {
    right: COSTS,
    run: async (reading) => ({
      cost: (await WORK_COSTS.get(reading, reading.query.wo_no ?? '')) ?? refuse('该工单还没有核算记录'),
    }),
  },

  'POST /cost/wo/calc': {
    right: COSTS_EDIT,
    async steps(request) {
      const { company } = request.session
      let recalculation = running.get(company)
      if (!recalculation) {
        const progress = { done: 0, of: 0 }
        const count = recalculate(request, progress).finally(() => running.delete(company))
        running.set(company, (recalculation = { progress, count }))
      }
      return { count: await recalculation.count }
    },
  },

  'GET /cost/wo/progress': {
    right: COSTS,
    async run({ session }) {
      const { progress } = running.get(session.company) ?? {}
      return progress ? { percent: percent(progress.done, progress.of) } : null
    },
  },

  'POST /cost/wo/to-sheet': {
    right: COSTS_EDIT,
    async run(change) {
      if (running.has(change.session.company)) refuse('正在重算工单成本，请等重算完成后再汇总')
      const now = thisMonth()
      const all = await WORK_COSTS.all(change)
      if (!all.length) refuse('还没有核算记录，请先点「全部重算」')
      // A finished work order belongs to the sheet of the month in which it ended, which is closed in the next one.
      const months = groupBy(all, ({ settled, finished, ended = now }) => settled ?? (finished ? ended : now))
      // What was unfinished in an earlier sheet is in another one by now.
      const before = (await SHEETS.all(change)).flatMap(({ period, summed }) => (summed ? period : []))
      let created = 0
      for (const period of new Set([now, ...months.keys(), ...before])) {
        const costs = months.get(period) ?? []
        if (period !== now && costs.length && costs.every(isHeld)) continue
        const products = groupBy(costs, ({ product_code }) => product_code)
        await keepSheets(change, period, products)
        created += products.size
        const isNew = (cost: Lists['workCosts']) =>
          cost.finished && !isHeld(cost) && (cost.settled !== period || cost.summed !== now)
        const settled = costs.filter(isNew).map((cost) => ({ ...cost, settled: period, summed: now }))
        await WORK_COSTS.putAll(change, settled)
        await audit(change, '汇总成本单', `${period} ${products.size} 条`)
      }
      return { created }
    },
  },
}

/** Each work order counts twice: once its cost is reckoned, and once that is kept. */
interface Progress {
  done: number
  of: number
}

/** The recalculations under way, by company. */
const running = new Map<number, { progress: Progress; count: Promise<number> }>()

/** So many work orders are kept in one change. */
const PORTION = 1000

/** After some years this takes many seconds. Colleagues save their work meanwhile, as only each portion is a change. */
async function recalculate(
  { sql, change, session }: Pick<Database, 'sql' | 'change'> & { session: Caller },
  progress: Progress,
) {
  const costs = await reckon({ sql, session }, progress)
  for (let at = 0; at < costs.length; at += PORTION) {
    const portion = costs.slice(at, at + PORTION)
    await change(({ sql }) => keep({ sql, session }, portion))
    progress.done += portion.length
  }
  await change(({ sql }) => audit({ sql, session }, '工单成本核算', `${costs.length} 个工单`))
  return costs.length
}

/** Keeps the costs that have changed, except where a month's cost sheet has taken them. */
async function keep(change: InCompany, costs: readonly Lists['workCosts'][]) {
  const before = await Promise.all(costs.map(({ wo_no }) => WORK_COSTS.get(change, wo_no)))
  const changed = costs.flatMap((cost, at) => {
    const { rev: _rev, ...held } = before[at] ?? { rev: 0 }
    const row = { ...cost, settled: before[at]?.settled, summed: before[at]?.summed }
    return isHeld(row) || JSON.stringify(row) === JSON.stringify(held) ? [] : row
  })
  await WORK_COSTS.putAll(change, changed)
}

/** The month's sheets of what its work orders have cost. Those that somebody has saved from a trial stay. */
async function keepSheets(change: InCompany, period: string, products: Map<string, Lists['workCosts'][]>) {
  for (const { key, summed, product_code } of await SHEETS.all(change, { of: period }))
    if (summed && !products.has(product_code)) await SHEETS.remove(change, key)
  for (const [product_code, own] of products)
    await keepSheet(change, {
      period,
      product_code,
      product_name: own[0]!.product_name,
      qty: total(own, 'qty'),
      mat_cost: total(own, 'mat_cost'),
      labor_cost: total(own, 'labor_cost'),
      // A sheet has no column for energy, which is part of the overhead there.
      oh_cost: sum([total(own, 'oh_cost'), total(own, 'energy_cost')]),
      total_cost: total(own, 'total_cost'),
      unit_cost: meanUnitCost(own),
      summed: true,
    })
}

/** The work orders on which somebody worked in a month share that month's overhead. */
async function reckon(reading: InCompany, progress: Progress) {
  const config = await configOf(reading)
  const inStock = await productsIn(reading)
  const costOf = await costing(reading)
  const jobs = await allJobs(reading)
  progress.of = 2 * jobs.length
  const all = await inSteps(jobs, (job) => {
    progress.done++
    const cost = costOf(job)
    // One order counts in 万本 and the next in 本, and a product has one cost.
    const { qty = cost.qty, unit } = inStock(job.product_code, cost.qty, job.unit)
    const worked = cost.qty ? (cost.worked * qty) / cost.qty : cost.worked
    return { ...job, cost: { ...cost, qty, worked, unit } }
  })
  const overheadOf = await overheadBesideLabor(reading, laborByMonth(all))
  const borne = new Map<string, number>()
  // All months share by the same measure, whatever was made in each.
  const isAlike = areAlike(all.map(({ cost }) => cost))
  const planned = groupBy(all, ({ month }) => month)
  const worked = groupBy((await inSteps(all, partsOf)).flat(), ({ month }) => month)
  for (const month of new Set([...planned.keys(), ...worked.keys()])) {
    // Where nothing was made, those bear it that were to be.
    const made = worked.get(month)
    const jobs = made ?? planned.get(month)!.map(({ wo_no, cost }) => ({ ...cost, wo_no }))
    const shares = sharedOverhead(overheadOf(month), jobs, config.alloc_base, made && isAlike)
    for (const [at, { wo_no }] of jobs.entries()) borne.set(wo_no, sum([borne.get(wo_no) ?? 0, shares[at]!]))
  }
  return [...groupBy(all, endOf)].flatMap(([ended, jobs]) => {
    const costs = jobs.map((job): Lists['workCosts'] => {
      const { wo_no, product_code, product_name, direct, cost } = job
      const oh_cost = borne.get(wo_no) ?? 0
      const { qty, unit, finished, mat_cost, labor_cost, energy_cost, detail } = cost
      const amounts = { mat_cost, labor_cost, energy_cost, oh_cost, ...totalsOf(cost, oh_cost) }
      return { wo_no, product_code, product_name, qty, unit, finished, ...amounts, detail, direct, ended }
    })
    if (config.cost_method === 'variety') {
      for (const own of groupBy(costs, ({ product_code }) => product_code).values()) {
        const mean = meanUnitCost(own)
        for (const cost of own) cost.unit_cost = mean
      }
    }
    return costs
  })
}

/**
 * How much of a job was made in each month. What is still to be made of an order bears the overhead of the month in which it is
 * made.
 */
function partsOf<Cost extends { finished: boolean }>({
  wo_no,
  worked,
  done,
  qty,
  cost,
}: NamedJob & { cost: Cost }) {
  const made = cost.finished ? 1 : Math.min(1, done / qty)
  return [...groupBy(worked, ([month]) => month)].flatMap(([month, own]) => {
    const part = (made * piecesOf(own)) / piecesOf(worked)
    return part ? { ...cost, wo_no, month, part } : []
  })
}

const piecesOf = (worked: NamedJob['worked']) => sum(worked, ([, pieces]) => pieces)

function laborByMonth(jobs: readonly (NamedJob & { cost: { labor_cost: number } })[]) {
  const labor = new Map<string, number>()
  for (const { worked, cost } of jobs) {
    const each = cost.labor_cost / piecesOf(worked)
    for (const [month, pieces] of worked) labor.set(month, (labor.get(month) ?? 0) + pieces * each)
  }
  return labor
}

/**
 * Answers a month's overhead in yuan: what the ledger has charged to it, without the wages that work orders already bear
 * as the month's `labor`. Whatever a voucher charges against 应付职工薪酬 are wages. Credits only carry overhead on, so they
 * don't count.
 */
async function overheadBesideLabor({ sql, session }: InCompany, labor: ReadonlyMap<string, number>) {
  const months = await sql<{ period: string; debit: number; wages: number }>`
    select period, debit, (
      select coalesce(sum(line.debit), 0) from fin_lines line
      where line.company = fin_totals.company and line.period = fin_totals.period and line.code = fin_totals.code
        and exists (select 1 from fin_lines owed where owed.company = line.company and owed.voucher = line.voucher
          and owed.code = ${WAGES_OWED} and owed.credit <> 0)
    ) as wages from fin_totals where company = ${session.company} and code = ${OVERHEAD}`
  const charged = new Map(months.map((month) => [month.period, month]))
  return (month: string) => {
    const { debit, wages } = charged.get(month) ?? { debit: 0, wages: 0 }
    return toYuan(Math.max(0, debit - Math.min(wages, toCents(labor.get(month) ?? 0))))
  }
}
