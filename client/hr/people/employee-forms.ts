/** Adding an employee, and editing a dossier. */
import { yuan } from '../../../api/money'
import { CONTRACT_STATES } from '../../../api/hr/choices'
import { digitsOf, FIRST_SALARY, isUnpaid } from '../../../api/hr/import-rules'
import type { NewEmployee } from '../../../api/hr/dossiers'
import type { EmployeeFields } from '../../../api/org/people'
import { inScope, nextEmpNo } from '../../../api/org/employee-rules'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import { say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { callout, panel, facts, locked } from '../../kit/page'
import { DEPTS, loadDepts, placeOf } from '../../org/departments/departments'
import { changeEmployee, type Employee, EMPLOYEES, reloadEmployees } from '../../org/people/employees'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { formSaved } from '../../shell/routing/giving-way'
import { drawPage, here, screenNow, show } from '../../shell/routing/routing'
import { backToHr, freshEmployees, myScope } from '../employees-in-sight'

/**
 * An unknown or missing department has no posts, so the list of choices is empty rather than
 * failing.
 */
const postsOf = (deptId?: number) => DEPTS.find(({ id }) => id === deptId)?.p ?? []
const emergencyField = (value = '') =>
  field.text('紧急联系人', { value, hint: '如 王芳 139****0000', max: 100 })

/**
 * Only digits count towards the length, so spaces or dashes typed between them do no harm. `fault`
 * serves both as the message for an empty field and as the one for too few digits; a long enough
 * number makes the check false.
 */
function phoneField(digits: number, fault: string, value = '') {
  const check = (typed: string) => digitsOf(typed).length < digits && fault
  return field.text('手机号', { value, as: 'tel', hint: '11 位手机号', max: 30, required: fault, check })
}

/** The fields of department and post. A form hands its changes to `follow`, so that the post fits the department. */
function placeFields(deptId?: number, pos = postsOf(deptId)[0], now = '', moves = () => true) {
  // An entry without an id is offered as 0, because the select needs a number for each choice.
  const depts = DEPTS.map(({ id = 0, n }) => [id, n] as const)
  // Somebody's department may not be on the chart.
  const isListed = deptId === undefined || depts.some(([id]) => id === deptId)
  // If the present department isn't on the chart, it is put first under its current name.
  // Otherwise the select would have no entry for the value it starts with.
  return {
    fields: {
      deptId: field.select<number>('部门', isListed ? depts : [[deptId!, now], ...depts], {
        value: deptId,
        required: true,
        when: moves,
      }),
      pos: field.select('岗位', () => postsOf(deptId), { value: pos }),
    },
    follow(chosen: number | undefined, set: (values: { pos?: string }) => void) {
      // The form calls this on every change, not just a new department. Without this return,
      // choosing a post would at once be undone by resetting it to the department's first.
      if (chosen === deptId) return
      // Must be updated before the post is set: the list of posts offered is read from this same
      // variable, and the new value has to be one of them.
      deptId = chosen
      set({ pos: postsOf(deptId)[0] })
    },
  }
}

export async function vEmpNew() {
  await ready([], freshEmployees(), loadDepts())
  // Not a constant, because a refused save replaces it. The heading and the next request both read
  // it anew.
  let no = nextEmpNo(EMPLOYEES)
  const place = placeFields(DEPTS[0]?.id)
  // The `satisfies` clause makes the compiler demand a field for each property of a new employee
  // except the number and the department's name, which are filled in on saving.
  const entry = form(
    {
      name: field.text('姓名', { hint: '请输入姓名', max: 50, required: true }),
      ph: phoneField(11, '请填写 11 位手机号'),
      ...place.fields,
      join: field.date('入职日期', { value: dayText() }),
      cst: field.select('合同状态', CONTRACT_STATES, { value: '试用', required: true }),
      emg: emergencyField(),
    } satisfies Record<Exclude<keyof NewEmployee, 'no' | 'dept'> | 'deptId', unknown>,
    ({ deptId }): void => place.follow(deptId, entry.set),
  )
  // The page is passed as a function so that a redraw shows the number as it is then, including
  // one replaced after a refusal.
  drawPage(() => [
    { back: backToHr(), title: '新增员工', sub: `工号 ${no}（自动生成）` },
    entry.panel(
      '保存并添加',
      async ({ pos = '', deptId, ...values }) => {
        // The form holds the department's id, but the request carries its name, so the id is taken
        // out of the values and looked up here.
        const dept = DEPTS.find(({ id }) => id === deptId)?.n ?? ''
        const done = `已新增员工\n${no} ｜ ${values.name} ｜ ${placeOf({ dept, pos })}`
        await saved(apiPost('/hr/emp/add', { no, pos, dept, ...values }), {
          alert: true,
          done,
          next: () => show('vHr'),
          // Somebody else may have taken the number. The next try gets a new one, and keeps what was typed.
          async refused() {
            // The list must be fresh before the next number is worked out from it, or the number
            // just refused could come up again.
            await here(reloadEmployees())
            no = nextEmpNo(EMPLOYEES)
          },
        })
      },
      {
        live: () =>
          callout(
            `新增后自动进入人员列表与通讯录，可到「人员账户」为其开通登录账号。月薪先按 ${yuan(FIRST_SALARY)} 计，请在档案中改为实际月薪。`,
          ),
      },
    ),
  ])
}

/**
 * Chooses among three pages. An editor with the person in scope gets the full form, even for their
 * own record; otherwise one's own record opens the short form. Anybody else, and a number that
 * matches nobody, gets the locked notice.
 */
export async function vEmpEdit(no: string) {
  await ready([], freshEmployees(), loadDepts())
  const employee = EMPLOYEES.find((each) => each.no === no)
  const head = { back: ['返回档案', () => show('openEmp', no)] as const, sub: no }
  if (employee && may('hr.edit') && inScope(myScope(), employee))
    drawPage({ ...head, title: '编辑档案' }, panel(fullForm(employee)))
  else if (employee && no === myScope().no) drawPage({ ...head, title: '编辑我的信息' }, ownForm(employee))
  else drawPage(head, locked('只能修改本部门员工的档案'))
}

/** The tags, the picture, leaving and the account have ways of their own. Nobody changes an identity number. */
type EditedElsewhere = 'tags' | 'isHead' | 'avatar' | 'st' | 'userId' | 'id'

function fullForm(employee: Employee) {
  const { no, name, ph, join, enrolled, cno, cst, cs, ce, emg, salary } = employee
  // Only the management moves itself: a department decides whose records one keeps.
  const moves = () => myScope().all || no !== myScope().no
  const place = placeFields(employee.deptId, employee.pos, employee.dept, moves)
  // Written by the change handler below and read by the condition of the starting day's field,
  // which is how an edit elsewhere in the form makes that field appear.
  let isMoved = false
  // The starting day proposes the entry date only for somebody still on the first salary who
  // entered this month or last. The comparison is of texts: a full day sorts after the bare month
  // it begins with, so even the first day of last month passes, while earlier months do not.
  // Everybody else starts from the first of this month.
  const edit = form(
    {
      name: field.text('姓名', { value: name, max: 50, required: true }),
      ph: phoneField(7, '请填写有效手机号', ph),
      join: field.date('入职日期', {
        value: join,
        note: '入职当月按此日期起算工资，空着按整月在职计',
        required: !join && isUnpaid(employee) && '请填写入职日期',
      }),
      ...place.fields,
      cno: field.text('合同编号', { value: cno, max: 50 }),
      cst: field.select<string>('合同状态', ['生效', '30天内到期', '已过期', '试用'], {
        value: cst || undefined,
      }),
      cs: field.date('合同开始', { value: cs }),
      ce: field.date('合同结束', { value: ce }),
      salary: field.amount('月薪（元）', {
        value: salary,
        min: 0,
        max: 1e8,
        // Whoever sees only a part of the company isn't shown the salary field, though a change of
        // department or post can still bring up the starting day for them.
        when: () => myScope().all,
        note: '工资条另加 10% 绩效奖金：月薪 6,000 元，应发 6,600 元',
      }),
      from: field.date('从哪天起', {
        // The salary with which everybody begins is no agreed one, so a newcomer's real one holds from the entry on.
        value:
          salary === FIRST_SALARY && join && join > monthBefore(thisMonth()) ? join : `${thisMonth()}-01`,
        max: dayText(),
        required: true,
        note: '月中才调薪、调岗或计件改月薪的，请选实际那天：之前的日子仍按原来的计。原来填错的，请选入职日期',
        // Of an account's record, nothing has been said before.
        when: () => isMoved && Boolean(join || !enrolled),
      }),
      emg: emergencyField(emg),
    } satisfies Record<Exclude<keyof EmployeeFields, EditedElsewhere> | 'from', unknown>,
    (draft): void => {
      place.follow(draft.deptId, edit.set)
      // Compared with the stored record, not with the previous keystroke. Raising 8000 to 9000
      // makes it true, and typing 8000 again makes it false and hides the day. An empty salary and
      // zero count as the same.
      isMoved =
        draft.deptId !== employee.deptId ||
        draft.pos !== employee.pos ||
        (draft.salary ?? 0) !== (salary ?? 0)
    },
  )
  return edit.view(
    '保存档案',
    async ({ pos = '', name, ph, from }) => {
      const stillShown = screenNow()
      // The starting day is blanked here so that it doesn't count as a change to the record. It
      // travels beside the old and new values instead, and says from when they hold.
      const { was, now } = edit.edit((values) => ({ ...values, from: '' }))
      // If the change doesn't go through, the function ends and the form stays open with what was
      // typed.
      if (!(await changeEmployee(employee, { was, now, from }))) return
      await say(`档案已保存\n${name} ｜ ${placeOf({ dept: employee.dept, pos })}\n手机：${ph}`)
      // The user may have gone elsewhere while the save or the message was pending; then they
      // aren't pulled back to the dossier.
      if (!stillShown()) return
      formSaved()
      await show('openEmp', no)
    },
    { live: () => callout(`提示：工号 ${no} 不可修改；姓名、部门、岗位保存后同步到通讯录与考勤统计。`) },
  )
}

/**
 * Shows the fixed details as plain facts and offers two fields, of which only the emergency
 * contact is sent. A changed phone number is merely noticed: the closing message then points to
 * the separate way of changing it, and the contact is saved all the same.
 */
function ownForm(employee: Employee) {
  const { no, name, dept, pos, join, cno, cst, cs, ce } = employee
  const edit = form({ ph: phoneField(7, '请填写有效手机号', employee.ph), emg: emergencyField(employee.emg) })
  return [
    callout('你可以修改自己的手机号、紧急联系人等基础信息；姓名、部门、岗位、合同信息如需变更请联系管理层。'),
    panel(
      facts(
        ['姓名', name],
        ['入职日期', join],
        ['部门', dept],
        ['岗位', pos],
        ['合同编号', cno],
        ['合同状态', cst],
        ['合同开始', cs],
        ['合同结束', ce],
      ),
    ),
    edit.panel('保存档案', ({ ph, emg }) =>
      saved(apiPost('/hr/emp/own', { emg }), {
        alert: true,
        done:
          ph === employee.ph ? '我的信息已保存' : '手机号需通过「更换手机号」验证后才能修改\n其余信息已保存',
        // The contact is written into the employee held in memory before the dossier opens, so the
        // page drawn from that object has the new value.
        next: () => ((employee.emg = emg), show('openEmp', no)),
      }),
    ),
  ]
}
