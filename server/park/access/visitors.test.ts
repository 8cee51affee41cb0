import { afterEach, expect, test, vi } from 'vitest'
import { DAY, dayText } from '../../../api/times'
import { sharePark, standIn } from '../../testing/park'
import { escalateVisits } from './escalation'

const { app, admin, manager, staff, elsewhere, runAfter, database } = await sharePark()
// A test that fails while the date is shifted would otherwise hand the wrong day to the next one.
afterEach(() => void vi.useRealTimers())

const heard: { to: string; phone?: string }[] = []
const outside = await standIn(({ url }, body) => {
  heard.push({ to: url!, ...JSON.parse(body) })
  return '{"errcode":0}'
})

const VISITOR = { phone: '', org: '晨光纸业', reason: '送样', host: '李小满', plate_no: '', idcard: '' }
/**
 * The list runs from the newest id down, so the latest visit wins if a name occurs twice.
 */
const visitorOf = async (name: string) =>
  (await manager.must('GET /park/access/visitors')).find((each) => each.name === name)!
const verify = async (qr: string, gate = manager) => gate.call('POST /park/access/visitor/verify', { qr })

async function register(name: string) {
  await manager.must('POST /park/access/visitor/save', { ...VISITOR, name })
  return visitorOf(name)
}

test('a visitor gets in once, and only after the host has agreed', async () => {
  for (const host of ['', '路人'])
    expect(
      await manager.call('POST /park/access/visitor/save', { ...VISITOR, name: '王强', host }),
    ).toMatchObject({ ok: false })
  const { id, qr } = await register('王强')
  expect(qr).toMatch(/^[A-Z0-9]{8}$/)
  expect(await staff.notices('接待')).toMatchObject([
    { content: expect.stringContaining('王强（晨光纸业）') },
  ])
  expect((await verify(qr)).msg).toContain('还没有确认')
  expect(await manager.call('POST /park/access/visitor/in', { id })).toMatchObject({ ok: false })
  // Rights don't matter here: the decision belongs to the member whose id is the visit's host_id.
  expect(await admin.call('POST /park/access/visitor/approve', { id, pass: 1 })).toMatchObject({ ok: false })
  expect((await admin.must('GET /park/access/visitor/approve/list')).list).toEqual([])

  const waiting = async (host: typeof staff) =>
    (await host.must('GET /todo/board')).groups.filter(({ type }) => type === 'visitor').length
  expect([await waiting(staff), await waiting(manager)]).toEqual([1, 0])
  // Whoever never came waits for nobody.
  vi.setSystemTime(Date.now() + 2 * DAY)
  // Two days are needed because a pass has four hours of grace. At 01:00 one day later, four hours
  // back is still the day of the visit; after two days it is the day after it.
  expect(await waiting(staff)).toBe(0)
  vi.useRealTimers()
  await staff.must('POST /park/access/visitor/approve', { id, pass: 1 })
  expect(await staff.call('POST /park/access/visitor/approve', { id, pass: 0 })).toMatchObject({ ok: false })
  expect(await manager.notices('visitor')).toMatchObject([{ title: '✅ 李小满同意接待，请放行' }])
  // Only the plate changes. The host_id stays the same, so the consent survives and the code still
  // opens below.
  expect(
    await manager.must('POST /park/access/visitor/save', {
      id,
      was: { plate_no: '' },
      now: { plate_no: '浙A1' },
    }),
  ).toEqual({ id })
  expect((await verify(qr, elsewhere)).msg).toBe('通行码无效')
  // The code is typed once in lower case, which the endpoint raises to capitals. Whichever request
  // comes second finds the visitor inside and is refused. A success carries no msg at this level,
  // and sort() puts undefined last, so the winner doesn't matter.
  const checks = await Promise.all([verify(qr.toLowerCase()), verify(qr)])
  expect(checks.map(({ msg }) => msg).sort()).toEqual(['该访客已在厂内', undefined])
  expect((await manager.must('GET /park/access/stats')).inFactory).toBe(1)
  await manager.must('POST /park/access/visitor/out', { id })
  expect((await verify(qr)).msg).toContain('已失效')
})

