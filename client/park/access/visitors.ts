/** The gate's register of visitors. */
import { DECISIONS, WHEREABOUTS } from '../../../api/park/access/labels'
import type { Visitor } from '../../../api/park/access/visitors'
import { withoutThisYear } from '../../../api/times'
import { html, adding, button, ways, callout, empty } from '../../kit/page'
import { ask } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { demoMark, dialog } from '../park-screens'
import { setEscalation } from './escalation'
import { checkPass, inviteVisitors, loadHosts } from './visitor-tools'

/**
 * Lists the visitors, each with the host's decision and the present whereabouts as tags, and
 * offers the buttons that these two states allow. The labels' tables DECISIONS and WHEREABOUTS
 * translate the states into flags, so the rows themselves compare no state names. Letting in,
 * signing out and deleting go through one helper, while registering and editing share one form.
 * Without the right 'park.edit' the invitation is the only action offered.
 */
export function visitorsTab(visitors: Visitor[]) {
  return [
    may('park.edit') && adding('＋ 登记', () => editVisitor()),
    ways(
      may('park.edit') && [button('🔍 核验通行码', () => checkPass()), button('🔔 通知设置', setEscalation)],
      button('💬 微信邀请', inviteVisitors),
    ),
    rows(
      visitors,
      (visitor) => visitorRow(visitor),
      empty('还没有访客记录', html`<p>登记后生成通行码，门卫核验放行</p>`, '🧳'),
    ),
  ]
}

function visitorRow(visitor: Visitor) {
  const { id, name, org, reason, host, phone, in_time, out_time, qr, status, approve_status } = visitor
  // `what` becomes the last part of the address, so its three values must match the server's
  // routes.
  const act = (what: 'in' | 'out' | 'del', done: string) =>
    saved(apiPost(`/park/access/visitor/${what}`, { id }), { done })
  // Both states must have an entry in their table; taking apart a missing one throws and the list
  // can't be drawn.
  const { open, welcome, gate, colour } = DECISIONS[approve_status]
  const { inside, barred, colour: standing } = WHEREABOUTS[status]
  // `open` is asked first, so a visit still waiting for its host isn't shown as refused. A welcome
  // visitor gets no notice.
  const notice = () => {
    if (open) return callout(`⏳ 等待 ${host || '接待人'} 确认接待`, 'amber')
    return !welcome && callout('⛔ 已拒绝接待 · 禁止入厂', 'red')
  }
  // Letting in needs two things: a host's decision that welcomes and whereabouts that don't bar.
  // Signing out depends on `inside` alone, so someone who is in can be signed out whatever the
  // decision says.
  return row({
    key: id,
    title: html`${name} <small class="note">${org}</small>`,
    mark: [tag(gate, colour), tag(status, standing), demoMark(visitor)],
    text: [
      `事由：${reason || '—'} · 被访：${host || '—'}${phone && ` · ${phone}`}`,
      `进入 ${withoutThisYear(in_time) || '—'} · 离开 ${withoutThisYear(out_time) || '—'} · 通行码 ${qr}`,
    ],
    buttons: [
      notice(),
      may('park.edit') && [
        welcome && !barred && button('✓ 放行', () => act('in', '已确认到访'), 'small main'),
        inside && button('登记离场', () => act('out', '已登记离场'), 'small'),
        button('编辑', () => editVisitor(visitor), 'small'),
        button(
          '删除',
          async () => (await ask('确认删除该访客记录？')) && act('del', '已删除'),
          'small danger',
        ),
      ],
    ],
  })
}

/**
 * Without a visitor the form starts empty and the body carries no id; with one it is prefilled and
 * the id goes along.
 */
async function editVisitor(visitor?: Visitor) {
  // The visitor is passed on so that its host stays among the choices. The select needs the list
  // when the form is made, hence the wait before anything opens.
  const hosts = await loadHosts(visitor)
  if (!hosts) return
  const entries = form({
    name: field.text('访客姓名', { value: visitor?.name, required: true }),
    phone: field.text('手机号', { value: visitor?.phone, as: 'tel' }),
    org: field.text('来访单位', { value: visitor?.org }),
    reason: field.text('来访事由', { value: visitor?.reason }),
    host_id: field.select('被访人', hosts, { value: visitor?.host_id, required: true }),
    plate_no: field.text('车牌号', { value: visitor?.plate_no }),
    idcard: field.text('身份证号', { value: visitor?.idcard, secret: true }),
  })
  dialog(visitor ? '✎ 编辑访客' : '＋ 访客登记', () =>
    entries.view(visitor ? '保存' : '登记并生成通行码', () =>
      saved(apiPost('/park/access/visitor/save', entries.body(visitor && { id: visitor.id })), {
        // The message follows the reply, not the form: a pass code in it is shown to be handed on,
        // and without one the plain 已保存 appears.
        done: ({ qr }) => (qr ? `已登记，通行码 ${qr}` : '已保存'),
      }),
    ),
  )
}
