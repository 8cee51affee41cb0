/** How a manager brings people into the company: by a code, or by name and phone; and the applications to decide. */
import { INVITING } from '../../../api/org/hr-rights'
import type { Applicant, Decision, DirectInvite, SentInvite } from '../../../api/org/people'
import { ROLE_NAMES } from '../../../api/rights'
import {
  html,
  actions,
  button,
  decision,
  card,
  panel,
  empty,
  locked,
  note,
  notes,
  sideBySide,
  stack,
  type View,
  minuteOf,
} from '../../kit/page'
import { ask, say } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { copyText } from '../../kit/links'
import { qrCanvas } from '../../kit/qr'
import { row, rows } from '../../kit/records'
import { worded } from '../../shell/words/industry-words'
import { may, rolesToGive, whyNot } from '../../shell/session/user'
import { ready, service, together, saved } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { drawPage, here, show, to, redraw } from '../../shell/routing/routing'
import { loadEmployees, nameField } from '../people/choices'
import { DEPTS, loadDepts } from '../departments/departments'
import { EMPLOYEES } from '../people/employees'
import '../org.css'

/** Where a newcomer can belong; `current` first when it is none of them. */
function deptChoices(current = '') {
  // Names from the employees' records come first, then those of the departments, each kept once:
  // people in A and B with departments B and C give A, B, C. The order matters, because the forms
  // preselect the first entry.
  const names = new Set([...EMPLOYEES.map((employee) => employee.dept), ...DEPTS.map((dept) => dept.n)])
  names.delete('')
  if (current && !names.has(current)) return [current, ...names]
  // With no names at all, two stock departments are offered. The list is therefore never empty,
  // and callers can rely on its first entry.
  return names.size ? [...names] : ['生产部', '办公室']
}

const toAddressBook = ['返回', () => show('vNewChat')] as const

export async function vInvitePage() {
  // Checked before anything is loaded: without the right to invite, the page only says why it is
  // locked.
  if (!may(INVITING)) return drawPage({ back: toAddressBook, title: '邀请成员' }, locked(whyNot(INVITING)))
  await ready([], loadEmployees(), loadDepts())
  // Worked out after both lists are loaded, and passed to the forms as a plain list. The choices
  // therefore stay the same until the page is opened again.
  const depts = deptChoices()
  const codeForm = form({
    dept: field.select('加入后归属部门', depts, { value: depts[0], required: true }),
    days: field.select(
      '邀请有效期',
      [
        [7, '7 天'],
        [30, '30 天'],
        [1, '1 天'],
      ],
      { value: 7, required: true },
    ),
  })
  const direct = form({
    name: nameField('员工姓名'),
    phone: field.phone('手机号（对方登录用）', '手机号格式不正确，应为 11 位数字', {
      required: '请填写手机号',
    }),
    deptName: field.select('部门', depts, { value: depts[0], required: true }),
    pos: field.text('职务', { hint: worded('选填，如：机长 / 生产主管'), max: 50 }),
    role: field.select('角色', rolesToGive(), { value: 'staff', required: true }),
  })
  // Unset until a code has been made. It lives outside the drawing function, so the card survives
  // further drawings, and a newer code takes its place.
  let code: View
  drawPage(() => [
    { back: toAddressBook, title: '邀请成员' },
    card(
      '扫码加入',
      html`${codeForm.view('生成邀请二维码', (values) => createCode(values.dept, values.days, (made) => (code = made)))}
      ${code}`,
    ),
    card(
      '✍ 直接录入员工',
      html`<p class="note">录入后，对方用该手机号登录时会看到邀请，点「同意」即可加入</p>
        ${direct.view('发送邀请', (person) =>
          inviteDirectly(person, () => direct.set({ name: '', phone: '', pos: '' })),
        )}`,
    ),
    notes(
      '方式一：对方扫上面的二维码，填写信息提交，管理员审核通过后加入。',
      '方式二：直接录入姓名和手机号，对方用该手机号登录时点「同意」即加入。',
    ),
  ])
}

async function createCode(deptName: string, expireDays: 1 | 7 | 30, made: (card: View) => void) {
  const reply = await here(apiPost('/company/invite/create', { deptName, expireDays }))
  // A refusal ends here without calling `made`, so a code made earlier stays on the page.
  if (!reply.ok) return say(reply.msg || '生成失败')
  const { code } = reply.data
  made(
    html`<div class="empty invitation">
      <p class="note">对方用「扫一扫」扫描下方二维码</p>
      ${qrPicture(code)}
      <b>${code}</b>
      <p class="note">
        手机自带的扫一扫只会显示邀请码：请打开 ${location.origin}/factory/，点「有邀请码？点此加入」
      </p>
      <p class="note">部门：${deptName} · 有效期 ${expireDays} 天</p>
      ${button('复制邀请码', () => copyText(code, `邀请码已复制：${code}`, '邀请码：'))}
    </div>`,
  )
}

