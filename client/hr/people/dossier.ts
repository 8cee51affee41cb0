/** An employee's dossier: the whole of it for whoever keeps the record, a card for everybody else. */
import { html, nothing } from 'lit-html'
import type { DataOf } from '../../../api/contract'
import { yuan } from '../../../api/money'
import { editOf } from '../../../api/edits'
import { inScope, isWorking } from '../../../api/org/employee-rules'
import { maskTel } from '../../../api/phones'
import { actions, button } from '../../kit/buttons'
import { shownName } from '../../org/departments/departments'
import { say } from '../../kit/dialogs'
import { face } from '../../kit/face'
import { tag } from '../../kit/figures'
import { callout, card, facts, note, notes, page, stack, type View } from '../../kit/page'
import { choosePicture } from '../../kit/pictures'
import { row, rows, tiles } from '../../kit/rows'
import { table } from '../../kit/table'
import { loadEmployees } from '../../org/people/choices'
import {
  workingEmployees,
  changeEmployee,
  type Employee,
  EMPLOYEES,
  openEmployee,
  telOf,
} from '../../org/people/employees'
import { ifMay, may } from '../../shell/may'
import { ready } from '../../shell/ready'
import { apiGet, apiPost } from '../../shell/rest'
import { backTo, c, doNav, here, nav, redraw, screenNow, show } from '../../shell/routing'
import { saved } from '../../shell/saving'
import { state } from '../../shell/state'
import { isDemoCompany } from '../../shell/storage/lists'
import { ASSESSMENTS, validRecords } from '../assessment/records'
import { buttons, contractTag, myScope, over, signed } from '../pieces'
import { DEMO_REWARDS, DEMO_TRAINING, demoDetails, numberOf } from './demo-dossier'
import { saveEmployees } from './import'

const FACE_COLOURS = ['#1d4ed8', '#0f766e', '#6d28d9', '#b45309', '#be185d', '#0369a1', '#4d7c0f']

export async function openEmp(no = state.emp): Promise<void> {
  state.v = 'emp'
  await ready([], loadEmployees())
  const employee = EMPLOYEES.find((each) => each.no === no)
  if (!employee) return c(page({ back: backToContacts() }, callout('没有这位员工的档案', 'gray')))
  if (!inScope(myScope(), employee)) return c(basicCard(employee))
  const [extras] = await ready([ASSESSMENTS], apiGet(`/hr/dossier?no=${encodeURIComponent(employee.no)}`))
  c(fullDossier(employee, extras))
}

const backToContacts = () => ['返回通讯录', () => doNav('addr')] as const

function basicCard(employee: Employee) {
  const { no, name, dept, pos, tags = [], join } = employee
  const number = telOf(employee)
  const isOwn = no === myScope().no
  const colleagues = workingEmployees().filter((each) => each.dept === dept && each.no !== no)
  return page(
    { back: backToContacts(), title: name, tools: messageButton(employee) },
    card('', head(employee, nothing)),
    card(
      '基础信息',
      facts(
        ['姓名', html`${name} ${headMark(employee)}`],
        ['标签', tags.join('、')],
        ['工号', no],
        ['部门', shownName(dept)],
        ['岗位', shownName(pos)],
        ['入职日期', join],
        ['手机号', number && dial(number, maskTel(number))],
        ...(isOwn ? [['紧急联系人', employee.emg] as const] : []),
      ),
    ),
    actions(
      messageButton(employee, 'main'),
      number ? html`<a class="btn" href="tel:${number}">📞 拨打电话</a>` : nothing,
    ),
    isOwn ? selfService(no) : nothing,
    card(
      html`${shownName(dept)} · 其他同事`,
      rows(
        colleagues,
        (each) =>
          row({
            icon: face(each.avatar, each.name),
            title: each.name,
            text: shownName(each.pos),
            open: () => openEmployee(each.no),
          }),
        '本部门暂无其他同事',
      ),
    ),
    notes('完整档案（合同、薪资、考勤明细、奖惩等）仅管理层可见'),
  )
}

function selfService(no: string) {
  return card(
    '我的自助',
    tiles([
      { icon: '⏰', label: '我的考勤', open: () => nav('att') },
      { icon: '📝', label: '我的请假', open: () => nav('leave') },
      { icon: '🌙', label: '我的加班', open: () => nav('ot') },
      { icon: '📊', label: '我的考核', open: () => show('vMyAssess') },
      { icon: '💰', label: '我的工资', open: () => nav('salary') },
      { icon: '✏️', label: '编辑信息', open: () => show('vEmpEdit', no) },
    ]),
  )
}

