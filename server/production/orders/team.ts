/** Who works on a work order, and the end of one that nobody waits for any more. */
import { userOf } from '../../../api/production/floor/crews'
import { PLANNING } from '../../../api/production/duties'
import { isOpen } from '../../../api/production/orders/rules'
import type { WorkOrder } from '../../../api/production/orders/work-orders'
import { after, REPORT_STATES, WORK_ORDER_STATES } from '../../../api/production/states'
import { states } from '../../base/database'
import type { Acting, InCompany } from '../../base/lists'
import { departmentNamed } from '../../org/department-ids'
import { ended } from '../../org/endings'
import { activeMembers, whoSeesTo } from '../../org/people'
import { giveBack } from '../../warehouse/stock/line-store'
import { PROCESS_LOGS } from '../structure/process-logs'
import { LINES } from '../structure/records'
import { completed } from './after-report'
import { keepMoved } from './progress'
import { WORKORDERS } from './records'

/** The user ids of a team: the people of the lines that it runs, and of a department that bears its name. */
export async function membersOfTeam(change: InCompany, team: string) {
  if (!team || team === '—') return []
  const dept = await departmentNamed(change, team)
  const lines = (await LINES.all(change)).filter(
    (line) => line.team === team || (dept && line.deptId === dept),
  )
  const users = new Set(lines.flatMap(({ leader, members }) => [leader, ...members].map(userOf)))
  const depts = new Set([dept, ...lines.map(({ deptId }) => deptId)])
  const people = await activeMembers(change)
  return people.filter(({ id, deptId }) => users.has(id) || (deptId && depts.has(deptId))).map(({ id }) => id)
}

/**
 * Stops what is still being made for a sales order, and tells whoever works on it. What has been made can be received, and
 * what lies at the line for it is free again. With `idle`, only work that hasn't begun is stopped.
 */
export async function stopWorkFor(change: Acting, order: string, { idle }: { idle: boolean }) {
  for (const workOrder of await WORKORDERS.open(change)) {
    if (workOrder.order !== order || (idle && WORK_ORDER_STATES[workOrder.st].begun)) continue
    const { no, ops } = workOrder
    await ended(change, 'workOrder', no, await stopped(change, workOrder))
    await giveBack(change, no)
    const st = after(WORK_ORDER_STATES, workOrder.st, 'ends')
    const kept = await keepMoved(change, { ...workOrder, ops: ops.map(completed), st })
    // What a waiting report tells of can be received once it is confirmed.
    if (kept.inDone && (await isReportWaiting(change, no)))
      await WORKORDERS.put(change, { ...kept, inDone: false })
  }
}

async function isReportWaiting({ sql, session }: InCompany, no: string) {
  const [report] = await sql`select 1 as one from prod_reports
    where company = ${session.company} and wo_no = ${no} and status in ${states(REPORT_STATES, 'waiting')} limit 1`
  return Boolean(report)
}

/** What everybody reads who plans or makes a work order that nobody waits for any more. */
export async function stopped(reading: InCompany, workOrder: WorkOrder) {
  const { no, prod, order } = workOrder
  return {
    title: '⛔ 工单停止生产',
    text: `${no} · ${prod} · 订单 ${order} 不用再做了`,
    kind: '生产' as const,
    record: no,
    people: await whoMakes(reading, workOrder),
  }
}

/** Its planners, its team, and those who have worked on it or still have to. */
async function whoMakes(reading: InCompany, { no, team, ops }: WorkOrder) {
  const owners = ops.filter(isOpen).flatMap(({ ownerId }) => ownerId || [])
  const logs = await PROCESS_LOGS.all(reading, { of: no })
  const workers = logs.flatMap(({ worker = '', by }) => userOf({ id: worker, name: by }) ?? [])
  return [
    ...owners,
    ...workers,
    ...(await membersOfTeam(reading, team)),
    ...(await whoSeesTo(reading, PLANNING)),
  ]
}
