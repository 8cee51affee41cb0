/** When a point is patrolled, and what a checklist adds up to. */
import { clockText, dayText, instantOf, shortDay } from '../../times'
import type { CheckItem, PatrolPoint, PatrolTask } from '.'
import { narrow } from '../../narrow'

export const USUAL_FREQUENCY = '每日 1 次'

const MOST_ROUNDS = 24
/** A month, in days. */
const LONGEST_PERIOD = 31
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
  for (let ago = 0; ago < LONGEST_PERIOD; ago++) {
    const day = dayText(-ago, instantOf(today))
    if (roundsOn(day, rhythm).length) return day
  }
  return today
}

/** When a task is planned, with the day where that isn't today. */
export const plannedAt = ({ day, time }: Pick<PatrolTask, 'day' | 'time'>) =>
  day === dayText() ? time : `${shortDay(day)} ${time}`

/**
 * The planned times of a point on a day. "每日 N 次" spreads its rounds over ten hours from 09:00; "每周 N 次" and
 * "每月 N 次" spread theirs over the week from Monday and the month from its first day. Any other text is once a day.
 */
export function roundsOn(day: string, { freq, hour = 9 }: Rhythm) {
  const text = narrow(freq).replace(/\s/g, '').replace('两', '二')
  const [, period, typed = '1'] = /^每(日|天|周|月)(?:(\d{1,3}|[一二三四五六七八九十])次)?$/.exec(text) ?? []
  const times = Number(typed) || NUMERALS.indexOf(typed) + 1
  const [passed, days] = placeIn(period, day)
  const dueWithin = (first: number) => Math.ceil((first * times) / days)
  const rounds = Math.min(dueWithin(passed + 1) - dueWithin(passed), MOST_ROUNDS)
  return Array.from({ length: rounds }, (_, round) => clockText(hour * 60 + (round * 600) / rounds))
}

/** How many days of the period have passed before this one, and how many it has. */
function placeIn(period: string | undefined, day: string): [passed: number, days: number] {
  const date = new Date(day)
  if (period === '周') return [(date.getUTCDay() + 6) % 7, 7]
  if (period !== '月') return [0, 1]
  return [
    date.getUTCDate() - 1,
    new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate(),
  ]
}

/** Items without a result count in neither. */
export function tally(items: readonly CheckItem[]) {
  const found = (result: CheckItem['r']) => items.filter(({ r }) => r === result).length
  return { ok: found('正常'), bad: found('异常') }
}
