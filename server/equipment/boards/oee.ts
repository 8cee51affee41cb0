/**
 * Overall equipment effectiveness. Shifts bring running hours and output, confirmed reports bring output, the lines'
 * downtime takes hours away, and a record entered by hand brings all of that for one machine.
 */
import {
  type BoardsApi,
  type MachineDay,
  NewMachineDay,
  type OeeBoard,
  type OeeFigures,
} from '../../../api/equipment/boards'
import { round, sum } from '../../../api/money'
import type { Shift } from '../../../api/production/floor/shifts'
import { dayText } from '../../../api/times'
import { type Endpoints, refuse } from '../../base/endpoints'
import { groupBy } from '../../base/groups'
import { newId } from '../../base/ids'
import { type InCompany, list } from '../../base/lists'
import { audit } from '../../messaging/notices'
import { DOWNTIME } from '../../production/materials/running'
import { ROUTINGS } from '../../production/structure/records'
import { byDay, edit, periodOf, read, since } from './period'

const MACHINE_DAYS = list('machineDays', { key: 'id', read, at: ({ date }) => date, demo: demoMachineDays })

export const oee: Endpoints<Pick<BoardsApi, 'GET /oee/board' | 'POST /oee/save'>> = {
  'GET /oee/board': { right: read, run: (reading) => boardOf(reading, periodOf(reading.query)) },

  'POST /oee/save': {
    right: edit,
    body: NewMachineDay,
    async run(change) {
      const { plan_min, down_min, output, good } = change.body
      const machine = change.body.machine.trim() || refuse('请填设备名')
      if (good > output) refuse('良品不能多于产量')
      if (down_min > plan_min) refuse('停机时间不能超过计划时间')
      await MACHINE_DAYS.put(change, {
        id: newId(),
        date: dayText(),
        machine,
        plan_min,
        down_min,
        output,
        good,
      })
      await audit(change, '设备停机录入', `${machine} 停机 ${down_min} 分钟`)
      return null
    },
  },
}

const PLANNED_HOURS = 8

/** Something that was done at an operation on a day. */
interface Work {
  date: string
  op: string
  machine: string
  demo: boolean
  output: number
  good: number
  planned: number
  run: number
  /** Of the hours at steps with a cycle time: how many they were, and how many their output should have taken. */
  timed: number
  ideal: number
}

const NO_WORK = { machine: '', output: 0, good: 0, planned: 0, run: 0, timed: 0, ideal: 0 }

async function boardOf(reading: InCompany, { days, from }: ReturnType<typeof periodOf>): Promise<OeeBoard> {
  const entered = await since(MACHINE_DAYS, reading, from)
  const work = [
    ...(await workOfShifts(reading, from)),
    ...(await workOfReports(reading, from)),
    ...entered.map(workOfMachine),
  ]
  return {
    days,
    total: figuresOf(work),
    items: [...groupBy(work, ({ op }) => op)].map(([op_name, ofOp]) => ({
      op_name,
      machine: [...new Set(ofOp.map(({ machine }) => machine))]
        .filter((name) => name && name !== '—')
        .join('、'),
      demo: ofOp.some(({ demo }) => demo) ? ['op_name', 'machine'] : undefined,
      ...figuresOf(ofOp),
    })),
    trend: byDay(work.filter(({ output }) => output)).map(({ d, ofDay }) => {
      const { output, qual } = figuresOf(ofDay)
      return { d, out: output, qual }
    }),
    manual: entered
      .slice(-20)
      .toReversed()
      .map(({ machine, plan_min, down_min, output, demo }) => ({
        machine,
        plan_min,
        down_min,
        output,
        demo,
      })),
  }
}

