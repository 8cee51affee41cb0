/** Whom a typed name means. It becomes an id when it is saved; whom nobody fits stays a name. */
import { isWorking } from '../../api/org/employee-rules'
import { bareName } from '../../api/names'
import { type Who, whoIs } from '../../api/org/who'
import { refuse } from '../base/endpoints'
import type { InCompany } from '../base/lists'
import { employeesOf } from './employees'
import { activeMembers, onlyOneNamed } from './people'

/** Everybody who works here: the members, and the employees without an account. */
export async function colleagues(reading: InCompany): Promise<Who[]> {
  const members = await activeMembers(reading)
  const records = await employeesOf(reading.sql, reading.session.company)
  return [
    ...members.map(({ id, name }) => ({ id, name })),
    ...records.filter((each) => !each.userId && isWorking(each)).map(whoIs),
  ]
}

/** For what reaches nobody unless a colleague bears the name: a customer's owner, a reminder. */
export async function checkColleague(reading: InCompany, name: string) {
  const isKnown = (await colleagues(reading)).some((each) => bareName(each.name) === bareName(name))
  if (!isKnown) refuse(`没有叫「${name}」的同事，请从列表中选择`)
}

/** Refuses where several bear the name, so that the user chooses from the list. A title in "（）" tells them apart. */
export function theOneCalled<Named extends { name: string }>(people: readonly Named[], name: string) {
  const called = people.filter((each) => bareName(name) && bareName(each.name) === bareName(name))
  const found = onlyOneNamed(called, name)
  if (!found && called.length) refuse(`有 ${called.length} 位同事叫「${bareName(name)}」，请从列表中选择`)
  return found
}
