/** Applying to become a service provider, and waiting for the decision. */
import { APPLIED_LEVELS, DEPOSIT, STAGES } from '../../../api/enterprise/provider-rules'
import type { Identity } from '../../../api/enterprise/providers'
import { yuan } from '../../../api/money'
import { PROVINCES } from '../../../api/provinces'
import { html, button, callout } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { field, form, section } from '../../kit/form'
import { myUser } from '../../shell/session/user'
import { drawPage, here } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { OPERATOR } from '../operator/operator'
import { paperField } from '../paper-field'
import { asTexts, LICENSE_SCALING, sizeFields } from './details'
import { leaveCentre } from './records'
import { sellerGet, sellerPost, toMine } from './session'

const head = { back: ['返回', toMine], title: '服务商中心' } as const
/**
 * The way to the login for someone who already has a provider account. It closes all the pages
 * drawn here, including the one that accepts no applications.
 */
const toGate = () => rows([row({ icon: '🔑', title: '已有服务商账号？点此登录', open: leaveCentre })])

export async function agApplyPage() {
  const { data: program } = await here(sellerGet('/agent/program'))
  // Only a clear answer that the program does not run closes the form. If the request brings no
  // data, the form is still offered.
  if (program && !program.runs)
    return drawPage(head, callout('平台目前没有运营方受理服务商申请，所以暂时不能申请', 'amber'), toGate())

  // Built once, before drawing; the sections below pick their fields from it by name. Names used
  // there but not declared here, such as owner_phone, addr and scale, come from sizeFields().
  const entries = form({
    name: field.text('公司名称', { required: '请填写公司名称', max: 100 }),
    contact: field.text('联系人'),
    phone: field.phone('手机号（用于绑定账号）', '请填写正确的手机号', { value: myUser().phone }),
    province: field.select('省份', PROVINCES, { required: '请选择所在省份', none: '选择省份' }),
    city: field.text('城市 / 区县（如 渝北区）', { max: 50 }),
    level: field.one('级别', APPLIED_LEVELS, { value: 'city', required: true }),
    license_no: field.text('统一社会信用代码 / 营业执照号', {
      required: '请填写营业执照号（统一社会信用代码）',
    }),
    license_img: paperField('营业执照照片', '📷 上传营业执照照片', {
      scaling: LICENSE_SCALING,
      required: '请上传营业执照照片',
    }),
    owner_name: field.text('负责人姓名', { required: '请填写负责人姓名' }),
    ...sizeFields(),
    remark: field.text('其他补充说明', { lines: 2, max: 1000 }),
  })

  const apply = () =>
    entries.submit((values) => {
      // Joins the two parts into one text: 重庆 and 渝北区 give 重庆·渝北区. The filter drops an empty city,
      // so that the province stands alone without a trailing dot.
      const region = [values.province, values.city].filter(Boolean).join('·')
      // The joined region stands after the spread, so it would win over a value of the same name
      // from asTexts.
      return saved(sellerPost('/agent/apply', { ...asTexts(values), region }), {
        alert: true,
        done: '申请已提交！厂家审核通过后，用本账号进入服务商中心即可使用',
        next: toMine,
      })
    })

  // A field added to entries becomes visible only when one of these sections names it, so a new
  // required field has to be added in both places.
  drawPage(
    { ...head, sub: '申请成为服务商' },
    callout(
      '合作加盟 · 服务商计划\n具体合作政策审核通过后在服务商中心查看\n请完整填写企业资料，厂家审核后逐级审批开通',
    ),
    section('一、基本信息', entries.fields('name', 'contact', 'phone', 'province', 'city', 'level')),
    section('二、营业执照', entries.fields('license_no', 'license_img')),
    section('三、负责人信息', entries.fields('owner_name', 'owner_phone', 'addr')),
    section(
      '四、规模与从业经历',
      entries.fields('scale', 'emp_count', 'biz_years', 'experience', 'website', 'remark'),
    ),
    button('提交申请', apply, 'main'),
    html`<p class="note">提交后厂家审核，通过后打开本页面即可直接使用</p>`,
    toGate(),
  )
}

/**
 * Receives the identity that vAgent got from the server. A pending value of 'sign' means approved
 * and waiting for contract and deposit; any other value is shown as still under review. The
 * standard deposit stands in when the identity carries none, and a missing or unknown stage is
 * worded as 厂家审核.
 */
export function agPendingPage({ pending, stage = '', depositAmount = DEPOSIT, contractNo }: Identity) {
  const standing =
    pending === 'sign'
      ? html`<span>📝</span><b>审批已通过，待签署合同</b>
          <p>您的服务商申请已通过厂家终审。<br />请完成以下两步，厂家将为您开通后台权限：</p>
          <p>① 签署《服务商合作协议》<br />② 缴纳保证金 ${tag(yuan(depositAmount), 'red')}</p>
          ${contractNo && html`<p>合同编号：${contractNo}</p>`}`
      : html`<span>⏳</span><b>入驻申请审核中</b>
          <p>您的申请正在 <strong>${STAGES[stage] ?? '厂家审核'}</strong> 环节审批中。</p>
          <p>审批通过后需签署合作协议方可开通后台权限。<br />请耐心等待，审核结果以短信/电话通知。</p>`
  // The lines for phone and mail depend on the operator's details and are left out when these are
  // blank.
  drawPage(
    head,
    html`<section class="card empty">
      ${standing} ${OPERATOR.phone && html`<p>如有疑问请联系厂家：${OPERATOR.phone}</p>`}
      ${OPERATOR.mail && html`<p>邮箱：${OPERATOR.mail}</p>`}
    </section>`,
    toGate(),
  )
}
