/** An employee's dossier: the whole of it for whoever keeps the record, a card for everybody else. */
import type { DataOf } from '../../../api/contract'
import { signed, yuan } from '../../../api/money'
import { editOf } from '../../../api/edits'
import { contractOf, contractState, inScope, isWorking } from '../../../api/org/employee-rules'
import { html, button, buttons, callout, card, panel, facts, note, page } from '../../kit/page'
import { say } from '../../kit/dialogs'
import { rows, tag } from '../../kit/records'
import { choosePicture } from '../../kit/pictures'
import { table } from '../../kit/table'
import { loadEmployees } from '../../org/people/choices'
import { changeEmployee, type Employee, EMPLOYEES, telOf } from '../../org/people/employees'
import { may } from '../../shell/session/user'
import { ready, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { backTo, drawScreen, drawPage, here, redraw, screenNow, show } from '../../shell/routing/routing'
import { isDemoCompany } from '../../shell/storage/lists'
import { ASSESSMENTS, validRecords } from '../assessment/records'
import { contractTag, myScope } from '../employees-in-sight'
import { DEMO_REWARDS, DEMO_TRAINING, demoDetails } from './demo-dossier'
import { BACK_TO_CONTACTS, colleaguePage } from './colleague'
import { saveEmployees } from './import'
import { dial, messageButton, personHead } from './person'

/**
 * Ends in one of three pages: a notice when nobody has this number, the colleague's card when the
 * person is outside the reader's scope, or the full dossier. The employees must be loaded first,
 * since the lookup runs on the list they fill.
 */
export async function openEmp(no: string): Promise<void> {
  await ready([], loadEmployees())
  const employee = EMPLOYEES.find((each) => each.no === no)
  if (!employee) return drawPage({ back: BACK_TO_CONTACTS }, callout('没有这位员工的档案', 'gray'))
  // This check comes before the dossier request, so for somebody out of scope the attendance and
  // leave figures are never asked for.
  if (!inScope(myScope(), employee)) return drawScreen(colleaguePage(employee))
  // The assessments are awaited together with the figures because `rewards` reads them
  // synchronously while the page is being built.
  const [extras] = await ready([ASSESSMENTS], apiGet(`/hr/dossier?no=${encodeURIComponent(employee.no)}`))
  drawScreen(fullDossier(employee, extras))
}

/**
 * Puts together three sources: the employee's record, the attendance and leave figures just
 * fetched, and the invented details. The last are empty lists in a real company, so their spreads
 * add nothing there. Pay is shown only to a reader whose scope covers everybody.
 */
function fullDossier(employee: Employee, { month, annual, lastLeave }: DataOf<'GET /hr/dossier'>) {
  const { no, name, dept, pos, join, left, ph = '', salary = 0 } = employee
  const demo = demoDetails(employee)
  return page(
    {
      back: backTo('返回人员列表', 'vHr', { vHrRisk: '返回风险预警', vContractsHub: '返回合同管理' }),
      title: html`${name} 的资料`,
      tools: [
        messageButton(employee),
        (may('hr.edit') || no === myScope().no) && button('✏️ 编辑', () => show('vEmpEdit', no), 'small'),
      ],
    },
    panel(overview(employee)),
    html`<div class="two">
      ${[
        panel(
          facts(
            ['工号', no],
            ['姓名', name],
            ['部门', dept],
            ['岗位', pos],
            ['入职日期', join],
            !!left && ['离职日期', left],
            ['手机号', ph],
          ),
        ),
        card(
          '个人基础信息',
          facts(...demo.person, ['手机号码', ph && dial(telOf(employee), ph)], ...demo.contact),
        ),
        card('身份与银行信息', facts(['身份证号', employee.id], ['紧急联系人', employee.emg], ...demo.bank)),
        card(
          '劳动合同',
          facts(
            ['合同编号', employee.cno],
            ['签订日期', employee.cs],
            ['到期日期', employee.ce],
            ['合同状态', contractTag(employee)],
            ...demo.contract,
          ),
        ),
        myScope().all
          ? card('薪资信息（仅管理层可见）', facts(['月薪', yuan(salary)], ...demo.insurance))
          : card('提示', note('薪资信息仅管理层可见。')),
        card(
          '考勤（本月）',
          facts(
            ['出勤天数', `${month.days} 天`],
            ['迟到次数', `${month.late} 次`],
            ['加班时长', `${month.otH} 小时`],
          ),
        ),
        card(
          '请假记录',
          facts(
            ['年假', `已用 ${annual.used} 天 / 共 ${annual.total} 天`],
            ['最近请假', lastLeave && `${lastLeave.from} ${lastLeave.type} ${lastLeave.days} 天（已批）`],
          ),
        ),
        card('奖惩记录', rewards(no)),
        isDemoCompany() && card('培训记录', demoTraining()),
      ]}
    </div>`,
    card('操作', ways(employee)),
  )
}

function overview(employee: Employee) {
  const { no, tags = [] } = employee
  // An ended contract and one about to end both bring up the highlighted renewal button, though
  // only for somebody still working. The renewal button at the foot of the page doesn't depend on
  // either.
  const { ended, endsSoon } = contractOf(contractState(employee))
  // The tests run in order, so a tag containing both words gets the colour of the first.
  const tagChip = (text: string) =>
    tag(text, text.includes('主管') ? 'pur' : text.includes('班组') ? 'amber' : 'gray')
  // Changing the picture needs the right to edit; setting tags needs that right and a scope
  // covering everybody, because a tag can also mark a head of department.
  return [
    rows([personHead(employee, contractTag(employee), tags.length ? tags.map(tagChip) : '暂无标签')]),
    buttons(
      may('hr.edit') && [
        isWorking(employee) &&
          (ended || endsSoon) &&
          button('续签合同', () => renewContract(employee), 'small main'),
        button('📷 更换头像', () => setAvatar(employee), 'small'),
      ],
      may('hr.edit') && myScope().all && button('🏷 设置标签/主管', () => show('vEmpTags', no), 'small'),
    ),
  ]
}

function rewards(no: string) {
  // Each valid record becomes the same three cells as the demonstration's entries, so that both
  // can stand in one table. Real records come first, and the invented ones are added only in the
  // demonstration company.
  const assessed = validRecords()
    .filter(({ emp }) => emp === no)
    .map(({ result, date, type, item, score }) => [
      result,
      `${date} ${type} · ${item}`,
      `${signed(score)} 分`,
    ])
  // Only the one reward kind is green. Any other result, including one added later, is shown in
  // red.
  return table(
    [...assessed, ...(isDemoCompany() ? DEMO_REWARDS : [])],
    [
      ['类型', ([kind]) => tag(kind, kind === '奖励' ? 'green' : 'red')],
      ['事项', ([, item]) => item],
      ['结果', ([, , result]) => result],
    ],
  )
}

function demoTraining() {
  return table(DEMO_TRAINING, [
    ['培训项目', ([course]) => course],
    ['日期', ([, date]) => date],
    ['结果', ([, , result]) => tag(result, result === '合格' ? 'green' : 'blue')],
  ])
}

/**
 * Exporting is open to whoever can see the dossier, while the other buttons need the right to
 * edit. The export passes a list of one to the function that saves employees, with a file name of
 * its own.
 */
function ways(employee: Employee) {
  const { no, name } = employee
  return buttons(
    may('hr.edit') && [
      button('续签合同', () => renewContract(employee), 'small'),
      button('调整岗位', () => show('vTransfer', no), 'small'),
    ],
    button('导出档案', () => saveEmployees([employee], `员工档案-${name}.csv`), 'small'),
    may('hr.edit') &&
      button(isWorking(employee) ? '办理离职' : '办理复职', () => toggleWorking(employee), 'small danger'),
  )
}

/**
 * In the demonstration this only shows a message. Elsewhere renewal means editing the contract's
 * dates, so it opens the same form as the edit button.
 */
const renewContract = ({ no }: Employee) =>
  isDemoCompany() ? say('演示：已发起续签流程') : show('vEmpEdit', no)

/**
 * Works in two steps: the picture is uploaded first, and the address returned is then written to
 * the employee's record. The page is redrawn only if the second step succeeds, so a failed change
 * leaves the old picture on display.
 */
async function setAvatar(employee: Employee) {
  const data = await choosePicture({ square: 240 })
  // No picture was chosen, so nothing is uploaded and the record stays as it is.
  if (!data) return
  await saved(apiPost('/files', { data }), {
    next: async ({ url }) =>
      (await here(changeEmployee(employee, editOf({ avatar: employee.avatar }, { avatar: url })))) &&
      redraw(),
  })
}

async function toggleWorking(employee: Employee) {
  // Taken before the first wait. Loading the module and answering its questions both take time,
  // and the redraw must not hit a different page opened meanwhile.
  const stillShown = screenNow()
  // The code for leaving and returning is loaded only when the button is pressed.
  const { changeWorking } = await import('../../org/people/leaving')
  await changeWorking(employee, () => stillShown() && redraw())
}
