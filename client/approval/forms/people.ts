/** Choosing people in the designers. */
import { isEmployee, type Who, whoIs } from '../../../api/org/who'
import { link, type View } from '../../kit/page'
import { namesOfEmployees } from '../../org/people/choices'
import { workingEmployees, EMPLOYEES } from '../../org/people/employees'
import { openPeoplePicker } from '../documents/filing/controls/pickers'
import { captioned, chipRow, type Options, tickSheet } from './controls'

/** A person, or a whole department by its id. Posts and permission groups are known by their names. */
export type Entry = Who & { dept?: number }

/** The same for everybody's entries of one person, also where an account has come since. */
export function keyOf({ id, emp, dept, name }: Entry) {
  if (dept) return `dept ${dept}`
  return id || (emp ? (EMPLOYEES.find(({ no }) => no === emp)?.userId ?? emp) : name)
}
const isSame = (a: Entry, b: Entry) => keyOf(a) === keyOf(b)
const isAmong = (people: readonly Entry[], who: Entry) => people.some((each) => isSame(each, who))

export const activePeople = () => workingEmployees().map(whoIs)

/** The departments of the active employees, in the order of their first members. */
export function activeDepts() {
  const names = new Map(workingEmployees().map(({ deptId = 0, dept }) => [deptId, dept]))
  return [...names].flatMap(([id, name]) => (id ? { id, name } : []))
}

export const activePosts = () => [...new Set(workingEmployees().map(({ pos }) => pos))].filter(Boolean)

/** Those of the people who are active employees, with the account and the name that they have today. */
export function stillActive(people: readonly Who[]) {
  const active = workingEmployees()
  return people.flatMap((who) => active.filter((each) => isEmployee(who, each)).map(whoIs))
}

/** Both lists as one; whoever is in the first keeps their place. */
export const withPeople = (people: readonly Who[], more: readonly Who[]) => [
  ...people,
  ...more.filter((who) => !isAmong(people, who)),
]

/** Each with the name of today, and namesakes with what tells them apart. */
export function named<Each extends Entry>(people: readonly Each[]): Options<Each> {
  const text = namesOfEmployees()
  const employees = new Map(workingEmployees().flatMap((each) => [[each.userId ?? each.no, each] as const]))
  return people.map((who) => {
    const employee = who.dept ? undefined : employees.get(who.id || (who.emp ?? ''))
    return [who, employee ? text(employee) : who.name]
  })
}

type Choose<Each extends Entry = Who> = (people: Each[]) => unknown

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

interface Choosing<Each extends Entry> {
  chosen: readonly Each[]
  changed?: Choose<Each>
  confirmed?: Choose<Each>
}

/** A sheet in which any number of the `offered` are ticked. Somebody chosen earlier who isn't offered stays. */
export function peopleSheet<Each extends Entry>(
  title: string,
  { chosen, ...listeners }: Choosing<Each>,
  offered: readonly Each[] = activePeople() as readonly Who[] as readonly Each[],
) {
  const ticked = chosen.map((who) => offered.find((each) => isSame(each, who)) ?? who)
  tickSheet(title, named(offered), { chosen: ticked, ...listeners })
}
