/** Overall equipment effectiveness, from what production has reported and the machines' days that were entered by hand. */
import { foldedName } from '../../../api/names'
import {
  type BoardsApi,
  type MachineDay,
  NewMachineDay,
  type OeeBoard,
  type OeeFigures,
} from '../../../api/equipment/boards'
import { groupBy } from '../../../api/groups'
import { exact, round, strictPercent, sum } from '../../../api/money'
import { dayText } from '../../../api/times'
import { goodAmong, measureOf, piecesIn, together, type Tried } from '../../../api/warehouse/units'
import { ById } from '../../../api/schemas'
import { declared } from '../../base/edits'
import { demand, type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { type InCompany, list } from '../../base/lists'
import { dayOf } from '../../base/same-event'
import { atOperations } from '../../production/work-done/daily-output'
import { DEVICES } from '../devices/records'
import { askIfToldBy, byDay, edit, isSameName, periodOf, read, since } from './period'
import { reportedWork, type Work, workOf } from './work'

const MACHINE_DAYS = list('machineDays', { read, at: ({ date }) => date, demo: demoMachineDays })

export const oee: Endpoints<Pick<BoardsApi, `${string} /oee/${string}` & keyof BoardsApi>> = {
  'GET /oee/board': { right: read, run: (reading) => boardOf(reading, periodOf(reading.query)) },

  'POST /oee/save': {
    right: edit,
    body: NewMachineDay,
    again: true,
    async run(change, body) {
      const entered = declared(NewMachineDay, body)
      const { plan_min, down_min, output, good } = entered
      const typed = entered.machine.trim() || refuse('请填设备名')
      // A machine of the ledger is called by its name there, so that its stops add up.
      const device = (await DEVICES.all(change)).find(({ id, name }) =>
        [id, name].some((each) => isSameName(each, typed)),
      )
      const machine = device?.name ?? typed
      if (good > output) refuse('良品不能多于产量')
      if (down_min > plan_min) refuse('停机时间不能超过计划时间')
      await askIfToldBy(change, MACHINE_DAYS, {
        isIt: (each) => isSameName(each.machine, machine),
        what: (each) => `${each.machine} 停机 ${each.down_min} 分钟`,
        same: '同一次停机',
      })
      await MACHINE_DAYS.put(change, {
        ...entered,
        id: newId(),
        date: dayOf(change),
        machine,
        filedBy: change.session.user,
      })
      await audit(change, '设备停机录入', `${machine} 停机 ${down_min} 分钟`)
    },
  },

  'POST /oee/undo': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { id, machine, down_min, date, filedBy } =
        (await MACHINE_DAYS.get(change, body.id)) ?? refuse('停机记录不存在，可能已撤回')
      if (filedBy !== change.session.user) demand(change.session, { role: 'manager', ...edit })
      await MACHINE_DAYS.remove(change, id)
      await audit(change, '撤回停机记录', `${date} ${machine} 停机 ${down_min} 分钟`, {
        day: date,
        named: [machine, down_min],
      })
    },
  },
}

async function boardOf(reading: InCompany, { days, from }: ReturnType<typeof periodOf>): Promise<OeeBoard> {
  const entered = await since(MACHINE_DAYS, reading, from)
  const [reported, ofMachines] = [await reportedWork(reading, from), machinesOfDays(entered)]
  const work = [...reported, ...ofMachines]
  const counted = countedOnce(ofMachines, reported)
  return {
    days,
    total: figuresOf(counted),
    items: [...groupBy(atOperations(work), ({ op }) => op)].map(([op_name, ofOp]) => ({
      op_name,
      machine: [...new Set(ofOp.map(({ machine }) => machine))]
        .filter((name) => name && name !== '—')
        .join('、'),
      ...figuresOf(ofOp),
    })),
    trend: byDay(counted.filter(({ output }) => output)).map(({ d, ofDay }) => {
      const { output: out, qual } = figuresOf(ofDay)
      return { d, out, qual }
    }),
    manual: entered.slice(-20).toReversed(),
  }
}

/** The plant's OEE as its board shows it. Nothing where no running time is known. */
export async function presentOee(reading: InCompany) {
  const { total } = await boardOf(reading, periodOf({}))
  return total.plan_h ? total.oee : undefined
}

