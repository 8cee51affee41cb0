/** Choosing people in the designers. */
import type { Who } from '../../../api/approval/flows'
import { link } from '../../kit/buttons'
import type { View } from '../../kit/page'
import { activeEmps, type Employee } from '../../org/people/employees'
import { openPeoplePicker } from '../documents/filing/pickers'
import { captioned, chipRow, type Options, tickSheet } from './controls'

export const whoOf = ({ userId = 0, name }: Employee): Who => ({ id: userId, name })

/** The name decides only where one of the two had no account when they were chosen. */
const isSame = (a: Who, b: Who) => (a.id && b.id ? a.id === b.id : a.name === b.name)
const isAmong = (people: readonly Who[], who: Who) => people.some((each) => isSame(each, who))

export const activePeople = () => activeEmps().map(whoOf)

/** The departments of the active employees, in the order of their first members. */
export const activeDepts = () => [...new Set(activeEmps().map(({ dept }) => dept))].filter(Boolean)

export const activePosts = () => [...new Set(activeEmps().map(({ pos }) => pos))].filter(Boolean)

/** Those of the people who are active employees, with the account and the name that they have today. */
export function stillActive(people: readonly Who[]) {
  const active = activePeople()
  return people.flatMap((who) => active.find((each) => isSame(each, who)) ?? [])
}

/** Both lists as one; whoever is in the first keeps their place. */
export const withPeople = (people: readonly Who[], more: readonly Who[]) => [
  ...people,
  ...more.filter((who) => !isAmong(people, who)),
]

export const named = (people: readonly Who[]): Options<Who> => people.map((who) => [who, who.name])

type Choose = (people: Who[]) => unknown

/** A chip for each of the `offered` people, of which any number are on. */
export function peopleChips(name: string, chosen: readonly Who[], set: Choose, offered = activePeople()) {
  // The order matters where the people decide one after the other.
  const tap = (who: Who) =>
    set(isAmong(chosen, who) ? chosen.filter((each) => !isSame(each, who)) : [...chosen, who])
  return chipRow(name, named(offered), tap, (who) => isAmong(chosen, who))
}

/** The chips under a caption, with the address book at hand. */
export function peopleField(caption: string, chosen: readonly Who[], set: Choose, between?: View) {
  return captioned(caption, [between, peopleChips(caption, chosen, set)], addressBookLink(chosen, set))
}

export function addressBookLink(
  chosen: readonly Who[],
  set: Choose,
  among?: Parameters<typeof openPeoplePicker>[0],
) {
  return link('📇 从通讯录选', async () => set(withPeople(chosen, await openPeoplePicker(among))))
}

interface Choosing {
  chosen: readonly Who[]
  changed?: Choose
  confirmed?: Choose
}

/** A sheet in which any number of the `offered` are ticked. Somebody chosen earlier who isn't offered stays. */
export function peopleSheet(title: string, { chosen, ...listeners }: Choosing, offered = activePeople()) {
  const ticked = chosen.map((who) => offered.find((each) => isSame(each, who)) ?? who)
  tickSheet(title, named(offered), { chosen: ticked, ...listeners })
}
