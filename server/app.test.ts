/*
 * Sends faulty, oversized and failing requests through the app and checks the status and the
 * message that come back. The tests share one app and its database and run in order, so what one
 * of them saves, mocks or renames is still there for the next unless it is undone. Where raw text,
 * headers or bytes matter, requests go through fastify's `inject`, which needs no open port.
 */
import { gunzipSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { shareTestApp } from './testing/app'

const app = await shareTestApp()
const token = app.admin

const employee = { no: 'E1', name: '周一', dept: '装订', pos: '工人' }

/** As text, it goes out as it stands. */
const report = (more: object) =>
  JSON.stringify({ no: 'D1', seq: 1, qty: 1, by: { id: '', name: '' }, ...more })

// A missing name fails `required` and an empty one `minLength` 1, and both read 请填写. With
// `coerceTypes` off, the salary '5000' stays a text and is refused. Rows count from 1 for the
// user: a fault at /items/1/dept is reported as 第 2 条.
test.each([
  ['POST /hr/emp/save', { ...employee, name: undefined }, '请填写姓名'],
  ['POST /hr/emp/save', { ...employee, name: '' }, '请填写姓名'],
  ['POST /hr/emp/save', { ...employee, no: '1'.repeat(21) }, '工号最多 20 个字'],
  ['POST /hr/emp/save', { ...employee, salary: '5000' }, '月薪格式不正确'],
  ['POST /hr/emp/bulk', { items: [employee, { ...employee, dept: 7 }] }, '第 2 条的部门格式不正确'],
  ['POST /hr/emp/bulk', { items: [{ no: 'E1', dept: '', pos: '' }] }, '请填写第 1 条的姓名'],
  ['POST /invite/accept', { inviteId: 'x', password: '12345' }, '密码至少 6 位'],
  [
    'POST /company/invite/approve',
    { id: 1, action: 'approve', name: '周一', phone: '138', deptName: '', pos: '', role: 'staff' },
    '手机号格式不正确',
  ],
  // Pages from before an upgrade.
  ['PUT /member/7', { pos: '工人' }, '页面已更新，请刷新后重试'],
  ['POST /line/dispatch/report', report({}), '页面已更新，请刷新后重试'],
  ['POST /line/dispatch/report', report({ seen: {} }), '页面已更新，请刷新后重试'],
  ['POST /files', { data: 'data:text/html,<script>' }, '文件格式不正确'],
  [
    'POST /wms/doc/book',
    { kind: '借出', sku: 'P-001', qty: 1, wh: 'WH-01', loc: 'A-01', rel: '', by: '' },
    '类型格式不正确',
  ],
])('%s says what is wrong: %#', async (key, body, msg) => {
  expect(await app.call(key, { token, body })).toEqual({ status: 400, ok: false, msg })
})

test('requests that are none get a clear answer too', async () => {
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const send = async (url: string, payload?: string, more = {}) => {
    const method = payload === undefined ? 'GET' : 'POST'
    // `more` is spread last, so that a call can replace the JSON content type.
    const response = await app.fastify.inject({ method, url, payload, headers: { ...headers, ...more } })
    return [response.statusCode, response.json().msg]
  }
  expect(await send('/api/hr/emp/save', '{"no": ')).toEqual([400, '请求格式有误'])
  // The JSON parser is set to fail on such a key, not to drop it silently and go on.
  expect(await send('/api/hr/emp/save', '{"__proto__": {"admin": true}}')).toEqual([400, '请求格式有误'])
  expect(await send('/api/hr/emp/save', '<x/>', { 'content-type': 'text/xml' })).toEqual([
    415,
    '请求格式有误',
  ])
  // With its two quotes the text has 1,000,003 bytes, over the `bodyLimit` of 1,000,000.
  expect(await send('/api/hr/emp/save', JSON.stringify('x'.repeat(1_000_001)))).toEqual([
    413,
    '内容过大，无法保存',
  ])
  // Under /api/ even an unknown address is answered in JSON; elsewhere the reply is plain text,
  // which `response.json()` couldn't read.
  expect(await send('/api/hr/emp/sell', '{}')).toEqual([404, '没有这个功能，或页面已更新，请刷新后重试'])
})

test('a full disk is named to the operator and to the user', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  // The error handler goes by the `code`, not by the text.
  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  // Fails a single call; after that the real method answers again.
  vi.spyOn(app.database, 'remember').mockRejectedValueOnce(full)
  expect(await app.call('GET /notice/list', { token })).toMatchObject({ status: 507, ok: false })
  expect(String(log.mock.calls[0])).toContain('磁盘已满')
  log.mockRestore()
})

