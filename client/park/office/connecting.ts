/** The steps of connecting a cloud or a broker, for the settings dialog and the store's guide. Each answers what to show. */
import type { Integrations, ProtocolTest } from '../../../api/park/office'
import { html, callout, type View } from '../../kit/page'
import { qrCanvas } from '../../kit/qr'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'

export interface Outcome {
  ok: boolean
  text: string
}

export const outcomeView = ({ ok, text }: Outcome) => callout(text, ok ? 'green' : 'red')

/**
 * The stored secret itself isn't among the values read here, only a flag and a mask. With the flag
 * set and a mask of `ab**`, the hint is `已配置（ab**），留空不改`; otherwise the caller's `unset` is shown.
 */
export const tuyaSecretHint = ({ tuya_secret_set, tuya_secret_mask }: Integrations, unset: string) =>
  tuya_secret_set ? `已配置（${tuya_secret_mask}），留空不改` : unset

/** Tests what is stored, not what is typed. */
export async function testProtocol(protocol: ProtocolTest['protocol']): Promise<Outcome> {
  const { data, msg } = await settled(apiPost('/home/proto/test', { protocol }))
  // Only an explicit `ok: true` counts as success, so a failed request, which has no data, becomes
  // a red outcome. The text falls back from the test's own message to the request's, and then to a
  // fixed word.
  return { ok: data?.ok === true, text: data?.msg || msg || '失败' }
}

/**
 * `failed` words the failure for the caller's screen. It gets an empty string when the request
 * gave no message, so it has to supply a text of its own.
 */
export async function syncTuya(failed: (msg: string) => string): Promise<Outcome> {
  const { data, msg = '' } = await settled(apiPost('/home/tuya/sync'))
  return data
    ? { ok: true, text: `同步完成：云端 ${data.total} 台，新增 ${data.added} 台` }
    : { ok: false, text: failed(msg) }
}

/**
 * Answers through `tell` rather than by its result, because there are two things to show in turn:
 * the grey waiting line, then either a red callout or the QR code. `tell` has to put each view in
 * the place of the one before.
 */
export async function tuyaAuthCode(tell: (view: View) => void) {
  tell(callout('正在获取授权码…', 'gray'))
  const reply = await settled(apiGet('/home/tuya/authcode'))
  if (!reply.ok) {
    const advice = '若提示「未订阅」，请到涂鸦后台订阅「用户管理 → 获取用户授权码」API 后重试。'
    return tell(
      callout(reply.offline ? '网络错误，请重试' : `获取失败：${reply.msg || '未知错误'}\n${advice}`, 'red'),
    )
  }
  tell(
    html`<div class="coded">
      ${qrCanvas(reply.data.code, 190)}
      <p>用「涂鸦智能生活」App → 右上角「扫一扫」</p>
      <small>有效期 ${reply.data.expire} 秒，过期点按钮重新生成</small>
    </div>`,
  )
}
