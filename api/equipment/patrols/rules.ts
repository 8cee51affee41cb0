/** When a point is patrolled, and what a checklist adds up to. */
import { clockText, dayText, instantOf, shortDay } from '../../times'
import type { CheckItem, PatrolPoint, PatrolTask } from '.'
import { narrow } from '../../narrow'

export const USUAL_FREQUENCY = '每日 1 次'

const MOST_ROUNDS = 24
const NUMERALS = '一二三四五六七八九十'

type Rhythm = Pick<PatrolPoint, 'freq' | 'hour'>

/** A point's tasks that can be done on a day, before anybody has begun them. */
export function plannedTasks(plan: PatrolPoint, today: string): PatrolTask[] {
  const { id, point, area, checks, on } = plan
  const day = lastDue(today, plan)
  return (on ? roundsOn(day, plan) : []).map((time, round) => ({
    id: `${day}_${id}_${round + 1}`,
    day,
    pointId: id,
    point,
    area,
    ...peopleOf(plan),
    time,
    st: '待巡检',
    done: 0,
    items: checks.map((n) => ({ n, r: '' })),
    photos: [],
  }))
}

export const pointIdOf = (taskId: string) => taskId.split('_')[1] ?? ''

export const peopleOf = ({ owner, ownerId, users }: PatrolPoint) => ({ owner, ownerId, users })

/** The last day, up to this one, on which rounds fell due. They can be done until the next ones are due. */
export function lastDue(today: string, rhythm: Rhythm) {
  const { passed, days, times } = periodAround(today, rhythm)
  const due = dueAfter(passed + 1, { days, times })
  return due ? dayText(Math.floor(((due - 1) * days) / times) - passed, instantOf(today)) : today
}

/** When a task is planned, with the day where that isn't today. */
export const plannedAt = ({ day, time }: Pick<PatrolTask, 'day' | 'time'>) =>
  day === dayText() ? time : `${shortDay(day)} ${time}`

/** The planned times of a point on a day, spread over ten hours from 09:00. */
export function roundsOn(day: string, { freq, hour = 9 }: Rhythm) {
  const { passed, ...rhythm } = periodAround(day, { freq })
  const rounds = Math.min(dueAfter(passed + 1, rhythm) - dueAfter(passed, rhythm), MOST_ROUNDS)
  return Array.from({ length: rounds }, (_, round) => clockText(hour * 60 + (round * 600) / rounds))
}

/** How many of a period's rounds are due in its first days. */
const dueAfter = (passed: number, { times, days }: { times: number; days: number }) =>
  Math.ceil((passed * times) / days)

/**
 * The day, the week from Monday or the month of which "每日 N 次", "每周 N 次" or "每月 N 次" speaks: how many of its days have
 * passed before this one, how many it has, and how many rounds. Any other text is once a day.
 */
function periodAround(day: string, { freq }: Rhythm) {
  const text = narrow(freq).replace(/\s/g, '').replace('两', '二')
  const [, period, typed = '1'] = /^每(日|天|周|月)(?:(\d{1,3}|[一二三四五六七八九十])次)?$/.exec(text) ?? []
  const times = Number(typed) || NUMERALS.indexOf(typed) + 1
  const date = new Date(day)
  if (period === '周') return { times, passed: (date.getUTCDay() + 6) % 7, days: 7 }
  if (period !== '月') return { times, passed: 0, days: 1 }
  const last = new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0))
  return { times, passed: date.getUTCDate() - 1, days: last.getUTCDate() }
}

/** Items without a result count in neither. */
export function tally(items: readonly CheckItem[]) {
  const found = (result: CheckItem['r']) => items.filter(({ r }) => r === result).length
  return { ok: found('正常'), bad: found('异常') }
}
