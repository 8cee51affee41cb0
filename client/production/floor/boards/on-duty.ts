/** Who is on duty across the plant: by step, and by person. */
import { groupBy } from '../../../../api/groups'
import { round, sum } from '../../../../api/money'
import { crewOf, inCheckInOrder } from '../../../../api/production/floor/crews'
import { stepCode } from '../../../../api/production/floor/step-codes'
import { timeText } from '../../../../api/times'
import { html, button, card, panel, empty, note, notes, wrapping } from '../../../kit/page'
import { kpi, kpis, tag, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { ready } from '../../../shell/requests/service'
import { backTo, drawPage, to } from '../../../shell/routing/routing'
import { ROUTINGS } from '../../structure/records'
import { clockOf, partTimeTag, stepTitle } from '../labels'
import { ON_DUTY } from '../records'

/** Every step of every routing, with those who are on duty there. */
function allSteps() {
  // Sorted by check-in before grouping, so that the people at a step are handed to crewOf and
  // listed in the order in which they came.
  const byStep = groupBy(inCheckInOrder(ON_DUTY), ({ code }) => code)
  return ROUTINGS.flatMap(({ code: rtCode, prod, steps }) =>
    steps.map((step) => {
      // Must be the same code that the duty records carry. A duty whose code matches no step of a
      // routing is left out of both boards.
      const code = stepCode(rtCode, step)
      // A step without anybody gets an empty list, so it still appears in the table and counts as
      // idle.
      const duties = byStep.get(code) ?? []
      return { prod, step, code, duties, ...crewOf(step, duties) }
    }),
  )
}
/**
 * Derived from allSteps, so a field added there or in crewOf is known to the row and table
 * functions without a second definition.
 */
type Manned = ReturnType<typeof allSteps>[number]

/** Each person's jobs, the person with most of them first. */
function jobsByPerson(steps: Manned[]) {
  // Each duty is copied with its product and step added, which leaves the shared records as they
  // are.
  const jobs = steps.flatMap(({ prod, step, duties }) => duties.map((duty) => ({ ...duty, prod, step })))
  // Somebody at three steps comes before somebody at one. The sort is stable, so people with
  // equally many jobs keep the order in which they were grouped.
  return [...groupBy(jobs, ({ worker }) => worker).values()].sort((a, b) => b.length - a.length)
}

const FILLED_BY_SCANS = note('扫工序码上工后会出现在这里')

/**
 * Works from a single pass of allSteps, so the figures, the busy rows and the full table describe
 * the same moment. Somebody at two steps counts once among the people on duty, but makes both
 * steps busy.
 */
export async function vStepBoard() {
  // allSteps reads both records directly, so neither may still be loading when it runs.
  await ready([ROUTINGS, ON_DUTY])
  const steps = allSteps()
  // Part-time helpers count here as well: a step with one of them and nobody else is busy, not
  // idle.
  const busy = steps.filter(({ duties }) => duties.length)
  drawPage(
    {
      back: backTo('返回工艺路线', 'vRouting'),
      title: '🏭 工序在岗看板',
      sub: '全厂工序实时状态 · 谁在哪道工序',
    },
    kpis(
      kpi('在岗人数', jobsByPerson(busy).length, '人', '实时'),
      kpi('开工工序', busy.length, '道', '有人'),
      kpi('空闲工序', steps.length - busy.length, '道', '无人'),
      kpi(
        '兼管人次',
        sum(busy, ({ partTime }) => partTime),
        '次',
        '一人多岗',
      ),
      kpi('满员工序', busy.filter(({ isFull }) => isFull).length, '道', '专职上限'),
    ),
    button('👤 一人多岗视图（谁在看哪几台）', to('vPersonBoard')),
    card('正在作业', rows(busy, busyRow, empty('当前没有工序在作业', FILLED_BY_SCANS))),
    card(
      `全部工序（${steps.length} 道）`,
      table(steps, [
        ['工序', ({ step }) => stepTitle(step)],
        ['产品', ({ prod }) => wrapping(prod)],
        ['在岗', ({ duties, limit }) => `${duties.length}/${limit}`, 'n'],
        [
          '状态',
          ({ isFull, duties }) =>
            isFull ? tag('满员', 'red') : duties.length ? tag('作业中', 'green') : tag('空闲'),
        ],
      ]),
    ),
  )
}

/**
 * Part-timers stand apart from the places taken: with 2 of 3 places taken and one helper the tag
 * reads 2/3 +1, and without helpers the plus part is left out. Below come the people with their
 * check-in time and the last four characters of their device.
 */
function busyRow({ prod, step, code, duties, taken, limit, partTime, isFull }: Manned) {
  const colour = isFull ? 'red' : 'green'
  return row({
    title: `${step.name} · ${prod}`,
    end: tag(`${taken}/${limit}${partTime ? ` +${partTime}` : ''}`, colour),
    edge: colour,
    text: [
      `${code} · 第 ${step.seq} 道`,
      ...duties.map(
        ({ name, ts, mode, dev }) =>
          html`· ${name} ${clockOf(timeText(ts))} 上工 ${partTimeTag(mode)} <code>${dev.slice(-4)}</code>`,
      ),
    ],
  })
}

/**
 * The same data as the step board, turned round: allSteps joins the duties to the steps and
 * jobsByPerson regroups them by worker.
 */
export async function vPersonBoard() {
  await ready([ROUTINGS, ON_DUTY])
  const people = jobsByPerson(allSteps())
  // Flattening the groups counts jobs rather than people, so a person at three steps adds 3.
  const jobs = people.flat().length
  // The average has one decimal: 5 jobs among 2 people give 2.5. With nobody on duty it shows 0,
  // since dividing 0 by 0 would give NaN.
  drawPage(
    {
      back: backTo('返回工序看板', 'vStepBoard'),
      title: '👤 一人多岗视图',
      sub: '每个员工同时在看哪几台机',
    },
    kpis(
      kpi('在岗人数', people.length, '人', '实时'),
      kpi('在岗工位', jobs, '个', '合计'),
      kpi('多岗人员', people.filter(({ length }) => length > 1).length, '人', '看2台以上'),
      kpi('人均工位', jobs ? round(jobs / people.length, 1).toFixed(1) : '0', '个/人'),
    ),
    people.length ? people.map(personCard) : panel(empty('当前没有人在岗', FILLED_BY_SCANS)),
    card(
      '说明',
      notes(
        html`<b>专职</b>：占该工序名额，需专心操作`,
        html`<b>兼管</b>：不占名额，适合加料、巡检、看机`,
        '一人兼多台时，每台的能耗仍按各自设备功率×在岗时长独立核算，不重复计入',
      ),
    ),
  )
}

function personCard(jobs: ReturnType<typeof jobsByPerson>[number]) {
  // A group exists because at least one job was put in it, so the first entry is there. The name
  // and device shown on the card are those of this first job.
  const { name, dev } = jobs[0]!
  const colour = jobs.length > 1 ? 'amber' : 'green'
  // What isn't full-time is counted as part-time: 3 jobs of which 1 is full-time leave 2. This
  // split is shown just for people with more than one job.
  const fullTime = jobs.filter(({ mode }) => mode === '专职').length
  const split = `⚠ 一人兼 ${jobs.length} 台，其中 ${fullTime} 台专职、${jobs.length - fullTime} 台兼管`
  return card(
    html`${name} ${tag(`看 ${jobs.length} 台`, colour)}`,
    [
      table(jobs, [
        ['工序', ({ step }) => stepTitle(step)],
        ['产品', ({ prod }) => wrapping(prod)],
        ['方式', ({ mode }) => mode],
        ['上工', ({ ts }) => clockOf(timeText(ts))],
      ]),
      jobs.length > 1 && note(split),
    ],
    `设备 ${dev.slice(-4)}`,
  )
}
