import { afterEach, expect, test, vi } from 'vitest'
import { OTHER_COMPANY } from '../../testing/app'
import { GATEWAY_KEY, sharePark, standIn } from '../../testing/park'
import { expireCommands } from './commands'

const { admin, manager, staff, elsewhere, gateway, runAfter, database } = await sharePark()

const DINGTALK = 'https://oapi.dingtalk.com/robot/send?access_token=secret-token'
const WECOM = 'https://qyapi.weixin.qq.com/cgi-bin/webhook/send?key=other-token'
const robotHeard: string[] = []
/**
 * Answers as a robot service would: an address containing "revoked" gets an error and isn't
 * recorded, while any other message is kept as address, space, text. Tests can thus check both
 * where a message went and what it said.
 */
const relay = await standIn(({ url }, body) => {
  if (url!.includes('revoked')) return '{"errcode":300001,"errmsg":"token is not exist"}'
  robotHeard.push(`${url} ${JSON.parse(body).text.content}`)
  return '{"errcode":0}'
})
vi.stubEnv('ROBOT_RELAY', relay.address)
// One test moves the date 11 minutes ahead. Without this reset the later tests would run with that
// date.
afterEach(() => void vi.useRealTimers())

const deviceOf = async (code: string) =>
  (await admin.must('GET /park/fire/list')).list.find((each) => each.code === code)!
/**
 * Items go out unchecked, so that tests can send malformed ones.
 */
const report = (...items: unknown[]) => gateway('/fire/report', { items })

/**
 * Saving returns no id, so the device is looked up by its code afterwards. The name equals the
 * code, which is why alarm titles below start with it.
 */
async function addDevice(type: string, code: string, gateway = 'GW-A1') {
  await admin.must('POST /park/fire/save', {
    name: code,
    type,
    code,
    location: '泵房',
    gateway,
    protocol: 'http',
    unit: 'm',
  })
  return (await deviceOf(code)).id
}

function addRule(dev_type: string, op: string, threshold: number, enabled = 1) {
  return admin.must('POST /park/fire/rule/save', {
    name: '越限',
    dev_type,
    op,
    threshold,
    level: 'critical',
    enabled,
  })
}

// The members used here belong to a company other than the demonstration one, so the stats leave
// out marked rows and stay at 0, although the list shows the devices and two pending alarms.
test('demonstration devices are marked, make no copies, and never feed the real figures, to-dos or notices', async () => {
  await admin.must('POST /park/fire/demo')
  const first = await admin.must('GET /park/fire/list')
  await admin.must('POST /park/fire/demo')
  const { list, pending } = await admin.must('GET /park/fire/list')
  expect([list.length, list.every(({ demo }) => demo), pending]).toEqual([first.list.length, true, 2])
  expect(await admin.must('GET /park/fire/stats')).toEqual({
    total: 0,
    online: 0,
    pending: 0,
    critical: 0,
    alarming: 0,
  })
  expect([(await admin.must('GET /todo/board')).total, await admin.notices('fire')]).toEqual([0, []])
  // takeReadings matches only devices with demo = 0, so a gateway that sends a demonstration code
  // finds no device.
  expect((await report({ code: 'SM-001', val1: 99 })).data.accepted).toBe(0)

  // A demonstration device skips the gateway check and is switched within the same request. Its
  // command is already done when the pull comes, so there is nothing to fetch.
  await admin.must('POST /park/fire/ctrl', { id: (await deviceOf('FN-001')).id, action: 'start' })
  expect([
    (await deviceOf('FN-001')).ctrl_state,
    (await gateway('/fire/cmd/pull?gateway=GW-DEMO')).data,
  ]).toEqual(['on', []])
  await admin.must('POST /park/fire/demo/clear')
  expect(await admin.must('GET /park/fire/list')).toMatchObject({ list: [], pending: 0 })
  // Clearing one company leaves the twelve devices of the demonstration company alone. There the
  // marked rows do count in the stats.
  expect(await elsewhere.must('GET /park/fire/stats')).toMatchObject({ total: 12, pending: 2, critical: 1 })
})

