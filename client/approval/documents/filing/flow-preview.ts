/** The flow that a new document will take, with the choice of approvers where a node leaves it to the filer. */
import { html, nothing } from 'lit-html'
import type { NewDocument } from '../../../../api/approval/documents/filing'
import type { Flow, FlowNode } from '../../../../api/approval/model'
import { namesOf } from '../../../../api/approval/flows'
import type { Who } from '../../../../api/org/who'
import { link } from '../../../kit/buttons'
import { card } from '../../../kit/page'
import { myUser } from '../../../shell/company'
import { approverText, conditionsToday, namesToday } from '../../forms/texts'
import { openPeoplePicker } from './controls/pickers'

export function flowPreview(flow: Pick<Flow, 'nodes' | 'readers' | 'ccs'> | undefined, redraw: () => void) {
  const picked = new Map<number, Who[]>()

  async function pick(at: number) {
    const people = await openPeoplePicker({ only: ({ userId }) => !!userId && userId !== myUser().id })
    if (people.length) picked.set(at, people)
    redraw()
  }

  const line = (node: FlowNode, at: number) => {
    const people =
      namesOf(picked.get(at) ?? []) || (node.atype === 'pick' ? '未选择时由主管理员审批' : approverText(node))
    const conds = node.conds?.length ? `（条件：${conditionsToday(node.conds, node.logic)}）` : ''
    return html`<p>
      ${at + 1}. ${node.name} · ${node.mode} · ${people}${conds}
      ${node.atype === 'pick' ? link('选择审批人', () => pick(at)) : nothing}
    </p>`
  }
  const informed = (label: string, people: Who[]) =>
    people.length ? html`<p>${label}${namesToday(people)}</p>` : nothing

  return {
    view: () =>
      card(
        '审批流程预览',
        html`<div class="flow-preview">
          ${
            flow
              ? [flow.nodes.map(line), informed('📖 传阅：', flow.readers), informed('📨 抄送：', flow.ccs)]
              : html`<p>该类型未配置审批流程，提交后直接归档</p>`
          }
        </div>`,
      ),
    picks: (): NewDocument['picks'] =>
      [...picked].map(([node, people]) => ({ node, users: people.map(({ id }) => id) })),
  }
}
