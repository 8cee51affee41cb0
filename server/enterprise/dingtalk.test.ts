/*
 * Drives the DingTalk endpoints of a shared test app against a small HTTP server on the loopback
 * address, which hands out a token, contacts, approvals, punches and a file. The tests build on
 * one another and can't be reordered or run singly: the first leaves a working key stored, and the
 * later ones need it to connect. What each synchronisation saved is then read back through the
 * app's own lists.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { OTHER_COMPANY, PHONES, shareTestApp } from '../testing/app'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const call = (key: string, body?: object) => app.call(key, { token, body })

/**
 * The phone of a belongs to an employee record already there, so that record is updated although
 * the name differs; b matches nobody and is added.
 */
const people = [
  { userid: 'a', name: '钉钉里的名字', mobile: PHONES.admin, title: '厂长' },
  { userid: 'b', name: '新同事', mobile: '13500000002', title: '机长' },
]
const files = JSON.stringify([{ fileId: 'f1', fileName: '发票.pdf', fileSize: 3 }])
/**
 * Numbers the downloads, so a stored body of PDF1 or PDF2 tells which fetch it came from.
 */
let downloads = 0

/** Stands in for DingTalk, with one person on each page. */
const answers: Record<string, (asked: any) => object> = {
  '/topapi/v2/department/listsub': ({ dept_id }) => ({
    result:
      { 1: [{ dept_id: 2, name: '制造中心' }], 2: [{ dept_id: 3, name: '胶印班' }] }[dept_id as number] ?? [],
  }),
  '/topapi/v2/user/list': ({ dept_id, cursor }) => ({
    result: dept_id === 3 ? { list: [people[cursor]], has_more: !cursor, next_cursor: 1 } : { list: [] },
  }),
  '/topapi/process/listbyuserid': () => ({ result: { process_list: [{ process_code: 'P', name: '报销' }] } }),
  '/topapi/processinstance/listids': ({ start_time, end_time }) =>
    end_time - start_time > 120 * 86_400_000 ? { errcode: 1 } : { result: { list: ['i1'] } },
  '/topapi/processinstance/get': () => ({
    process_instance: {
      title: '新同事的报销',
      status: 'RUNNING',
      form_component_values: [{ name: '附件', value: files }],
      operation_records: [{ operation_type: 'EXECUTE_TASK_NORMAL', operation_result: 'AGREE' }],
    },
  }),
  '/topapi/processinstance/file/url/get': () => ({ result: { download_uri: `${origin}/file` } }),
  '/attendance/listRecord': () => ({
    recordresult: [{ id: 1, userId: 'b', userCheckTime: Date.now(), timeResult: 'Late' }],
  }),
}
const standIn = createServer(async (request, reply) => {
  const { pathname, searchParams } = new URL(request.url!, origin)
  const send = (answer: object) => reply.end(JSON.stringify({ errcode: 0, ...answer }))
  // A file is fetched by its bare address, without an access token, so this must come before the
  // token check.
  if (pathname === '/file') return reply.end(`PDF${++downloads}`)
  if (searchParams.get('appsecret') === 'right-secret') return send({ access_token: 'T' })
  // A request with a wrong secret carries no token either and ends here; its errcode overrides the
  // 0 in send.
  if (searchParams.get('access_token') !== 'T') return send({ errcode: 40089, errmsg: '不合法的凭证' })
  return send(answers[pathname]!(JSON.parse(await text(request))))
}).listen(0, '127.0.0.1')
await once(standIn, 'listening')
/**
 * Port 0 lets the system choose, so the address is known only after listening. The handlers above
 * read it during a request, when it is set.
 */
const origin: string = `http://127.0.0.1:${(standIn.address() as AddressInfo).port}`
afterAll(() => void standIn.close())
// The first test points DINGTALK_API elsewhere, so it is set anew before each test.
beforeEach(() => void vi.stubEnv('DINGTALK_API', origin).stubEnv('DEVICE_NETWORKS', '127.0.0.1'))

test('without the right keys, or without a way there, the synchronisation says so', async () => {
  expect((await call('POST /ding/sync')).msg).toContain('未配置钉钉应用')
  await call('POST /ding/config', { corpId: '', appkey: 'k', appsecret: 'wrong' })
  expect((await call('POST /ding/sync')).msg).toContain('不合法的凭证')
  await call('POST /ding/config', { corpId: '', appkey: 'k', appsecret: 'right-secret' })
  // Saved without an appsecret, the stored one stays; the later tests couldn't connect otherwise.
  await call('POST /ding/config', { corpId: '', appkey: 'k' })
  expect(JSON.stringify(await app.database.sql`select * from ding_apps`)).not.toContain('right-secret')
  vi.stubEnv('DINGTALK_API', 'http://127.0.0.1:1')
  expect((await call('POST /ding/sync')).msg).toBe('无法连接钉钉')
})

test('contacts become departments and employee records, once', async () => {
  // Department 1 lists 2, and 2 lists 3, which makes two. Departments received are counted, so the
  // repeat below says 2 again while creating none.
  expect((await call('POST /ding/sync')).data).toEqual({ depts: 2, added: 1, updated: 1 })
  const depts = (await call('GET /dept/list')).data!
  const { id } = depts.find(({ name }: { name: string }) => name === '制造中心')!
  expect(depts).toContainEqual(expect.objectContaining({ name: '胶印班', parent: id }))
  // With a new phone, b is still found through the DingTalk id kept in ding_people; a has no
  // changed details and isn't counted.
  people[1]!.mobile = '13500000003'
  expect((await call('POST /ding/sync')).data).toEqual({ depts: 2, added: 0, updated: 1 })
})

test('approvals come with a copy of their files, and punches with their people’s names', async () => {
  // The approval is RUNNING, so the second round saves it again, but file f1 is among its copies
  // and isn't downloaded twice: hence PDF1 below.
  for (const _ of [1, 2]) {
    // The server above refuses spans over 120 days, so 365 days take at least four requests. Each
    // one finds i1, yet it is saved once.
    expect((await call('POST /ding/approval/sync', { days: 365 })).data).toEqual({ templates: 1, saved: 1 })
    expect((await call('POST /ding/attendance/sync', { days: 7 })).data).toEqual({ users: 2, saved: 1 })
  }
  const approvals = (await call('GET /biz/approval')).data
  expect(approvals).toMatchObject([{ processName: '报销', operations: [{ result: 'agree' }] }])
  const [{ localUrl }] = JSON.parse(approvals[0].formValues[0].value)
  expect((await app.fastify.inject(localUrl)).body).toBe('PDF1')
  expect((await call('GET /biz/attendance')).data).toMatchObject([{ userName: '新同事', timeResult: 'Late' }])
  expect((await app.call('GET /biz/approval', { token: app.admin })).data).toEqual([])
})
