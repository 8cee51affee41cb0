/** Reporting a routing's step, and what all reports add up to. */
import { PLANNING } from '../../../api/production/duties'
import { groupBy } from '../../../api/groups'
import { round, sum, toYuan } from '../../../api/money'
import { rowsOf } from '../../../api/production/floor/needs'
import {
  type Consumed,
  type ProcessLogsApi,
  type ProcessSummary,
  StepReport,
} from '../../../api/production/structure/process-logs'
import { OPERATION_STATES } from '../../../api/production/states'
import { isLastStep } from '../../../api/production/structure/routing-rules'
import type { Routing, RoutingStep } from '../../../api/production/structure/routings'
import { dayText } from '../../../api/times'
import { LINE_STORE } from '../../../api/warehouse/rules'
import { type Endpoints, refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { postIssue } from '../../finance/ledger/automatic'
import { audit } from '../../messaging/notices'
import { bookStock, inStockUnit, stockRows } from '../../warehouse/stock'
import { countOnLineDispatch, countOnStepDispatches } from '../floor/progress'
import { workerMeant } from '../floor/steps'
import { countReport } from '../orders/progress'
import { unfinishedWorkOrders, workOrderOf, WORKORDERS } from '../orders/records'
import { logProcess, PROC_LOGS } from './process-logs'
import { ROUTINGS } from './records'

export const processReports: Endpoints<ProcessLogsApi> = {
  // It pays whoever is named, so it is a supervisor's. Workers report from the step at which they are on duty.
  'POST /proc/report': {
    right: PLANNING,
    body: StepReport,
    async run(change) {
      const { rt, qty, wo } = change.body
      const routing = (await ROUTINGS.get(change, rt)) ?? refuse('工艺不存在')
      const step = routing.steps.find(({ id }) => id === change.body.step) ?? refuse('工序不存在')
      const finished = wo ? await countOnWorkOrder(change, wo, { routing, step, qty }) : undefined
      const by = await workerMeant(change, change.body.by)
      const log = await logProcess(change, routing, step, { qty, wo, by, finished })
      await countOnStepDispatches(change, log)
      await countOnLineDispatch(change, log)
      const consumed = await consume(change, routing, step, qty)
      const materials = consumed.map(({ sku, name, taken }) => ({ sku, name, qty: taken }))
      await postIssue(change, { materials, summary: `耗材消耗 ${log.no} ${step.name}` })
      if (consumed.length) await audit(change, '耗材消耗', consumed.map(toldOf).join('、'))
      await audit(change, '工序报工', `${step.name} ${qty}${log.unit} 工资 ¥${log.wage}`)
      return { log, consumed }
    },
  },

  'GET /proc/summary': { right: { module: 'mes' }, run: summary },

  'GET /proc/work-orders': {
    right: { module: 'mes' },
    async run(reading) {
      const latest = (await WORKORDERS.all(reading, { newest: 200 })).toReversed()
      const listed = new Set(latest.map(({ no }) => no))
      const older = (await unfinishedWorkOrders(reading)).filter(({ no }) => !listed.has(no))
      return [...latest, ...older].map(({ no, prod, st, demo }) => ({ no, prod, st, demo: demo && ['prod'] }))
    },
  },
}

/**
 * Counts a step's pieces on the work order's operation of that name, and answers how many they have finished. Where the
 * order has none of that name, only the routing's last step moves it on.
 */
async function countOnWorkOrder(
  change: Acting,
  wo: string,
  { routing, step, qty }: { routing: Routing; step: RoutingStep; qty: number },
) {
  const { ops } = await workOrderOf(change, wo)
  const named = ops.filter(({ name }) => name === step.name)
  const op = named.find(({ st }) => OPERATION_STATES[st].open) ?? named[0]
  if (!op && !isLastStep(routing, step)) return 0
  return countReport(change, { wo_no: wo, op_id: op?.id ?? 0, good_qty: qty })
}

/** Takes a step's consumables off the line-side store. They have been used up already, so a short row ends at 0. */
async function consume(change: Acting, { base }: Routing, { ins }: RoutingStep, qty: number) {
  const held = await stockRows(change, LINE_STORE)
  const consumed: Consumed[] = []
  for (const input of ins) {
    const { name, unit, kind, qty: forBase } = input
    const used = round((forBase * qty) / base)
    if (kind === '半成品' || used <= 0) continue
    const [row] = rowsOf(held, input)
    const told = row
      ? { unit: row.unit, used: await inStockUnit(change, { qty: used, unit }, row) }
      : { unit, used }
    const lines = row ? [{ sku: row.sku, wh: LINE_STORE, qty: -told.used, short: 'takeAll' as const }] : []
    const [booked] = await bookStock(change, lines)
    consumed.push({ sku: row?.sku ?? input.sku, name, ...told, taken: Math.abs(booked?.moved ?? 0) })
  }
  return consumed
}

function toldOf({ name, unit, used, taken }: Consumed) {
  return `${name} ${used}${unit}${taken < used ? `（线边仓实扣 ${taken}${unit}）` : ''}`
}

interface Total {
  rt: string
  step_id: number
  person: string
  seq: number
  step: string
  name: string
  demo: number
  reports: number
  qty: number
  cents: number
  unit: string
}

async function summary(reading: InCompany): Promise<ProcessSummary> {
  const totals = await reading.sql<Total>`
    select rt, step_id, person, seq, step, name, demo, reports, qty, cents, unit from process_totals
    where company = ${reading.session.company} order by newest desc`
  const today = await PROC_LOGS.all(reading, { during: dayText() })
  const reported = (rows: Total[]) => ({
    reports: sum(rows, ({ reports }) => reports),
    wage: toYuan(sum(rows, ({ cents }) => cents)),
  })
  // A step that was moved or renamed is told as its newest report has it.
  const keyOf = ({ rt, step_id }: Total) => `${rt} ${step_id}`
  const newest = new Map(totals.toReversed().map((row) => [keyOf(row), row]))
  const told = (row: Total) => newest.get(keyOf(row))!
  const named = groupBy(totals, (row) => `${told(row).seq}.${told(row).step}`)
  return {
    all: reported(totals),
    today: { reports: today.length, wage: sum(today, ({ wage }) => wage) },
    steps: [...named.values()].map((rows) => {
      const { seq, step, unit } = told(rows[0]!)
      const demo = rows.every((row) => row.demo) || undefined
      return { seq, step, unit, demo, qty: sum(rows, ({ qty }) => qty), wage: reported(rows).wage }
    }),
    people: [...groupBy(totals, ({ person }) => person).values()].map((rows) => {
      return { by: rows[0]!.name, ...reported(rows) }
    }),
  }
}
