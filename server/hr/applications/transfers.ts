/** Transfers that were agreed to, until the employee's record says so. */
import type { RequestsApi, Transfer } from '../../../api/hr/requests'
import { inScope } from '../../../api/org/employee-rules'
import { ByNumber } from '../../../api/schemas'
import { audit, type Endpoints, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { firstOf, type Waiting } from '../../base/subsystem'
import { employeeByNo, scopeOf } from '../../org/employees'
import { TRANSFERS } from './request-records'
import { EDIT } from '../staff'

/** The department in "印刷车间 · 副机长". */
export const deptIn = (place: string) => place.split(' · ')[0]!

export const waitingTransfers: Waiting<'move'> = {
  type: 'move',
  icon: '🔄',
  name: '调岗待更新档案',
  title: '调岗已批准，请在员工档案里修改部门和岗位',
  sub: '有调岗待更新档案',
  right: EDIT,
  async find(reading, most) {
    const agreed = (await TRANSFERS.open(reading)).filter(({ toDo }) => toDo)
    // The caller's scope and the employees are looked up only if something is waiting.
    const mine = agreed.length ? await keptBy(reading, agreed) : []
    return firstOf(mine, most, ({ no, name, from, to, date }) => ({ no, name, from, to, date }))
  },
}

/** Only whoever keeps everybody's records moves people to another department. */
async function keptBy(reading: Acting, agreed: readonly Transfer[]) {
  const scope = await scopeOf(reading)
  if (scope.all) return agreed
  const mine = []
  for (const transfer of agreed) {
    const employee = await employeeByNo(reading, transfer.emp)
    // Without the whole company in scope, a caller gets just the changes of position inside a
    // department: a move to "印刷车间 · 副机长" is listed if the employee is in 印刷车间 already and in the
    // caller's scope.
    if (employee && inScope(scope, employee) && deptIn(transfer.to) === employee.dept) mine.push(transfer)
  }
  return mine
}

export const transfers: Endpoints<Pick<RequestsApi, 'POST /hr/transfer/done'>> = {
  'POST /hr/transfer/done': {
    right: EDIT,
    body: ByNumber,
    async run(change, { no }) {
      const transfer = await TRANSFERS.get(change, no)
      // One answer for a number that doesn't exist, a transfer not agreed to and one already done.
      if (!transfer?.toDo) return refuse('该调岗已处理')
      await settle(change, transfer)
      await audit(change, '调岗已办理', `${transfer.no} ${transfer.name}`)
    },
  },
}

/**
 * Without the mark, an agreed transfer is no longer open, but its row stays in the list.
 */
const settle = (change: Acting, transfer: Transfer) => TRANSFERS.put(change, { ...transfer, toDo: undefined })

/**
 * Closes every agreed transfer of one employee together. Those still awaiting a decision have no
 * mark and are left alone.
 */
export async function settleThoseOf(change: Acting, { no }: { no: string }) {
  for (const transfer of await TRANSFERS.open(change))
    if (transfer.toDo && transfer.emp === no) await settle(change, transfer)
}
