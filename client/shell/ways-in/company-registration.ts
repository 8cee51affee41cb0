/** A new company, entered at once by the person who registers it. */
import { PROVINCES } from '../../../api/provinces'
import type { Industry } from '../../../api/shell/industries'
import { type Layer, say, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { html, link, sideBySide } from '../../kit/page'
import { inTrade } from '../words/industry-words'
import { device } from '../storage/device'
import { thisDevice } from '../platform/identity'
import { apiGet, apiPost, settled } from '../requests/rest'
import { show } from '../routing/routing'
import { cloudEnter } from '../session/session'
import { codeField, sendSmsCode } from './sms-codes'

/** Asked for once; empty until a reply has come. */
let industries: Industry[] = []
/** Whether the platform finds a service provider for a company that comes without one. */
let hasProviders = false

/** In the order in which they are checked. What was typed stays while the form is closed. */
const entry = form({
  companyName: field.text('企业名称', {
    hint: inTrade('如：青禾印刷包装有限公司', '如：青禾制造有限公司'),
    max: 100,
    fill: 'organization',
    required: '请输入企业名称',
  }),
  phone: field.phone('管理员手机号', '请输入正确的管理员手机号', { hint: '11 位手机号（登录用）' }),
  code: codeField('验证码', '请输入验证码', 'cr_btn', (): unknown =>
    sendSmsCode(entry.draft.phone, 'cr_btn'),
  ),
  password: field.password('登录密码', {
    hint: '至少 6 位',
    required: '密码至少 6 位',
    // Five characters give the message; six give false, which means no complaint.
    check: (password) => password.length < 6 && '密码至少 6 位',
  }),
  province: field.select('所在省份', PROVINCES, { required: '请选择所在省份' }),
  industry: field.select('行业', () => industries.map(({ code, name }) => [code, name] as const), {
    // The device has just been asked for its industry.
    value: device.get('ly_industry') ?? undefined,
    none: '请选择行业',
    // The return type is written out because entry is used within its own definition, and its type
    // couldn't be inferred otherwise.
    note: (): unknown => promise(entry.draft.industry),
  }),
  scale: field.text('规模', { hint: '如 50-100人', max: 50 }),
  name: field.text('管理员姓名', { hint: '您的姓名', max: 50, fill: 'name' }),
  city: field.text('城市/区县', { hint: '如：义乌市', max: 50 }),
  // The code of the service provider whose link was followed; the user may take it out.
  agentCode: field.text('推荐码（选填）', {
    value: device.get('ly_agent_code') ?? '',
    hint: '服务商推荐码，如 LYQH',
    max: 50,
    note: () => hasProviders && '未填写推荐码将进入公海，由厂家统一分配服务商',
  }),
})

/**
 * The sheet opens at once and is usable before the replies are in. Industries and the note on the
 * referral code appear with the redraw at the end.
 */
export async function showCompanyRegistration() {
  const box = sheet(
    '🏢 企业注册',
    ({ close }) => [
      html`<p class="note">注册后自动创建企业、独立通讯录与数据空间</p>`,
      entry.view('立即注册企业', () => registerCompany(box), {
        // Only the layout: the industry stands second here, yet a missing phone number is reported
        // before it, since checking follows the order in the form's definition.
        laidOut: () => [
          entry.fields('companyName', 'industry'),
          sideBySide(entry.fields('scale', 'name')),
          entry.fields('phone', 'code'),
          sideBySide(entry.fields('province', 'city')),
          entry.fields('agentCode', 'password'),
        ],
      }),
      html`<p class="note">已有账号？${link('去登录', close)}</p>`,
    ],
    { id: 'cloudRegOv', as: 'box' },
  )
  // Both requests run side by side. The industries are skipped once they are known, while the
  // provider program is asked about at each opening.
  const [listed, program] = await Promise.all([
    industries.length ? undefined : settled(apiGet('/ind/list')),
    settled(apiGet('/agent/program')),
  ])
  // Without a list in the reply the old value stays; if that is empty, the next opening asks
  // again.
  industries = listed?.data?.list ?? industries
  hasProviders = program.data?.runs ?? false
  // The options and notes read the two module variables only while drawing, so the new values need
  // this call to show.
  entry.redraw()
}

/** What the chosen industry sets up. */
function promise(chosen?: string) {
  const industry = industries.find(({ code }) => code === chosen)
  // Also the case while a preset industry is waiting for the list to load.
  if (!industry) return undefined
  const { name, op_names, units, fields } = industry
  // Empty parts are dropped: "kg,,m" becomes "kg / m".
  const listed = (text: string) => text.split(',').filter(Boolean).join(' / ')
  return html`<span class="lines"
    ><b>选「${name}」会自动配好：</b>${
      op_names.length ? `\n· 标准工序 ${op_names.length} 道：${op_names.join(' → ')}` : ''
    }${units ? `\n· 计量单位：${listed(units)}` : ''}${fields ? `\n· 物料属性：${listed(fields)}` : ''}</span
  >`
}

async function registerCompany(box: Layer) {
  // The fields taken out here get a default or a new form below; the rest go as typed. An empty
  // name becomes the default one, and "lyqh" is sent as "LYQH".
  const { name, industry = '', province = '', agentCode, ...typed } = entry.draft
  const company = { ...typed, industry, province, name: name || '管理员', agentCode: agentCode.toUpperCase() }
  const reply = await settled(apiPost('/company/register', { ...company, ...thisDevice() }, false))
  // A refusal leaves the sheet open and the draft untouched, so the user can correct it and send
  // again.
  if (!reply.ok) return say(reply.msg || '注册失败')
  // What remains after the three facts for the message is the session that cloudEnter takes.
  const { inPool, agentName, known, ...session } = reply.data
  // The draft outlives the sheet, so the password and the used code are emptied here; the other
  // fields keep their text.
  entry.set({ password: '', code: '' })
  box.close()
  const provider = inPool
    ? '📥 已进入公海：暂未绑定服务商，\n后续由厂家统一分配，期间产生的费用不计入服务商佣金。'
    : agentName && `✅ 已绑定服务商：${agentName}`
  const isShop = industry === 'shop'
  const account = known ? '\n\n该手机号已有账号：仍用原来的密码登录，在「切换企业」中可进入各家企业' : ''
  await say(
    `🎉 企业注册成功！\n企业：${company.companyName}${provider && `\n\n${provider}`}${account}${isShop ? '\n\n下一步：开通你的网店（免费）' : ''}`,
  )
  cloudEnter(session)
  if (isShop) setTimeout(() => show('shWizard'), 2600)
}
