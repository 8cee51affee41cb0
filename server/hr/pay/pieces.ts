/** The one place where pay meets production. */
import { sum } from '../../../api/money'
import { bareName } from '../../../api/names'
import type { Employee } from '../../../api/org/people'
import type { InCompany } from '../../base/lists'
import { onlyOneNamed } from '../../org/people'
import { PROC_LOGS } from '../../production/structure/process-logs'

/**
 * The pieces of the month's process reports, by employee number. A report names its worker; among namesakes it goes to
 * the one who sent it, and otherwise to nobody.
 */
export async function piecesOf(at: InCompany, month: string, employees: Employee[]) {
  const byName = new Map<string, Employee[]>()
  for (const each of employees) byName.set(bareName(each.name), [...(byName.get(bareName(each.name)) ?? []), each])
  const pieces = new Map<string, number>()
  for (const { by, filedBy, qty } of await PROC_LOGS.all(at, { during: month })) {
    const named = byName.get(bareName(by)) ?? []
    const worker = onlyOneNamed(named, by) ?? named.find(({ userId }) => userId === filedBy)
    if (worker) pieces.set(worker.no, sum([pieces.get(worker.no) ?? 0, qty]))
  }
  return pieces
}
