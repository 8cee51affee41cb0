/**
 * Logs what happens on the device alone, such as an export. The company's log marks these entries as reported by a
 * device. What a request does is logged by its endpoint, with `audit`.
 */
import type { AuditEntry } from '../../../api/org/audit-log'
import { todayHM, ymd, ymdHM } from '../../kit/dates'
import { myName, myUser, BRAND } from './user'
import { firstRows, onReload, refill } from '../storage/lists'
import { outbox } from '../storage/outbox'
import { postWithKey } from '../requests/rest'

/** What this page has logged, newest first, each with the user id of who did it. */
export const AUDIT_LOG: (AuditEntry & { user?: number })[] = []

const unsent = outbox<AuditEntry>((entries, key) => postWithKey(key, '/audit/add', { entries }), {
  most: 500,
  key: 'ly_unsent_audit',
})

export function logAudit(action: string, detail: string) {
  const entry = {
    at: todayHM(),
    by: myName(),
    action: action.slice(0, 100),
    detail: detail.slice(0, 2000),
  }
  AUDIT_LOG.unshift({ ...entry, user: myUser().id })
  // Written like the back end's time, so that the log shows the device's only where the two differ.
  unsent.add({ ...entry, at: ymdHM(new Date()) })
}

/** Sends the entries that wait. Call it before signing out: afterwards they can't be sent. */
export const sendAudit = unsent.flush

const demo = (): AuditEntry[] =>
  [
    ['审批流程', '「采购」增加财务复核节点'],
    ['审批流程', '「报销」金额超过 5000 元时由总经理审批'],
    ['审批流程', '「请假」审批人改为部门主管'],
  ].map(([action, detail], at) => ({
    at: `${ymd(new Date(Date.now() - (at + 1) * 86_400_000))} 0${9 - at}:30`,
    by: BRAND,
    action: action!,
    detail: detail!,
  }))

const begin = () => refill(AUDIT_LOG, firstRows({ demo }))
begin()
onReload(begin)
