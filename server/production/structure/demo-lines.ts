/** The demonstration plant's workshops and lines, and what two of them are making. */
import { DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { demoEmployees } from '../../../api/org/demo-employees'
import { stepsNamed } from '../../../api/production/floor/step-codes'
import type { Line, LineDispatch, LineStep, Workshop } from '../../../api/production/structure/lines'
import type { Worker } from '../../../api/production/floor/steps'
import { dayText } from '../../../api/times'
import { monthly } from '../../base/numbers'
import { demoRoutings, electricity, STEP_EQUIP } from './demo-routings'

/** One of the demonstration's people, by the name that the cast has. */
export function demoWorker(name: string): Worker {
  const member = DEMO_PEOPLE.find((each) => each.name === name)
  // An account holder's id starts with `u`, any other employee's with `e`. DEMO_PEOPLE is asked
  // first, so whoever stands in both lists gets the `u` id. A name in neither throws, and for the
  // constants below that happens as soon as the module is loaded.
  const id = member ? `u${member.id}` : `e${demoEmployees().find((each) => each.name === name)!.no}`
  return { id, name }
}

/**
 * These two are chosen by their place in DEMO_PEOPLE. The demonstration's first reports use places
 * 1 and 2 as well, so reordering that list changes who leads, who works and who reports.
 */
const supervisor = demoWorker(DEMO_PEOPLE[1]!.name)
const worker = demoWorker(DEMO_PEOPLE[2]!.name)
const workshopOne = demoWorker(DEMO_STAFF.workshopOne)
const workshopTwo = demoWorker(DEMO_STAFF.workshopTwo)
const printer = demoWorker(DEMO_STAFF.printer)

export function demoWorkshops(): Workshop[] {
  return [
    { id: 'WS-01', name: '印刷车间', mgr: workshopOne, area: 860, note: '胶印 · 烘干 · 裁切' },
    { id: 'WS-02', name: '烫金车间', mgr: workshopTwo, area: 520, note: '烫金 · 压纹' },
    { id: 'WS-03', name: '模切车间', mgr: workshopOne, area: 480, note: '模切 · 清废' },
    { id: 'WS-04', name: '装订包装车间', mgr: supervisor, area: 620, note: '装订 · 包装 · 质检' },
  ]
}

/**
 * What demoLines adds later: the id comes from the step's place in its line, and `does` from the
 * routings.
 */
type Drafted = Omit<LineStep, 'id' | 'does'>

function step(name: string, speed: number, unit: string, kwh?: number): Drafted {
  // The fan is taken out because `machine` sets one even where nothing flows. 印刷 keeps its flow of
  // 2400, while 包装, with a flow of 0, gets no fan at all. A name without equipment yields just the
  // name, speed and unit.
  const { fan, ...equipment } = STEP_EQUIP[name] ?? {}
  return {
    name,
    speed,
    unit,
    ...equipment,
    ...(fan?.flow && { fan }),
    ...(kwh && { energy: electricity(kwh) }),
  }
}

/**
 * STEP_EQUIP has no entry for the assembly steps, so their crew is given here.
 */
function assemblyStep(name: string, crew: number): Drafted {
  return { name, speed: 600, unit: '件/小时', labor: { n: crew }, workMode: '人工+自动', outKind: 'finished' }
}

/** Each line's kind, name, machines, team and daily capacity. */
const PLANT = [
  ['胶印', '一号胶印线', ['#01 胶印', '#02 胶印'], '印刷一班', 12, '万印/日'],
  ['烫金', '二号烫金线', ['#03 烫金'], '烫金班', 8, '万张/日'],
  ['模切', '三号模切线', ['#04 模切'], '模切班', 10, '万张/日'],
  ['装订', '四号装订线', ['#05 装订'], '装订班', 6, '万本/日'],
  ['组装', '五号成品组装线', ['#06 组装工位', '#07 组装工位'], '组装班', 0.96, '万件/日'],
] as const
/** Its state, load and output, and the work order that it runs. */
const RUNNING = [
  ['运行', 86, 9.8, 'WO-2201'],
  ['运行', 72, 5.8, 'WO-2202'],
  ['待机', 0, 0, '—'],
  ['停机维护', 35, 2.1, '—'],
  ['运行', 78, 0.75, 'WO-2205'],
] as const
/** Its people, the leader first. */
const CREWS = [
  [supervisor, printer, workshopOne, worker],
  [workshopTwo, worker, printer],
  [workshopOne, printer, workshopTwo],
  [worker, workshopTwo, workshopOne],
  [supervisor, worker, workshopTwo, printer],
]
/**
 * One row for each line, in the order of PLANT. The names must be those that STEP_EQUIP uses, or a
 * step silently loses its equipment.
 */
const STEPS = [
  [step('印刷', 12_000, '张/小时'), step('裁切', 15_000, '副/小时'), step('烘干', 12_000, '张/小时', 45)],
  [step('烫金', 9000, '张/小时')],
  [step('模切', 14_000, '张/小时'), step('裁切', 15_000, '副/小时')],
  [step('包装', 8000, '副/小时', 12), step('质检', 10_000, '副/小时')],
  [assemblyStep('配对', 2), assemblyStep('装袋', 2), assemblyStep('封口装箱', 1)],
]

export function demoLines(): Line[] {
  // There are two dispatches, in the order of the lines that they belong to. So the first line
  // shows 30,000 of 50,000 done, the second 18,000 of 40,000, and `making[at]` is undefined for
  // the other three.
  const making = demoDispatches().map(({ no, prod, qty, steps }) => {
    return { prod, qty, done: steps[0]!.done, dp: no }
  })
  const routings = demoRoutings()
  return PLANT.map(([type, name, machines, team, cap, unit], at): Line => {
    // PLANT, RUNNING, CREWS and STEPS are joined by position alone: a line that is added or moved
    // in one must be added or moved in all four.
    const [st, util, out, wo] = RUNNING[at]!
    const [members, steps] = [CREWS[at]!, STEPS[at]!]
    // The codes count from the position too. Routings and dispatches name L-01 and L-02, so a line
    // put in front of these would take over their work.
    return {
      id: `L-0${at + 1}`,
      name,
      type,
      wsId: `WS-0${at + 1}`,
      machines: [...machines],
      leader: members[0]!,
      team,
      members,
      cap,
      unit,
      st,
      util,
      out,
      wo,
      steps: steps.map((each, at) => ({ id: at + 1, does: stepsNamed(routings, each.name), ...each })),
      lastStep: steps.length,
      cur: making[at],
    }
  })
}

export function demoDispatches(): LineDispatch[] {
  const all = [
    ['RT-CL28', '大红春联 28cm', 50_000, '副', '印刷', 30_000, '旺季急单', [printer, workshopOne, worker]],
    ['RT-FZ35', '烫金福字 35cm', 40_000, '张', '烫金', 18_000, '注意烫金温度', [workshopTwo, worker]],
  ] as const
  // The step's id is its place in the routing, not in the line: 烫金 is step 2 of RT-FZ35, though it
  // is the only step of L-02. That `at + 1` gives this holds just for these two rows, so a third
  // may need an id of its own.
  return all.map(([rt, prod, qty, unit, name, done, note, members], at) => ({
    date: dayText(),
    shift: '白班',
    st: '生产中',
    by: supervisor.name,
    no: monthly('DP')(at + 1),
    lineId: `L-0${at + 1}`,
    line: PLANT[at]![1],
    rt,
    prod,
    qty,
    unit,
    note,
    steps: [{ id: at + 1, seq: at + 1, name, plan: qty, done }],
    members: [...members],
  }))
}
