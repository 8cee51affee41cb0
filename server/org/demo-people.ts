/** The demonstration company's people, for whatever its first records say of them. */
import { DEMO_PEOPLE } from '../../api/demo'
import { dayText } from '../../api/times'

type Person = (typeof DEMO_PEOPLE)[number]
export const [boss, manager, worker] = DEMO_PEOPLE as [Person, Person, Person]

/** Who is in charge of a customer or supplier, and who works along. */
export function team(owner: Person, ...collabs: Person[]) {
  return {
    owner: owner.name,
    ownerId: owner.id,
    collabs: collabs.map(({ name }) => name),
    collabIds: collabs.map(({ id }) => id),
  }
}

export const demoTime = (daysAgo: number) => `${dayText(-daysAgo)} 10:30:00`