test('readings below the limit raise one alarm, which reaches people until somebody settles it', async () => {
  await addDevice('water', 'WT-1')
  // A rule that is switched off doesn't make a device watched; the enabled one below does.
  await addRule('water', 'gt', 1, 0)
  expect((await deviceOf('WT-1')).watched).toBe(0)
  await addRule('water', 'lt', 1.8)
  expect((await deviceOf('WT-1')).watched).toBe(1)
  await admin.must('POST /park/fire/notify/save', { was: {}, now: { dingtalk: 1, dingtalk_url: DINGTALK } })
  expect(await deviceOf('WT-1')).toMatchObject({ online: 0, val1: null })
  // The limit itself is still allowed: 1.8 is not less than 1.8, so no alarm follows.
  await report({ code: 'WT-1', val1: 1.8, battery: 80 })
  expect(await admin.must('GET /park/fire/alarms')).toEqual([])

  // Three equal reports at once and a lower one after them must leave a single alarm. Its text
  // keeps the value that raised it, 1.75, while the device moves on to 1.6.
  await Promise.all([1, 2, 3].map(() => report({ code: 'WT-1', val1: 1.75 })))
  await report({ code: 'WT-1', val1: 1.6 })
  const alarms = await admin.must('GET /park/fire/alarms')
  expect(alarms).toMatchObject([{ status: 0, level: 'critical', detail: '泵房 · 当前值 1.75m < 阈值 1.8m' }])
  expect(await deviceOf('WT-1')).toMatchObject({ online: 1, status: 2, val1: 1.6, battery: 80 })
  expect([(await admin.notices('fire')).length, (await staff.notices('fire')).length]).toEqual([1, 1])
  // The robot may be told only after the report has been answered, hence the polling.
  await expect.poll(() => robotHeard).toEqual([expect.stringMatching(/secret-token.*消防告警 · WT-1：越限/)])
  expect((await manager.must('GET /todo/board')).groups).toMatchObject([
    { type: 'alarm', items: [{ name: 'WT-1：越限' }] },
  ])

  const handle = (action: string) =>
    manager.call('POST /park/fire/alarm/handle', { id: alarms[0]!.id, action })
  // Confirming doesn't settle an alarm: it still counts as pending until it is resolved. After
  // that a further decision is refused with the name of whoever settled it.
  await handle('confirm')
  expect(await admin.must('GET /park/fire/stats')).toEqual({
    total: 1,
    online: 1,
    pending: 1,
    critical: 1,
    alarming: 1,
  })
  await handle('resolve')
  expect(await handle('false')).toMatchObject({ ok: false, msg: '该告警已由陈国梁处理' })
  expect([(await deviceOf('WT-1')).status, (await manager.must('GET /todo/board')).total]).toEqual([1, 0])
  // The value was below the limit before (1.6) and still is (0), but the earlier alarm is settled,
  // so a new one opens beside it. The 0 is a true reading here, not a missing one.
  await report({ code: 'WT-1', val1: 0 })
  expect((await admin.must('GET /park/fire/alarms')).map(({ status }) => status)).toEqual([0, 2])
})

test('a bad item costs the others nothing, a missing reading is no 0, and silence means offline', async () => {
  await addDevice('hydrant', 'HY-1')
  await addRule('hydrant', 'lt', 0.2)
  // The first two items have the wrong shape and the third names no device. Only the last is
  // accepted, and its text '0.40' is stored as the number 0.4.
  const { data } = await report(
    null,
    { code: 'HY-1', val1: 'x' },
    { code: '??' },
    { code: 'HY-1', val1: '0.40' },
  )
  expect([data.accepted, data.skipped.map(({ index }: { index: number }) => index)]).toEqual([1, [0, 1, 2]])
  // An empty reading keeps the 0.4. Taken as 0 it would fall below 0.2 and raise an alarm, and the
  // status would be 2 instead of 3 for a fault.
  await report({ code: 'HY-1', val1: '', fault: 1 })
  expect(await deviceOf('HY-1')).toMatchObject({ val1: 0.4, status: 3, online: 1 })
  // Eleven minutes exceed the ten that silentSince allows. Only Date is faked, so real timers go
  // on working for requests and polling.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  expect([(await deviceOf('HY-1')).online, (await admin.must('GET /park/fire/stats')).online]).toEqual([0, 0])
})

