/*
 * Tries the request for market news against a real local HTTP server in the place of the news
 * service. Each test asks through the shared app, and the service's address comes from
 * MARKET_ORIGIN, which is taken back after each test.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { shareTestApp } from '../testing/app'

const app = await shareTestApp()
const ask = (body: object) => app.call('POST /market', { body })
afterEach(() => vi.unstubAllEnvs())

test('without a service, news are said to be missing, and samples say what they are', async () => {
  expect(await ask({ kw: '铜版纸' })).toMatchObject({ ok: false, msg: expect.stringContaining('未配置') })
  expect(await ask({ kw: '铜版纸', samples: true })).toMatchObject({
    list: [{ src: '示例资讯（演示数据）' }],
  })
})

test('a service’s news lose addresses that are no web pages, and its silence is told', async () => {
  const list = [{ title: '涨价', url: 'javascript:alert(1)', content: 7 }, { url: 'https://example.com/a' }]
  const service = createServer((_, reply) => reply.end(JSON.stringify({ ok: true, list }))).listen(
    0,
    '127.0.0.1',
  )
  await once(service, 'listening')
  // The system has chosen a free port, which is known only once the server listens.
  vi.stubEnv('MARKET_ORIGIN', `http://127.0.0.1:${(service.address() as AddressInfo).port}`)
  expect(await ask({ kw: '纸' })).toMatchObject({
    list: [{ title: '涨价', url: '', content: '' }, { url: 'https://example.com/a' }],
  })
  // Closing alone would leave kept-alive connections open, and the next request might still use
  // one.
  service.close().closeAllConnections()
  expect((await ask({ kw: '纸' })).msg).toBe('无法连接行情资讯服务')
})
