/*
 * Writes a tiny built client into a temporary folder, has the app serve it and checks headers,
 * compression and unknown paths. One app and one folder serve all the tests, which only send
 * requests. The folder is read into memory once, when the routes are set up, so the files must be
 * written before `buildApp` runs.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildApp } from '../app'
import { openTestApp, type TestApp } from '../testing/app'

let app: TestApp
let served: ReturnType<typeof buildApp>
const folder = mkdtempSync(join(tmpdir(), 'factory-pages-'))
beforeAll(async () => {
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'index.html'), '<h1>岚峪</h1>')
  writeFileSync(join(folder, 'assets/a-1.js'), 'start()')
  // There is no `.br` twin, so a browser that takes both falls through to gzip, although br is
  // tried first.
  writeFileSync(join(folder, 'assets/a-1.js.gz'), gzipSync('start()'))
  app = await openTestApp()
  served = buildApp(app.database, { pages: folder })
})
afterAll(async () => {
  await app.close()
  rmSync(folder, { recursive: true, force: true })
})

test('pages are asked for each time and run only scripts of their own', async () => {
  const page = await served.inject('/factory/?v=mes')
  expect(page.headers).toMatchObject({
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-cache',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'same-origin',
    'content-security-policy': expect.stringMatching(
      /default-src 'self';.*object-src 'none'.*frame-ancestors/,
    ),
  })
  // The pattern above names only three directives; this also rules out `'unsafe-inline'` and
  // `'unsafe-eval'` anywhere in the policy.
  expect(page.headers['content-security-policy']).not.toMatch(/unsafe/)
})

test('built files are kept for good, and come compressed to whoever takes that', async () => {
  const ask = (accepted: string) =>
    served.inject({ url: '/factory/assets/a-1.js', headers: { 'accept-encoding': accepted } })
  const [small, plain] = [await ask('gzip, br'), await ask('')]
  expect([small.headers['content-encoding'], small.rawPayload]).toEqual(['gzip', gzipSync('start()')])
  // An empty `accept-encoding` matches no encoding, so the file goes out as built.
  expect([plain.headers['content-encoding'], plain.body]).toEqual([undefined, 'start()'])
  expect(plain.headers['cache-control']).toBe('public, max-age=31536000, immutable')
})

test.each(['/factory/../package.json', '/factory/%2e%2e/package.json', '/factory/none.js', '/etc/passwd'])(
  '%s is no page',
  async (url) => expect((await served.inject(url)).statusCode).toBe(404),
)
