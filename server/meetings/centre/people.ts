import type { Person } from '../../../api/meetings/sessions'
import type { Acting } from '../../base/lists'
import { activeMembers } from '../../org/people'

/** The company's active members by id, in a steady order. */
export async function peopleOf(reading: Acting) {
  return new Map((await activeMembers(reading)).map((person) => [person.id, person]))
}

/** The people of these ids, each once. An id that is no active member's is passed over. */
export function withNames(people: Map<number, Person>, ids: number[]) {
  return [...new Set(ids)].filter((id) => people.has(id)).map((id) => ({ id, name: people.get(id)!.name }))
}
