/** The gate checks a pass code; a host makes a link through which visitors register themselves. */
import { toldApart } from '../../../api/namesakes'
import type { Visitor } from '../../../api/park/access/visitors'
import { backendAddress } from '../../kit/backend'
import { html, actions, button, callout, type View, dotted, note } from '../../kit/page'
import { field, form } from '../../kit/form'
import { copyText } from '../../kit/links'
import { here, redraw } from '../../shell/routing/routing'
import { myUser } from '../../shell/session/user'
import { loaded } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { dialog } from '../park-screens'

/**
 * Opens the dialogs for checking a pass code and for inviting visitors, and builds the list of
 * hosts that the invitation shares with the visitor form. Each dialog keeps its outcome in a
 * variable next to its form, and the dialog's view function puts it below the form at every
 * drawing. The hosts must be loaded before the invitation form is made, since its select takes
 * them; if that fails, no dialog opens.
 */
export function checkPass() {
  const entries = form({
    qr: field.text('通行码', { required: '请输入通行码', hint: '输入访客通行码，如 K7M2XQ9A' }),
  })
  let verdict: View
  dialog('🔍 核验通行码', () => [entries.view('核验放行', verify), verdict])

  async function verify(code: { qr: string }) {
    // The last visitor's green box must not stand beside this one's code.
    verdict = undefined
    const reply = await here(apiPost('/park/access/visitor/verify', code))
    if (reply.ok) {
      const { name, org, host } = reply.data.visitor
      verdict = callout(
        `✅ ${reply.data.msg}\n姓名：${name}\n单位：${org || '—'}\n被访：${host || '—'}`,
        'green',
      )
      // Only an accepted code draws the screen again; a refusal just changes the box in the
      // dialog.
      void redraw()
    } else verdict = callout(`❌ ${reply.msg || '核验失败'}`, 'red')
  }
}

export async function inviteVisitors() {
  const hosts = await loadHosts()
  if (!hosts) return
  const entries = form({
    host_id: field.select('接待人', hosts, { value: myUser().id, required: true }),
    note: field.text('来访说明（可选）', { hint: '如：下午 3 点商务洽谈' }),
    days: field.number('有效天数', { value: 3, whole: true, min: 1, max: 30, required: true }),
  })
  let result: View
  dialog('💬 微信邀请访客', () => [
    note('生成邀请链接后发给访客（微信/短信），访客打开即可自助登记，免注册。'),
    entries.view('生成邀请链接', async ({ host_id, note, days }) => {
      // A failure arrives as a reply with `ok` false, so its message lands in the red box and the
      // form stays open for another try.
      const reply = await settled(apiPost('/park/access/visitor/invite', { host_id, note, days }))
      result = reply.ok ? invitationView(reply.data) : callout(reply.msg || '生成失败', 'red')
    }),
    result,
  ])
}

/**
 * The same full address is shown, copied and previewed. `noopener` keeps the previewed page from
 * getting a handle on this window.
 */
function invitationView({ url, days }: { url: string; days: number }) {
  const address = backendAddress(url)
  return [
    callout(html`✅ 邀请链接已生成（${days} 天有效）<br /><code>${address}</code>`, 'green'),
    actions(
      button('复制链接', () => copyText(address, '已复制', '复制以下链接')),
      button('预览', () => void window.open(address, '_blank', 'noopener')),
    ),
  ]
}

/** The members who can be visited. The host of a visit that is edited stays a choice after leaving the company. */
export async function loadHosts(visit?: Visitor) {
  const data = await loaded(apiGet('/member/list'))
  if (!data) return
  // Active members have status 1. The visit's own host passes whatever the status, or editing an
  // old visit would lose its choice.
  const members = data.filter(({ id, status }) => status === 1 || id === visit?.host_id)
  // Members who share a name need a second mark, here the end of the phone number: 13800001234
  // gives 尾号 1234. An empty number gives no mark.
  const names = toldApart(
    members,
    ({ name }) => name,
    ({ phone }) => phone && `尾号 ${phone.slice(-4)}`,
  )
  const choices = members.map((member) => [member.id, dotted(names.get(member)!, member.dept)] as const)
  // The filter above can't keep a host who is no longer in the member list at all. Such a host is
  // added from the visit itself, with the name it has stored, so that the select still has an
  // entry for its value.
  if (visit?.host_id && !members.some(({ id }) => id === visit.host_id))
    choices.push([visit.host_id, visit.host])
  return choices
}