function figuresOf(work: Work[]): OeeFigures {
  const total = (field: Exclude<keyof typeof NO_WORK, 'machine'>) => sum(work, (each) => each[field])
  const [planned, run, timed, output, good] = [
    total('planned'),
    total('run'),
    total('timed'),
    total('output'),
    total('good'),
  ]
  const avail = planned && run / planned
  const perf = timed ? total('ideal') / timed : Number(run > 0)
  const qual = output && good / output
  const percent = (share: number) => round(share * 100, 1)
  return {
    oee: percent(avail * perf * qual),
    avail: percent(avail),
    perf: percent(perf),
    qual: percent(qual),
    run_h: round(run, 1),
    plan_h: round(planned, 1),
    output,
    good,
    bad: round(output - good, 6),
    rated: timed > 0 || !run,
  }
}

/** One for each operation and day with a closed shift that made something. */
async function workOfShifts(reading: InCompany, from: string): Promise<Work[]> {
  const rows = await reading.sql<{ data: string }>`
    select data from shifts where company = ${reading.session.company} and day >= ${from} and is_open = 0 and out_qty > 0`
  const routings = new Map((await ROUTINGS.all(reading)).map(({ code, steps }) => [code, steps]))
  const shifts = rows.map(({ data }) => {
    const { rt, step: op, in: begun, hours = 0, outQty: good = 0, bad = 0, demo }: Shift = JSON.parse(data)
    const step = routings.get(rt)?.find(({ name }) => name === op)
    const perHour = step?.speed || (step?.stdH ? 10_000 / step.stdH : 0)
    const ideal = perHour && hours ? (good + bad) / perHour : 0
    return { date: begun.slice(0, 10), op, demo: Boolean(demo), hours, good, bad, ideal }
  })
  // A line's step is labelled "2.裁切".
  const stops = groupBy(
    await since(DOWNTIME, reading, from),
    ({ date, step }) => date + step.replace(/^\d+\./, ''),
  )

  return [...groupBy(shifts, ({ date, op }) => date + op)].map(([key, ofDay]) => {
    const { date, op, demo } = ofDay[0]!
    const onDuty = sum(ofDay, ({ hours }) => hours)
    const run = Math.max(0, onDuty - sum(stops.get(key) ?? [], ({ min }) => min / 60))
    const timedOnDuty = sum(ofDay, ({ hours, ideal }) => (ideal ? hours : 0))
    return {
      ...NO_WORK,
      date,
      op,
      demo,
      output: sum(ofDay, ({ good, bad }) => good + bad),
      good: sum(ofDay, ({ good }) => good),
      planned: PLANNED_HOURS,
      run,
      timed: run && (timedOnDuty * run) / onDuty,
      ideal: run && sum(ofDay, ({ ideal }) => ideal),
    }
  })
}

/** A report on a work order's operation names no hours, so it counts for output and quality only. */
async function workOfReports({ sql, session }: InCompany, from: string): Promise<Work[]> {
  const rows = await sql<Pick<Work, 'date' | 'op' | 'machine' | 'output' | 'good'> & { demo: number }>`
    select wd as date, op_name as op, machine, max(demo) as demo, sum(good_qty + bad_qty) as output, sum(good_qty) as good
    from prod_reports where company = ${session.company} and wd >= ${from} and status = '已确认'
    group by wd, op_name, machine order by wd, op_name, machine`
  return rows.map((row) => ({ ...NO_WORK, ...row, demo: row.demo > 0 }))
}

function workOfMachine({
  date,
  machine,
  plan_min,
  down_min,
  output,
  good,
  demo,
}: MachineDay & { demo?: unknown }): Work {
  const [planned, run] = [plan_min / 60, (plan_min - down_min) / 60]
  return { ...NO_WORK, date, op: machine, demo: Boolean(demo), output, good, planned, run }
}

function demoMachineDays(): MachineDay[] {
  return (
    [
      ['#01 胶印机', -3, 35, 52_000, 51_220],
      ['#02 烫金机', -2, 60, 21_500, 20_940],
      ['#01 胶印机', -1, 25, 54_800, 54_150],
      ['#01 模切机', 0, 180, 16_400, 15_350],
    ] as const
  ).map(([machine, day, down_min, output, good], at) => ({
    id: at + 1,
    date: dayText(day),
    machine,
    plan_min: 480,
    down_min,
    output,
    good,
  }))
}
