/** Joining a company with the code that one of its managers has made. */
import { askText, type Layer, say, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { html, panel, page } from '../../kit/page'
import { saved, service } from '../../shell/requests/service'
import { apiGet, apiPost, sessionToken, settled } from '../../shell/requests/rest'
import { show } from '../../shell/routing/routing'
import '../../kit/styles/records.css'
import '../org.css'
import { nameField } from '../people/choices'

/**
 * Looks up an invitation by its code and sends the application to join that company. Two ways lead
 * to the same form: a page for a code already at hand, and a sheet over the sign-in card that asks
 * for the code first. In both, the lookup comes before the form, which shows the company and
 * department it returns, and each passes in its own way of closing.
 */
export function vJoinInvite(code: string) {
  return service({
    frame: (content) => page({ back: ['返回', () => show('vMine')], title: '加入企业' }, panel(content)),
    load: () => invitation(code),
    content: (company) => joinForm(code, company, () => show('vMine')),
  })
}

/** For someone without an account, over the sign-in card. */
export async function joinFromSignIn() {
  const code = (await askText('请输入邀请码（LYJOIN- 开头）'))?.trim()
  if (!code) return
  const reply = await settled(invitation(code))
  if (!reply.ok) return say(reply.msg || '邀请无效')
  // `box` is declared only on the next line; that works because the callback runs later. The form
  // is built once, outside the sheet's own function.
  const view = joinForm(code, reply.data, () => box.close())
  const box: Layer = sheet('加入企业', () => view)
}

/**
 * The code may be typed by hand, so it is encoded: a "&" in it would otherwise end the parameter.
 */
const invitation = (code: string) => apiGet(`/company/invite/info?code=${encodeURIComponent(code)}`)

function joinForm(code: string, company: { companyName: string; deptName: string }, close: () => unknown) {
  const join = form({
    name: nameField('你的姓名', { required: '请填写姓名（必填）' }),
    phone: field.phone('手机号（用于登录）', '手机号格式不正确，应为 11 位数字', {
      required: '请填写手机号（必填）',
    }),
    password: field.password('设置登录密码（至少 6 位）', {
      required: '密码至少 6 位',
      // Five characters give the message, six give false, meaning no objection.
      check: (password) => password.length < 6 && '密码至少 6 位',
      note: '该手机号已有账号时，请填写原来的登录密码',
    }),
  })
  return html`<div class="stacked">
    <div class="empty invitation">
      <b>${company.companyName}</b>
      <p class="note">邀请你加入 · ${company.deptName || '未分组'}</p>
    </div>
    ${join.view('确认加入', (person) =>
      saved(apiPost('/company/invite/join', { code, ...person }), {
        alert: true,
        done: ({ account }) => `申请已提交！\n账号：${account}\n请等待管理员审核通过后，用该手机号登录`,
        next: close,
      }),
    )}
    ${sessionToken() && html`<p class="note">提示：当前已登录企业账号，加入新企业后请用新手机号重新登录。</p>`}
  </div>`
}
