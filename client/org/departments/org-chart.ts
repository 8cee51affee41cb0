/** The organisation chart, and the people of one department with their telephones. */
import { groupBy } from '../../../api/groups'
import { maskTel } from '../../../api/phones'
import { html, button, buttons, card, note, panel, empty, failed, loading, type View } from '../../kit/page'
import { face } from '../../kit/face'
import { tag, row } from '../../kit/records'
import { table } from '../../kit/table'
import { companyName, may } from '../../shell/session/user'
import { backTo, drawPage, here, show } from '../../shell/routing/routing'
import { callLink } from '../people/address-book'
import { type Dept, deptHeadsOf, deptLevel, DEPTS, loadDepts, placeOf } from './departments'
import { workingEmployees, type Employee, telOf } from '../people/employees'
import '../org.css'

/**
 * Draws the departments as cards with a summary table, and from a card opens the list of that
 * department's people with their telephone numbers. The chart is drawn at once from the lists
 * already held; then the departments are loaded, and the outcome settles what an empty chart says.
 * People are matched to departments by name, not by id. The indent and the branch mark are worked
 * out from the parent, and the editor's page uses them too.
 */
export async function vOrg(): Promise<void> {
  /** Stands where there are no departments to show. */
  let none: View = loading()
  drawPage(() => {
    const people = groupBy(workingEmployees(), (employee) => employee.dept)
    // A department that nobody belongs to has no group, so it gets an empty list and counts as 0
    // people.
    const peopleOf = (dept: Dept) => people.get(dept.n) ?? []
    return [
      {
        back: backTo('返回智能人事', 'vHr'),
        title: '组织架构',
        sub: '公司 · 部门 · 岗位',
      },
      DEPTS.length > 0 &&
        card(
          companyName(),
          html`<p class="note">在职 ${workingEmployees().length} 人 ｜ ${DEPTS.length} 个部门</p>`,
        ),
      may('hr.edit') && button('管理组织架构（增 / 删 / 改）', () => show('vOrgMgr'), 'main'),
      DEPTS.length ? DEPTS.map((dept) => deptCard(dept, peopleOf(dept))) : panel(none),
      DEPTS.length > 0 &&
        card(
          '部门概况',
          table(DEPTS, [
            ['部门', (dept) => html`${branch(dept)}${dept.n}`],
            [
              '岗位',
              (dept) =>
                peopleOf(dept)
                  .map((employee) => employee.pos)
                  .join('、'),
            ],
            ['人数', (dept) => peopleOf(dept).length, 'n'],
          ]),
        ),
    ]
  })
  const reply = await here(loadDepts())
  // The drawing function reads this variable whenever it runs. After a failed load the departments
  // held before stay on show, as takeDepts leaves them alone; the message appears only where there
  // are none.
  none = reply.ok ? empty('还没有部门') : failed(reply.msg || '加载失败', vOrg)
}

function deptCard(dept: Dept, people: Employee[]) {
  // The indent counts the departments above: a top one gets level 0, one directly below it level
  // 1.
  return html`<button class="card dept" .style=${level(dept)} @click=${() => show('vDeptContacts', dept.n)}>
    <h2>${branch(dept)}${dept.n}<span class="more">${people.length} 人 ›</span></h2>
    <p class="note">
      主管：${deptHeadsOf(dept.n).join('、') || '未设置'} ｜ ${dept.parent ? `上级：${dept.parent}` : '顶级'}
    </p>
    ${buttons(people.length ? people.map((employee) => tag(employee.pos)) : note('暂无人员'))}
  </button>`
}

/** How far a department is indented, as a style. */
export const level = (dept: Dept) => `--level: ${deptLevel(dept)}`

export const branch = (dept: Dept) => dept.parent && '└ '

export function vDeptContacts(dept: string) {
  // The argument is the department's name, and it must equal the name on the employee's record
  // exactly.
  const people = workingEmployees().filter((employee) => employee.dept === dept)
  drawPage(
    {
      back: ['返回组织架构', () => show('vOrg')],
      title: dept,
      sub: `${people.length} 人 · 点击号码直接拨打`,
    },
    people.length ? html`<div class="rows">${people.map(contactRow)}</div>` : panel(empty('该部门暂无员工')),
  )
}

function contactRow(employee: Employee) {
  const { no, name, dept, pos, avatar } = employee
  const number = telOf(employee)
  // The number is shown masked, while the call link gets it in full. Without a number there is no
  // link.
  return row({
    icon: face(avatar, name),
    title: name,
    mark: tag(pos),
    text: html`${placeOf({ dept, pos })} ${number && callLink(number, name, maskTel(number))}`,
    end: '详情',
    open: () => show('openEmp', no),
  })
}
