import { expect, test, vi } from 'vitest'
import { standIn } from '../testing/park'
import { placeCall } from './voice'

const calls: string[] = []
const { address } = await standIn(({ headers }, body, response) => {
  if (headers.authorization === 'Bearer right') calls.push(JSON.parse(body).phone)
  else response.statusCode = 403
  return ''
})

test('a call counts as placed only when the gateway has taken it', async () => {
  const call = () => placeCall('13800000003', '请查看消息', {})
  await expect(call()).rejects.toThrow('未配置语音电话网关')
  vi.stubEnv('VOICE_GATEWAY', address)
  await expect(call()).rejects.toThrow('电话拨打失败')
  vi.stubEnv('VOICE_TOKEN', 'right')
  await call()
  expect(calls).toEqual(['13800000003'])
})
