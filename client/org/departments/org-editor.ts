/** Where administrators keep the departments, their posts, and who belongs where. */
import { RUNS_COMPANY } from '../../../api/rights'
import type { Reply } from '../../../api/contract'
import { editOf } from '../../../api/edits'
import { SUBJECTS, WAGE_SUBJECTS } from '../../../api/finance/ledger/subjects'
import { sum } from '../../../api/money'
import type { ServerDept } from '../../../api/org/people'
import { html, adding, button, buttons, heading, link, actions, note } from '../../kit/page'
import { ask, askText, askWhich, menu, say } from '../../kit/dialogs'
import { kpi, kpis, tag } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { apiPost, settled } from '../../shell/requests/rest'
import { saved, service } from '../../shell/requests/service'
import { backTo, redraw, show } from '../../shell/routing/routing'
import { type Dept, DEPTS, loadDepts, possibleParents, TOP, placeOf } from './departments'
import { workingEmployees, changeEmployee, EMPLOYEES } from '../people/employees'
import { branch, level } from './org-chart'
import '../org.css'

/**
 * Shows the departments with their posts, and offers whoever has the rights the means to change
 * them. A change to a department or post is asked for in a dialog, posted, and then handed to one
 * shared helper that reports the outcome and redraws after a refusal. Moving a person takes
 * another way: a form on the page itself, saved through the employee's record. The lists of
 * departments and people are shared with the other pages, so what is changed here shows there too.
 */
export function vOrgMgr() {
  // Made once, outside `content`, so that drawing the page again doesn't throw away a half-filled
  // form.
  const move = moveForm()
  return service({
    head: {
      back: backTo('返回智能人事', 'vHr'),
      title: '组织架构管理',
      sub: '部门 · 岗位 · 人员归属',
    },
    load: loadDepts,
    content: () => [
      kpis(
        kpi('部门数', DEPTS.length, '个', may('hr.edit') ? '可增删改' : ''),
        kpi(
          '岗位数',
          sum(DEPTS, ({ p }) => p.length),
          '个',
          '含管理岗',
        ),
      ),
      heading('部门与岗位'),
      DEPTS.map(deptPanel),
      may('hr.edit') && [
        adding('+ 新增部门', addDepartment),
        section(
          '人员归属调整',
          move.fields(),
          // This steps back: the page's main step is a new department.
          actions(button('确认调整', () => move.submit((values) => moveEmployee(values, move)))),
        ),
      ],
    ],
  })
}

function deptPanel(dept: Dept) {
  // These are only the heads that the department itself names. The chart uses deptHeadsOf, which
  // falls back on the employees' marks, so it can name a head where this panel says none is set.
  const heads = dept.head ?? []
  return html`<section class="card dept" data-record=${dept.n} .style=${level(dept)}>
    <h2>
      ${branch(dept)}${dept.n}<span class="more">${dept.parent ? `上级：${dept.parent}` : '顶级'}</span>
    </h2>
    ${buttons(dept.p.length ? dept.p.map((post) => postChip(dept, post)) : note('暂无岗位'))}
    <p class="note">
      👤 部门主管：${heads.length ? heads.map((name) => tag(name, 'blue')) : '未设置'}
      ${may(RUNS_COMPANY) && link('设置主管 ›', () => show('vDeptHeadSet', dept))}
    </p>
    ${may('hr.edit') && note([`💰 工资计入：${wagesText(dept.wages)} `, link('更改 ›', () => chooseWages(dept))])}
    ${
      may('hr.edit') &&
      html`<div class="buttons">
        ${may(RUNS_COMPANY) && button('⬆ 上级', () => setParent(dept), 'small')}
        ${button('改名', () => renameDepartment(dept), 'small')}
        ${button('+ 岗位', () => addPost(dept), 'small')}
        ${may(RUNS_COMPANY) && button('删除', () => deleteDepartment(dept), 'small danger')}
      </div>`
    }
  </section>`
}

function postChip(dept: Dept, post: string) {
  if (!may('hr.edit')) return tag(post)
  return html`<span class="tag gray post">
    <button title="改名" @click=${() => renamePost(dept, post)}>${post} ✎</button>
    <button aria-label="删除岗位${post}" @click=${() => deletePost(dept, post)}>×</button>
  </span>`
}

/** A name that isn't empty, or nothing after the user cancelled or was told. */
async function askName(question: string, ifEmpty: string, value = '') {
  // Cancelling gives undefined, and a blank answer gives an empty string after the message. Both
  // are falsy, so callers need only test whether there is a name. Spaces around it are cut off: "
  // 印刷 " becomes "印刷".
  const name = (await askText(question, value))?.trim()
  if (name === '') await say(ifEmpty)
  return name
}

/** Shows the departments as they stand after the change, also where it was refused: a colleague may have changed them. */
const change = (request: Promise<Reply<ServerDept[]>>) =>
  saved(request, { alert: true, failed: '保存失败', refused: redraw })

async function addDepartment() {
  const name = await askName('新部门名称：', '名称不能为空')
  // The same path saves changes to existing departments under their own id; 0 says that this one
  // is new.
  if (name) await change(apiPost('/dept/save', { id: 0, name }))
}

