/** What everybody may read of a colleague, and what they find of their own there. */
import { maskTel } from '../../../api/phones'
import { html, actions, card, facts, notes, page } from '../../kit/page'
import { face } from '../../kit/face'
import { row, rows, tiles } from '../../kit/records'
import { type Employee, telOf, workingEmployees } from '../../org/people/employees'
import { show, to } from '../../shell/routing/routing'
import { myScope } from '../employees-in-sight'
import { dial, headMark, messageButton, personHead } from './person'

/**
 * Shared with openEmp, which uses it when no employee has the number asked for. The function
 * delays the navigation until the link is followed.
 */
export const BACK_TO_CONTACTS = ['返回通讯录', () => show('vNewChat')] as const

export function colleaguePage(employee: Employee) {
  const { no, name, dept, pos, tags = [], join } = employee
  // The number is masked only for display; the call link and `dial` receive it whole. Without a
  // number, the call button is left out.
  const number = telOf(employee)
  // On one's own page the emergency contact appears, and the self-service tiles replace the
  // buttons for messaging and calling.
  const isOwn = no === myScope().no
  // Colleagues are matched by the department's name. People who have left and the person shown are
  // not listed.
  const colleagues = workingEmployees().filter((each) => each.dept === dept && each.no !== no)
  return page(
    { back: BACK_TO_CONTACTS, title: name, tools: messageButton(employee) },
    rows([personHead(employee, false)]),
    card(
      '基础信息',
      facts(
        ['姓名', html`${name} ${headMark(employee)}`],
        ['标签', tags.join('、')],
        ['工号', no],
        ['部门', dept],
        ['岗位', pos],
        ['入职日期', join],
        ['手机号', number && dial(number, maskTel(number))],
        isOwn && ['紧急联系人', employee.emg],
      ),
    ),
    isOwn
      ? selfService(no)
      : actions(
          messageButton(employee, 'main'),
          number && html`<a class="btn" href="tel:${number}">📞 拨打电话</a>`,
        ),
    card(
      html`${dept} · 其他同事`,
      rows(
        colleagues,
        (each) =>
          row({
            icon: face(each.avatar, each.name),
            title: each.name,
            text: each.pos,
            // Goes through openEmp again, so the reader's scope is checked afresh and the next
            // person may open as a full dossier.
            open: () => show('openEmp', each.no),
          }),
        '本部门暂无其他同事',
      ),
    ),
    notes('完整档案（合同、薪资、考勤明细、奖惩等）仅管理层可见'),
  )
}

/**
 * The number is needed only for the editing tile. vEmpEdit then decides whether the reader gets
 * the full form or the short one for their own details.
 */
function selfService(no: string) {
  return card(
    '我的自助',
    tiles([
      { icon: '⏰', label: '我的考勤', open: to('vAtt') },
      { icon: '📝', label: '我的请假', open: to('vLeave') },
      { icon: '🌙', label: '我的加班', open: to('vOvertime') },
      { icon: '📊', label: '我的考核', open: () => show('vMyAssess') },
      { icon: '💰', label: '我的工资', open: to('vSalary') },
      { icon: '✏️', label: '编辑信息', open: () => show('vEmpEdit', no) },
    ]),
  )
}