test('a refused or deleted visit opens nothing, and waiting visits come first for the host', async () => {
  const [waiting, refused] = [await register('等候'), await register('推销')]
  await staff.must('POST /park/access/visitor/approve', { id: refused.id, pass: 0 })
  expect((await verify(refused.qr)).msg).toContain('禁止入厂')
  // 推销 has a higher id than 等候, yet comes second: undecided visits lead, and ids descend only
  // within each group.
  expect(await staff.must('GET /park/access/visitor/approve/list')).toMatchObject({
    pending: 1,
    list: [{ name: '等候' }, { name: '推销', approve_status: 2, approve_by: '李小满' }, { name: '王强' }],
  })
  await manager.must('POST /park/access/visitor/del', { id: waiting.id })
  expect((await verify(waiting.qr)).msg).toBe('通行码无效')
})

test('a visit that gets another host waits for their consent, until the visitor has come', async () => {
  const { id, qr } = await register('转访')
  const [other] = (await admin.must('GET /member/list')).filter(({ role }) => role === 'admin')
  // Only the name is sent. As host_id is unchanged in the edit, the server looks the new host up
  // by that name and stores both.
  const hand = async (host: string) => {
    const was = { host: (await visitorOf('转访')).host }
    await manager.must('POST /park/access/visitor/save', { id, was, now: { host } })
    return (await visitorOf('转访')).approve_status
  }
  await staff.must('POST /park/access/visitor/approve', { id, pass: 1 })
  expect(await hand(other!.name)).toBe(0)
  expect((await verify(qr)).msg).toContain('还没有确认')
  expect(await admin.notices('接待')).toMatchObject([{ content: expect.stringContaining('转访') }])
  await admin.must('POST /park/access/visitor/approve', { id, pass: 1 })
  await manager.must('POST /park/access/visitor/in', { id })
  // Once the visitor is inside, a new host no longer resets the decision, so it stays 1 instead of
  // falling to 0.
  expect(await hand('李小满')).toBe(1)
  await manager.must('POST /park/access/visitor/del', { id })
})

test('the public page escapes, keeps what was typed, registers a form once, and ends', async () => {
  const { url, days } = await manager.must('POST /park/access/visitor/invite', {
    host: '李小满',
    note: '<b>三点</b>',
    days: 400,
  })
  const { body: form, headers } = await app.inject(url)
  expect([days, form.includes('<b>'), form.includes('<script'), form.length < 5000]).toEqual([
    30,
    false,
    false,
    true,
  ])
  const receipt = /name="receipt" value="(.+?)"/.exec(form)![1]!
  const send = (entries: Record<string, string>) =>
    app.inject({
      method: 'POST',
      url,
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      payload: String(new URLSearchParams(entries)),
    })
  expect((await send({ receipt, name: ' ', org: '"甲"' })).body).toMatch(/请填写姓名.*value="&#34;甲&#34;"/s)
  // Both carry the same receipt, so they must end at one visit and one address, even when they
  // arrive together.
  const [first, second] = await Promise.all([
    send({ receipt, name: '<i>赵' }),
    send({ receipt, name: '<i>赵' }),
  ])
  expect(second.headers.location).toBe(first.headers.location)
  // Back leads to the same form, in which the time can be corrected.
  const { body: back } = await app.inject({ url, headers: { cookie: `a=b; ${headers['set-cookie']}` } })
  expect(back).toContain(receipt)
  const visit_at = `${dayText(1)}T15:00`
  expect((await send({ receipt, name: '<i>赵', visit_at })).headers.location).toBe(first.headers.location)
  expect((await app.inject(first.headers.location!)).body).toContain(visit_at.replace('T', ' '))
  // Three accepted submissions with one receipt still count as one waiting visit.
  expect((await staff.must('GET /park/access/visitor/approve/list')).pending).toBe(1)

  const { id, qr } = await visitorOf('<i>赵')
  const pass = async () => (await app.inject(first.headers.location!)).body
  expect(await pass()).not.toMatch(new RegExp(`${qr}|<i>`))
  await staff.must('POST /park/access/visitor/approve', { id, pass: 1 })
  expect(await pass()).toContain(qr)
  // Nobody at the gate registered this visit, so registered_by is 0; with no member whose role
  // runs the park, tellGate turns to the administrators.
  expect(await admin.notices('visitor')).toHaveLength(1)

  // The invitation was cut to 30 days, so day 31 lies past its end. Only Date is faked; real
  // timers keep running for the server.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 31 * DAY })
  expect((await send({ name: '迟来' })).body).toContain('已过期')
  vi.useRealTimers()
  // 赵 was the first, and these 29 make 30, so the next one is turned away. Rejected forms took no
  // place.
  for (let count = 1; count < 30; count++) expect((await send({ name: `团员${count}` })).statusCode).toBe(303)
  expect((await send({ name: '太多' })).body).toContain('人数已满')
  // The group's undecided visits would otherwise be escalated in the last test and spoil its exact
  // counts.
  await database.change(({ sql }) => sql`delete from visitors`)
})

