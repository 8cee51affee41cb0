/** Requests to move an employee to another post. */
import type { Status } from '../../../api/approval/documents/record'
import { TRANSFER_KINDS } from '../../../api/hr/choices'
import type { Transfer } from '../../../api/hr/requests'
import { dayText } from '../../../api/times'
import { button, card, notes } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { loadEmployees } from '../../org/people/choices'
import { DEPTS, placeOf } from '../../org/departments/departments'
import { worded } from '../../shell/words/industry-words'
import { begunBy, may } from '../../shell/session/user'
import { windowOf } from '../../shell/requests/mirrors'
import { reach } from '../../shell/requests/reach'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { drawPage, show } from '../../shell/routing/routing'
import {
  backToHr,
  employeeField,
  outcome,
  stateTag,
  verdictButtons,
  waitingAmong,
  waitingTag,
} from '../employees-in-sight'

/**
 * Shared by successive drawings of the page: vTransfer asks for the window with its newest value
 * and lets it draw the control for older records.
 */
const transfersReach = reach()

/**
 * The optional emp is handed to the employee field as its starting choice, so the page can be
 * opened for a particular person. The employees are loaded beside the transfers because the form
 * offers them; that second result is not kept.
 */
export async function vTransfer(emp?: string) {
  const [transfers] = await ready(
    [],
    windowOf('transfers', { newest: transfersReach.newest }),
    loadEmployees(),
  )
  // One message serves both the department and the post, as either one missing leaves the request
  // incomplete.
  const required = '请填写调入部门和岗位'
  const entry = form({
    emp: employeeField(({ name, dept, pos }) => `${name}（${placeOf({ dept, pos })}）`, emp),
    dept: field.text('调入部门', {
      hint: worded('如 印刷车间'),
      max: 50,
      required,
      suggest: DEPTS.map(({ n }) => n),
    }),
    pos: field.text('调入岗位', { hint: worded('如 副机长'), max: 50, required }),
    date: field.date('生效日期', { value: dayText(7), required: true }),
    kind: field.one('调岗类型', TRANSFER_KINDS, { value: '平级调动', required: true }),
    reason: field.text('调岗原因', { hint: '请填写调岗原因', max: 500 }),
  })
  // Closes up the dots inside each place so that the arrow stands out: "A · B → C · D" becomes
  // "A·B → C·D". The record comes from the server's reply, which is where the number is known.
  const message = ({ no, name, from, to }: Transfer) =>
    `调岗申请已提交\n单号：${no}\n${name}：${`${from} → ${to}`.replaceAll(' · ', '·')}\n等待审批`
  // The form needs 'hr.edit', while the list of transfers is drawn without that condition. The
  // closing note matters because approval and the employee's record are separate steps: the new
  // department and post are entered by hand.
  drawPage(
    { back: backToHr(), title: '调岗申请', tools: waitingTag(waitingAmong(transfers.rows)) },
    begunBy(
      'hr.edit',
      entry.panel('提交调岗申请', (values) =>
        saved(apiPost('/hr/transfer/submit', values), { alert: true, done: message }),
      ),
    ),
    card('调岗记录', rows(transfers.rows, transferRow, '暂无调岗记录')),
    transfersReach.more('查看更早的记录', transfers.more),
    may('hr.edit') && notes('通过后，请在员工档案里修改部门和岗位'),
  )
}

/** What was agreed to is entered in the employee's record. */
const inRecord = ({ no, emp }: Transfer) => [
  button('✏️ 修改档案', () => show('vEmpEdit', emp), 'small main'),
  button('不用修改', () => saved(apiPost('/hr/transfer/done', { no }), { done: '已从待办中移除' }), 'small'),
]

function transferRow(transfer: Transfer) {
  const { no, name, st, kind, from, to, date, reason, by, toDo } = transfer
  // Takes the status as an argument, hiding the row's st, so the message names the status it is
  // given and not the one on display.
  const told = (st: Status) => outcome(`${name} 调岗单`, st)
  return row({
    key: no,
    title: name,
    mark: [stateTag(st), kind ? tag(kind) : ''],
    text: [`${from} → ${to}`, `生效 ${date} ｜ ${reason}`, `单号 ${no} · 发起人 ${by}`],
    buttons: toDo
      ? may('hr.edit') && inRecord(transfer)
      : verdictButtons(transfer, '/hr/transfer/decide', told),
  })
}
