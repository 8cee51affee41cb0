import { refuse } from '../base/endpoints'

/**
 * Turns a recording into text. `SPEECH_GATEWAY` is the address of a service that takes a POST of a WAV file (16 kHz,
 * one channel, 16 bits), with `SPEECH_TOKEN` as its bearer token, and answers `{ text }`. Any failure is a refusal.
 */
export async function recogniseSpeech(wav: Uint8Array<ArrayBuffer>): Promise<string> {
  const { SPEECH_GATEWAY: address, SPEECH_TOKEN: token } = process.env
  if (!address) refuse('未配置语音识别服务')
  const response = await fetch(address, {
    method: 'POST',
    headers: { 'content-type': 'audio/wav', ...(token && { authorization: `Bearer ${token}` }) },
    body: wav,
    signal: AbortSignal.timeout(30_000),
  }).catch(() => undefined)
  const answer = (await response?.json().catch(() => undefined)) as { text?: unknown } | undefined
  if (response?.ok && typeof answer?.text === 'string') return answer.text.trim()
  console.error('语音识别失败', response ? `HTTP ${response.status}` : '无法连接')
  return refuse('语音识别服务没有响应，请稍后重试')
}
