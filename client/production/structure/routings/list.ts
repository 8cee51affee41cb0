/** The home of the routings, with the latest reports. */
import { UNDO_COLUMN } from '../../mistyped'
import { PLANNING } from '../../../../api/production/duties'
import { round, sum, yuan } from '../../../../api/money'
import { STANDARD_UNITS, wageOf } from '../../../../api/production/structure/routing-rules'
import type { Routing } from '../../../../api/production/structure/routings'
import { html, spread, adding, button, ways, callout, card, empty } from '../../../kit/page'
import { fmt, tag, tags, row, rows } from '../../../kit/records'
import { table } from '../../../kit/table'
import { begunBy, may } from '../../../shell/session/user'
import { windowOf } from '../../../shell/requests/mirrors'
import { ready } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { backTo, drawPage, show, to } from '../../../shell/routing/routing'
import { ROUTINGS } from '../records'
import { logColumns, ownReportsOnly, routingFacts } from './log-columns'

/**
 * Waits for the routings and for two answers at once: a window of the eight newest reports, and
 * the summary. The table draws that window, while the number in its card's heading counts the
 * reports in the summary, so 8 rows may stand under a heading that says 300. The entries to a new
 * routing are left out for those who may not plan.
 */
export async function vRouting() {
  const [latest, { all }] = await ready(
    [ROUTINGS],
    windowOf('procLogs', { newest: 8 }),
    apiGet('/proc/summary'),
  )
  drawPage(
    {
      back: backTo('返回 MES 生产', 'vMes'),
      title: '⚙️ 工艺路线',
      sub: '每道工序的投入 · 产出 · 计价方式',
    },
    ways(
      button('👷 工序派工', to('vStepDispatch')),
      button('🏭 工序在岗看板', to('vStepBoard')),
      button('📄 批量导出工序二维码', to('vQrBatch')),
      button('📚 行业标准工序', to('vIndRouting')),
      may(PLANNING) && button('＋ 新增工艺路线', to('vRoutingNew')),
    ),
    callout('以 1 万为基准配置每道工序：领什么料、产出什么半成品、良率多少，以及计件单价或计时工资率。'),
    rows(ROUTINGS, routingRow, empty('还没有工艺路线', begunBy(PLANNING))),
    may(PLANNING) && adding('＋ 新建工艺路线', to('vRtEdit')),
    card(`工序报工记录（${all.reports}）`, [
      ownReportsOnly(),
      table(latest.rows, [...logColumns('完成数'), ['人', ({ by }) => by], UNDO_COLUMN], {
        none: '暂无报工',
      }),
    ]),
  )
}

function routingRow(routing: Routing) {
  const { code, prod, base, steps } = routing
  // A routing may end with steps that make nothing, so its output is taken from the last step that
  // does make something. When none does, the last step stands in. The routing needs at least one
  // step here; with none, the next line would throw.
  const last = steps.findLast(({ outKind }) => outKind !== 'none') ?? steps.at(-1)!
  // Rounded to whole units before the yield is reckoned from it. An output of 9603.6 from a base
  // of 10000 is shown as 9604, and the yield as 96.0%.
  const total = round(last.outQty, 0)
  const chips = steps.map(({ seq, name, outKind }) =>
    outKind === 'none' ? tag(`${seq}.${name}（仅加工）`, 'amber') : tag(`${seq}.${name}`, 'blue'),
  )
  // The wages are summed over the steps at STANDARD_UNITS, not at the routing's own base, so that
  // routings with different bases can be compared.
  return row({
    title: prod,
    text: [
      routingFacts(routing),
      tags(chips),
      spread(
        html`投入→产出 <b>${fmt(base)} → ${fmt(total)} ${last.outUnit}</b>`,
        html`综合良率 <b>${round((total / base) * 100, 1).toFixed(1)}%</b>`,
        html`万件工费 <b>${yuan(sum(steps, (step) => wageOf(step, STANDARD_UNITS)))}</b>`,
      ),
    ],
    open: () => show('vRoutingDetail', code),
  })
}
