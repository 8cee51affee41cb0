/** A provider's sales staff and their accounts. */
import { yuan } from '../../../api/money'
import type { Staff } from '../../../api/enterprise/providers'
import { backendAddress } from '../../kit/backend'
import { html, button, callout, panel } from '../../kit/page'
import { ask, askText, say } from '../../kit/dialogs'
import { tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { drawPage, show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { sellerGet, sellerPost } from './session'

/**
 * The same address that `openAlone` puts in the address bar. Both the staff list and the message
 * after adding somebody show it.
 */
const staffLink = () => backendAddress('/factory/local.html?go=agent')

export function agStaffPage() {
  return service({
    head: { back: ['返回', () => show('vAgent')], title: '我的员工' },
    load: () => sellerGet('/agent/staff/list'),
    content: (staff) => [
      callout(
        `员工不必加入企业，打开下面的链接、用自己的账号登录，即拥有独立工作台（客户/公海/拜访/佣金）和专属销售码：\n${staffLink()}`,
      ),
      rows(staff, staffRow, '还没有员工，点下方添加'),
      button('＋ 添加员工', () => show('agStaffAddPage'), 'main'),
    ],
  })
}

/**
 * Draws one employee with the actions on the account. The handlers keep the id and status of this
 * row, so they act on the state that was loaded with the list.
 */
function staffRow({ id, name, status, account, phone, code, lead_cnt, deal_cnt, deal_amt }: Staff) {
  const isActive = status === 1
  // Sends the opposite of the status that the row was drawn with: 1 becomes 0, and anything else
  // becomes 1.
  const toggle = () =>
    saved(sellerPost('/agent/staff/update', { id, status: isActive ? 0 : 1 }), { alert: true })
  // Declining the question gives false, and `&&` then stops before the request.
  const remove = async () =>
    (await ask('确认删除该员工？删除后其账号将无法登录（客户记录保留）')) &&
    saved(sellerPost('/agent/staff/del', { id }), { alert: true })
  return row({
    title: name,
    mark: isActive ? tag('正常', 'blue') : tag('已停用'),
    text: [
      `账号 ${account} · 手机 ${phone}`,
      html`销售码 <strong>${code}</strong> · 客户 ${lead_cnt} · 成交 ${deal_cnt}
        单（${yuan(Math.round(deal_amt))}）`,
    ],
    buttons: [
      button('改密码', () => changePassword(id), 'small'),
      button(isActive ? '停用' : '启用', toggle, 'small'),
      button('删除', remove, 'small danger'),
    ],
  })
}

/**
 * An empty or dismissed answer ends it silently. A short one is told and ends it as well, without
 * asking again: 'abc12' has five characters and is refused, 'abc123' is sent.
 */
async function changePassword(id: number) {
  const password = await askText('请输入新密码（至少6位）', '', { password: true })
  if (!password) return
  if (password.length < 6) await say('密码至少6位')
  else await saved(sellerPost('/agent/staff/update', { id, password }), { alert: true, done: '密码已修改' })
}

/**
 * The password is the one entry that may stay empty without being marked optional in its label;
 * its hint says that one is then generated. Both 返回 and a successful save open the list, which
 * loads again and so includes the new employee.
 */
export function agStaffAddPage() {
  const entries = form({
    name: field.text('员工姓名', { required: '请填写员工姓名', max: 50 }),
    phone: field.phone('手机号（也是登录账号）', '请填写正确手机号'),
    password: field.password('登录密码', { hint: '留空则自动生成' }),
    region: field.text('负责区域（选填）', {
      note: '提交后自动生成专属销售码，员工用手机号+密码即可登录服务商中心。',
    }),
  })
  const toList = () => show('agStaffPage')
  // Trimming makes a password of nothing but spaces empty, so it counts as left blank.
  const view = entries.view('确认添加', (staff) =>
    saved(sellerPost('/agent/staff/add', { ...staff, password: staff.password.trim() }), {
      alert: true,
      failed: '添加失败',
      // Account and password come from the reply and not from the form, because a generated
      // password is known only from there. The rows of the staff list show the account but no
      // password, so this message is the place to copy it from.
      done: ({ account, password, code }) =>
        `添加成功！\n\n登录账号：${account}\n登录密码：${password}\n专属销售码：${code}\n\n请把账号和密码发给员工，打开这个链接，点最下面的「已有服务商账号？点此登录」：\n${staffLink()}`,
      next: toList,
    }),
  )
  drawPage({ back: ['返回', toList], title: '添加员工' }, panel(view))
}