test('a fault inside tells the user nothing of itself, and the log everything', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue()
  // The list's query now really fails, with an error that none of the handler's special cases
  // takes, so it ends in the 500.
  await app.database.change(({ sql }) => sql`alter table notices rename to lost`)
  expect(await app.call('GET /notice/list', { token })).toEqual({
    status: 500,
    ok: false,
    msg: '服务器出错，请稍后重试',
  })
  expect(String(log.mock.calls[0])).toMatch(/notices/)
  // The table has to be back before other tests use the same database.
  await app.database.change(({ sql }) => sql`alter table lost rename to notices`)
  log.mockRestore()
})

test('half an emoji is replaced, and what could not be stored or read again is refused', async () => {
  // Works on the text, because `JSON.stringify` would turn 1e999 into null. The addition goes in
  // before the closing brace, and of two equal keys `JSON.parse` keeps the later, so an added
  // `name` replaces 周一.
  const save = (more: string) =>
    app.call('POST /hr/emp/save', { token, body: JSON.stringify(employee).replace('}', `,${more}}`) })
  expect(await save('"name": "周\\u0000一"')).toMatchObject({
    status: 400,
    msg: '内容含有不可见字符，请重新输入',
  })
  expect(await save('"x": 1e999')).toMatchObject({ status: 400, msg: '数字过大，无法保存' })
  expect(await save(`"x": ${'['.repeat(200)}${']'.repeat(200)}`)).toMatchObject({ status: 400 })
  expect(await app.call('PUT /member/abc', { token, body: { pos: '工人' } })).toMatchObject({ status: 400 })
  // The whole emoji must survive, while the lone half after 工人 comes back as U+FFFD.
  expect(await save('"pos": "👷工人\\ud83d"')).toMatchObject({ ok: true })
  expect(JSON.stringify(await app.call('GET /hr/emps', { token }))).toContain('👷工人\uFFFD')
})

test('a name that every object has is refused as a key, and is a word like any other in a message', async () => {
  const send = (ckey: string, content: string) =>
    app.call('POST /corp/msg', { token, body: { ckey, content } })
  expect(await send('constructor', '早')).toMatchObject({ status: 400 })
  expect(await send('dm:1-2', 'constructor')).toMatchObject({ ok: true })
})

test('a large reply is compressed for a client that takes it, and a small one never', async () => {
  const items = Array.from({ length: 100 }, (_, i) => ({ ...employee, no: `Z${i}`, name: `工人${i}` }))
  await app.call('POST /hr/emp/bulk', { token, body: { items } })
  const get = (url: string, accepted: string) =>
    app.fastify.inject({ url, headers: { authorization: `Bearer ${token}`, 'accept-encoding': accepted } })
  // `identity` asks for the same list uncompressed, to compare the unpacked bytes with.
  const [small, plain] = [await get('/api/hr/emps', 'gzip, deflate'), await get('/api/hr/emps', 'identity')]
  expect(small.headers['content-encoding']).toBe('gzip')
  expect(gunzipSync(small.rawPayload).toString()).toBe(plain.body)
  expect((await get('/api/me', 'gzip')).headers['content-encoding']).toBeUndefined()
})