function qrPicture(code: string) {
  // Should the drawing of the picture throw, only the picture gives way to a message; the code
  // below it can still be read and copied.
  try {
    return qrCanvas(code, 200)
  } catch {
    return html`<p class="bad">二维码生成失败</p>`
  }
}

/**
 * The `next` that the page passes empties name, phone and post but leaves department and role,
 * which helps when several people of one department are entered in a row.
 */
function inviteDirectly(person: DirectInvite, next: () => unknown) {
  return saved(apiPost('/company/invite/direct', person), {
    alert: true,
    done: `邀请已发送给 ${person.phone}\n\n对方用该手机号登录时会看到「邀请你加入」，点同意即可加入公司。\n\n请把网址告诉对方：${location.origin}/factory/`,
    next,
  })
}

export async function vPendingPage() {
  // Must come before the forms are made, as their department choices are taken from these two
  // lists.
  await ready([], loadEmployees(), loadDepts())
  // What a manager has filled in for one applicant stays while another one is decided.
  const forms = new Map<number, ApplicantForm>()
  return service({
    head: { back: toAddressBook, title: '待审核申请' },
    // The two answers reach `content` as a pair in this order: the applicants, then the
    // invitations sent.
    load: () => together(apiGet('/company/invite/pending'), apiGet('/company/invite/sent')),
    content([applicants, sent]) {
      // Each application gets its form the first time it appears, and keeps it by id through later
      // loads. This has to run before the cards are built, since they count on finding a form for
      // each applicant.
      for (const each of applicants) if (!forms.has(each.id)) forms.set(each.id, applicantForm(each))
      return [
        applicants.length
          ? applicants.map((each) => applicantCard(each, forms.get(each.id)!))
          : panel(empty('暂无待审核申请', button('邀请成员', to('vInvitePage'), 'small main'), '🎉')),
        sent.length > 0 &&
          card(
            '已发出的邀请',
            rows(sent, (each) => invitationRow(each)),
          ),
      ]
    },
  })
}

function invitationRow({ name, phone, dept, pos, role, by, created_at }: SentInvite) {
  // An invitation is withdrawn by its phone number, the only thing sent to identify it.
  const withdraw = async () => {
    if (await ask(`撤回给 ${name}（${phone}）的邀请？`))
      await saved(apiPost('/company/invite/withdraw', { phone }), { done: '已撤回' })
  }
  // The filter leaves out a missing department or post, so no stray separators appear.
  return row({
    title: `${name} ${phone}`,
    text: `${[dept, pos, ROLE_NAMES[role]].filter(Boolean).join(' · ')} · ${by} 邀请于 ${minuteOf(created_at)}`,
    end: button('撤回', withdraw, 'small'),
  })
}

function applicantForm({ name, phone, dept_name, pos, role }: Applicant) {
  // A department that the applicant named but no list knows is still offered, and comes first.
  const depts = deptChoices(dept_name)
  // The role in the application is preselected only if this user may give it. If it isn't among
  // these, the form starts with staff instead.
  const roles = rolesToGive()
  return form({
    name: nameField('姓名', { value: name }),
    phone: field.phone('手机号（登录账号）', '手机号格式不对（需 11 位）', {
      value: phone,
      hint: '11 位手机号',
      required: true,
    }),
    deptName: field.select('部门', depts, { value: dept_name || depts[0], required: true }),
    pos: field.text('职务', { value: pos, hint: worded('如：机长 / 生产主管 / 印刷工'), max: 50 }),
    role: field.select('系统角色', roles, {
      value: roles.some(([each]) => each === role) ? role : 'staff',
      required: true,
    }),
  })
}

type ApplicantForm = ReturnType<typeof applicantForm>

function applicantCard({ id, name, phone, created_at }: Applicant, edit: ApplicantForm) {
  // Loads after a refusal too: a colleague may have decided already.
  const decide = (decision: Decision, done: string) =>
    saved(apiPost('/company/invite/approve', decision), { alert: true, done, refused: redraw })
  // What is sent are the form's values, with the manager's corrections, not those of the
  // application. A rejection doesn't go through the form at all: it sends only the id and the
  // action, so unfinished fields can't hold it up.
  const approve = (values: DirectInvite) =>
    decide({ id, action: 'approve', ...values }, '已通过，该员工现在可正常登录')
  return card(
    name,
    stack(
      note(html`申请手机：${phone}<br />申请于 ${minuteOf(created_at)}`),
      html`<b>✎ 帮他完善信息（通过后生效，均可修改）</b>`,
      sideBySide(edit.fields()),
      actions(
        decision(
          ['✕ 拒绝', () => decide({ id, action: 'reject' }, '已拒绝该申请')],
          ['✓ 通过', () => edit.submit(approve)],
        ),
      ),
    ),
    undefined,
    id,
  )
}
