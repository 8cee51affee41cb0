/** A person proves their legal name. The platform's operator reviews it, and the page follows by itself. */
import type { RealName } from '../../../api/enterprise/verification'
import { html, button, callout, locked, toast } from '../../kit/page'
import { field, form } from '../../kit/form'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { here, leaving, show, redraw } from '../../shell/routing/routing'
import { saved, service, together } from '../../shell/requests/service'

/**
 * The record's status picks the view: 2 is verified, 1 is under review and polled, anything else
 * leads to the form, provided the platform has the service enabled.
 */
export function vRealname() {
  // Kept across draws, so that the form is built once and what was typed is not lost when the
  // content is drawn again.
  let claim: ReturnType<typeof claimForm> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  leaving(() => clearTimeout(timer))

  function awaitReview() {
    // The content may be drawn repeatedly while the review runs. Clearing first keeps a single
    // timer alive.
    clearTimeout(timer)
    // A single timeout that is set again after the reply, not an interval, so a slow answer never
    // overlaps with the next request.
    timer = setTimeout(async () => {
      const reply = await here(apiGet('/me/realname'))
      // A failed request counts like "still under review": both wait another two seconds, and the
      // page keeps its present view.
      if (!reply.ok || reply.data.status === 1) return awaitReview()
      // Approval gets a message of its own. After a refusal the form comes back with the remark
      // above it.
      if (reply.data.status === 2) toast('✅ 实名认证已完成')
      redraw()
    }, 2000)
  }

  return service({
    head: { back: ['返回', () => show('vMine')], title: '实名认证' },
    load: () => together(apiGet('/me/realname'), apiGet('/me/face')),
    content([record, face]) {
      // Checked before enabled, so a person already verified still sees the result when the
      // service is switched off.
      if (record.status === 2) return verified(record, face.has)
      if (!record.enabled)
        return locked('平台未开通实名认证', '现在无需操作：开通后即可在这里提交，其他功能不受影响')
      if (record.status === 1) {
        awaitReview()
        return pending(record)
      }
      // The recorded name fills the field on the first build only. Later draws reuse the form and
      // leave the user's text alone.
      claim ??= claimForm(record.name)
      return [
        record.remark && callout(`上次认证未通过：${record.remark}`, 'red'),
        callout('尚未实名认证，认证后可加好友、聊天，账号更安全', 'amber'),
        claim.panel('提交认证', submit),
        html`<p class="note">信息仅用于身份核验，加密存储，不对外展示。提交后进入审核，由平台人工核验。</p>`,
      ]
    },
  })
}

const claimForm = (name: string) =>
  form({
    name: field.text('真实姓名', { value: name, required: '请填写真实姓名', max: 50 }),
    idno: field.text('身份证号（18 位）', { required: '请填写身份证号', max: 18, secret: true }),
  })

const submit = (claim: { name: string; idno: string }) =>
  saved(apiPost('/me/realname', claim), { alert: true, failed: '认证失败' })

function pending({ name }: RealName) {
  return html`<section id="rnPending" class="card empty">
    <i class="spinner"></i><b>正在审核中</b>
    <p>平台正在人工核验您的身份信息<br />结果会以消息通知您</p>
    ${callout(`姓名：${name}`)}
    <p>页面会自动刷新，无需手动操作</p>
  </section>`
}

/**
 * The time is cut to its first ten characters, which leaves the date of a YYYY-MM-DD text. Both
 * buttons lead to the same capture screen; hasFace changes just the wording and the weight of the
 * button.
 */
function verified({ name, at }: RealName, hasFace: boolean) {
  const capture = () => show('vFace')
  return html`<section class="card empty">
      <span>✅</span><b>已完成实名认证</b>
      <p>姓名：${name}</p>
      <p>认证时间：${at.slice(0, 10)}</p>
    </section>
    <section class="card empty">
      ${
        hasFace
          ? html`<b>✓ 已完成实人认证</b>
              <p>人脸已采集，仅加密保存，不会下发到门禁设备</p>
              ${button('重新采集', capture)}`
          : html`<b>下一步：实人认证</b>
              <p>拍一张人脸照片，确认是本人操作。<br />照片仅加密保存，不会下发到门禁设备。</p>
              ${button('📷 开始录脸', capture, 'main')}`
      }
    </section>`
}