test('a fan runs only after the receipt of its own gateway', async () => {
  const id = await addDevice('fan', 'FN-1')
  const send = (action: string, device = id) => manager.call('POST /park/fire/ctrl', { id: device, action })
  const pull = async (name = 'GW-A1') => (await gateway(`/fire/cmd/pull?gateway=${name}`)).data
  expect(await send('start', (await deviceOf('WT-1')).id)).toMatchObject({ msg: '该设备不支持远程控制' })
  // The fan has never reported and its gateway has never pulled, so checkGateway finds no sign of
  // life. The empty pull that follows is what lets the next commands through.
  expect(await send('start')).toMatchObject({ msg: '网关离线，指令未下发' })
  await pull()
  await send('stop')
  await send('start')
  // The stop was still queued when the start came, so it was replaced. The wrong gateway gets
  // nothing and must not use up the start, which two simultaneous pulls then hand out just once.
  expect(await pull('GW-B2')).toEqual([])
  const fetched = (await Promise.all([pull(), pull()])).flat()
  expect(fetched).toMatchObject([{ code: 'FN-1', action: 'start' }])
  expect(await deviceOf('FN-1')).toMatchObject({ ctrl_state: 'off', awaited: 1 })
  await gateway('/fire/cmd/ack', { id: fetched[0].id, ok: true })
  expect(await deviceOf('FN-1')).toMatchObject({ ctrl_state: 'on', awaited: 0, val1: 1, online: 1 })

  await send('stop')
  await gateway('/fire/cmd/ack', { id: (await pull())[0].id, ok: false, msg: '处于手动挡' })
  await send('stop')
  // The second stop was never fetched, so it expires and can't be pulled any more. The fan still
  // counts as on, since neither stop was carried out.
  await runAfter(2, expireCommands)
  expect([await pull(), await deviceOf('FN-1')]).toMatchObject([[], { ctrl_state: 'on', awaited: 0 }])
  const told = (await manager.notices('fire')).filter(({ title }) => !title.includes('告警'))
  // Newest first: the expired command comes before the receipt that reported a failure earlier.
  expect(told.map(({ content }) => content)).toEqual([
    '网关没有拉取，指令已作废',
    '网关回执执行失败：处于手动挡',
  ])

  // A receipt that a newer one has overtaken changes nothing.
  await send('start')
  // Fetching the start before the stop is sent matters, because a command still queued would be
  // replaced and only one receipt would be left to test.
  const [older] = await pull()
  await send('stop')
  const [newer] = await pull()
  // The stop is acknowledged first. When the start's receipt follows, carriedOut finds a done
  // command with a higher id and leaves the device off.
  for (const { id } of [newer, older]) await gateway('/fire/cmd/ack', { id, ok: true })
  expect((await deviceOf('FN-1')).ctrl_state).toBe('off')
})

test('a key is long, names one company, and opens nothing of another', async () => {
  const save = (push_key: string, was = '') =>
    elsewhere.call('POST /park/access/integration/save', {
      provider: 'http',
      was: { push_key: was },
      now: { push_key },
    })
  // One key is too short, one is long enough but repeats a single character, and one already
  // belongs to the other company.
  for (const key of ['short', 'a'.repeat(24), GATEWAY_KEY])
    expect(await save(key)).toMatchObject({ ok: false })
  const other = 'fedcba9876543210fedcba98'
  await save(other)
  await manager.must('POST /park/fire/ctrl', { id: (await deviceOf('FN-1')).id, action: 'start' })
  // The pull with the other company's key must neither show the command nor mark it as fetched, or
  // the next line would find nothing to unpack.
  expect((await gateway('/fire/cmd/pull', undefined, other)).data).toEqual([])
  const [{ id }] = (await gateway('/fire/cmd/pull')).data
  expect((await gateway('/fire/cmd/ack', { id, ok: true }, other)).status).toBe(404)
  expect((await gateway('/fire/report', { items: [{ code: 'WT-1' }] }, other)).data.accepted).toBe(0)

  // Once the key is removed, the old key and an empty one must both be turned away on each of
  // these routes.
  await save('', other)
  for (const key of ['', other])
    for (const [path, body] of [
      ['/fire/report', { items: [] }],
      ['/access/report', { items: [] }],
      ['/fire/cmd/ack', { id, ok: true }],
      ['/fire/cmd/pull'],
    ] as const)
      expect((await gateway(path, body, key)).status, path).toBe(401)
  // Neither the gateway key nor the robot's token may be readable in the tables.
  const stored =
    await database.sql`select secret from gateway_keys union all select webhook from fire_channels`
  expect(JSON.stringify(stored)).not.toMatch(new RegExp(`${GATEWAY_KEY}|secret-token`))
})

