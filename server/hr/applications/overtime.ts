/**
 * What somebody has: days of leave, and hours of overtime. Approved overtime is paid or exchanged for days off, never
 * both. An exchange takes the hours of the oldest months whose payslips don't pay them, once they are paid or somebody has typed their 加班费.
 */
import { stateOf } from '../../../api/approval/documents/record'
import { HOURS_A_DAY } from '../../../api/hr/choices'
import type { Balance } from '../../../api/hr/requests'
import { sum } from '../../../api/money'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { DEMO_CREDIT } from '../demo'
import { isPaid, keptSlips } from '../pay/kept'
import { EXCHANGES, OVERTIME, quotaOf } from './request-records'

export async function balanceOf(reading: InCompany, emp: string, year?: string): Promise<Balance> {
  const left = await hoursToExchange(reading, emp)
  return { quota: await quotaOf(reading, emp, year), credit: Math.max(0, sum([...left.values()])) }
}

/** Answers a function that tells how many of the month's hours an employee is paid for. */
export async function hoursToPay(reading: InCompany, month: string) {
  const hours = new Map<string, number>()
  const add = (emp: string, more: number) => hours.set(emp, sum([hours.get(emp) ?? 0, more]))
  for (const { emp, st, hours } of await OVERTIME.all(reading, { during: month }))
    if (stateOf(st).passed) add(emp, hours)
  for (const { emp, hours = {} } of await EXCHANGES.all(reading)) add(emp, -(hours[month] ?? 0))
  return (emp: string) => Math.max(0, hours.get(emp) ?? 0)
}

/** The hours that an employee can still exchange, by month, the oldest first. */
export async function hoursToExchange(reading: InCompany, emp: string) {
  const left = await hoursNotExchanged(reading, emp)
  for (const slip of await keptSlips(reading, { from: '', no: emp })) {
    const { month, otH } = slip
    const { ot } = isPaid(slip) ? slip : slip.typed
    const hours = left.get(month)
    if (hours && ot) left.set(month, otH === undefined ? 0 : sum([hours, -otH]))
    if (isPaid(slip))
      for (const late of slip.late ?? []) left.set(late.month, sum([left.get(late.month) ?? 0, -late.otH]))
  }
  return left
}

async function hoursNotExchanged(reading: InCompany, emp: string) {
  const left = new Map<string, number>()
  const add = (month: string, more: number) => left.set(month, sum([left.get(month) ?? 0, more]))
  if (isDemoCompany(reading)) add('', DEMO_CREDIT)
  const passed = (await OVERTIME.all(reading, { of: emp })).filter(({ st }) => stateOf(st).passed)
  for (const { date, hours } of passed) add(date.slice(0, 7), hours)
  for (const { hours = {} } of await EXCHANGES.all(reading, { of: emp }))
    for (const [month, exchanged] of Object.entries(hours)) add(month, -exchanged)
  return new Map([...left].sort(([one], [other]) => one.localeCompare(other)))
}

/** From which months so many days are taken. */
export function takenFrom(left: Map<string, number>, days: number) {
  let wanted = days * HOURS_A_DAY
  const taken: Record<string, number> = {}
  for (const [month, hours] of left) {
    const part = Math.min(wanted, hours)
    if (part <= 0) continue
    taken[month] = part
    wanted = sum([wanted, -part])
  }
  return taken
}
