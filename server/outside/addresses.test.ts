/*
 * Tests the address rules against a real HTTP server on a free loopback port. Inner addresses in
 * many spellings are refused by default, and an opened one answers within limits. The server must
 * be listening before its port can be read, and a setting stubbed in one test is undone after it.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { allowedAddress, fetchTyped } from './addresses'

/**
 * Echoes the Host header, redirects at /elsewhere, and leaves /silent without an answer, so that
 * the time limit has something to end.
 */
const device = createServer(({ url, headers }, reply) => {
  if (url === '/elsewhere') reply.writeHead(302, { location: '/' })
  if (url !== '/silent') reply.end(headers.host)
}).listen(0, '127.0.0.1')
await once(device, 'listening')
const host = `127.0.0.1:${(device.address() as AddressInfo).port}`
afterAll(() => void device.close())
afterEach(() => void vi.unstubAllEnvs())

test.each([
  'localhost',
  '127.1',
  '0.0.0.0',
  '[::1]',
  '[::ffff:10.0.0.1]',
  '[::ffff:0:10.0.0.1]',
  '[2002:a00:1::]',
  '169.254.169.254',
  '192.168.1.9',
])('%s is closed until the operator opens it', async (inner) => {
  await expect(allowedAddress(inner)).rejects.toThrow('不允许访问内网地址')
})

test('a device in an opened network answers, within limits of time and size', async () => {
  vi.stubEnv('DEVICE_NETWORKS', '192.168.0.0/16, 127.0.0.1')
  expect(await (await fetchTyped(`http://${host}/`)).text()).toBe(host)
  expect((await fetchTyped(`http://${host}/elsewhere`)).status).toBe(302)
  await expect(fetchTyped(`http://${host}/`, { most: 3 })).rejects.toThrow('内容过大')
  await expect(fetchTyped(`http://${host}/silent`, { patience: 50 })).rejects.toThrow('无法连接')
  await expect(allowedAddress('10.0.0.1')).rejects.toThrow('不允许访问内网地址')
})
