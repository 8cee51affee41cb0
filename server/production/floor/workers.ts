/** The people who work on the shop floor: members of the company, and employees without an account. */
import { bareName } from '../../../api/names'
import { likeliest, toldApart } from '../../../api/namesakes'
import { isWorking } from '../../../api/org/employee-rules'
import { userOf } from '../../../api/production/floor/crews'
import type { Reporter, Worker, WorkerChoice } from '../../../api/production/floor/steps'
import { dayText } from '../../../api/times'
import type { InCompany } from '../../base/lists'
import { theOneNamed } from '../../base/references'
import { refuse } from '../../base/refusal'
import type { Leaver } from '../../org/duties'
import { employeesOf } from '../../org/employees'
import { activeMembers, memberById } from '../../org/people'

export const workerId = (user: number) => `u${user}`

/** The members, then the employees without an account who haven't left. */
export async function workersOf(reading: InCompany): Promise<WorkerChoice[]> {
  const [employees, members] = await Promise.all([
    employeesOf(reading.sql, reading.session.company),
    activeMembers(reading),
  ])
  const records = new Map(employees.map((each) => [each.userId, each]))
  const people = [
    ...members.map(({ id, name, dept }) => {
      const { no, ph } = records.get(id) ?? {}
      return { id: workerId(id), no, name, dept, ph }
    }),
    ...employees
      .filter((each) => !each.userId && isWorking(each))
      .map(({ no, name, dept, ph }) => ({ id: `e${no}`, no, name, dept, ph })),
  ].map((person) => ({ ...person, name: bareName(person.name) || person.name }))
  const labels = toldApart(
    people,
    ({ name }) => name,
    ({ dept }) => dept,
    ({ ph, no }) => (ph ? `尾号 ${ph.slice(-4)}` : no),
  )
  return people.map((person) => ({ id: person.id, name: person.name, label: labels.get(person)! }))
}

/** For so many days after somebody has left, their last work can be entered. */
const LAST_WORK = 92

/** Those who have left lately. */
export async function leaversOf(reading: InCompany): Promise<WorkerChoice[]> {
  const since = dayText(-LAST_WORK)
  return (await employeesOf(reading.sql, reading.session.company)).flatMap((each) => {
    const { no, userId, name, left = '' } = each
    if (isWorking(each) || left < since) return []
    return { id: userId ? workerId(userId) : `e${no}`, name, left, label: `${name}（已离职）` }
  })
}

export async function workerOf(reading: InCompany, id: string, missing = '请选择报工人'): Promise<Worker> {
  // Most workers are members, and a member is found without reading every employee.
  const user = userOf({ id, name: '' })
  const member = user && (await memberById(reading, user))
  if (member) return { id, name: bareName(member.name) || member.name }
  const found = (await workersOf(reading)).find((worker) => worker.id === id) ?? refuse(missing)
  return { id, name: found.name }
}

/** Stands in a record where nobody was named. */
export const NO_WORKER: Worker = { id: '', name: '—' }

/** Whom a form means: nobody where no name was typed. Nobody would be paid under a name that no worker bears. */
export async function workerMeant(reading: InCompany, { id, name }: Worker): Promise<Worker | undefined> {
  if (id) return workerOf(reading, id, `${name || '所选人员'} 已不在本企业，请重新选择`)
  const typed = bareName(name)
  if (!typed || typed === NO_WORKER.name) return undefined
  const workers = await workersOf(reading)
  const worker = theOneNamed(workers, typed, '位同事')
  if (worker) return { id: worker.id, name: worker.name }
  const alike = likeliest(workers, typed).map((each) => `「${each.label}」`)
  return refuse(`没有叫「${typed}」的同事，${alike.length ? `是不是${alike.join('、')}？` : '请核对姓名'}`)
}

/** Whose work a report means: also somebody's who has left since. */
export async function reporterMeant(reading: InCompany, worker: Worker): Promise<Reporter | undefined> {
  const isMeant = ({ id, name }: Worker) => (worker.id ? id === worker.id : name === bareName(worker.name))
  // Most workers are members, and a member is found without reading every employee.
  const isMember = Boolean(await memberById(reading, userOf(worker) ?? 0))
  if (isMember || (await workersOf(reading)).some(isMeant)) return workerMeant(reading, worker)
  const [leaver, another] = (await leaversOf(reading)).filter(isMeant)
  return leaver && !another
    ? { id: leaver.id, name: leaver.name, left: leaver.left }
    : workerMeant(reading, worker)
}

/** As `workerMeant`, each once. Those whom the record named `before` stay, also when they have left. */
export async function workersMeant(
  reading: InCompany,
  people: readonly Worker[],
  before: readonly Worker[] = [],
) {
  const meant = new Map<string, Worker>()
  for (const person of people) {
    const same = before.find(({ id, name }) => id === person.id && name === person.name)
    const worker = same?.name === NO_WORKER.name ? undefined : (same ?? (await workerMeant(reading, person)))
    if (worker) meant.set(worker.id || worker.name, worker)
  }
  return [...meant.values()]
}

/**
 * Tells whether a record means this worker. An employee who has been given an account since stands there by the
 * employee's number. A record without an id goes by the name.
 */
export async function isWorker({ sql, session }: InCompany, worker: Worker) {
  const user = userOf(worker)
  const records = user
    ? await sql<{ no: string }>`
        select no from employees where company = ${session.company} and user_id = ${user}`
    : []
  const ids = [worker.id, ...records.map(({ no }) => `e${no}`)]
  const name = worker.name === '—' ? '' : bareName(worker.name)
  return (other: Worker) =>
    other.id && worker.id ? ids.includes(other.id) : name !== '' && bareName(other.name) === name
}

/** Tells whether a record means somebody who leaves. */
export function isLeaver({ no, userId }: Leaver) {
  const ids = [`e${no}`, userId ? workerId(userId) : '']
  return ({ id }: Worker) => id !== '' && ids.includes(id)
}

/** The workers with the next one in the leaver's place, and nobody twice. */
export function replaced(workers: Worker[], leaver: Leaver, next: Worker) {
  if (!workers.some(isLeaver(leaver))) return workers
  const others = workers.filter(({ id }) => id !== next.id)
  return others.map((worker) => (isLeaver(leaver)(worker) ? next : worker))
}
