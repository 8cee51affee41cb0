/** Whom a form's fields for people and departments mean: what was chosen, or the only bearer of a typed name. */
import type { Field } from '../../../api/approval/model'
import { EMPTY } from '../../../api/approval/templates'
import type { Who } from '../../../api/org/who'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { colleagues, theOneCalled } from '../../org/typed-names'
import { departmentTree } from './approvers'

type Given = Record<string, Pick<Who, 'id' | 'emp'>>

/** By label. A person whom nobody fits has the id 0; a department that doesn't exist is refused, as nobody heads it. */
export async function meantIn(
  reading: Acting,
  fields: readonly Pick<Field, 'l' | 't'>[],
  { vals, means: given = {} }: { vals: Record<string, string>; means?: Given },
) {
  const filled = (type: Field['t']) =>
    fields.flatMap(({ l, t }) => (t === type && vals[l] && vals[l] !== EMPTY ? l : []))
  const chosen = (label: string) => (Object.hasOwn(given, label) ? given[label] : undefined)
  const means: Record<string, Who> = {}

  const [withDept, withPerson] = [filled('部门'), filled('人员')]
  const depts = withDept.length ? await departmentTree(reading) : []
  for (const label of withDept) {
    const id = chosen(label)?.id
    const dept = depts.find((each) => (id ? each.id === id : each.name === vals[label]))
    means[label] = dept
      ? { id: dept.id, name: dept.name }
      : refuse(`部门「${vals[label]}」不存在，请重新选择`)
  }
  const people = withPerson.length ? await colleagues(reading) : []
  for (const label of withPerson) {
    const { id = 0, emp } = chosen(label) ?? {}
    const name = vals[label]!
    means[label] = people.find((who) => (id ? who.id === id : emp !== undefined && who.emp === emp)) ??
      (id || emp ? undefined : theOneCalled(people, name)) ?? { id: 0, name }
  }
  return means
}
