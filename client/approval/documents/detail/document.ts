/** What the screens of one document share. */
import {
  type ApprovalDocument,
  awaitedAt,
  type DocumentNode,
  nodeStatus,
} from '../../../../api/approval/documents/record'
import { valueText } from '../../../../api/approval/documents/overviews'
import { namesOf } from '../../../../api/approval/flows'
import type { Reply } from '../../../../api/contract'
import { minuteOf, note } from '../../../kit/page'
import { row, rows } from '../../../kit/records'
import { myUser } from '../../../shell/session/user'
import { apiGet } from '../../../shell/requests/rest'
import { backTo } from '../../../shell/routing/routing'
import { statusTag } from '../centre/items'

export const loadDocument = (no: string): Promise<Reply<ApprovalDocument>> =>
  apiGet(`/approval/doc?no=${encodeURIComponent(no)}`)

/** The centre, or the other list in which the user has found the document. */
export const toItsList = () =>
  backTo('返回审批', 'vApprovalCenter', {
    vApprHistory: '返回我提交的审批',
    vCost: '返回费控中心',
    vCustomerDetail: '返回客户详情',
    vMyDocs: '返回我的申请',
    vQuoteList: '返回报价审批',
    vSalary: '返回工资发放',
  })

/** The to-dos, or the other list through which the user works: the next document stands there. */
export const toWaiting = () =>
  backTo('返回待办', 'vTodo', {
    vApprovalCenter: '返回审批',
    vApprovalChat: '返回审批通知',
    vSysNotices: '返回通知',
    vNoticeAll: '返回播报',
  })

export const me = () => myUser().id ?? -1

export const nodeLines = (doc: ApprovalDocument, text: (node: DocumentNode) => string) =>
  rows(
    doc.nodes,
    (node, at) => row({ title: `${at + 1}. ${text(node)}`, end: statusTag(nodeStatus(doc, node)) }),
    '未配置审批节点',
  )

/** The nodes at which the document waits, each with those who have yet to answer. */
export function openNodes({ nodes }: ApprovalDocument) {
  return nodes
    .filter(({ state }) => state === 'open')
    .map((node) => ({ ...node, names: namesOf(awaitedAt(node)) }))
}

/** What the approver reads after a decision. */
export function outcome(doc: ApprovalDocument) {
  const { no, st, by, readers, ccs, log } = doc
  const { node: decided, mentions = [] } = log.findLast(({ kind }) => kind === 'decision')!
  const stops = openNodes(doc).map(({ name, kind, names }) => `${name}（${kind} · ${names}）`)
  const isStillThere = openNodes(doc).some(({ name, agreed }) => name === decided && agreed?.includes(me()))
  const lines = {
    已驳回: ['单据已驳回', no, `已自动通知提交人：${by}`],
    已通过: [
      '审批全部完成，单据已通过',
      no,
      readers.length && `已传阅：${namesOf(readers)}（待确认已阅）`,
      ccs.length && `已抄送：${namesOf(ccs)}`,
    ],
  }[st as string] ?? [`已通过，${isStillThere ? '还需等待' : '流转至'}：${stops.join('、')}`, no]
  return [...lines, mentions.length && `已提醒：${namesOf(mentions)}`].filter(Boolean).join('\n')
}

/** Who reads the document, and who gets a copy. */
export function copiedLines({ readers, ccs }: Pick<ApprovalDocument, 'readers' | 'ccs'>) {
  return [readers.length && `📖 传阅：${namesOf(readers)}`, ccs.length && `📨 抄送：${namesOf(ccs)}`].filter(
    Boolean,
  )
}

/** What approvers have changed in the values, each with who did it and when. */
export const changesOf = ({ valsLog }: Pick<ApprovalDocument, 'valsLog'>) =>
  valsLog.map(({ field, from, to, by, at }) => {
    const [before, after] = [from, to].map((value) => valueText(field, value ?? '') || '—')
    return [`修改「${field}」：${before} → ${after}`, by, minuteOf(at)] as const
  })

export const changeNotes = (doc: ApprovalDocument) =>
  changesOf(doc).map(([change, by, at]) => note(`✎ ${by} ${at} ${change}`))
