import { hash } from 'node:crypto'
import { afterEach, expect, test, vi } from 'vitest'
import { dayText, instantOf } from '../../../api/times'
import { markLeave } from '../../hr/attendance/days'
import { OTHER_COMPANY } from '../../testing/app'
import { DOOR, sharePark, standIn } from '../../testing/park'

const { app, admin, elsewhere, gateway, database } = await sharePark()
afterEach(() => void vi.useRealTimers())

const PERSON = { dept: '生产部', job_no: '', card_no: '', phone: '', person_type: '员工', status: 1 }
const doorOf = async (name: string) =>
  (await admin.must('GET /park/access/doors')).find((door) => door.name === name)!
const addPerson = (person: object) => admin.call('POST /park/access/person/save', { ...PERSON, ...person })
const newest = (limit: number) => admin.must(`GET /park/access/logs?limit=${limit}`)

/** A controller that wants digest sign-in and hands out its events one to a page. */
const controller = { obeys: true, events: [] as object[] }
const { port } = await standIn(({ method, url, headers }, body, response) => {
  const md5 = (text: string) => hash('md5', text)
  const cnonce = /cnonce="(\w+)"/.exec(headers.authorization ?? '')?.[1]
  const right = md5(`${md5('admin:door:pass-9')}:n0nce:00000001:${cnonce}:auth:${md5(`${method}:${url}`)}`)
  if (!headers.authorization?.includes(`response="${right}"`)) {
    response.writeHead(401, { 'www-authenticate': 'Digest qop="auth", realm="door", nonce="n0nce"' })
    return ''
  }
  if (method === 'PUT')
    return `<ResponseStatus><statusCode>${controller.obeys ? 1 : 4}</statusCode></ResponseStatus>`
  // One event per page, from the asked position on. With three events, positions 0 and 1 answer
  // MORE and position 2 answers OK; an empty list answers OK at once.
  const at = JSON.parse(body).AcsEventCond.searchResultPosition
  const responseStatusStrg = at + 1 < controller.events.length ? 'MORE' : 'OK'
  return JSON.stringify({ AcsEvent: { responseStatusStrg, InfoList: controller.events.slice(at, at + 1) } })
})

test('demonstration data is marked, stays out of attendance, and can be cleared', async () => {
  await admin.must('POST /park/access/demo')
  // The second filling must replace the first, so there are still three doors and one visitor
  // inside.
  await admin.must('POST /park/access/demo')
  expect(await admin.must('GET /park/access/stats')).toMatchObject({
    doors: 3,
    online: 3,
    inFactory: 1,
    demo: 1,
  })
  // Yesterday's month is asked for, so the query has a finished day even on the first of a month.
  const lastMonth =
    `GET /park/access/att/month?month=${dayText(-1).slice(0, 7)}` as 'GET /park/access/att/month'
  expect([(await admin.must(lastMonth)).list, (await elsewhere.must(lastMonth)).summary.persons > 5]).toEqual(
    [[], true],
  )
  await admin.must('POST /park/access/door/open', { id: (await doorOf('厂区正门')).id })
  expect(await newest(1)).toMatchObject([{ person_name: '岚峪', dept: '远程开门', demo: 1 }])
  expect((await gateway('/access/report', { items: [{ door_code: 'D1' }] })).data.accepted).toBe(0)
  await admin.must('POST /park/access/demo/clear')
  expect([await admin.must('GET /park/access/stats'), await newest(1)]).toMatchObject([
    { doors: 0, inFactory: 0 },
    [],
  ])
})

test('a gateway reports passages: they are kept as the controller tells them, and one told twice counts once', async () => {
  await admin.must('POST /park/access/door/save', { ...DOOR, code: 'D1' })
  expect(
    await admin.call('POST /park/access/door/save', { ...DOOR, name: '后门', code: 'D1' }),
  ).toMatchObject({ ok: false })
  // A card may pass on from a disabled holder to an active one, but not to a second active person.
  await addPerson({ name: '旧主', card_no: 'C1', status: 0 })
  await addPerson({ name: '王强', card_no: 'C1', job_no: '101' })
  await addPerson({ name: '停用', card_no: 'C2', status: 0 })
  // This person's card number is empty, so a report with an empty card could be matched to them by
  // mistake; the name expected for it below is empty.
  await addPerson({ name: '无卡', person_type: '访客' })
  expect(await addPerson({ name: '冒用', card_no: 'C1' })).toMatchObject({
    msg: expect.stringContaining('王强'),
  })
  expect((await doorOf('正门')).online).toBe(0)

  // Both C1 rows carry the event id eC1, so they are one passage. The denied C3 is kept as well
  // but counts under deny, which makes today 3.
  const items = ['C1', 'C1', 'C2', 'C3', ''].map((card_no) => ({
    door_code: 'D1',
    card_no,
    event_id: `e${card_no}`,
    result: card_no === 'C3' ? 'deny' : 'pass',
  }))
  const { data } = await gateway('/access/report', {
    items: [...items, { door_code: 'D9' }, { door_code: 'D1', at: '2099-01-01' }],
  })
  // Index 5 names an unknown door and index 6 a time far in the future; neither spoils the rest of
  // the report.
  expect(data.skipped).toMatchObject([{ index: 5 }, { index: 6 }])
  const passages = (await newest(9)).map((passage) => [passage.person_name, passage.result, passage.stopped])
  expect(passages).toEqual([
    ['', 'pass', 0],
    ['', 'deny', 0],
    ['停用', 'pass', 1],
    ['王强', 'pass', 0],
  ])
  expect(await admin.must('GET /park/access/stats')).toMatchObject({ doors: 1, online: 1, today: 3, deny: 1 })

  // Only Date is faked, so timers go on as usual. Eleven minutes exceed the ten of silence that a
  // door may keep; a report without passages that lists the door brings it back.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
  expect((await doorOf('正门')).online).toBe(0)
  await gateway('/access/report', { items: [], doors: ['D1'] })
  expect((await doorOf('正门')).online).toBe(1)
})

