/** What the to-do board and the workbench show of human resources. */
import { EDIT } from './staff'
import { dayText, daysBetween, instantOf } from '../../api/times'
import { contractOf, ENDS_SOON, inScope, isWorking, TRIAL_DAYS } from '../../api/org/employee-rules'
import type { Reminder } from '../../api/workbench/workbench'
import { type Teller, firstOf, type Waiting } from '../base/subsystem'
import { contractsEndingBy, employeesOf, ownRecord, scopeOf } from '../org/employees'
import { LEAVES, ARCHIVES } from './applications/request-records'

export const ownLeaves: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const open = await LEAVES.open(reading)
    const me = open.length ? await ownRecord(reading) : undefined
    // `emp` holds an employee number, not a user id, hence the detour through the user's own
    // record.
    const waiting = open.filter(({ emp }) => emp === me?.no)
    if (!waiting.length) return undefined
    // The title counts all of the user's open requests, while the lines show two at most.
    return {
      icon: '📝',
      title: `请假审批中 ${waiting.length} 单`,
      lines: waiting.slice(0, 2).map(({ type, from, days }) => `${type} ${days} 天（${from} 起）`),
      view: 'vLeave',
      end: '查看进度',
    }
  },
}

export const endingContracts: Waiting<'labour'> = {
  type: 'labour',
  icon: '📄',
  name: '劳动合同到期',
  title: '劳动合同 30 天内到期或已过期，请续签并在员工档案里更新',
  sub: '有劳动合同快到期或已过期',
  right: EDIT,
  async find(reading, most) {
    const scope = await scopeOf(reading)
    // The query has a last day but no first one, so contracts that have already run out are found
    // too.
    const ending = await contractsEndingBy(reading, dayText(ENDS_SOON))
    // The scope is applied before the cut to `most`. The other way round, employees outside the
    // scope could use up the places.
    return firstOf(
      ending.filter((employee) => inScope(scope, employee)),
      most,
      ({ no: emp, name, dept, ce: due = '' }) => ({ emp, name, dept, due }),
    )
  },
}

/** So long before a trial ends, somebody should decide whether the employee stays. */
const TO_DECIDE = 14

/** A trial ends when the contract's state says so, or it has lasted too long. */
export const endingTrials: Teller<Reminder> = {
  right: EDIT,
  // An employee is listed when three things hold together: at most 14 days of the trial are left
  // or it is over, the employee works within the user's scope, and the contract's state still says
  // trial. Someone without a joining date is left out, as no end can be reckoned.
  async tell(reading) {
    const scope = await scopeOf(reading)
    const ending = (await employeesOf(reading.sql, reading.session.company)).flatMap((employee) => {
      const { name, dept, cst, join = '' } = employee
      const isOver = join && daysBetween(join, dayText()) >= TRIAL_DAYS - TO_DECIDE
      const isTheirs = isWorking(employee) && inScope(scope, employee)
      return isOver && isTheirs && contractOf(cst).onTrial
        ? `${name}（${dept}）${dayText(TRIAL_DAYS, instantOf(join))} 期满`
        : []
    })
    if (!ending.length) return undefined
    const title = `${ending.length} 人试用期将满或已满，转正后请把合同状态改为「生效」`
    // Three employees are named at most, while the title counts them all.
    return { icon: '🧑‍🏭', title, lines: ending.slice(0, 3), view: 'vHr' }
  },
}

export const lentFilesDue: Waiting<'lent'> = {
  type: 'lent',
  icon: '🗂',
  name: '档案待归还',
  title: '到了预计归还日、还没有归还的纸质档案',
  sub: '有调出的档案到期未还',
  right: EDIT,
  async find(reading, most) {
    // Days are compared as text, so both must be written alike, year first. A file due today is
    // already listed, and one without a return day never is.
    const due = (await ARCHIVES.all(reading)).filter(
      ({ st, due }) => st === '调出中' && due && due <= dayText(),
    )
    return firstOf(due, most, ({ no, name, file, due = '' }) => ({ no, name, file, due }))
  },
}
