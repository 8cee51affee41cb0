/** A document's log in the words that the trace, its export and the certificate share. */
import type { ApprovalDocument, LogEntry } from '../../../../api/approval/documents/record'
import { namesOf } from '../../../../api/approval/flows'
import { say } from '../../../kit/dialogs'
import { saveCsv } from '../../../kit/files'
import { minuteOf } from '../../../kit/page'

/** A transfer or an added signer isn't called 通过: the person whom its entry names has decided nothing yet. */
export function resultOf({ kind, node, ok }: LogEntry) {
  if (kind === 'decision' || kind === 'auto') return ok ? '通过' : '驳回'
  return kind === 'designation' ? '指定' : node
}

export const LOG_HEADINGS = ['序号', '审批节点', '审批人', '结果', '审批意见', '时间', '耗时(h)']

export function logCells(entry: LogEntry, at: number) {
  return [at + 1, entry.node, entry.user, resultOf(entry), entry.op, minuteOf(entry.at), entry.hours ?? '']
}

export function exportTrace({ no, log }: ApprovalDocument) {
  const name = `${no}_审批流水.csv`
  const lines = log.map((entry, at) => [...logCells(entry, at), namesOf(entry.mentions ?? [])])
  const none = ['—', '暂无审批记录', '', '', '', '', '', '']
  saveCsv(name, [[...LOG_HEADINGS, '@提醒'], ...(log.length ? lines : [none])])
  return say(`已导出 Excel（CSV）\n${name}`)
}
