/** Whether the filer may change a document that waits, and what of it. */
import { DAY, instantOf } from '../../times'
import type { Field } from '../model'
import { HR_FIELDS, isClaimDocument } from '../templates'
import { stateOf, type StoredDocument } from './record'

/** What the log calls it. */
export const MODIFIED = '修改内容'

/** Fields that hold more than the text that stands in the document. */
const FIXED: readonly Field['t'][] = ['附件', '图片', '位置', '明细', '说明文字']

/** The labels of the values that the filer may change. */
export const modifiableIn = ({ form = [] }: Pick<StoredDocument, 'form'>) =>
  form.filter(({ t }) => !FIXED.includes(t)).map(({ l }) => l)

/** Why the document can't be changed. What a claim or another subsystem's request asks for is also kept elsewhere. */
export function modifyFault(doc: StoredDocument, now: number) {
  const { st, source, template = '', payProof, at, log } = doc
  const { allowModify, modifyDays = 0, modifyTimes = 0 } = doc.rules
  if (!allowModify || source || Object.hasOwn(HR_FIELDS, template) || isClaimDocument(doc))
    return '该类单据提交后不能修改'
  if (!stateOf(st).waits || payProof) return `该单据当前状态不可修改（${payProof ? '已打款' : st}）`
  if (now - instantOf(at) > modifyDays * DAY) return `已超过可修改期限（${modifyDays} 天）`
  if (log.filter(({ node, kind }) => kind === 'resubmission' && node === MODIFIED).length >= modifyTimes)
    return `已达到可修改次数（${modifyTimes} 次）`
  return undefined
}
