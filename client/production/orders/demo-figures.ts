/** The fixed figures at the foot of the demonstration company's production home. */
import { round } from '../../../api/money'
import { barRow, kpi, kpis, tag } from '../../kit/records'
import { html, callout, card, empty, stack } from '../../kit/page'
import { table } from '../../kit/table'

/**
 * Builds the demonstration company's production figures from three constant lists that are tied
 * together by machine code. The department's name picks the codes, the codes filter all three
 * lists, and what is left becomes bars, table rows and alerts. The order of the machines matters,
 * since the industry's operation names are matched to them by position.
 */
const MACHINES = [
  { code: '#01', name: '胶印', use: 94, colour: 'green' },
  { code: '#02', name: '烫金', use: 88, colour: 'blue' },
  { code: '#03', name: '模切', use: 76, colour: 'amber' },
  { code: '#04', name: '装订', use: 82, colour: 'pur' },
] as const

const SCHEDULE = [
  { no: 'MO-2411-01', op: '胶印', code: '#01', progress: '68%', st: '生产中', colour: 'blue' },
  { no: 'MO-2411-02', op: '烫金', code: '#02', progress: '40%', st: '生产中', colour: 'blue' },
  { no: 'MO-2411-03', op: '模切', code: '#03', progress: '100%', st: '待质检', colour: 'blue' },
  { no: 'MO-2411-04', op: '胶印', code: '#01', progress: '0%', st: '等待', colour: 'amber' },
] as const

const BATCHES = [
  { code: '#01', colour: 'green', title: '批次 B-0418 检验合格', detail: '大红春联 · 首件与巡检均通过' },
  {
    code: '#02',
    colour: 'red',
    title: '批次 B-0421 色差超标',
    detail: '烫金福字 · 已隔离，温度偏低的原因已纠正',
  },
] as const

/** The machines that a department works at. */
function machinesOf(dept: string) {
  // Tested first, so a name that holds both 后道 and 生产 gets #03 and #04.
  if (dept.includes('后道')) return ['#03', '#04']
  // A name that matches nothing, the empty one included, gets all the machines.
  return /印刷|生产/.test(dept) ? ['#01', '#02'] : MACHINES.map(({ code }) => code)
}

/** The machines bear the names of the industry's operations. With a department, only its own are shown. */
export function demoFigures(operations: string[], dept?: string) {
  // A missing department and an empty one both yield all the codes, but they part again below:
  // undefined brings the fixed tiles and no notice, while an empty string brings the department's
  // tiles and the notice.
  const codes: string[] = machinesOf(dept ?? '')
  // Generic, so that each list keeps its own row type after filtering.
  const own = <Row extends { code: string }>(all: readonly Row[]) =>
    all.filter(({ code }) => codes.includes(code))
  const schedule = own(SCHEDULE)
  const bars = own(MACHINES).map((machine) => {
    // The position is looked up in the full list, not the filtered one: #03 takes operations[2]
    // even when it comes first on screen. This works because filtering keeps the same objects.
    // Where the industry names too few operations, the machine's own name stays.
    const name = operations[MACHINES.indexOf(machine)] ?? machine.name
    return barRow(`${machine.code} ${name}`, machine.use, 100, machine.colour, `${machine.use}%`)
  })
  const alerts = own(BATCHES).map(({ colour, title, detail }) =>
    callout(html`<b>${title}</b><br />${detail}`, colour),
  )
  // A department's tiles follow from its scheduled rows. 印刷 has three of the four: 3 × 6 gives 18
  // work orders, 318 × 3 / 4 gives 238.5 before rounding, and none of the three waits for
  // inspection.
  const cards =
    dept === undefined
      ? [
          kpi('在产工单', 23, '单', `${MACHINES.length} 台机满负荷`),
          kpi('今日完工', 318, '万件', '达成率 91%'),
          kpi('待质检', 7, '批次', '2 批异常', 'wn'),
        ]
      : [
          kpi('在产工单', Math.max(schedule.length * 6, 6), '单', html`${dept}机台`),
          kpi('今日完工', round((318 * schedule.length) / 4, 0), '万件', '达成率 88%'),
          kpi('待质检', schedule.filter(({ st }) => st === '待质检').length, '批次', '本部门批次', 'wn'),
        ]
  return [
    dept !== undefined && callout(html`🔒 数据权限：仅显示【${dept}】机台与工单（${codes.join(' / ')}）`),
    kpis(...cards, kpi('停机时长', 1.6, 'h', '比昨日 -40%')),
    html`<div class="two">
      ${card('设备利用率', bars.length ? bars : empty('本部门暂无在产机台'))}
      ${card(
        '今日排产',
        table(
          schedule,
          [
            ['工单', ({ no }) => no],
            ['工序', ({ op }) => op],
            ['机台', ({ code }) => code],
            ['进度', ({ progress }) => progress, 'n'],
            ['状态', ({ st, colour }) => tag(st, colour)],
          ],
          { none: '本部门暂无排产工单' },
        ),
      )}
    </div>`,
    card('质量追溯', alerts.length ? stack(...alerts) : empty('本部门暂无追溯批次')),
  ]
}