test('a time clock is known by a serial number that only one company can have', async () => {
  const clock = { ...DOOR, name: '考勤机', code: 'CKJ2241760123', brand: 'zkteco' }
  await admin.must('POST /park/access/door/save', clock)
  expect(await elsewhere.call('POST /park/access/door/save', clock)).toMatchObject({ ok: false })
  // Tab-separated rows: 101 is a job number, not a card, and the third column is 0 for the entry
  // and 1 for the exit. Line ends are mixed and the last line cannot be read, yet the answer
  // counts it: OK: 3, with two passages stored.
  const lines = `101\t${dayText(-40)} 08:01:02\t0\t1\r\n101\t${dayText(-40)} 18:00:00\t1\t15\nrubbish\n`
  const push = (serial: string) =>
    app.inject({ method: 'POST', url: `/iclock/cdata?SN=${serial}&table=ATTLOG&Stamp=9`, payload: lines })
  for (const serial of ['', 'D1', 'D2']) expect((await push(serial)).statusCode).toBe(401)
  expect((await app.inject(`/iclock/cdata?SN=${clock.code}&options=all`)).body).toMatch(
    /^GET OPTION FROM: CKJ/,
  )
  expect([(await push(clock.code)).body, (await push(clock.code)).body]).toEqual(['OK: 3', 'OK: 3'])
  expect((await newest(99)).filter(({ door_name }) => door_name === '考勤机')).toMatchObject([
    { person_name: '王强', direction: 'out', result: 'pass' },
    { at: `${dayText(-40)} 08:01:02`, direction: 'in' },
  ])
})

test('a door is said to be open only when its controller has answered so', async () => {
  const door = { ...DOOR, name: '东门', brand: 'hikvision', ip: '127.0.0.1', port, username: 'admin' }
  await admin.must('POST /park/access/door/save', { ...door, password: 'wrong' })
  const { id } = await doorOf('东门')
  const open = async (door = id) => (await admin.call('POST /park/access/door/open', { id: door })).msg
  expect(await open((await doorOf('正门')).id)).toContain('不支持')
  expect(await open()).toContain('DEVICE_NETWORKS')
  vi.stubEnv('DEVICE_NETWORKS', '127.0.0.1')
  expect(await open()).toMatch(/^东门：.*拒绝了账号或密码/)
  expect(await admin.call('POST /park/access/sync', { provider: 'hikvision' })).toMatchObject({ ok: false })

  const edit = (was: object, now: object) => admin.call('POST /park/access/door/save', { id, was, now })
  // The form gets the password as empty, so the old value is empty here as well. The following
  // edit leaves it out and must not wipe it, as the opening further down needs it.
  await edit({ password: '' }, { password: 'pass-9' })
  await edit({ location: '' }, { location: '东侧' })
  expect(await edit({ port }, { port: 81 })).toMatchObject({
    msg: '设备地址已更改，请重新填写密码',
  })
  controller.obeys = false
  // Without confirmation no passage may be stored, so the door's count for today stays 0.
  expect([await open(), (await doorOf('东门')).today]).toEqual(['东门：设备没有确认开门', 0])
  controller.obeys = true
  expect([await open(), await doorOf('东门')]).toMatchObject([undefined, { today: 1, online: 1 }])
  expect(
    JSON.stringify([await doorOf('东门'), await database.sql`select * from access_doors`]),
  ).not.toContain('pass-9')
})