async function deleteDepartment({ id = 0, n, p, head = [], parent }: Dept) {
  const people = workingEmployees().filter(({ dept }) => dept === n).length
  // What the deletion entails, to be read before agreeing. Counts of 0 are filtered out: with 3
  // people, no posts and one head, two lines follow the question.
  const lost = [
    people && `${people} 名员工仍记在该部门名下，由上级部门${parent ? `「${parent}」` : ''}的主管审批`,
    p.length && `岗位 ${p.join('、')} 将被删除`,
    head.length && `${head.join('、')} 不再是部门主管`,
  ].filter(Boolean)
  const question = [`确定删除部门「${n}」？`, ...lost].join('\n')
  if (await ask(question)) await change(apiPost('/dept/del', { id }))
}

async function renameDepartment({ id = 0, n }: Dept) {
  const name = await askName('修改部门名称：', '部门名称不能为空', n)
  // Nothing is sent after a cancel, a blank answer or an unchanged name.
  if (!name || name === n) return
  // The reply is awaited here, before `change` sees it, because the employees must carry the new
  // name by the time the page is drawn again. They are found by the department's id, since the
  // name on their records is still the old one, and those who have left are renamed as well.
  const reply = await settled(apiPost('/dept/save', { id, ...editOf({ name: n }, { name }) }))
  // The people show the new name too.
  if (reply.ok) for (const employee of EMPLOYEES) if (employee.deptId === id) employee.dept = name
  // Passes on the reply already received, so that success and refusal are reported as for other
  // changes without a second request.
  await change(Promise.resolve(reply))
}

const wagesText = (wages: Dept['wages']) =>
  wages ? SUBJECTS.get(wages)!.name : '按报工判断（制造费用或管理费用）'

/**
 * A department without a setting is compared as the unset choice, which also comes first in the
 * menu, so one can go back to it.
 */
function chooseWages({ id = 0, n, wages = '' }: Dept) {
  const choose = (chosen: typeof wages) =>
    change(apiPost('/dept/save', { id, ...editOf({ wages }, { wages: chosen }) }))
  menu(
    `「${n}」的工资计入`,
    (['', ...WAGE_SUBJECTS] as const).map((each) => [wagesText(each), () => choose(each)]),
  )
}

async function addPost({ id = 0 }: Dept) {
  const name = await askName('新增岗位名称：', '岗位名称不能为空')
  // One path serves three changes to posts: `name` alone adds one, `old` with `name` renames, and
  // `old` alone deletes.
  if (name) await change(apiPost('/dept/post', { dept: id, name }))
}

async function renamePost({ id = 0 }: Dept, old: string) {
  const name = await askName('修改岗位名称：', '岗位名称不能为空', old)
  if (name && name !== old) await change(apiPost('/dept/post', { dept: id, old, name }))
}

async function deletePost({ id = 0 }: Dept, old: string) {
  const question = `确定删除岗位「${old}」？\n该岗位下如有员工，请先在「人员归属调整」中调岗`
  if (await ask(question)) await change(apiPost('/dept/post', { dept: id, old }))
}

async function setParent(dept: Dept) {
  // Departments keep their parent by name, but the back end is sent an id. TOP and a missing
  // parent match no department and so become 0, which stands for having nothing above.
  const idOf = (name?: string | null) => DEPTS.find(({ n }) => n === name)?.id ?? 0
  const parent = await askWhich(
    `设置「${dept.n}」的上级部门${dept.parent ? `（现在是「${dept.parent}」）` : ''}`,
    [TOP, ...possibleParents(dept)].map((name) => [idOf(name), name] as const),
  )
  // Compared with undefined on purpose: 0 is a valid answer, the choice of the top level.
  if (parent === undefined) return
  const edit = editOf({ parent: idOf(dept.parent) }, { parent })
  await change(apiPost('/dept/save', { id: dept.id ?? 0, ...edit }))
}

function moveForm() {
  // The options are functions because the form is made before the departments are loaded; a fixed
  // list would keep what was there at that moment.
  return form({
    no: field.select(
      '选择员工',
      () =>
        workingEmployees().map(
          ({ no, name, dept, pos }) => [no, `${name}（当前：${placeOf({ dept, pos })}）`] as const,
        ),
      { required: true },
    ),
    deptId: field.select('调入部门', () => DEPTS.map(({ id = 0, n }) => [id, n] as const), {
      required: true,
    }),
    pos: field.text('调入岗位', { hint: worded('如 副机长'), required: '请填写调入岗位', max: 50 }),
  })
}

async function moveEmployee(
  { no, deptId, pos }: { no: string; deptId: number; pos: string },
  move: ReturnType<typeof moveForm>,
) {
  const employee = EMPLOYEES.find((each) => each.no === no)
  if (!employee) return
  const edit = editOf({ deptId: employee.deptId, pos: employee.pos }, { deptId, pos })
  // If the change didn't go through, the form keeps its values for another try, and no success is
  // announced.
  if (!(await changeEmployee(employee, edit))) return
  // The place is read from the employee's record, not from the form, so this must come after
  // changeEmployee.
  await say(`${employee.name} 已调整至 ${placeOf(employee)}`)
  move.reset()
  await redraw()
}
