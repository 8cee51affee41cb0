/** The tags of an employee, and whether the employee heads the department. */
import { may } from '../../shell/session/user'
import { RUNS_COMPANY } from '../../../api/rights'
import type { Edit } from '../../../api/edits'
import type { EmployeeFields } from '../../../api/org/people'
import { PRESET_TAGS } from '../../../api/org/tags'
import { field, form } from '../../kit/form'
import { say } from '../../kit/dialogs'
import { drawGone, drawPage, screenNow, show } from '../../shell/routing/routing'
import { changeEmployee, type Employee, EMPLOYEES } from './employees'
import { placeOf } from '../departments/departments'

/**
 * Splits the tags between two fields: the preset ones to pick from, the rest as text joined by 、,
 * which is one of the marks `joinTags` splits at. Tags left untouched therefore come back whole.
 */
export function vEmpTags(no: string) {
  const employee = EMPLOYEES.find((each) => each.no === no)
  if (!employee) return drawGone('员工')
  const { name, dept, pos, tags = [], isHead = false } = employee
  const edit = form({
    preset: field.many('常用标签（点选）', PRESET_TAGS, {
      value: PRESET_TAGS.filter((tag) => tags.includes(tag)),
    }),
    own: field.text('自定义标签（逗号分隔）', {
      value: tags.filter((tag) => !PRESET_TAGS.includes(tag)).join('、'),
      hint: '如 夜班负责人、叉车证',
    }),
    isHead: field.toggle(`设为 ${dept} 部门主管`, {
      value: isHead,
      note: '设为部门主管后，流程里「按部门主管选人」会优先选中该员工',
      // Heads see their department's pay and pass its papers.
      when: () => may(RUNS_COMPANY),
    }),
  })
  drawPage(
    {
      back: ['返回档案', () => show('openEmp', no)],
      title: '标签与角色',
      sub: `${name} · ${placeOf({ dept, pos })}`,
    },
    edit.panel('保存', () =>
      saveTags(
        employee,
        edit.edit(({ preset, own, isHead }) => ({ tags: joinTags(preset, own), isHead })),
      ),
    ),
  )
}

/** Each tag once, the preset ones first. */
export function joinTags(preset: string[], own: string) {
  // Spaces separate tags as commas do, so 夜班 负责人 becomes two. Doubled or trailing separators leave
  // empty pieces, which the filter drops. The set keeps the first of equal tags, hence the preset
  // one.
  return [...new Set([...preset, ...own.split(/[，,、\s]+/).filter(Boolean)])]
}

async function saveTags(employee: Employee, edit: Edit<EmployeeFields>) {
  // Taken before the first wait, while the form is surely the screen in question.
  const stillShown = screenNow()
  // `changeEmployee` reports a failure itself, so the form just stays open.
  if (!(await changeEmployee(employee, edit))) return
  // Read only now, because saving has written the new tags and role into this same object.
  const { no, dept, tags = [], isHead } = employee
  const list = tags.join('、') || '无'
  await say(`已保存\n标签：${list}${isHead ? `\n角色：${dept} 部门主管` : ''}`)
  // Somebody who has moved on to another screen meanwhile isn't pulled back.
  if (stillShown()) await show('openEmp', no)
}