function figuresOf(work: Work[]): OeeFigures {
  const total = (field: 'planned' | 'run' | 'timed' | 'ideal') => sum(work, (each) => each[field])
  const [planned, run, timed] = [total('planned'), total('run'), total('timed')]
  const avail = planned && run / planned
  const perf = timed ? total('ideal') / timed : Number(run > 0)
  const made = work.flatMap(({ unit, reports, good, output: all }) =>
    all ? { unit, reports, good, all } : [],
  )
  const { good, all } = goodAmong(made)
  const amounts = (qtyOf: (each: Tried) => number) =>
    together(made.map((each) => ({ qty: qtyOf(each), unit: each.unit })))
  const percent = (share: number) => round(share * 100, 1)
  return {
    oee: percent(avail * perf * (all && good / all)),
    avail: percent(avail),
    perf: percent(perf),
    qual: strictPercent(good, all, 1),
    run_h: round(run, 1),
    plan_h: round(planned, 1),
    output: amounts(({ all }) => all),
    good: amounts(({ good }) => good),
    bad: amounts(({ all, good }) => all - good),
    rated: timed > 0 || !run,
  }
}

/**
 * A downtime record names the machine's hours and output of the day, which its workers have reported too. So only the output
 * that goes beyond their reports is added, and its standstill shortens their hours. Reports that name no machine may be
 * about any.
 */
function countedOnce(ofMachines: Work[], reported: Work[]) {
  const byDate = (works: Work[]) => groupBy(works, ({ date }) => date)
  const [mannedOn, machinesOn] = [byDate(reported.filter(({ planned }) => planned)), byDate(ofMachines)]
  const outputs = byDate(
    reported.flatMap((work) => (work.output && machinesOn.has(work.date) ? { ...work } : [])),
  )
  const beyond = ofMachines.map((record) => {
    let { output } = record
    for (const report of outputs.get(record.date) ?? []) {
      if (report.unit !== record.unit || !['', '—', record.op].includes(report.machine)) continue
      const twice = Math.min(output, report.output)
      output = exact(output - twice)
      report.output = exact(report.output - twice)
    }
    // Pieces stay whole; kilograms and metres needn't.
    const digits = [record.output, record.good, output].every(Number.isInteger) ? 0 : 6
    const good = record.output && round((record.good * output) / record.output, digits)
    return { ...record, output, good, ...(mannedOn.has(record.date) && { planned: 0, run: 0 }) }
  })
  const shares = new Map(
    [...mannedOn].map(([date, works]) => [date, shareRun(works, machinesOn.get(date) ?? [])]),
  )
  const ran = reported.map((work) => {
    if (!work.run) return work
    const share = shares.get(work.date)!
    return { ...work, run: work.run * share, timed: work.timed * share }
  })
  return [...ran, ...beyond]
}

/** How much of a day's running hours is left after the standstills. One that was noted on the line as well counts once. */
function shareRun(reported: Work[], machines: Work[]) {
  const total = (field: 'planned' | 'manned' | 'run') => sum(reported, (work) => work[field])
  // Where more machines stood still than steps were manned, the longest standstills count: no further one adds hours.
  let [free, stood] = [total('planned'), 0]
  const idle = ({ planned, run }: Work) => (planned ? 1 - run / planned : 0)
  for (const machine of machines.toSorted((a, b) => idle(b) - idle(a))) {
    const planned = Math.min(free, machine.planned)
    free -= planned
    stood += planned * idle(machine)
  }
  const run = total('run')
  return Math.max(0, Math.min(run, total('manned') - stood)) / run
}

/**
 * Each machine's days. Whoever enters several stops of a day names its planned time with each. Its hours count once, however many
 * units its output has.
 */
function machinesOfDays(entered: readonly MachineDay[]) {
  const days = groupBy(entered, ({ date, machine }) => `${date} ${foldedName(machine)}`)
  return [...days.values()].flatMap((ofDay) => {
    const { date, machine } = ofDay[0]!
    const planned = Math.max(...ofDay.map(({ plan_min }) => plan_min)) / 60
    const run = Math.max(0, planned - sum(ofDay, ({ down_min }) => down_min) / 60)
    return [...groupBy(ofDay, ({ unit }) => measureOf(unit))].map(([unit, ofUnit], at): Work => {
      const made = (field: 'output' | 'good') =>
        exact(sum(ofUnit, (each) => each[field] * piecesIn(each.unit)))
      const [output, good] = [made('output'), made('good')]
      const hours = at ? {} : { planned, run }
      return workOf({ date, op: machine, unit, reports: ofUnit.length, output, good, ...hours })
    })
  })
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
    unit: '件',
  }))
}
