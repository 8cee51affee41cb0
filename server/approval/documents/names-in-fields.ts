/**
 * Whom a form's fields for people, departments, customers and suppliers mean: what was chosen, or the only bearer of a
 * typed name.
 */
import { withoutContact } from '../../../api/approval/conditions'
import type { Field, Meant } from '../../../api/approval/model'
import { EMPTY } from '../../../api/approval/templates'
import type { Party } from '../../../api/sales/customers/parties'
import { partyName } from '../../../api/sales/customers/party-rules'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { colleagues, theOneCalled } from '../../org/typed-names'
import { SUPPLIERS } from '../../purchasing/suppliers'
import { CUSTOMERS } from '../../sales/customers/parties'
import { departmentsOf } from '../../org/departments'

/**
 * By label. A person is recognised by id or emp, a department by id, a customer or supplier by
 * party.
 */
type Given = Record<string, Pick<Meant, 'id' | 'emp' | 'party'>>

/** By label. A person whom nobody fits has the id 0; a department that doesn't exist is refused, as nobody heads it. */
export async function meantIn(
  reading: Acting,
  fields: readonly Pick<Field, 'l' | 't'>[],
  { vals, means: given = {} }: { vals: Record<string, string>; means?: Given },
) {
  // Skipped labels get no entry in the result, so whoever looks for the first field with a meaning
  // passes over them.
  const filled = (type: Field['t']) =>
    fields.flatMap(({ l, t }) => (t === type && vals[l] && vals[l] !== EMPTY ? l : []))
  // Labels are free text, and one such as "constructor" would otherwise find an inherited
  // property.
  const chosen = (label: string) => (Object.hasOwn(given, label) ? given[label] : undefined)
  const means: Record<string, Meant> = {}

  const [withDept, withPerson] = [filled('部门'), filled('人员')]
  const depts = withDept.length ? await departmentsOf(reading.sql, reading.session.company) : []
  for (const label of withDept) {
    const id = chosen(label)?.id
    // A chosen id decides alone: if that department is gone, the typed name doesn't rescue it,
    // even where another department bears it.
    const dept = depts.find((each) => (id ? each.id === id : each.name === vals[label]))
    means[label] = dept
      ? { id: dept.id, name: dept.name }
      : refuse(`部门「${vals[label]}」不存在，请重新选择`)
  }
  const people = withPerson.length ? await colleagues(reading) : []
  for (const label of withPerson) {
    const { id = 0, emp } = chosen(label) ?? {}
    const name = vals[label]!
    // The typed name counts only if nobody was chosen. With id 7 chosen and no such colleague, the
    // result is id 0 with the typed name, not a namesake.
    means[label] = people.find((who) => (id ? who.id === id : emp !== undefined && who.emp === emp)) ??
      (id || emp ? undefined : theOneCalled(people, name)) ?? { id: 0, name }
  }
  for (const kind of ['客户', '供应商'] as const) {
    const labels = filled(kind)
    const parties = labels.length ? await partiesOf(reading, kind) : []
    for (const label of labels) {
      const named = parties.filter(({ name }) => [vals[label], withoutContact(vals[label]!)].includes(name))
      // Here, unlike for people, a chosen party that is gone falls back to the name, but only if
      // exactly one party bears it. Two of the same name leave the field without an entry.
      const party =
        parties.find((each) => each.party === chosen(label)?.party) ??
        (named.length === 1 ? named[0] : undefined)
      // The id stays 0 because a party is told by its own key, and the name becomes the party's
      // present one.
      if (party) means[label] = { id: 0, ...party }
    }
  }
  return means
}

/** The company's customers or suppliers, by the names of today. */
export async function partiesOf(reading: InCompany, kind: '客户' | '供应商') {
  const all: Party[] = await (kind === '客户' ? CUSTOMERS : SUPPLIERS).all(reading)
  return all.map((party) => ({ party: party.id, name: partyName(party) }))
}
