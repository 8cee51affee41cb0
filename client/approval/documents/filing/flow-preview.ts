/** The flow that a new document will take, with the choice of approvers where a node leaves it to the filer. */
import { claimFlow } from '../../../../api/approval/claims'
import { askedAhead } from '../../../../api/approval/documents/engine'
import type { NewDocument } from '../../../../api/approval/documents/filing'
import type { ApprovalDocument } from '../../../../api/approval/documents/record'
import type { Flow, FlowNode } from '../../../../api/approval/model'
import { namesOf } from '../../../../api/approval/flows'
import { type Who, idsOf } from '../../../../api/org/who'
import { html, link, callout, card, note, stack } from '../../../kit/page'
import { myUser } from '../../../shell/session/user'
import { approverText, conditionsToday, namesToday } from '../../forms/texts'
import { openPeoplePicker } from './controls/pickers'

/** Who will be asked for a document that was just filed, in their order. */
export function chainText(doc: ApprovalDocument) {
  const asked = askedAhead(doc)
  const special = doc.nodes.find(({ name }) => name === '总经理特批')
  // Whoever stands in for several approvers agrees for all of them at once.
  const isSpecial = ({ users }: FlowNode) => users.some(({ id }) => id === special?.users[0]?.id)
  const decisive = asked.find((node) => node === special) ?? asked.find(isSpecial)
  return asked.map((node) => namesOf(node.users) + (node === decisive ? '（总经理特批）' : '')).join(' → ')
}

/** Stands for the company's owner, who takes the place of people that the flow doesn't name. */
const OWNER: Who = { id: 0, name: '主管理员' }

/** `claimed` answers the values of an expense claim, whose amount decides about its nodes. */
export function flowPreview(
  flow: Pick<Flow, 'nodes' | 'readers' | 'ccs'> | undefined,
  claimed?: () => Record<string, string>,
) {
  const picked = new Map<number, Who[]>()
  const drawn = (flow?.nodes ?? []).map((node, at) => ({ ...node, at }))
  const ahead = (): (FlowNode & { at?: number })[] => (claimed ? claimFlow(claimed(), drawn, OWNER) : drawn)

  async function pick(at: number) {
    const people = await openPeoplePicker({ only: ({ userId }) => !!userId && userId !== myUser().id })
    if (people.length) picked.set(at, people)
  }

  const line = (node: FlowNode & { at?: number }, place: number) => {
    const { at = -1 } = node
    const people =
      namesOf(picked.get(at) ?? []) || (node.atype === 'pick' ? '未选择时由主管理员审批' : approverText(node))
    const conds = node.conds?.length ? `（条件：${conditionsToday(node.conds, node.logic)}）` : ''
    return html`<p>
      ${place + 1}. ${node.name} · ${node.mode} · ${people}${conds}
      ${node.atype === 'pick' && link('选择审批人', () => pick(at))}
    </p>`
  }
  const informed = (label: string, people: Who[]) =>
    people.length > 0 && html`<p>${label}${namesToday(people)}</p>`

  return {
    view: () =>
      card(
        '审批流程预览',
        flow || claimed
          ? stack(
              ahead().map(line),
              claimed && note('节点随填写的报销金额变化'),
              informed('📖 传阅：', flow?.readers ?? []),
              informed('📨 抄送：', flow?.ccs ?? []),
            )
          : callout('该类型未配置审批流程，提交后直接归档', 'amber'),
      ),
    picks: (): NewDocument['picks'] => [...picked].map(([node, people]) => ({ node, users: idsOf(people) })),
  }
}
