/** Choosing the person or the department that a condition names. It stays meant, whatever it is called later. */
import { type Condition, namesFiler, namesFilersDept } from '../../../api/approval/conditions'
import type { Field } from '../../../api/approval/templates'
import { selectBox } from './controls'
import { activeDepts, activePeople, type Entry, keyOf, named } from './people'

/** The control for a condition on such a field; nothing for any other. `type` is that of the form's field. */
export function meantValue(
  condition: Condition,
  type: Field['t'] | undefined,
  set: (values: Pick<Condition, 'val' | 'people' | 'depts'>) => unknown,
) {
  const { val, people = [], depts = [] } = condition
  if (namesFiler(condition) || type === '人员')
    return choice(namesFiler(condition) ? '发起人' : condition.field, activePeople(), people[0], val, (who) =>
      set({ val: who?.name ?? '', people: who && [who], depts: undefined }),
    )
  if (!namesFilersDept(condition) && type !== '部门') return undefined
  const entries = activeDepts().map(({ id, name }) => ({ id: 0, dept: id, name }))
  const now = depts[0] && { id: 0, dept: depts[0].id, name: depts[0].name }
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
  const value = now ? key(now) : (entries.filter(({ name }) => name === val).map(key)[0] ?? String(val))
  return selectBox('值', [['', `请选择${what}`], ...options], value, (chosen) =>
    choose(entries.find((entry) => key(entry) === chosen)),
  )
}
