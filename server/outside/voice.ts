import { askOperatorGateway } from './operator-gateway'

export function hasVoiceGateway() {
  return Boolean(process.env.VOICE_GATEWAY)
}

/**
 * Rings a phone and has the text read out. `VOICE_GATEWAY` is the address of a service that takes a POST of
 * `{ phone, text, params }`, with `VOICE_TOKEN` as its bearer token. A call that wasn't placed is a refusal.
 */
export function placeCall(phone: string, text: string, params: Record<string, string>) {
  const { VOICE_GATEWAY: address, VOICE_TOKEN: token } = process.env
  return askOperatorGateway(
    { address, token, missing: '未配置语音电话网关，电话没有拨出', failed: '电话拨打失败，请稍后重试' },
    { phone, text, params },
  )
}
