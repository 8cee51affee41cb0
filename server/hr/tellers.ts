/** What the workbench hears of somebody's own requests. */
import type { Reminder } from '../../api/workbench/workbench'
import type { Teller } from '../base/subsystem'
import { ownRecord } from '../org/employees'
import { LEAVES } from './request-records'

export const ownLeaves: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const open = await LEAVES.open(reading)
    // The employee record is read just when some request is open. Without one the list is empty,
    // and the method ends with `undefined` below.
    const me = open.length ? await ownRecord(reading) : undefined
    // A user without an employee record compares against `undefined`, so no request carrying an
    // employee number matches.
    const waiting = open.filter(({ emp }) => emp === me?.no)
    if (!waiting.length) return undefined
    return {
      icon: '📝',
      title: `请假审批中 ${waiting.length} 单`,
      lines: waiting.slice(0, 2).map(({ type, from, days }) => `${type} ${days} 天（${from} 起）`),
      view: 'leave',
      end: '查看进度',
    }
  },
}
