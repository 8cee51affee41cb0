/** Gives other flows the nodes, readers, copy recipients and time limit of one. */
import { html, actionBar, button } from '../../../kit/page'
import { say, sheet } from '../../../kit/dialogs'
import { row, rows } from '../../../kit/records'
import { apiPost } from '../../../shell/requests/rest'
import { saveDesign } from '../designing'
import { FLOWS } from '../records'
import type { FlowDesign } from './draft'

/**
 * Offers the flows other than the source as a list to tick, then sends the given design to the
 * ticked ones in one request. Ticks gather in `marked`, and confirming with none ticked sends
 * nothing. Each target goes with its `rev`, and the sheet closes once the save reports success.
 */
export function copyFlowPicker({ type: from, nodes, readers, ccs, limit }: FlowDesign) {
  const marked = new Set<string>()
  sheet(html`复制「${from}」流程到`, (box) => {
    const others = FLOWS.filter(({ type }) => type !== from)
    function doCopyFlow() {
      const to = others.filter(({ type }) => marked.has(type)).map(({ type, rev }) => ({ type, rev }))
      if (!to.length) return say('请选择目标单据')
      return saveDesign(
        apiPost('/approval/flow/copy', { from, nodes, readers, ccs, limit, to }),
        `流程已复制到：${to.map(({ type }) => type).join('、')}\n包含节点、传阅人、抄送人、时限`,
        (ok) => ok && box.close(),
      )
    }
    // `delete` returns false for a type that was not marked, so a first tap adds it and a second
    // removes it.
    const tap = (type: string) => marked.delete(type) || marked.add(type)
    return [
      rows(others, ({ type, nodes }) =>
        row({ title: type, text: `${nodes.length} 节点`, ticked: marked.has(type), open: () => tap(type) }),
      ),
      actionBar(button('取消', box.close), button('确认复制', doCopyFlow, 'main')),
    ]
  })
}