test('synchronising fetches every page once, and names the doors that gave nothing', async () => {
  const time = `${dayText(-2)}T08:00:00+08:00`
  // Of three events two become passages: the second has neither person nor card and is dropped.
  // Reader 1 is expected as an entry and reader 2 as an exit.
  controller.events = [
    { minor: 75, time, serialNo: 1, employeeNoString: '101', cardReaderNo: 1 },
    { minor: 21, time, serialNo: 2 },
    { minor: 9, time, serialNo: 3, cardNo: 'X', cardReaderNo: 2 },
  ]
  // This door answers at the same port, but its brand gives no records. It has to show up under
  // failed and still be online.
  await admin.must('POST /park/access/door/save', {
    ...DOOR,
    name: '西门',
    brand: 'dahua',
    ip: '127.0.0.1',
    port,
  })
  const sync = () => admin.must('POST /park/access/sync', { provider: 'hikvision' })
  expect(await sync()).toEqual({ total: 2, failed: [expect.stringMatching(/^西门：设备在线，但/)] })
  expect([(await sync()).total, (await doorOf('西门')).online]).toEqual([0, 1])
  expect((await newest(99)).filter(({ at }) => at.startsWith(dayText(-2)))).toMatchObject([
    { card_no: 'X', direction: 'out', result: 'deny' },
    { person_name: '王强', direction: 'in', result: 'pass' },
  ])
})

test('attendance follows from the first entry and the last exit of each day', async () => {
  const setClock = (time: string) => vi.useFakeTimers({ toFake: ['Date'], now: instantOf(time) })
  await database.change(({ sql }) => sql`delete from access_persons`)
  // The 2nd of March 2026 is a Monday.
  setClock('2026-03-02 07:00')
  // By the roster, 丙 is free on Tuesday.
  await admin.must('POST /hr/emp/save', { no: 'E800', name: '丙', dept: '生产部', pos: '' })
  await admin.must('POST /hr/shift/save', { id: 0, date: '2026-03-03', bz: '白班', who: '丙', cls: '休息' })
  // 丁 has leave for the whole week.
  await admin.must('POST /hr/emp/save', { no: 'E810', name: '丁', dept: '生产部', pos: '' })
  const week = [2, 3, 4, 5, 6].map((day) => `2026-03-0${day}`)
  await database.change(({ sql }) =>
    markLeave({ sql, session: { company: OTHER_COMPANY } }, 'E810', week, '年假'),
  )
  for (const [name, card_no, person_type] of [
    ['丁', 'E', '员工'],
    ['甲', 'A', '员工'],
    ['乙', 'B', '外包'],
    ['丙', 'C', '员工'],
    ['客', 'V', '访客'],
  ])
    await addPerson({ name, card_no, person_type })
  const rule = { work_in: '8：30', work_out: '17:30', late_min: 10, enabled: 1 }
  const { cfg: was } = await admin.must('GET /park/access/att/list')
  const save = (now: object) => admin.call('POST /park/access/att/save', { was, now })
  expect(await save({ ...rule, work_in: '25:00' })).toMatchObject({ ok: false })
  expect(await save(rule)).toMatchObject({ ok: true })

  setClock('2026-03-05 12:00')
  // A pass at 08:40:59 is within 08:30 plus 10 minutes, as seconds do not count; 08:42 is late by
  // 12 minutes, measured from 08:30. The exit at 00:30 precedes that day's first entry, so
  // last_out stays empty.
  const passes = [
    'A 02 08:40:59 in',
    'A 02 12:00:00 out',
    'A 02 13:00:00 in',
    'A 02 17:40:59 out',
    'A 03 09:00:00 in',
    'A 05 00:30:00 out',
    'A 05 08:42:00 in',
    'B 04 18:00:00 out',
    'B 05 07:50:00 in',
    'V 05 09:00:00 in',
  ]
  const items = passes.map((pass) => {
    const [card_no, day, time, direction] = pass.split(' ')
    return { door_code: 'D1', card_no, at: `2026-03-${day} ${time}`, direction }
  })
  await gateway('/access/report', { items: [...items, { door_code: 'D1', card_no: 'C', result: 'deny' }] })

  // The total is 3, since 丁 is on leave and 客 is a visitor. The denied card of 丙 is no entry.
  expect(await admin.must('GET /park/access/att/list')).toMatchObject({
    cfg: { work_in: '08:30' },
    stats: { total: 3, present: 2, late: 1, absent: 1 },
    list: [
      { person_name: '甲', status: '迟到', late_min: 12, last_out: '' },
      { person_name: '乙', status: '正常', late_min: 0 },
      { person_name: '丙', status: '缺卡' },
    ],
  })
  // 甲 came on the 2nd, 3rd and 5th and missed the 4th. The average uses the 2nd alone, 08:40 to
  // 17:40, as the other days lack one end. 乙 has only an exit on the 4th. 丙 misses the 2nd and
  // 4th, being free on the 3rd, and today does not count as absent yet.
  expect(await admin.must('GET /park/access/att/month')).toMatchObject({
    month: '2026-03',
    workdays: 22,
    summary: { persons: 2, days: 5, late: 2, incomplete: 2 },
    list: [
      { days: 3, absent: 1, late: 2, incomplete: 1, avg_hours: '9.0', earliest: '08:40', latest: '17:40' },
      { days: 2, absent: 2, late: 0, incomplete: 1, avg_hours: '' },
      { days: 0, absent: 0 },
      { days: 0, absent: 2 },
    ],
  })
  expect(await admin.call('GET /park/access/att/month?month=2026-13')).toMatchObject({ ok: false })
})
