/** The one place where pay meets production. */
import { sum } from '../../../api/money'
import type { Employee } from '../../../api/org/people'
import { lastDayOf } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { workerId } from '../../production/floor/steps'
import { PROC_LOGS } from '../../production/structure/process-logs'

/** The pieces that each employee reported in the month, by employee number. */
export async function piecesOf(at: InCompany, month: string, employees: Employee[]) {
  const pieces = new Map<string, number>()
  const add = (worker: Employee | undefined, qty: number) =>
    worker && pieces.set(worker.no, sum([pieces.get(worker.no) ?? 0, qty]))

  const byId = new Map(employees.map((each) => [`e${each.no}`, each]))
  for (const each of employees) if (each.userId) byId.set(workerId(each.userId), each)
  for (const { worker = '', qty } of await PROC_LOGS.all(at, { during: month })) add(byId.get(worker), qty)

  // Reports on work orders aren't in that log. Their good pieces count once a supervisor has confirmed them.
  const confirmed = await at.sql<{ user_id: number; qty: number }>`
    select user_id, sum(good_qty) as qty from prod_reports
    where company = ${at.session.company} and wd >= ${`${month}-01`} and wd <= ${lastDayOf(month)} and status = '已确认'
    group by user_id`
  const byUser = new Map(employees.map((each) => [each.userId, each]))
  for (const { user_id, qty } of confirmed) add(byUser.get(user_id), qty)
  return pieces
}
