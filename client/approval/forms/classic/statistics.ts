/** How long each node of a flow takes. The back end adds up the decisions. */
import type { FlowStats } from '../../../../api/approval/forms/flows'
import { percent, round, sum } from '../../../../api/money'
import { kpi, kpis, progress, tag, tinted } from '../../../kit/records'
import { html, panel, empty, note, notes } from '../../../kit/page'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { drawPage, show } from '../../../shell/routing/routing'
import { FLOWS } from '../records'
import { section } from '../../../kit/form'
import '../forms.css'

type Tally = FlowStats['nodes'][number]

/**
 * A tally without decisions averages 0 instead of NaN, so sorting, the comparison with the limit
 * and the progress bar get a plain number. A sum of 30 over 4 decisions gives 7.5.
 */
const average = (tally: Pick<Tally, 'sum' | 'count'>) => (tally.count ? tally.sum / tally.count : 0)
/**
 * The dash keeps "nobody has decided here yet" apart from a real average of 0 hours.
 */
const averageText = (tally: Pick<Tally, 'sum' | 'count'>) =>
  tally.count ? `${round(average(tally), 1)}h` : '—'

export async function vFlowStats(type: string) {
  // The flow list is awaited along with the statistics, because the node names and the limit are
  // read from FLOWS right below.
  const [stats] = await ready([FLOWS], apiGet(`/approval/flow/stats?type=${encodeURIComponent(type)}`))
  const { documents, pending, overdue, overdueNumbers } = stats
  // A type without a flow gets no nodes and a limit of 0, so the page still draws, with an empty
  // list.
  const { nodes = [], limit = 0 } = FLOWS.by('type').get(type) ?? {}
  // The flow as it is now decides which nodes appear and in what order; a tally whose name it no
  // longer has is left out of the totals too. `find` hands nodes of one name the very same object,
  // which the Set below relies on.
  const tallies = nodes.map(
    ({ name }) =>
      stats.nodes.find((each) => each.name === name) ?? { name, count: 0, pass: 0, sum: 0, max: 0 },
  )
  // Nodes of one name share a tally, which counts once.
  const handled = [...new Set(tallies)].filter(({ count }) => count)
  // The overall average weighs each decision alike, not each node: 10 hours over 1 decision and 10
  // hours over 9 give 20 / 10 = 2 hours.
  const total = { count: sum(handled, ({ count }) => count), sum: sum(handled, (tally) => tally.sum) }
  // When nothing was decided yet, `slowest` is undefined and its figure shows a dash. Of equal
  // averages, the node that comes first in the flow wins.
  const [slowest] = handled.toSorted((a, b) => average(b) - average(a))
  // A rate of 0 is falsy, which picks the green zero and no warning class below; up to 30 gives
  // 'wn', and only above 30 'dn'.
  const rate = percent(overdue, documents)
  drawPage(
    {
      back: ['返回流程设计', () => show('vFlowDesign', type)],
      title: '⏱ 节点效率统计',
      sub: html`${type} · ${documents} 张单据 · ${total.count} 次审批`,
    },
    kpis(
      kpi('平均耗时', averageText(total), '', '全部节点'),
      kpi('最慢节点', slowest?.name ?? '—', '', slowest && averageText(slowest)),
      kpi(
        '超时率',
        rate || tinted(0, 'green'),
        '%',
        `${overdue}/${documents} 单超时`,
        rate > 30 ? 'dn' : rate ? 'wn' : '',
      ),
    ),
    panel([
      note(`时限 ${limit}h ｜ 当前待审 ${pending} 单 ｜ 超时 ${overdue} 单`),
      !!overdue && note(`超时单：${overdueNumbers.join('、')}${overdue > overdueNumbers.length ? '…' : ''}`),
    ]),
    section(
      '各节点明细',
      tallies.map((tally, at) => nodePanel(tally, at, limit)),
      !documents && empty('暂无该类型单据的审批记录'),
    ),
    notes('耗时 = 单据进入本节点到处理完成的间隔', '平均耗时超过时限的节点标红，可针对性催办或调整审批人'),
  )
}

function nodePanel(tally: Tally, at: number, limit: number) {
  const { name, count, pass, max } = tally
  // An average that just meets the limit isn't slow: with a limit of 8, 8 stays green and 8.5
  // turns red.
  const isSlow = average(tally) > limit
  const colour = isSlow ? 'red' : 'green'
  return html`<div class="panel">
    <div class="panel-head"><b>${at + 1}. ${name}</b>${tag(averageText(tally), colour)}</div>
    ${progress(average(tally), limit, colour)}
    ${note(`处理 ${count} 次 ｜ 通过 ${pass} ｜ 驳回 ${count - pass}${count ? ` ｜ 通过率 ${percent(pass, count)}%` : ''}`)}
    ${note(`${count ? `最长 ${round(max, 1)}h ｜ ` : ''}时限 ${limit}h${isSlow ? '（平均超时）' : ''}`)}
  </div>`
}
