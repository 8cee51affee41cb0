/** The demonstration company's one document: a claim without an invoice that has passed its first node. */
import { act } from '../../../api/approval/documents/engine'
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { dayText, HOUR, timeText } from '../../../api/times'
import type { Caller } from '../../base/caller'
import type { Change } from '../../base/database'
import { departmentId } from '../../org/department-ids'
import { fileDocument } from './door'
import { saveDocument } from './store'

/**
 * Files as the worker and then passes the first node by calling the engine directly, so the
 * notices that carryOut sends don't arise.
 */
export async function demoClaim({ sql }: Change) {
  const [, supervisor, worker] = DEMO_PEOPLE
  const { id: user, name, dept } = worker!
  const deptId = await departmentId(sql, DEMO_COMPANY, dept)
  const change = { sql, session: { company: DEMO_COMPANY, user, name, dept, deptId } as Caller }
  const vals = {
    报销类型: '其他',
    费用发生日期: dayText(-2),
    报销金额: '180',
    收款方式: '现金',
    无票报销: '是',
    无票原因: '对方为个人/小商户，无法开票',
    无票金额: '180',
    无票说明: '临时请个人搬运到货的原料，有微信转账记录',
  }
  const hoursAgo = (hours: number) => timeText(Date.now() - hours * HOUR)
  const filed = await fileDocument(change, { template: 'claim', type: '费用报销', vals }, hoursAgo(6))
  // A new document stands at step 0, which is what `seen` must tell. Deciding 4 hours ago on what
  // was filed 6 hours ago makes a step of 2 hours.
  const passed = act(filed, supervisor!, { do: 'decide', seen: 0, ok: true, op: '情况属实' }, hoursAgo(4))
  // The engine answers a refusal as text. The claim then stays as it was filed.
  if (typeof passed !== 'string') await saveDocument(change, passed)
}
