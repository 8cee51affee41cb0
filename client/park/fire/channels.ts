/** Who is told of an alarm: members in the application, and a group through its robot. */
import type { FireChannels } from '../../../api/park/fire'
import { editOf } from '../../../api/edits'
import { Editor } from '../../kit/edits'
import { html, button, toast, note } from '../../kit/page'
import { field, form } from '../../kit/form'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import { here } from '../../shell/routing/routing'
import { saved } from '../../shell/requests/service'
import { dialog, flag } from '../park-screens'

const ROBOTS = [
  ['dingtalk', '钉钉机器人'],
  ['wecom', '企业微信机器人'],
] as const

export async function setChannels() {
  const reply = await here(apiGet('/park/fire/notify'))
  if (!reply.ok) return toast('获取通知配置失败', false)
  const stored = reply.data
  const entries = form({
    inApp: field.toggle('📱 站内通知', { value: stored.app === 1, note: '推送给管理员/安全员' }),
    targets: field.text('接收人', {
      value: stored.targets,
      hint: '指定接收人（留空=全部管理员，多个用逗号隔开）',
      note: '留空时，能处置告警的人和标签为「安全员」的员工也会收到。烟感、温感、燃气和手报的告警总会通知正在上班的人',
    }),
    byRobot: field.toggle('🤖 机器人推送', { value: stored[stored.robot] === 1 }),
    channel: field.select('渠道', ROBOTS, {
      value: stored.robot,
      required: true,
    }),
    webhook_url: field.text('Webhook 地址', {
      value: stored[`${stored.robot}_url`],
      secret: true,
      hint: 'https://oapi.dingtalk.com/robot/send?access_token=xxx',
      note: '钉钉机器人的安全设置请用关键词「消防」，不支持加签',
    }),
  })

  /** One robot is in use at a time; the other, and one that is switched off, keeps its address. */
  function settings(): FireChannels {
    const { inApp, targets, byRobot, channel = 'dingtalk', webhook_url } = entries.draft
    return {
      ...stored,
      app: flag(inApp),
      targets,
      dingtalk: 0,
      wecom: 0,
      ...(byRobot && webhook_url && { [channel]: 1, [`${channel}_url`]: webhook_url }),
    }
  }
  const edits = new Editor()

  /** A test also stores the robot as switched on. Whoever then saves without its tick switches it off again. */
  async function fireNotifyTest() {
    const { channel = 'dingtalk', webhook_url } = entries.draft
    if (!webhook_url) return toast('请先填写 Webhook 地址', false)
    const robot: Partial<FireChannels> = { [channel]: 1, [`${channel}_url`]: webhook_url }
    void settled(apiPost('/park/fire/notify/save', editOf(stored, robot))).then(
      ({ ok }) => ok && Object.assign(stored, robot),
    )
    await saved(apiPost('/park/fire/notify/test', { channel, webhook_url }), {
      done: '测试消息已发送，请查看群',
      stays: true,
    })
  }

  dialog('🔔 告警通知', () => [
    html`<p class="note">火警触发时把告警主动推送到人/群，避免漏看。</p>`,
    entries.view(
      '保存通知配置',
      () =>
        saved(apiPost('/park/fire/notify/save', edits.edit(stored, settings())), { done: '通知配置已保存' }),
      { beside: button('发送测试消息', fireNotifyTest, '', '模拟告警…') },
    ),
    note(
      '💡 短信 / AI 外呼通知需开通服务商通道（阿里云短信、腾讯云短信等），后续可在厂家后台统一配置后启用。',
    ),
  ])
}
