/** The patrols that can be done now. They follow from the plan, and a task is stored once somebody begins it. */
import {
  Answer,
  Located,
  NewPhoto,
  OfTask,
  OldPhoto,
  type PatrolPoint,
  type PatrolTask,
  type TasksApi,
} from '../../../api/equipment/patrols'
import {
  lastDue,
  peopleOf,
  plannedAt,
  plannedTasks,
  pointIdOf,
  tally,
} from '../../../api/equipment/patrols/rules'
import { PATROL_STATES } from '../../../api/equipment/states'
import { groupBy } from '../../../api/groups'
import { Position } from '../../../api/hr/assessments'
import { dayText, timeText } from '../../../api/times'
import type { Reminder } from '../../../api/workbench/workbench'
import { declared } from '../../base/edits'
import { type Endpoints, audit, demand, refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import { firstOf, type Teller, type Waiting } from '../../base/subsystem'
import { activeMembers } from '../../org/people'
import { dropFile, keepFile } from '../../base/files'
import { raiseRectifications } from './findings'
import { CHANGING, isNamed, maySee, PATROL_LOG, PATROL_POINTS, PATROL_TASKS } from './records'

/**
 * Counts what the task holds now, so a deleted photo frees its place.
 */
const MOST_PHOTOS = 50

export const tasks: Endpoints<TasksApi> = {
  'GET /patrol/today': {
    right: 'member',
    async run(reading) {
      // `all` counts every task due, also those the caller may not see; only the list is narrowed
      // to them.
      const all = tasksAt(await PATROL_POINTS.all(reading), await begunTasks(reading))
      return { tasks: all.filter((task) => maySee(task, reading.session)), all: all.length }
    },
  },

  'GET /patrol/task': {
    right: 'member',
    run: (reading) => taskOf(reading, reading.query.id ?? ''),
  },

  'POST /patrol/task/answer': {
    right: 'member',
    body: Answer,
    async run(change, { id, item, r }) {
      const task = await taskToDo(change, id)
      // The check comes before `with`, which throws a RangeError for an index outside the list.
      // The name `n` is taken from the stored item, so the caller can change only the result.
      const { n } = task.items[item] ?? refuse('检查项不存在')
      return PATROL_TASKS.put(change, { ...task, items: task.items.with(item, { n, r }) })
    },
  },

  'POST /patrol/task/photo': {
    right: 'member',
    body: NewPhoto,
    limit: 3_000_000,
    async run(change, { id, data }) {
      const task = await taskToDo(change, id)
      // Checked before `keepFile`, so that a refused photo leaves no file that belongs to no task.
      if (task.photos.length >= MOST_PHOTOS) refuse(`最多 ${MOST_PHOTOS} 张`)
      const photo = await keepFile(change.sql, change.session, { data })
      return PATROL_TASKS.put(change, { ...task, photos: [...task.photos, photo] })
    },
  },

  'POST /patrol/task/photo/del': {
    right: 'member',
    body: OldPhoto,
    async run(change, { id, url }) {
      const task = await taskToDo(change, id)
      // Deleting a photo twice changes nothing the second time. This also keeps `dropFile` below
      // from being given the address of a file that isn't among this task's photos.
      if (!task.photos.includes(url)) return task
      // After a submission the log may show the photo, so its file stays.
      if (PATROL_STATES[task.st].open) await dropFile(change.sql, change.session.company, url)
      return PATROL_TASKS.put(change, { ...task, photos: task.photos.filter((photo) => photo !== url) })
    },
  },

  'POST /patrol/task/locate': {
    right: 'member',
    body: Located,
    async run(change, body) {
      // The time is the server's own; the caller gives only the position.
      const loc = { ...declared(Position, body.loc), at: timeText() }
      return PATROL_TASKS.put(change, { ...(await taskToDo(change, body.id)), loc })
    },
  },

  'POST /patrol/task/submit': {
    right: 'member',
    body: OfTask,
    async run(change, { id }) {
      const task = await taskToDo(change, id)
      const { point, owner, items, photos, loc } = task
      const { ok, bad } = tally(items)
      // The first submission takes a new log number and the task keeps it as `logged`. A later
      // submission writes its entry under the same number, with a new time and name, instead of
      // adding another.
      const logged = task.logged ?? (await PATROL_LOG.newKey(change, Number))
      const stamps = { id: logged, time: timeText(), by: change.session.name }
      await PATROL_LOG.put(change, { ...stamps, point, owner, items, photos, loc })
      await raiseRectifications(change, task)
      await audit(change, '提交巡检', `${point} 正常${ok} 异常${bad}`)
      // One bad item is enough for 异常: 8 good and 2 bad give `done` 10 and 异常, while 10 good give
      // 已完成.
      return PATROL_TASKS.put(change, { ...task, done: ok + bad, st: bad ? '异常' : '已完成', logged })
    },
  },
}

/** A weekly or monthly round is begun on its own day or later, and kept under its own. */
const begunTasks = reckonedFrom(['inspect', 'patrolPoints'], async (reading) => {
  // Reads today and the last due day of each point. The set drops repeated days, as a day read
  // twice would list its tasks twice: if one weekly and one daily point were last due on Monday
  // and today, just these two days are read.
  const due = (await PATROL_POINTS.all(reading)).map((point) => lastDue(dayText(), point))
  const days = [...new Set([dayText(), ...due])]
  return (await Promise.all(days.map((during) => PATROL_TASKS.all(reading, { during })))).flat()
})

/** A task that was begun keeps its checklist and stays when its point is disabled; its people follow the plan. */
function tasksAt(points: readonly PatrolPoint[], begun: readonly PatrolTask[]) {
  // Begun tasks are looked up by point, so those whose point isn't among `points` fall away.
  // `dueFor` relies on this: it passes just its own points with everything that was begun.
  const byPoint = groupBy(begun, ({ pointId }) => pointId)
  const all = points.flatMap((point): PatrolTask[] => {
    // The days read for a weekly point also bring old tasks of daily points. Each point therefore
    // keeps only what was begun since its own last due day.
    const since = lastDue(dayText(), point)
    const tasks = (byPoint.get(point.id) ?? [])
      .filter(({ day }) => day >= since)
      .map((task) => ({ ...task, ...peopleOf(point) }))
    const planned = plannedTasks(point, dayText())
    // A planned task with the id of a begun one is left out, so the stored one with its answers
    // wins.
    return [...tasks, ...planned.filter(({ id }) => !tasks.some((task) => task.id === id))]
  })
  // Earliest first; the point's id settles equal times, so the order stays the same from one
  // reading to the next.
  return all.sort(
    (a, b) => a.day.localeCompare(b.day) || a.time.localeCompare(b.time) || a.pointId - b.pointId,
  )
}

/**
 * The task's id contains the id of its point, which is read first. The stored task is used while
 * it is recent enough, and otherwise the one planned for today. Without a point, or with neither
 * task, it is refused as expired.
 */
async function taskOf(reading: Acting, id: string): Promise<PatrolTask> {
  const point = await PATROL_POINTS.get(reading, pointIdOf(id))
  const begun = await PATROL_TASKS.get(reading, id)
  // What could be done yesterday can still be finished by somebody whose round ran past midnight.
  const isStillOpen = begun && point && begun.day >= lastDue(dayText(-1), point)
  const found = isStillOpen ? begun : point && plannedTasks(point, dayText()).find((task) => task.id === id)
  if (!point || !found) refuse('巡检任务不存在或已过期，请返回列表')
  // The people come from the point before the right is checked, so a change in the plan counts at
  // once, even for a task begun earlier.
  const task = { ...found, ...peopleOf(point) }
  return maySee(task, reading.session) ? task : refuse('您没有被授权执行该巡检任务')
}

/**
 * The endpoints that change a task load it through here. Seeing it isn't enough: a manager who
 * isn't named needs the right to edit as well.
 */
async function taskToDo(change: Acting, id: string) {
  const task = await taskOf(change, id)
  if (!isNamed(task, change.session)) demand(change.session, CHANGING)
  return task
}

async function dueFor(reading: Acting) {
  const { session } = reading
  // The members are read only for the owner. For others the set stays empty, which does no harm,
  // because `isLeft` asks for the owner first.
  const present = new Set(session.owner ? (await activeMembers(reading)).map(({ id }) => id) : [])
  // The company's owner stands in where all who were named have left.
  const isLeft = ({ ownerId, users }: PatrolPoint) =>
    session.owner && ![ownerId, ...users].some((id) => present.has(id))
  // Goes by who is named and not by `maySee`, so managers aren't reminded of everybody's rounds.
  const points = (await PATROL_POINTS.all(reading)).filter(
    (point) => isNamed(point, session) || isLeft(point),
  )
  if (!points.length) return []
  return tasksAt(points, await begunTasks(reading)).filter((task) => PATROL_STATES[task.st].open)
}

export const patrolsToDo: Waiting<'patrol'> = {
  type: 'patrol',
  icon: '🧭',
  name: '待我巡检',
  title: '由你巡检、还没有完成的点位',
  sub: '有点位等你巡检',
  right: 'member',
  reminded: true,
  // Shares `dueFor` with the reminder below, so the list and the reminder count the same tasks.
  find: async (reading, most) =>
    firstOf(await dueFor(reading), most, (task) => {
      const { id, point } = task
      return { id, point, time: plannedAt(task) }
    }),
}

export const duePatrols: Teller<Reminder> = {
  right: 'member',
  async tell(reading) {
    const due = await dueFor(reading)
    const lines = [`${due.length} 项 · 按可用人员授权`]
    // With nothing due there is no reminder at all, rather than one of 0 items.
    return due.length ? { icon: '🧭', title: '待我巡检', lines, view: 'vInspect' } : undefined
  },
}
