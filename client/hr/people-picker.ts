/** Choosing employees from the address book. It holds up with thousands of them. */
import { groupBy } from '../../api/groups'
import { html, actionBar, button, buttons, note, stack } from '../kit/page'
import { search } from '../kit/choices'
import { say, sheet } from '../kit/dialogs'
import { field } from '../kit/form'
import { row, rows } from '../kit/records'
import { workingEmployees, type Employee, EMPLOYEES } from '../org/people/employees'
import { placeOf } from '../org/departments/departments'
import { isFound } from '../shell/words/demo-words'

/** So many of the chosen are named in a form; the rest are counted. */
const NAMED = 40

/**
 * `required` is the message shown when nobody is chosen, not a flag. `isMany` is a function
 * because it is asked at the moment the picker is opened, so the answer may depend on what else
 * the form holds by then.
 */
interface Options {
  required: string
  note?: string
  isMany?: () => boolean
}

/** A form's field whose value is employee numbers, in the order in which they were chosen. */
export function peopleField(label: string, value: string[], { isMany = () => true, ...options }: Options) {
  return field.custom(
    label,
    value,
    (chosen, change) => {
      const chip = ({ no, name, dept }: Employee) =>
        html`<button
          type="button"
          class="chip on"
          aria-label="移除${name}"
          @click=${() => change(chosen.filter((each) => each !== no))}
        >
          ${name}（${dept}） ×
        </button>`
      // With 55 people chosen, the first 40 get a chip and the line below gives the total of 55.
      // Those beyond the fortieth can be removed only through the picker or once earlier chips are
      // gone.
      return stack(
        chosen.length
          ? html`<div class="chips wrap">${employeesOf(chosen.slice(0, NAMED)).map(chip)}</div>`
          : note('未选择员工，点下方按钮从通讯录选择'),
        chosen.length > NAMED && note(`等 ${chosen.length} 人`),
        buttons(button('👥 从通讯录选择', () => vPickEmp(chosen, isMany(), change), 'small')),
      )
    },
    options,
  )
}

/**
 * Keeps the order of the numbers given and silently drops those that match no employee. The map
 * saves a search through the whole address book for each number.
 */
export function employeesOf(numbers: string[]) {
  const byNumber = new Map(EMPLOYEES.map((employee) => [employee.no, employee]))
  return numbers.flatMap((no) => byNumber.get(no) ?? [])
}

function vPickEmp(before: string[], isMany: boolean, take: (chosen: string[]) => void) {
  // A copy, so that picking and then cancelling leaves the form's value as it was; `take` is
  // called only on confirmation.
  let chosen = new Set(before)
  let query = ''
  sheet('选择员工', (box) => {
    // The search narrows what is listed, not what is chosen: somebody picked earlier stays picked
    // while hidden.
    const found = workingEmployees().filter(({ name, no, dept }) => isFound(query, name, no, dept))
    // Headings and people share one flat list, and `line` tells them apart by type: a string is a
    // department's heading and can't be ticked.
    const lines = [...groupBy(found, ({ dept }) => dept)].flatMap(([dept, people]) => [
      `${dept}（${people.length}）`,
      ...people,
    ])
    function togglePick(no: string) {
      // `delete` returns true if the number was there, which makes a second tap undo the first. In
      // single mode a new pick replaces the set: with E1 chosen, tapping E2 leaves only E2.
      if (!chosen.delete(no)) chosen = isMany ? chosen.add(no) : new Set([no])
    }
    const line = (each: string | Employee) =>
      typeof each === 'string'
        ? row({ title: note(each) })
        : row({
            title: each.name,
            text: `${each.no} · ${placeOf(each)}`,
            ticked: chosen.has(each.no),
            open: () => togglePick(each.no),
          })
    const confirmChoice = () => (chosen.size ? (take([...chosen]), box.close()) : say('请至少选择 1 名员工'))
    return stack(
      note(`${isMany ? '可多选' : '单选模式，选 1 人'} · 已选 ${chosen.size} 人`),
      search(query, '搜索姓名 / 工号 / 部门', (text) => (query = text)),
      rows(lines, line, '没有匹配的员工'),
      actionBar(button('取消', box.close), button(`确定（${chosen.size}）`, confirmChoice, 'main')),
    )
  })
}