function fullDossier(employee: Employee, { month, annual, lastLeave }: DataOf<'GET /hr/dossier'>) {
  const { no, name, dept, pos, tags = [], join, ph = '', salary = 0 } = employee
  const isAdmin = myScope().all
  const edits = may('hr.edit')
  const demo = isDemoCompany() ? demoDetails(employee) : undefined
  const tagChip = (text: string) =>
    tag(text, text.includes('主管') ? 'pur' : text.includes('班组') ? 'amber' : 'gray')
  const rewards = validRecords()
    .filter(({ emp }) => emp === no)
    .map(({ result, date, type, item, score }) => [
      result,
      `${date} ${type} · ${item}`,
      `${signed(score)} 分`,
    ])
  const renew = () => (demo ? say('演示：已发起续签流程') : show('vEmpEdit', no))

  return page(
    {
      back: backTo('返回人员列表', 'vHr'),
      title: html`${name} 的资料`,
      tools: [
        messageButton(employee),
        edits || no === myScope().no ? button('✏️ 编辑', () => show('vEmpEdit', no), 'small') : nothing,
      ],
    },
    card(
      '',
      stack(
        head(
          employee,
          contractTag(employee),
          html`<p>${tags.length ? tags.map(tagChip) : note('暂无标签')}</p>`,
        ),
        buttons(
          edits ? button('📷 更换头像', () => setAvatar(employee), 'small') : nothing,
          edits && isAdmin ? button('🏷 设置标签/主管', () => show('vEmpTags', no), 'small') : nothing,
        ),
      ),
    ),
    html`<div class="two">
      ${[
        card(
          '',
          facts(
            ['工号', no],
            ['姓名', name],
            ['部门', shownName(dept)],
            ['岗位', shownName(pos)],
            ['入职日期', join],
            ...(employee.left ? [['离职日期', employee.left] as const] : []),
            ['手机号', ph],
          ),
        ),
        card(
          '个人基础信息',
          facts(
            ...(demo?.person ?? []),
            ['手机号码', ph && dial(telOf(employee), ph)],
            ...(demo?.contact ?? []),
          ),
        ),
        card(
          '身份与银行信息',
          facts(['身份证号', employee.id], ['紧急联系人', employee.emg], ...(demo?.bank ?? [])),
        ),
        card(
          '劳动合同',
          facts(
            ['合同编号', employee.cno],
            ['签订日期', employee.cs],
            ['到期日期', employee.ce],
            ['合同状态', contractTag(employee)],
            ...(demo?.contract ?? []),
          ),
        ),
        isAdmin
          ? card('薪资信息（仅管理层可见）', facts(['月薪', yuan(salary)], ...(demo?.insurance ?? [])))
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
        card(
          '奖惩记录',
          table(
            [...rewards, ...(demo ? DEMO_REWARDS : [])],
            [
              ['类型', ([kind]) => tag(kind, kind === '奖励' ? 'green' : 'red')],
              ['事项', ([, item]) => item],
              ['结果', ([, , result]) => result],
            ],
          ),
        ),
        demo
          ? card(
              '培训记录',
              table(DEMO_TRAINING, [
                ['培训项目', ([course]) => course],
                ['日期', ([, date]) => date],
                ['结果', ([, , result]) => tag(result, result === '合格' ? 'green' : 'blue')],
              ]),
            )
          : nothing,
      ]}
    </div>`,
    card(
      '操作',
      buttons(
        ifMay('hr.edit', [
          button('续签合同', renew, 'small'),
          button('调整岗位', () => show('vTransfer', no), 'small'),
        ]),
        button('导出档案', () => saveEmployees([employee], `员工档案-${name}.csv`), 'small'),
        ifMay(
          'hr.edit',
          button(
            isWorking(employee) ? '办理离职' : '办理复职',
            () => toggleWorking(employee),
            'small danger',
          ),
        ),
      ),
    ),
  )
}

function head(employee: Employee, mark: View, below?: View) {
  const { no, name, dept, pos, join, avatar } = employee
  return html`<div class="hr-person">
    <span class="hr-face" .style=${`background: ${FACE_COLOURS[numberOf(employee) % 7]}`}
      >${face(avatar, name)}</span
    >
    <div>
      <p>${over(html`<b>${name}</b> ${mark}`, `${no} ｜ 入职 ${join || '—'}`)}</p>
      <p>
        ${tag(shownName(dept), 'blue')} ${pos ? tag(shownName(pos)) : nothing}
        ${below ? headMark(employee) : nothing}
      </p>
      ${below}
    </div>
  </div>`
}

const headMark = ({ isHead }: Employee) => (isHead ? tag('部门主管', 'pur') : nothing)
const dial = (number: string, text: string) => html`<a class="link" href="tel:${number}">${text}</a>`
const messageButton = (employee: Employee, look: 'main' | 'small' = 'small') =>
  ifMay(
    'chat.edit',
    button('💬 发消息', () => chatWith(employee), look),
  )

async function chatWith({ name, userId }: Employee) {
  if (!userId && !isDemoCompany()) return say(`${name} 还没有开通账号，暂时不能发消息`)
  const { directChat, openChat } = await import('../../messaging/chats/chats')
  return openChat(directChat(name, userId).id)
}

async function setAvatar(employee: Employee) {
  const data = await choosePicture({ square: 240 })
  if (!data) return
  await saved(apiPost('/files', { data }), {
    next: async ({ url }) =>
      (await here(changeEmployee(employee, editOf({ avatar: employee.avatar }, { avatar: url })))) &&
      redraw(),
  })
}

async function toggleWorking(employee: Employee) {
  const stillShown = screenNow()
  const { changeWorking } = await import('../../org/people/leaving')
  await changeWorking(employee, () => stillShown() && redraw())
}
