/**
 * Choosing what a condition names, where its field offers a choice. A person or a department stays meant, whatever they
 * are called later.
 */
import type { Condition, FormField } from '../../../api/approval/model'
import { namesFiler, namesFilersDept } from '../../../api/approval/conditions'
import { choicesOf, isChoice } from '../../../api/approval/templates'
import { asOptions } from '../../kit/choices'
import { selectBox } from './controls'
import { activeDepts, activePeople, type Entry, keyOf, named } from './people'

/** The control for a condition on such a field; nothing where the value is typed. */
export function valueChoice(
  condition: Condition,
  formField: FormField | undefined,
  set: (values: Pick<Condition, 'val' | 'people' | 'depts'>) => unknown,
) {
  // The cases are tried in order: a field with fixed choices, then a person, then a department.
  // `people` and `depts` hold the id behind the name in `val`, so `set` has to write them together
  // with it.
  const { val, people = [], depts = [] } = condition
  // Finds the stored person or department that `val` stands for; the id kept there identifies the
  // entry after a rename.
  const isNamed = ({ name }: { name: string }) => name === val
  if (formField && isChoice(formField))
    return selectBox(
      '值',
      [['', `请选择${formField.t}值`], ...asOptions([...new Set(choicesOf(formField))])],
      String(val),
      (val) => set({ val }),
    )
  // Choosing the blank line leaves `val` empty and `people` undefined. `depts` is cleared as well,
  // so no department lingers in a condition about a person.
  if (namesFiler(condition) || formField?.t === '人员')
    return choice(
      namesFiler(condition) ? '发起人' : condition.field,
      activePeople(),
      people.find(isNamed),
      val,
      (who) => set({ val: who?.name ?? '', people: who && [who], depts: undefined }),
    )
  if (!namesFilersDept(condition) && formField?.t !== '部门') return undefined
  // Departments are given the shape of an Entry, with `id` 0 and their own id in `dept`, so that
  // `choice` serves both kinds. The way back reads `dept` again.
  const entries = activeDepts().map(({ id, name }) => ({ id: 0, dept: id, name }))
  const dept = depts.find(isNamed)
  const now = dept && { id: 0, dept: dept.id, name: dept.name }
  return choice('部门', entries, now, val, (entry) =>
    set({
      val: entry?.name ?? '',
      people: undefined,
      depts: entry && [{ id: entry.dept, name: entry.name }],
    }),
  )
}

function choice<Each extends Entry>(
  what: string,
  entries: readonly Each[],
  now: Entry | undefined,
  val: Condition['val'],
  choose: (entry?: Each) => unknown,
) {
  const key = (entry: Entry) => String(keyOf(entry))
  const options = named(entries).map(([entry, text]) => [key(entry), text] as const)
  // The stored id comes first, then the first active entry of the same name, then the bare text.
  // With `val` 销售部 and no such department left, the text matches no option and selectBox adds it
  // as one, so the old value stays visible.
  const value = now ? key(now) : (entries.filter(({ name }) => name === val).map(key)[0] ?? String(val))
  // The blank line has the key '', which matches no entry, so `choose` hears undefined and the
  // caller empties the condition.
  return selectBox('值', [['', `请选择${what}`], ...options], value, (chosen) =>
    choose(entries.find((entry) => key(entry) === chosen)),
  )
}
