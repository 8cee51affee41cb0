/** Who works at a step: the places that it has, the hours, and whose an operation is. */
import { round } from '../../money'
import { bareName } from '../../names'
import { HOUR, instantOf } from '../../times'
import type { Operation } from '../orders/work-orders'
import { OPERATION_STATES } from '../states'
import type { RoutingStep } from '../structure/routings'
import type { Duty } from './shifts'
import type { Worker } from './steps'

/** What a worker confirms before every check-in. */
export const START_CHECKS = [
  '设备状态正常，无异常报警',
  '安全防护到位（护罩/急停/光栅）',
  '作业区域整洁，通道畅通',
  '消防器材就位，无隐患',
  '工艺文件/作业指导书在手边',
]

/** The user id of a member; nothing for an employee without an account. */
export const userOf = ({ id }: Worker) => (/^u[1-9]\d{0,14}$/.test(id) ? Number(id.slice(1)) : undefined)

/** How many people may work full-time at the step. */
export function mostWorkers({ maxWorkers, labor }: Pick<RoutingStep, 'maxWorkers' | 'labor'>) {
  return [maxWorkers, labor?.n ?? 0].find((limit) => limit > 0) ?? 1
}

/** How the step's places are taken by those who are on duty there. */
export function crewOf(step: Pick<RoutingStep, 'maxWorkers' | 'labor'>, duties: readonly Duty[]) {
  const fullTime = duties.filter(({ mode }) => mode === '专职')
  const [taken, limit] = [fullTime.length, mostWorkers(step)]
  const names = fullTime.map(({ name }) => name).join('、')
  return { taken, limit, names, partTime: duties.length - taken, isFull: taken >= limit }
}

export const inCheckInOrder = <Each extends Duty>(duties: readonly Each[]) =>
  duties.toSorted((a, b) => a.ts - b.ts)

/** The hours between two whole time texts. */
export function hoursBetween(from: string, to: string) {
  return round(Math.max(0, instantOf(to) - instantOf(from)) / HOUR)
}

type User = { id?: number; name: string }

/** Whether the operation is unfinished and this user is responsible for it. */
export const isOpenFor = (op: Operation, user: User) =>
  OPERATION_STATES[op.st].open === true && isOwner(op, user)

export function isOwner({ owner, ownerId }: Operation, user: User) {
  return ownerId ? ownerId === user.id : bareName(owner) !== '' && bareName(owner) === bareName(user.name)
}
