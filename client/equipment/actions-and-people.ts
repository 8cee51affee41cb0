/** What the screens about devices, patrols and quality share. */
import './equipment.css'
import type { Reply } from '../../api/contract'
import { sum } from '../../api/money'
import { type Amount, together } from '../../api/warehouse/units'
import { field } from '../kit/form'
import { html, empty, type View } from '../kit/page'
import { canBeAsked, namesOfEmployees } from '../org/people/choices'
import { type Employee, workingEmployees } from '../org/people/employees'
import { myUser } from '../shell/session/user'
import { saved } from '../shell/requests/service'

/** Sends an action and tells how it went. */
export const act = <Data>(request: Promise<Reply<Data>>, done?: string | ((data: Data) => string)) =>
  saved(request, { alert: true, done })

/** Whoever enters readings and downtimes on the boards. */
export const RECORDING = { module: ['device', 'mes'], edit: true } as const

export const small = (text: View) => html`<small class="under">${text}</small>`

/** `wide` leaves room for two figures behind each bar. */
export const bars = (list: View[], wide = false) =>
  list.length ? html`<div class="dev-bars ${wide ? 'two-figures' : ''}">${list}</div>` : empty('暂无数据')

/**
 * How long the bars of these rows are: each row's share of all that was counted, and of all that was weighed.
 */
export function sizesOf(rows: Amount[][]) {
  const all = new Map(together(rows.flat()).map(({ qty, unit }) => [unit, qty]))
  return rows.map((row) => sum(row, ({ qty, unit }) => qty / all.get(unit)!))
}

/**
 * One of the company's people, the user at first. It answers the employee's number, as not everybody has an account.
 * Where the chosen one is asked to do something, the choices mark who can't be notified.
 */
export function personField(label: string, chosen = myUser().id, { isAsked = false } = {}) {
  const people = workingEmployees()
  const nameOf = namesOfEmployees(people)
  const first = people.find(({ userId }) => userId === chosen) ?? people[0]
  const labelOf = (employee: Employee) =>
    isAsked && !canBeAsked(employee) ? `${nameOf(employee)} · 无可用账号，收不到通知` : nameOf(employee)
  return field.select(
    label,
    people.map((employee) => [employee.no, labelOf(employee)] as const),
    { value: first?.no, required: true },
  )
}

/** The chosen person as actions take them: the user id is 0 without an account that works. */
export function personChosen(no: string) {
  const employee = workingEmployees().find((each) => each.no === no)!
  return { name: employee.name, userId: canBeAsked(employee) ? employee.userId! : 0 }
}