test('a test message says which channel is missing', async () => {
  // This has to run before the next test, which configures both channels.
  expect(await admin.must('POST /park/access/notify/test')).toEqual({
    phone: '13800000001',
    sms: { ok: false, msg: '未配置短信网关，短信没有发出' },
    wecom: { ok: false, msg: '未配置企业微信机器人 Webhook' },
  })
})

test('an unread notice is followed by one SMS, then by one robot message, and the gate is reminded once', async () => {
  vi.stubEnv('SMS_GATEWAY', `${outside.address}/sms`)
  vi.stubEnv('ROBOT_RELAY', outside.address)
  const wecom_webhook = 'https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=k'
  const rule = {
    sms_after_min: '5',
    wechat_after_min: '10',
    wait_remind_min: '0',
    sms_sign: '青禾',
    sms_tpl: 'SMS_1',
    wecom_webhook,
    enabled: 1,
  }
  const was = { sms_after_min: '5', wechat_after_min: '15', wait_remind_min: '15' }
  const save = (now: object) => admin.call('POST /park/access/notify/rule/save', { was, now })
  for (const wrong of [{ sms_after_min: '-1' }, { wecom_webhook: outside.address }])
    expect(await save({ ...rule, ...wrong })).toMatchObject({ ok: false })
  expect(await save(rule)).toMatchObject({ ok: true })
  expect(await admin.must('GET /park/access/notify/rule')).toMatchObject({
    sms_after_min: 5,
    wait_remind_min: 0,
    wecom_webhook,
  })

  // Of three visits, one has its notice read, one is decided, and only 未读 has a notice that still
  // calls for escalation.
  await register('已读')
  await staff.must('POST /notice/read', { all: 1 })
  await staff.must('POST /park/access/visitor/approve', { id: (await register('已定')).id, pass: 1 })
  await register('未读')
  // Two runs at the same moment must not send anything twice.
  const runTwiceAfter = (minutes: number) => Promise.all([1, 2].map(() => runAfter(minutes, escalateVisits)))
  await runTwiceAfter(4)
  expect(await database.sql`select id from visitors where escalated > 0`).toEqual([])
  await runTwiceAfter(6)
  const params = { name: '李小满', content: expect.stringContaining('未读') }
  await expect
    .poll(() => heard)
    .toMatchObject([{ to: '/sms', phone: '13800000003', sign: '青禾', template: 'SMS_1', params }])
  await runTwiceAfter(16)
  await runTwiceAfter(60)
  // The relay keeps the webhook's path and query, so they show up here. The run at 60 minutes adds
  // nothing.
  await expect.poll(() => heard.map(({ to }) => to)).toEqual(['/sms', '/cgi-bin/webhook/send?key=k'])
  // Reading a notice decides nothing: 已读 and 未读 both still wait at the gate, while 已定 doesn't.
  // That makes two reminders, one for each visit, however often the job ran.
  expect((await manager.notices('visitor')).filter(({ title }) => title.includes('门外等待'))).toHaveLength(2)
})
