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
  const id = member ? `u${member.id}` : `e${demoEmployees().find((each) => each.name === name)!.no}`
  return { id, name }
}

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

type Drafted = Omit<LineStep, 'id' | 'does'>

/** Numbers the steps of a line, and ties them to the routings. */
function steps(...drafts: Drafted[]): Pick<Line, 'steps' | 'lastStep'> {
  const routings = demoRoutings()
  return {
    steps: drafts.map((draft, at) => ({ id: at + 1, does: stepsNamed(routings, draft.name), ...draft })),
    lastStep: drafts.length,
  }
}

function step(name: string, speed: number, unit: string, kwh?: number): Drafted {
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

function assemblyStep(name: string, crew: number): Drafted {
  return { name, speed: 600, unit: '件/小时', labor: { n: crew }, workMode: '人工+自动', outKind: 'finished' }
}

export function demoLines(): Line[] {
  const [couplets, characters] = demoDispatches().map(({ no, prod, qty, steps }) => {
    return { prod, qty, done: steps[0]!.done, dp: no }
  })
  return [
    {
      id: 'L-01',
      name: '一号胶印线',
      type: '胶印',
      wsId: 'WS-01',
      machines: ['#01 胶印', '#02 胶印'],
      leader: supervisor,
      team: '印刷一班',
      members: [supervisor, printer, workshopOne, worker],
      cap: 12,
      unit: '万印/日',
      st: '运行',
      util: 86,
      out: 9.8,
      wo: 'WO-2201',
      ...steps(
        step('印刷', 12_000, '张/小时'),
        step('裁切', 15_000, '副/小时'),
        step('烘干', 12_000, '张/小时', 45),
      ),
      cur: couplets,
    },
    {
      id: 'L-02',
      name: '二号烫金线',
      type: '烫金',
      wsId: 'WS-02',
      machines: ['#03 烫金'],
      leader: workshopTwo,
      team: '烫金班',
      members: [workshopTwo, worker, printer],
      cap: 8,
      unit: '万张/日',
      st: '运行',
      util: 72,
      out: 5.8,
      wo: 'WO-2202',
      ...steps(step('烫金', 9000, '张/小时')),
      cur: characters,
    },
    {
      id: 'L-03',
      name: '三号模切线',
      type: '模切',
      wsId: 'WS-03',
      machines: ['#04 模切'],
      leader: workshopOne,
      team: '模切班',
      members: [workshopOne, printer, workshopTwo],
      cap: 10,
      unit: '万张/日',
      st: '待机',
      util: 0,
      out: 0,
      wo: '—',
      ...steps(step('模切', 14_000, '张/小时'), step('裁切', 15_000, '副/小时')),
    },
    {
      id: 'L-04',
      name: '四号装订线',
      type: '装订',
      wsId: 'WS-04',
      machines: ['#05 装订'],
      leader: worker,
      team: '装订班',
      members: [worker, workshopTwo, workshopOne],
      cap: 6,
      unit: '万本/日',
      st: '停机维护',
      util: 35,
      out: 2.1,
      wo: '—',
      ...steps(step('包装', 8000, '副/小时', 12), step('质检', 10_000, '副/小时')),
    },
    {
      id: 'L-05',
      name: '五号成品组装线',
      type: '组装',
      wsId: 'WS-05',
      machines: ['#06 组装工位', '#07 组装工位'],
      leader: supervisor,
      team: '组装班',
      members: [supervisor, worker, workshopTwo, printer],
      cap: 0.96,
      unit: '万件/日',
      st: '运行',
      util: 78,
      out: 0.75,
      wo: 'WO-2205',
      ...steps(assemblyStep('配对', 2), assemblyStep('装袋', 2), assemblyStep('封口装箱', 1)),
    },
  ]
}

export function demoDispatches(): LineDispatch[] {
  const running = { date: dayText(), shift: '白班', st: '生产中', by: supervisor.name } as const
  return [
    {
      ...running,
      no: monthly('DP')(1),
      lineId: 'L-01',
      line: '一号胶印线',
      rt: 'RT-CL28',
      prod: '大红春联 28cm',
      qty: 50_000,
      unit: '副',
      steps: [{ id: 1, seq: 1, name: '印刷', plan: 50_000, done: 30_000 }],
      members: [printer, workshopOne, worker],
      note: '旺季急单',
    },
    {
      ...running,
      no: monthly('DP')(2),
      lineId: 'L-02',
      line: '二号烫金线',
      rt: 'RT-FZ35',
      prod: '烫金福字 35cm',
      qty: 40_000,
      unit: '张',
      steps: [{ id: 2, seq: 2, name: '烫金', plan: 40_000, done: 18_000 }],
      members: [workshopTwo, worker],
      note: '注意烫金温度',
    },
  ]
}
