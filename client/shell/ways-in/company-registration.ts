/** A new company, entered at once by the person who registers it. */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { isPhone, plainPhone } from '../../../api/phones'
import { PROVINCES } from '../../../api/provinces'
import type { Industry } from '../../../api/shell/industries'
import { type Layer, say } from '../../kit/dialogs'
import { inTrade } from '../words/industry-words'
import { device } from '../storage/device'
import { clearEntries, entry, entryForm, field, fieldLabel, setEntry } from './entry-forms'
import { thisDevice } from '../platform/identity'
import { apiGet, apiPost, settled } from '../requests/rest'
import { show } from '../routing/routing'
import { cloudEnter } from '../session/session'
import { codeField, sendSmsCode } from './sms-codes'

/** Asked for once; empty until a reply has come. */
let industries: Industry[] = []
/** Whether the platform finds a service provider for a company that comes without one. */
let hasProviders = false

/** Fills in the code of the service provider whose link was followed; the user may take it out. */
let referred = false

export async function showCompanyRegistration() {
  if (!referred && !entry('cr_agent')) setEntry('cr_agent', device.get('ly_agent_code') ?? '')
  referred = true
  // The device has just been asked for its industry.
  if (!entry('cr_ind')) setEntry('cr_ind', device.get('ly_industry') ?? '')
  const form = entryForm(
    {
      id: 'cloudRegOv',
      title: '🏢 企业注册',
      submit: ['立即注册企业', registerCompany],
      foot: html`已有账号？<button type="button" class="link" @click=${() => form.close()}>去登录</button>`,
    },
    (form) => [
      html`<p class="note">注册后自动创建企业、独立通讯录与数据空间</p>`,
      field('cr_name', '企业名称 *', {
        hint: inTrade('如：青禾印刷包装有限公司', '如：青禾制造有限公司'),
        fill: 'organization',
      }),
      industryField(form),
      html`<div class="pair">
        ${field('cr_scale', '规模', { hint: '如 50-100人', max: 50 })}
        ${field('cr_admin', '管理员姓名', { hint: '您的姓名', max: 50, fill: 'name' })}
      </div>`,
      field('cr_ph', '管理员手机号 *', { hint: '11 位手机号（登录用）', max: 20, fill: 'tel' }),
      codeField('cr_code', '验证码 *', 'cr_btn', () => sendSmsCode('cr_ph', 'cr_btn')),
      html`<div class="pair">
        ${choice('cr_prov', '所在省份 *', [['', '请选择'], ...PROVINCES.map((name) => [name, name] as const)])}
        ${field('cr_city', '城市/区县', { hint: '如：义乌市', max: 50 })}
      </div>`,
      field('cr_agent', '推荐码（选填）', { hint: '服务商推荐码，如 LYQH', max: 50 }),
      hasProviders ? html`<p class="note">未填写推荐码将进入公海，由厂家统一分配服务商</p>` : nothing,
      field('cr_pw', '登录密码 *', { hint: '至少 6 位', fill: 'new-password' }),
    ],
  )
  void loadIndustries(form)
  const { data } = await settled(apiGet('/agent/program'))
  hasProviders = data?.runs ?? false
  form.redraw()
}

/** A failed load is asked for again when the choice gets the focus. */
async function loadIndustries(form: Layer) {
  if (industries.length) return
  const reply = await settled(apiGet('/ind/list'))
  if (!reply.ok) return
  industries = reply.data.list
  form.redraw()
}

function industryField(form: Layer) {
  const chosen = industries.find(({ code }) => code === entry('cr_ind'))
  return html`<div @focusin=${() => loadIndustries(form)} @change=${form.redraw}>
    ${choice('cr_ind', '行业 *', [['', '请选择行业'], ...industries.map(({ code, name }) => [code, name] as const)])}
    <div id="cr_ind_desc">${chosen ? promise(chosen) : nothing}</div>
  </div>`
}

/** What the chosen industry sets up. */
function promise({ name, op_names, units, fields }: Industry) {
  const listed = (text: string) => text.split(',').filter(Boolean).join(' / ')
  return html`<p class="note lines">
    <b>选「${name}」会自动配好：</b>${
      op_names.length ? `\n· 标准工序 ${op_names.length} 道：${op_names.join(' → ')}` : ''
    }${units ? `\n· 计量单位：${listed(units)}` : ''}${fields ? `\n· 物料属性：${listed(fields)}` : ''}
  </p>`
}

function choice(id: string, label: string, options: (readonly [value: string, text: string])[]) {
  return html`<div class="field">
    ${fieldLabel(id, label)}
    <select id=${id}>
      ${options.map(
        ([value, text]) =>
          html`<option value=${value} .selected=${live(value === entry(id))}>${text}</option>`,
      )}
    </select>
  </div>`
}

async function registerCompany(form: Layer) {
  const company = {
    companyName: entry('cr_name').trim(),
    industry: entry('cr_ind'),
    scale: entry('cr_scale'),
    phone: plainPhone(entry('cr_ph')),
    code: entry('cr_code').trim(),
    password: entry('cr_pw'),
    name: entry('cr_admin').trim() || '管理员',
    agentCode: entry('cr_agent').trim().toUpperCase(),
    province: entry('cr_prov'),
    city: entry('cr_city').trim(),
  }
  if (!company.companyName) return say('请输入企业名称')
  if (!isPhone(company.phone)) return say('请输入正确的管理员手机号')
  if (!company.code) return say('请输入验证码')
  if (company.password.length < 6) return say('密码至少 6 位')
  if (!company.province) return say('请选择所在省份')

  const reply = await settled(apiPost('/company/register', { ...company, ...thisDevice() }, false))
  if (!reply.ok) return say(reply.msg || '注册失败')
  const { inPool, agentName, known, ...session } = reply.data
  clearEntries('cr_pw', 'cr_code')
  form.close()
  const provider = inPool
    ? '📥 已进入公海：暂未绑定服务商，\n后续由厂家统一分配，期间产生的费用不计入服务商佣金。'
    : agentName && `✅ 已绑定服务商：${agentName}`
  const isShop = company.industry === 'shop'
  const account = known ? '\n\n该手机号已有账号：仍用原来的密码登录，在「切换企业」中可进入各家企业' : ''
  await say(
    `🎉 企业注册成功！\n企业：${company.companyName}${provider && `\n\n${provider}`}${account}${isShop ? '\n\n下一步：开通你的网店（免费）' : ''}`,
  )
  cloudEnter(session)
  if (isShop) setTimeout(() => show('shWizard'), 2600)
}