test('named receivers hear in place of the administrators, and a robot that is switched off keeps its address', async () => {
  const save = (was: object, now: object) => admin.call('POST /park/fire/notify/save', { was, now })
  // The beginning of a member's name isn't enough; the whole name must match.
  expect(await save({}, { targets: '李小' })).toMatchObject({ msg: '接收人「李小」不是本企业的成员' })
  // The full-width comma and the space after it are accepted as typed, and the setting reads back
  // with a plain comma and in another order.
  await save({}, { targets: '李小满， 陈国梁' })
  await save({ dingtalk: 1 }, { dingtalk: 0, wecom: 1, wecom_url: WECOM })
  expect(await admin.must('GET /park/fire/notify')).toEqual({
    app: 1,
    targets: '陈国梁,李小满',
    dingtalk: 0,
    dingtalk_url: DINGTALK,
    wecom: 1,
    wecom_url: WECOM,
    robot: 'wecom',
  })
  const counts = async () => [(await admin.notices('fire')).length, (await staff.notices('fire')).length]
  const [before, told] = await counts()
  robotHeard.length = 0
  // 0.1 is below the hydrant's limit of 0.2. The administrator isn't among the named receivers, so
  // only the other count grows.
  await report({ code: 'HY-1', val1: 0.1 })
  expect(await counts()).toEqual([before, told! + 1])
  await expect.poll(() => robotHeard).toEqual([expect.stringContaining('other-token')])
})

test('of two members who share a name, the setting says which one hears of alarms', async () => {
  // The second member of that name is written straight into the tables. The department contains
  // the same mark that separates receivers, so the save below also shows that a mark inside the
  // brackets doesn't split a name.
  await database.change(async ({ sql }) => {
    await sql`insert into users (id, phone, password, created_at) values (77, '13900001234', '', 0)`
    await sql`insert into members (company, user_id, name, role, dept) values (${OTHER_COMPANY}, 77, '李小满', 'staff', '人事、行政')`
  })
  const { targets: was } = await admin.must('GET /park/fire/notify')
  const save = (targets: string) =>
    admin.call('POST /park/fire/notify/save', { was: { targets: was }, now: { targets } })
  const { msg } = await save('李小满')
  expect(msg).toMatch(/^有 2 位成员叫「李小满」，请写明是「李小满（.+）」还是「李小满（人事、行政）」$/)
  expect(await save('李小满（人事、行政）、陈国梁')).toMatchObject({ ok: true })
  expect((await admin.must('GET /park/fire/notify')).targets).toBe('陈国梁,李小满（人事、行政）')
})

test.each([
  [DINGTALK, undefined],
  [`${DINGTALK}revoked`, 'token is not exist'],
  [WECOM, '这不是钉钉机器人的地址'],
  ['https://oapi.dingtalk.com@127.0.0.1/robot/send?access_token=1', '这不是钉钉机器人的地址'],
  [DINGTALK.replace('https', 'http'), '这不是钉钉机器人的地址'],
])('a test message to %s fails with %s', async (webhook_url, reason) => {
  const reply = await admin.call('POST /park/fire/notify/test', { channel: 'dingtalk', webhook_url })
  expect(reply).toMatchObject(reason ? { ok: false, msg: expect.stringContaining(reason) } : { ok: true })
})
