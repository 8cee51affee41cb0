/** What somebody has changed in a flow and not saved yet. The device keeps it for that person, by the flow's type. */
import type { FlowNode } from '../../../../api/approval/model'
import { DEFAULT_LIMIT, flowOf, nodeOf } from '../../../../api/approval/flows'
import type { DesignFields } from '../../../../api/approval/forms/flows'
import { editOf, saysSame } from '../../../../api/edits'
import { logAudit } from '../../../shell/session/audit'
import { loaded } from '../../../shell/requests/service'
import { apiGet } from '../../../shell/requests/rest'
import { show } from '../../../shell/routing/routing'
import { device, personalKey } from '../../../shell/storage/device'
import { onReload } from '../../../shell/storage/lists'
import { keepOnDevice } from '../designing'
import { withPeople } from '../people'
import { FLOWS } from '../records'
import { approverText } from '../texts'

const KEY = 'ly_flowdrafts_v1'

export interface FlowDesign extends DesignFields {
  type: string
  /** The flow as it stood when the draft was begun; missing for a new one. */
  opened?: DesignFields
  /** In its place, drafts from before have the flow's version. */
  rev?: number
}

/** An alert about a change of the draft ends with this line. */
export const AFTER_SAVING = '\n点「保存流程」后生效'

const read = () => new Map(device.read<FlowDesign[]>(personalKey(KEY), []).map((each) => [each.type, each]))
let drafts = read()
onReload(() => (drafts = read()))

export const hasDraft = (type: string) => drafts.has(type)

/** The draft of that flow, else a copy of the flow as it is saved. */
export function designOf(type: string): FlowDesign | undefined {
  const flow = FLOWS.by('type').get(type)
  const draft = drafts.get(type)
  if (draft && !draft.opened && flow && draft.rev === flow.rev) draft.opened = structuredClone(designIn(flow))
  if (draft || !flow) return draft
  // Two copies: one shared list would change together with the draft.
  return { type, ...structuredClone(designIn(flow)), opened: structuredClone(designIn(flow)) }
}

const designIn = ({ nodes, readers, ccs, limit }: DesignFields): DesignFields => ({
  nodes,
  readers,
  ccs,
  limit,
})

/** What saving the draft sends: a new flow, or what its author has changed. */
export function flowBody({ type, opened, ...flow }: FlowDesign) {
  const design = designIn(flow)
  return opened ? { type, ...editOf(opened, design) } : { type, ...design }
}

/** Whether the flow has been changed by somebody else since the draft was begun. */
export function isBehind({ type, opened }: FlowDesign) {
  const flow = FLOWS.by('type').get(type)
  return flow && opened ? !saysSame(designIn(flow), opened) : flow !== opened
}

export function keepDraft(design: FlowDesign) {
  drafts.set(design.type, design)
  keepOnDevice(KEY, [...drafts.values()])
}

export function dropDraft(type: string) {
  drafts.delete(type)
  keepOnDevice(KEY, [...drafts.values()])
}

/** Puts a new or changed node into the draft. The people of a 传阅 or 抄送 node join those of the whole flow. */
export function keepNode(design: FlowDesign, at: number, node: FlowNode) {
  const action = at < design.nodes.length ? '修改流程节点' : '新增流程节点'
  design.nodes[at] = node
  if (node.kind === '传阅') design.readers = withPeople(design.readers, node.users)
  if (node.kind === '抄送') design.ccs = withPeople(design.ccs, node.users)
  keepDraft(design)
  logAudit(action, `${design.type} · ${node.name}（${node.kind}/${node.mode}：${approverText(node)}）`)
}

/** Opens the designer on the flow that serves a template, or on a new one in which the owner approves. */
export async function gotoFlowForType(name: string) {
  const type = flowOf(FLOWS, name)?.type ?? name
  if (!designOf(type)) {
    const owner = await loaded(apiGet('/approval/owner'))
    if (!owner) return
    keepDraft({
      type,
      limit: DEFAULT_LIMIT,
      readers: [],
      ccs: [],
      nodes: [nodeOf('一级审批', owner)],
    })
    logAudit('新建审批流程', `${name} · 默认一级审批`)
  }
  return show('vFlowDesign', type)
}
