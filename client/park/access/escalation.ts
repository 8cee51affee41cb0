/** How the news of a visitor follows a host who doesn't answer. */
import { USUAL_MINUTES } from '../../../api/park/access/labels'
import type { Escalation, EscalationFields, Sent } from '../../../api/park/access/visitors'
import { html, button, callout, facts, type View } from '../../kit/page'
import { tinted } from '../../kit/records'
import { field, form } from '../../kit/form'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { dialog, showEnd, flag } from '../park-screens'

/**
 * X and Y are literal placeholders that explain the order of the steps; they are not replaced by
 * the minutes entered in the form.
 */
const STEPS = [
  html`访客到访 → <b>应用内消息</b>立即推给接待人<br />`,
  html`→ 超过 <b>X 分钟</b>未读 → 发<b>短信</b><br />`,
  html`→ 再超过 <b>Y 分钟</b>未读 → 发<b>微信</b>（企微机器人）`,
]

/**
 * Loads the stored rule, then opens a dialog with the form and a test button. The entries go to
 * the back end only on saving; the test is a separate request whose outcome appears below the
 * form.
 */
export async function setEscalation() {
  // An empty form in its place would wipe the stored setting when it is saved.
  const data = await loaded(apiGet('/park/access/notify/rule'))
  if (!data) return
  const entries = escalationForm(data)
  // The three delays are numbers in the form but strings in the request, so 5 is sent as "5". The
  // remaining texts pass through unchanged.
  const edit = () =>
    entries.edit<EscalationFields>(
      ({ sms_after_min, wechat_after_min, wait_remind_min, enabled, ...texts }) => ({
        ...texts,
        sms_after_min: String(sms_after_min),
        wechat_after_min: String(wechat_after_min),
        wait_remind_min: String(wait_remind_min),
        enabled: flag(enabled),
      }),
    )
  // Declared outside the dialog's function, so that the outcome of a test survives a redraw. It is
  // undefined, and nothing is shown, until the first test.
  let result: View
  dialog('🔔 访客通知升级设置', () => [
    callout(STEPS),
    entries.view(
      '保存设置',
      () => saved(apiPost('/park/access/notify/rule/save', edit()), { done: '设置已保存', stays: true }),
      { beside: button('发送测试', sendTrial, '', '发送中…') },
    ),
    result,
  ])

  async function sendTrial() {
    // The request carries none of the form's entries, so changes that haven't been saved play no
    // part in the test.
    const test = await settled(apiPost('/park/access/notify/test'))
    // A request that succeeds can still report a failed channel. SMS and WeChat are therefore
    // judged one by one, and the phone is red when the back end found none and sent "(无)". Only a
    // failed request gives the single red message.
    result = test.ok
      ? facts(
          ['接收手机', coloured(test.data.phone !== '(无)', test.data.phone)],
          ['短信通道', outcome(test.data.sms)],
          ['微信通道', outcome(test.data.wecom)],
        )
      : callout(test.msg || '失败', 'red')
    showEnd()
  }
}

/**
 * The rule may lack fields. A missing delay gets its usual value, while a stored 0 is kept, since
 * ?? replaces only null and undefined.
 */
function escalationForm(rule: Partial<Escalation>) {
  const minutes = (label: string, name: keyof typeof USUAL_MINUTES, note?: string) =>
    field.number(label, {
      value: rule[name] ?? USUAL_MINUTES[name],
      required: true,
      whole: true,
      min: 0,
      note,
    })
  return form({
    sms_after_min: minutes('短信延时（分钟）', 'sms_after_min'),
    wechat_after_min: minutes('微信延时（分钟）', 'wechat_after_min'),
    wait_remind_min: minutes(
      '访客等待提醒（分钟）',
      'wait_remind_min',
      '接待人超时未确认，提醒门岗「有访客在门外等待」',
    ),
    sms_sign: field.text('阿里云短信签名', {
      value: rule.sms_sign,
      hint: '如：岚峪信息',
      note: '需在阿里云短信控制台申请',
    }),
    sms_tpl: field.text('短信模板 CODE', {
      value: rule.sms_tpl,
      hint: '如：SMS_123456789',
      note: '模板变量需含 ${name} ${content}',
    }),
    wecom_webhook: field.text('企业微信机器人 Webhook', {
      value: rule.wecom_webhook,
      secret: true,
      hint: 'https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=xxx',
      note: '群机器人 → 复制 Webhook 地址',
    }),
    enabled: field.toggle('启用通知升级', { value: rule.enabled === 1 }),
  })
}

/**
 * On success a fixed text is shown and msg is ignored; on failure msg is the explanation.
 */
const outcome = ({ ok, msg }: Sent) => coloured(ok, ok ? '发送成功' : msg)
const coloured = (isGood: boolean, text: string) => tinted(text, isGood ? 'green' : 'red')
