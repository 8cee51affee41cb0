/** The rules of employee records that both sides apply. */
import type { ContractState } from '../hr/choices'
import type { Shift } from '../hr/roster'
import { dayText, daysBetween, instantOf, isDay, isWorkDay } from '../times'

/** Whose records somebody may see in full. */
export interface Scope {
  /** Their own employee number; empty while they have no record. */
  no: string
  all: boolean
  /** The id of the department whose records they keep, if they keep any. */
  dept?: number
  isHead?: boolean
  /** The ids of the departments below the one that they head. */
  below?: readonly number[]
}

/** Whether they keep this person's records. A worker's own record is theirs to see, but not theirs to keep. */
export const inScope = (
  { all, dept, below = [] }: Pick<Scope, 'all' | 'dept' | 'below'>,
  { deptId = 0 }: { deptId?: number },
) => all || deptId === dept || below.includes(deptId)

/** "E" and one more than the highest number in use. */
export function nextEmpNo(employees: readonly { no: string }[]) {
  const highest = employees.reduce((most, { no }) => Math.max(most, Number.parseInt(no.slice(1), 10) || 0), 0)
  return `E${String(highest + 1).padStart(3, '0')}`
}

/** Whoever has no state works here. */
const EMPLOYEE_STATES = { 在职: { works: true }, 离职: { works: false } }
export type EmployeeState = keyof typeof EMPLOYEE_STATES
export const EMPLOYEE_STATUSES = Object.keys(EMPLOYEE_STATES) as EmployeeState[]
export const isWorking = ({ st = '在职' }: { st?: EmployeeState }) =>
  // Older records may hold other texts.
  EMPLOYEE_STATES[st]?.works ?? true

/** When somebody belonged to the company. */
export interface Stay {
  join?: string
  /** The day on which the record was made for an account, while nobody has entered when the person started. */
  enrolled?: string
  /** The last day of who has left. */
  left?: string
  /** The times between leaving and coming back. */
  away?: { left: string; back: string }[]
}

/** A date that is missing, or is none, sets no limit. */
export function isEmployed({ join = '', left = '', away = [] }: Stay, day: string) {
  const isBefore = day < join && isDay(join)
  const isAfter = left !== '' && day > left && isDay(left)
  return !isBefore && !isAfter && !away.some((gap) => day > gap.left && day < gap.back)
}

/** The roster decides whether somebody is to come. Without an entry, they are from Monday to Friday. */
export const isShiftDay = (day: string, shift?: Pick<Shift, 'cls'>) =>
  shift ? shift.cls !== '休息' : isWorkDay(day)

/** Whether somebody worked here on a day of the month, also if they have left since. */
export function workedIn(employee: Stay & { st?: EmployeeState }, month: string) {
  const { enrolled = '', left = '', away = [] } = employee
  const join = employee.join || enrolled
  const isHere = isWorking(employee) || left.slice(0, 7) >= month
  const isAway = away.some((gap) => gap.left.slice(0, 7) < month && month < gap.back.slice(0, 7))
  return isHere && !isAway && !(join.slice(0, 7) > month && instantOf(join))
}

interface Contract {
  onTrial?: true
  endsSoon?: true
  ended?: true
  colour: 'green' | 'amber' | 'red'
}

const CONTRACTS = {
  试用: { onTrial: true, colour: 'red' },
  生效: { colour: 'green' },
  '30天内到期': { endsSoon: true, colour: 'amber' },
  已过期: { ended: true, colour: 'red' },
} satisfies Record<ContractState, Contract>
/** What a contract's state means. Older records may hold others. */
export const contractOf = (cst = ''): Contract =>
  Object.hasOwn(CONTRACTS, cst) ? CONTRACTS[cst as ContractState] : { colour: 'red' }

export const ENDS_SOON = 30

/** No trial may last longer than half a year. */
export const TRIAL_DAYS = 183

/**
 * A labour contract ends with its date, whatever state was entered. Without a state it is in force, and where the
 * record names no contract at all, none is claimed.
 */
export function contractState({
  cst = '',
  cno,
  cs,
  ce = '',
}: Partial<Record<'cst' | 'cno' | 'cs' | 'ce', string>>) {
  const daysLeft = daysBetween(dayText(), ce)
  if (daysLeft < 0) return '已过期'
  if (daysLeft <= ENDS_SOON) return '30天内到期'
  const { ended, endsSoon } = contractOf(cst)
  const isRenewed = daysLeft > ENDS_SOON && (ended || endsSoon)
  return (!isRenewed && cst) || (cno || cs || ce ? '生效' : '未登记')
}
