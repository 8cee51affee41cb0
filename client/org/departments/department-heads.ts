/** Who heads a department: one head, and any number of deputies. */
import type { Edit } from '../../../api/edits'
import { isEmployee } from '../../../api/org/who'
import { chips, search } from '../../kit/choices'
import { say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { html, panel, empty, notes } from '../../kit/page'
import { apiPost, settled } from '../../shell/requests/rest'
import { drawPage, screenNow, show } from '../../shell/routing/routing'
import { type Dept, placeOf, takeDepts } from './departments'
import { workingEmployees, type Employee, EMPLOYEES, sayNotSaved } from '../people/employees'
import { isFound } from '../../shell/words/demo-words'

/**
 * Draws the page on which the heads of one department are picked, and saves the choice. The form
 * holds the chosen employee numbers in order, and that order carries the meaning: the first is the
 * head, the rest are deputies. The options follow the form's draft and the search text, while a
 * change of scope opens the page anew with another pool of people. Saving brings both the
 * department list and the employees' own head marks in line.
 */
type Scope = 'dept' | 'all'
const MOST_CHIPS = 100

export function vDeptHeadSet(dept: Dept, scope: Scope = 'dept') {
  const all = workingEmployees()
  const members = all.filter((employee) => employee.dept === dept.n)
  // A recorded head who isn't among the working employees yields an empty list and so isn't
  // preselected; the others keep their recorded order.
  const present = (dept.heads ?? []).flatMap((head) => all.find((each) => isEmployee(head, each)) ?? [])
  // A department may be headed by somebody from another one.
  const people =
    scope === 'all' ? all : all.filter((each) => members.includes(each) || present.includes(each))
  let wanted = ''
  /** Whoever is chosen stays in sight, and of the others as many as one can look through. */
  const inSight = (): Employee[] => {
    // `heads` is declared further down, so this may run only once form() has returned. That is why
    // the options are given as a function.
    const chosen: string[] = heads.draft.numbers
    let others = 0
    // The chosen are let through before the count, so they don't use up the limit: with 3 chosen
    // and 250 others that match, 103 people are listed.
    return people.filter(
      ({ no, name, dept, pos }) =>
        chosen.includes(no) || (isFound(wanted, name, dept, pos) && ++others <= MOST_CHIPS),
    )
  }
  const heads = form({
    numbers: field.many(
      '主管',
      () =>
        inSight().map((each) => [
          each.no,
          html`${each.name}
            <small>${scope === 'dept' && members.includes(each) ? each.pos : placeOf(each)}</small>`,
        ]),
      { value: present.map(({ no }) => no) },
    ),
  })
  drawPage(() => [
    {
      back: ['返回组织架构管理', () => show('vOrgMgr')],
      title: '设置部门主管',
      sub: `${dept.n} · ${members.length} 名成员`,
    },
    html`<p class="note">可指定 1 名正主管，也可多选设正副主管（第一个为正主管）</p>`,
    chips<Scope>(
      [
        ['dept', `本部门人员（${members.length}）`],
        ['all', `自由指定（全部员工 ${all.length}）`],
      ],
      scope,
      (scope) => show('vDeptHeadSet', dept, scope),
    ),
    people.length > MOST_CHIPS && search(wanted, '搜索姓名 / 部门 / 岗位', (text) => (wanted = text)),
    panel(
      people.length
        ? heads.view('保存主管', ({ numbers }) =>
            saveDeptHead(
              dept,
              numbers,
              heads.edit(({ numbers }) => ({ heads: numbers })),
            ),
          )
        : empty('暂无在职人员'),
    ),
    notes(
      '每个部门可独立设置主管，如「生产一部」「生产二部」各有各的主管',
      '审批流程里「按部门主管选人」会自动取该部门已设置的主管',
      '未设置主管时，回退到员工档案中标记的部门主管',
    ),
  ])
}

async function saveDeptHead({ id = 0, n }: Dept, numbers: string[], edit: Edit<{ heads: string[] }>) {
  // Taken before the request, so that a user who has moved on to another page meanwhile isn't
  // pulled back to the list.
  const stillShown = screenNow()
  const reply = await settled(apiPost('/dept/save', { id, ...edit }))
  if (!reply.ok) return sayNotSaved(reply)
  takeDepts(reply)
  // takeDepts renews only the departments. The marks on the employees are what deptHeadsOf falls
  // back on, so they must follow; a head from another department gets no mark here.
  for (const employee of workingEmployees())
    if (employee.dept === n) employee.isHead = numbers.includes(employee.no)
  const [head, ...deputies] = numbers.map((no) => EMPLOYEES.find((each) => each.no === no)!.name)
  const lines = head
    ? [`正主管：${head}`, deputies.length && `副主管：${deputies.join('、')}`]
    : ['未设置主管']
  // The filter drops the 0 that stands in place of the deputies' line when there is only a head.
  await say([`${n} 主管已保存`, ...lines].filter(Boolean).join('\n'))
  if (stillShown()) await show('vOrgMgr')
}
