/** What falls due on a day with whoever keeps the records: labour contracts, and files that were lent. */
import { ENDS_SOON, inScope } from '../../api/org/employee-rules'
import { dayText } from '../../api/times'
import { firstOf, type Waiting } from '../base/subsystem'
import { contractsEndingBy, scopeOf } from '../org/employees'
import { ARCHIVES } from './request-records'
import { EDIT } from './staff'

export const endingContracts: Waiting<'labour'> = {
  type: 'labour',
  icon: '📄',
  name: '劳动合同到期',
  title: '劳动合同 30 天内到期或已过期，请续签并在员工档案里更新',
  sub: '有劳动合同快到期或已过期',
  right: EDIT,
  async find(reading, most) {
    const scope = await scopeOf(reading)
    const ending = await contractsEndingBy(reading, dayText(ENDS_SOON))
    // Scope is applied before firstOf gets the rows, so contracts outside the reader's scope can't
    // take up places among the `most` that are asked for.
    return firstOf(
      ending.filter((employee) => inScope(scope, employee)),
      most,
      ({ no: emp, name, dept, ce: due = '' }) => ({ emp, name, dept, due }),
    )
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
    // Days are compared as text, which works because year, month and day stand in that order. The
    // check for a missing `due` is needed: an empty string sorts before each day and would count
    // as overdue. A file due today is included.
    const due = (await ARCHIVES.all(reading)).filter(
      ({ st, due }) => st === '调出中' && due && due <= dayText(),
    )
    return firstOf(due, most, ({ no, name, file, due = '' }) => ({ no, name, file, due }))
  },
}
