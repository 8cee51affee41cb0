import type { Person } from '../../../api/meetings/sessions'
import type { Caller } from '../../base/caller'
import type { Sql } from '../../base/database'
import { activeMembers } from '../../org/people'

/** A request, or a change in one, as the meeting centre's helpers need it. */
export interface Asking {
  sql: Sql
  session: Caller
}

/** The company's active members by id, in a steady order. */
export async function peopleOf(asking: Asking) {
  return new Map((await activeMembers(asking)).map((person) => [person.id, person]))
}

/** The people of these ids, each once. An id that is no active member's is passed over. */
export function named(people: Map<number, Person>, ids: number[]) {
  return [...new Set(ids)].filter((id) => people.has(id)).map((id) => ({ id, name: people.get(id)!.name }))
}
