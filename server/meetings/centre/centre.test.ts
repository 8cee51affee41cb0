import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { agendaByIds, gridOfSeats } from '../../../api/meetings/rules'
import type { Question } from '../../../api/question'
import { dayText, instantOf } from '../../../api/times'
import { runDueJobs } from '../../base/jobs'
import { openTestApp, OTHER_COMPANY } from '../../testing/app'
import { bookingReminders } from './bookings'

const app = await openTestApp()
afterAll(() => app.close())

/** Requests as one of the people of a company that has no demonstration rows. */
async function as(role: 'admin' | 'manager' | 'staff') {
  const token = await app.signIn(role, OTHER_COMPANY)
  const call = <Key extends string>(key: Key, body?: object) => app.call(key, { token, body })
  const notices = async (about: string) =>
    (await call('GET /notice/list'))
      .data!.list.filter(({ content }) => content.includes(about))
      .map(({ title }) => title)
      .toReversed()
  return Object.assign(call, { told: notices })
}
const [admin, manager, staff] = [await as('admin'), await as('manager'), await as('staff')]

const [today, tomorrow] = [dayText(1), dayText(2)]
const setClock = (time: string) => vi.setSystemTime(instantOf(`${today} ${time}`))
beforeEach(() => void setClock('08:30'))
afterEach(() => void vi.useRealTimers())

const ROOM = {
  name: '小会议室',
  location: '2F',
  capacity: 4,
  open_h: 7,
  close_h: 20,
  note: '',
  device_ids: [],
  admin_ids: [2],
  need_approve: 0,
  remind_min: 15,
  seat_layout: gridOfSeats([], 1, 2),
  photos: [],
}
/** Some pages send a new room with the id 0. */
const newRoom = async (edit = {}) =>
  (await manager('POST /meet/room/save', { id: 0, ...ROOM, ...edit })).data!.id
const booking = (room_id: number, edit = {}) => ({
  room_id,
  title: '例会',
  date: today,
  start: '10:00',
  end: '12:00',
  attendees: 3,
  dept: '',
  note: '',
  remind_min: 15,
  ...edit,
})
const book = async (room: number, edit = {}) => (await staff('POST /meet/book', booking(room, edit))).data!.id
const meeting = (edit = {}) => ({
  title: '周会',
  mtype: '例会',
  mform: 'offline',
  location: '',
  online_url: '',
  booking_id: 0,
  start_at: `${today} 10:00`,
  end_at: `${today} 11:00`,
  attendees: [2],
  agenda: '',
  agenda_items: [],
  seat_mode: 'free',
  materials: [],
  note: '',
  ...edit,
})
const host = async (edit = {}) => (await staff('POST /meet/session/save', meeting(edit))).data!.id
const read = async (id: number) => (await admin(`GET /meet/session?id=${id}` as 'GET /meet/session')).data!

test.each([
  ['11:00', '13:00', '10:00-12:00 已被李小满预约'],
  ['09:00', '13:00', '10:00-12:00 已被李小满预约'],
  ['10:00', '', '10:00-12:00 已被李小满预约'],
  ['12:00', '13:00', undefined],
  ['08:00', '10:00', undefined],
  ['19:00', '19:00', undefined],
  ['07:00', '09:00', '不能预约已经过去的时间'],
  ['15:00', '14:00', '结束时间不能早于开始时间'],
  ['20:00', '', '该会议室的开放时间是 7:00-20:00'],
])('at 08:30, beside a waiting booking of 10 to 12: %s to "%s" is told %s', async (start, end, msg) => {
  const room = await newRoom({ need_approve: 1, admin_ids: [1] })
  await book(room)
  expect((await admin('POST /meet/book', booking(room, { start, end }))).msg).toBe(msg)
})

test('of twelve bookings that are sent at once, one stands', async () => {
  const wanted = booking(await newRoom())
  const replies = await Promise.all(
    [admin, manager, staff].flatMap((who) => [1, 2, 3, 4].map(() => who('POST /meet/book', wanted))),
  )
  expect(replies.filter(({ ok }) => ok)).toHaveLength(1)
})

test('only the room’s administrator decides, once; a refusal frees the hours', async () => {
  const room = await newRoom({ need_approve: 1 })
  const id = await book(room, { title: '评审', date: tomorrow })
  const waiting = async () =>
    (await manager('GET /todo/board')).data!.groups.find(({ type }) => type === 'booking')?.count
  expect(await waiting()).toBe(1)
  expect((await staff('GET /meet/bookings?mine=1')).data!.list.at(-1)).toMatchObject({
    id,
    date: tomorrow,
    status: 0,
    can_approve: false,
  })
  expect((await staff('POST /meet/session/save', meeting({ booking_id: id }))).ok).toBe(false)
  for (const who of [staff, admin])
    expect((await who('POST /meet/approve', { id, action: 'ok' })).ok).toBe(false)
  expect((await admin('POST /meet/cancel', { id })).ok).toBe(false)
  expect((await manager('POST /meet/approve', { id, action: 'no' })).ok).toBe(true)
  expect((await manager('POST /meet/approve', { id, action: 'ok' })).msg).toBe('该预约已处理或已取消')
  expect(await waiting()).toBeUndefined()
  expect([await manager.told('评审'), await staff.told('评审')]).toEqual([
    ['📝 会议室预约待审批'],
    ['❌ 会议室预约被拒绝'],
  ])

  // The room is deleted while another booking waits: that keeps its name, and can only be refused.
  const next = await book(room, { date: tomorrow, title: '选型' })
  const { question } = (await manager('POST /meet/room/del', { id: room })).data as Question
  expect(question).toContain(`${tomorrow} 10:00-12:00 选型（李小满）`)
  expect((await admin('GET /meet/rooms')).data!.rooms.some(({ id }) => id === room)).toBe(true)
  await manager('POST /meet/room/del', { id: room, confirmed: true })
  expect(await staff.told('选型')).toEqual(['🏛 你预约的会议室已停用'])
  expect((await staff('GET /meet/bookings?mine=1')).data!.list.at(-1)).toMatchObject({
    id: next,
    room_name: '小会议室',
  })
  expect((await admin('POST /meet/approve', { id: next, action: 'ok' })).msg).toBe('会议室已删除，只能拒绝')
  expect((await admin('POST /meet/approve', { id: next, action: 'no' })).ok).toBe(true)
})

test('once a room’s administrator has decided, the others have nothing left to read about it', async () => {
  const unread = () =>
    Promise.all([admin, manager, staff].map(async (who) => (await who('GET /notice/list')).data!.unread))
  const room = await newRoom({ need_approve: 1, admin_ids: [1, 2] })
  const [first, second, third] = await unread()
  const id = await book(room)
  expect(await unread()).toEqual([first! + 1, second! + 1, third])
  await manager('POST /meet/approve', { id, action: 'ok' })
  expect(await unread()).toEqual([first, second, third! + 1])
})

test('a booking reminds once, unless it was cancelled', async () => {
  const room = await newRoom()
  await book(room, { title: '提醒甲' })
  await staff('POST /meet/cancel', { id: await book(await newRoom(), { title: '提醒乙' }) })
  const counts = []
  for (const time of ['09:44', '09:45', '09:46']) {
    await runDueJobs(app.database, { bookingReminders }, instantOf(`${today} ${time}`))
    counts.push((await staff.told('提醒')).length)
  }
  expect(counts).toEqual([0, 1, 1])
})

test('the room is its booker’s from ten minutes before the start to the end', async () => {
  const booking_id = await book(await newRoom())
  const inUse = async (who = staff) =>
    (await who('GET /meet/now')).data!.active.some((use) => use.booking_id === booking_id)
  const command = async (who = staff) =>
    (await who('POST /meet/ctrl', { booking_id, device_id: 1, action: { on: true } })).msg
  for (const [time, lent] of [
    ['09:49', false],
    ['12:00', false],
    ['11:59', true],
    ['09:50', true],
  ] as const) {
    setClock(time)
    expect(await inUse(), time).toBe(lent)
    expect(await command()).toMatch(lent ? '该设备不属于这个会议室' : '开始前 10 分钟')
  }
  expect([await inUse(admin), await command(admin)]).toEqual([false, '只有预约人可以控制会议室设备'])
})

test('a meeting links only its host’s booking, seats people on that room’s seats, and loses a cancelled link', async () => {
  const booking_id = await book(await newRoom())
  const attendees = [1, 2, 777].map((id) => ({ id, name: '假名' }))
  const seated = (seats: object) => ({
    booking_id,
    agenda_items: [{ title: '', start: '', end: '', attendees, seats }],
  })
  const refusal = async (who: typeof staff, seats: object) =>
    (await who('POST /meet/session/save', meeting(seated(seats)))).msg
  expect(await refusal(manager, {})).toBe('只能关联自己的会议室预约')
  expect(await refusal(staff, { 1: '1排1号', 2: '1排1号' })).toContain('排给了两个人')
  expect(await refusal(staff, { 1: '9排9号' })).toContain('已不可用')
  const id = await host({ agenda: '旧议程', booking_id })
  expect(
    (
      await manager('POST /meet/session/save', {
        id,
        was: {},
        now: seated({ 1: '1排1号', 3: '1排2号' }),
      })
    ).ok,
  ).toBe(true)
  const { agenda_items, ...session } = await read(id)
  expect(session).toMatchObject({ host_id: 3, agenda: '旧议程', booking: { id: booking_id } })
  expect(agenda_items).toEqual([
    {
      seq: 1,
      title: '',
      start: '',
      end: '',
      attendees: [
        { id: 1, name: '岚峪' },
        { id: 2, name: '陈国梁' },
      ],
      seats: { 1: '1排1号' },
    },
  ])
  await staff('POST /meet/cancel', { id: booking_id })
  expect((await read(id)).booking_id).toBe(0)
})

test('a cancelled booking takes the room from its meeting, and whoever sits on the agenda hears of it', async () => {
  const booking_id = await book(await newRoom())
  const item = { title: '', start: '', end: '', attendees: [{ id: 2 }], seats: {} }
  const own = { title: '改期会', attendees: [], booking_id, location: '小会议室', agenda_items: [item] }
  const { id } = (await staff('POST /meet/session/save', meeting(own))).data!
  await staff('POST /meet/cancel', { id: booking_id })
  const { data } = await staff(`GET /meet/session?id=${id}`)
  expect(data).toMatchObject({ booking_id: 0, location: '', attendees: [{ id: 2 }] })
  expect(await manager.told('改期会')).toEqual(['📅 邀请你参加会议', '📅 会议地点待定'])
})

test('a meeting that is called off frees its room, and one that is moved takes it along where it is free', async () => {
  const room = await newRoom()
  const hold = async (title: string, hours: object = {}) => {
    const booking_id = await book(room, { title, date: tomorrow, ...hours })
    const own = {
      title,
      booking_id,
      location: '小会议室',
      start_at: `${tomorrow} 10:00`,
      end_at: `${tomorrow} 11:00`,
    }
    return (await staff('POST /meet/session/save', meeting(own))).data!.id
  }
  const inRoom = async () =>
    (await staff(`GET /meet/bookings?date=${tomorrow}`))
      .data!.list.filter(({ room_id }) => room_id === room)
      .map(({ title, start, end }) => `${title} ${start}-${end}`)
  const first = await hold('产能会')
  await manager('POST /meet/session/status', { id: first, status: 3 })
  expect(await inRoom()).toEqual([])
  expect(await staff.told('产能会')).toEqual(['🚫 会议已取消'])
  await manager('POST /meet/session/status', { id: first, status: 1 })
  expect(await staff.told(`产能会 · ${tomorrow} 10:00 · 地点待定`)).toEqual(['📅 会议已恢复'])

  const id = await hold('排产会')
  const move = (start: string, from: string) =>
    staff('POST /meet/session/save', {
      id,
      was: { start_at: `${tomorrow} ${from}`, end_at: `${tomorrow} ${clockOf(from)}` },
      now: { start_at: `${tomorrow} ${start}`, end_at: `${tomorrow} ${clockOf(start)}` },
    })
  expect((await move('14:00', '10:00')).ok).toBe(true)
  expect(await inRoom()).toEqual(['排产会 14:00-16:00'])
  await book(room, { title: '客户来访', date: tomorrow, start: '08:00', end: '10:00' })
  expect((await move('09:00', '14:00')).ok).toBe(true)
  expect(await inRoom()).toEqual(['客户来访 08:00-10:00'])
  expect(await staff.told('不能用，原预约已取消')).toEqual(['📅 会议改期后没有会议室'])
  expect(await manager.told(`排产会 · ${tomorrow} 09:00`)).toEqual(['📅 会议有变更'])
  expect(await manager.told('排产会 · 原定的')).toEqual([])
  expect((await staff(`GET /meet/session?id=${id}`)).data).toMatchObject({ booking_id: 0, location: '' })
  for (const own of [first, id]) await staff('POST /meet/session/del', { id: own })
})

test('a meeting that was moved asks for its room anew: it can be edited meanwhile, and loses a room that is refused', async () => {
  const room = await newRoom({ need_approve: 1 })
  const booking_id = await book(room, { title: '打样会', date: tomorrow })
  await manager('POST /meet/approve', { id: booking_id, action: 'ok' })
  const own = { title: '打样会', booking_id, location: '小会议室', start_at: `${tomorrow} 10:00`, end_at: '' }
  const id = await host(own)
  const edit = (was: object, now: object) => staff('POST /meet/session/save', { id, was, now })
  await edit({ start_at: own.start_at }, { start_at: `${tomorrow} 14:00` })
  expect(await edit({ note: '' }, { note: '带样衣' })).toMatchObject({ ok: true })
  expect(await read(id)).toMatchObject({ note: '带样衣', booking: { id: booking_id, status: 0 } })
  await manager('POST /meet/approve', { id: booking_id, action: 'no' })
  expect(await read(id)).toMatchObject({ booking_id: 0, location: '' })
  await staff('POST /meet/session/del', { id })
})

test('a new time for a meeting that was called off reaches its people once it is restored', async () => {
  const own = { title: '样衣会', start_at: `${tomorrow} 10:00`, end_at: '' }
  const id = await host(own)
  await staff('POST /meet/session/status', { id, status: 3 })
  const later = { start_at: `${tomorrow} 15:00` }
  await staff('POST /meet/session/save', { id, was: { start_at: own.start_at }, now: later })
  expect(await manager.told('样衣会')).toEqual(['📅 邀请你参加会议', '🚫 会议已取消'])
  await staff('POST /meet/session/status', { id, status: 1 })
  expect(await manager.told(`样衣会 · ${later.start_at}`)).toEqual(['📅 会议已恢复'])
  await staff('POST /meet/session/del', { id })
})

test('whoever keeps the rooms decides in place of an administrator who has left, also while their account works', async () => {
  const id = await book(await newRoom({ need_approve: 1, admin_ids: [3] }), { date: tomorrow })
  const mayApprove = async (who: typeof staff) =>
    (await who('GET /meet/pending')).data!.list.some((waiting) => waiting.id === id)
  const left = (works: number) =>
    app.database.change(
      ({ sql }) => sql`update members set works = ${works} where company = ${OTHER_COMPANY} and user_id = 3`,
    )
  expect([await mayApprove(staff), await mayApprove(manager)]).toEqual([true, false])
  await left(0)
  expect([await mayApprove(staff), await mayApprove(manager)]).toEqual([false, true])
  await left(1)
})

test('a meeting that takes longer keeps its room while it is free; one that is moved asks its people again', async () => {
  const room = await newRoom()
  const booking_id = await book(room, { title: '评审会', date: tomorrow, start: '10:00', end: '11:00' })
  const times = { start_at: `${tomorrow} 10:00`, end_at: `${tomorrow} 11:00` }
  const id = await host({ title: '评审会', booking_id, ...times })
  await manager('POST /meet/session/reply', { session_id: id, status: 'ok', delegate_name: '' })
  const save = async (name: keyof typeof times, time: string) => {
    const [was, now] = [times[name], `${tomorrow} ${time}`]
    times[name] = now
    return staff('POST /meet/session/save', { id, was: { [name]: was }, now: { [name]: now } })
  }
  const ends = async () =>
    (await staff(`GET /meet/bookings?date=${tomorrow}`)).data!.list.find((each) => each.id === booking_id)!
      .end
  await save('end_at', '12:00')
  expect(await ends()).toBe('12:00')
  const confirmed = async () =>
    (await staff(`GET /meet/session/replies?session_id=${id}` as 'GET /meet/session/replies')).data!.stats.ok
  expect(await confirmed()).toBe(1)
  await book(room, { title: '客户来访', date: tomorrow, start: '13:00', end: '14:00' })
  await save('end_at', '13:30')
  expect(await ends()).toBe('12:00')
  expect(await staff.told('只订到 12:00，13:00 起已被李小满预约')).toHaveLength(1)
  await save('start_at', '09:00')
  expect(await confirmed()).toBe(0)
  await staff('POST /meet/session/del', { id })
})

/** An hour later. */
const clockOf = (start: string) => `${String(Number(start.slice(0, 2)) + 1).padStart(2, '0')}:00`

test('a worker can’t change a colleague’s meeting, and attendees hear of what concerns them', async () => {
  const own = { title: '盘点会', attendees: [2, 3] }
  const { id } = (await manager('POST /meet/session/save', meeting(own))).data!
  for (const [path, body] of [
    ['save', { id, was: {}, now: { note: '带表' } }],
    ['status', { id, status: 3 }],
    ['del', { id }],
  ] as const)
    expect((await staff(`POST /meet/session/${path}`, body)).msg).toBe('只有会议发起人或主管可以操作')
  for (const now of [{ note: '带表' }, { location: '仓库' }])
    await manager('POST /meet/session/save', { id, was: {}, now })
  await manager('POST /meet/session/status', { id, status: 3 })
  expect(await staff.told('盘点会')).toEqual(['📅 邀请你参加会议', '📅 会议有变更', '🚫 会议已取消'])
  expect(await manager.told('盘点会')).toEqual([])
})

test('a meeting is open to its host, its attendees, who is invited, and administrators', async () => {
  const { id } = (await manager('POST /meet/session/save', meeting({ title: '裁员讨论', attendees: [1] })))
    .data!
  const sees = async (who: typeof staff) => [
    (await who('GET /meet/sessions')).data!.list.some((each) => each.id === id),
    (await who(`GET /meet/session?id=${id}`)).ok,
    (await who(`GET /meet/session/checkins?session_id=${id}`)).ok,
    (await who(`GET /meet/session/replies?session_id=${id}`)).ok,
  ]
  expect(await Promise.all([admin, manager, staff].map(sees))).toEqual([
    [true, true, true, true],
    [true, true, true, true],
    [false, false, false, false],
  ])
  await admin('POST /meet/session/invite', { session_id: id, user_ids: [3] })
  expect(await sees(staff)).toEqual([true, true, true, true])
  await manager('POST /meet/session/del', { id })
})

test('an invitee joins when the host agrees, and an editor that was open before doesn’t drop them', async () => {
  const session_id = await host()
  const replies = async (who: typeof staff) =>
    (await who(`GET /meet/session/replies?session_id=${session_id}` as 'GET /meet/session/replies')).data!
  expect((await admin('POST /meet/session/reply', { session_id, status: 'ok', delegate_name: '' })).ok).toBe(
    false,
  )
  await manager('POST /meet/session/reply', { session_id, status: 'delegate', delegate_name: ' 小王 ' })
  expect((await manager('POST /meet/session/invite', { session_id, user_ids: [1, 2, 3] })).ok).toBe(true)
  expect((await manager('POST /meet/session/invite', { session_id, user_ids: [1] })).ok).toBe(false)
  expect(await replies(manager)).toMatchObject({ my_delegate: '小王', list: [], invites: [] })
  const { invites } = await replies(staff)
  expect(invites).toMatchObject([{ from_name: '陈国梁', to_name: '岚峪' }])
  const decision = { id: invites[0]!.id, action: 'ok' }
  const answers = []
  for (const who of [manager, staff, staff])
    answers.push((await who('POST /meet/session/invite/handle', decision)).ok)
  expect(answers).toEqual([false, true, false])
  await staff('POST /meet/session/save', {
    id: session_id,
    was: { attendees: [2] },
    now: { attendees: [2, 3] },
  })
  expect((await replies(staff)).stats).toEqual({ ok: 0, delegate: 1, none: 2 })
})

test('the host has something to read until the last invitation to a meeting is handled', async () => {
  const session_id = await host()
  await manager('POST /meet/session/invite', { session_id, user_ids: [1] })
  await app.database.change(
    ({ sql }) => sql`insert into meet_invites (company, id, session_id, from_id, to_id)
      values (${OTHER_COMPANY}, 1, ${session_id}, 2, 4)`,
  )
  const { invites } = (
    await staff(`GET /meet/session/replies?session_id=${session_id}` as 'GET /meet/session/replies')
  ).data!
  const unread = []
  for (const id of [invites[0]!.id, 1]) {
    await staff('POST /meet/session/invite/handle', { id, action: 'no' })
    const { list } = (await staff('GET /notice/list')).data!
    unread.push(list.filter(({ record, is_read }) => record === `${session_id}` && !is_read).length)
  }
  expect(unread).toEqual([1, 0])
})

test('the check-in page works without a session while it is open, once for each attendee', async () => {
  const session_id = await host()
  const state = async (who = staff) =>
    (await who(`GET /meet/session/checkins?session_id=${session_id}` as 'GET /meet/session/checkins')).data!
  expect((await manager('POST /meet/session/checkin/open', { session_id, on: 1 })).ok).toBe(false)
  expect((await state(manager)).list).toEqual([])
  await staff('POST /meet/session/checkin/open', { session_id, on: 1 })
  expect(await state(manager)).toMatchObject({ url: '', stats: { done: 0, total: 1 } })
  const page = `POST /meet/checkin/${(await state()).url.split('#')[1]}`
  const tap = async (id: number) => (await app.call(page, { body: { id } })).msg
  expect([await tap(1), await tap(2)]).toEqual(['你不在参会名单中', undefined])
  setClock('09:00')
  await tap(2)
  expect((await state()).list).toEqual([{ name: '陈国梁', done: true, at: '08:30', way: 'scan' }])
  await staff('POST /meet/session/checkin/open', { session_id, on: 0 })
  expect(await tap(2)).toBe('签到未开启或已关闭')
})

test('the list holds the twelve latest past meetings, and counts the others', async () => {
  for (let day = 11; day < 25; day++)
    await host({ start_at: `2020-01-${day} 09:00`, end_at: '', attendees: [3, 1] })
  setClock('23:00')
  const coming = await host({ start_at: `${tomorrow} 09:00`, end_at: '' })
  const { list, older } = (await staff('GET /meet/sessions')).data!
  const [all] = await app.database.sql<{
    count: number
  }>`select count(*) as count from meet_sessions where company = 9`
  expect([list.length, older, list.at(-1)!.id]).toEqual([13, all!.count - 13, coming])
  expect(list[0]!.attendees.map(({ id }) => id)).toEqual([3, 1])
})

test('a file of exactly 20 MB is stored, and one byte more is not', async () => {
  const upload = (size: number) =>
    staff('POST /meet/file/upload', {
      name: '图纸.pdf',
      data: `data:application/pdf;base64,${Buffer.alloc(size).toString('base64')}`,
    })
  expect((await upload(20_971_520)).data).toMatchObject({ name: '图纸.pdf', size: 20_971_520 })
  expect((await upload(20_971_521)).msg).toBe('文件不能超过 20MB')
})

test('while meetings are under way, people are renamed and get a namesake: everybody reads the present names', async () => {
  const room = await newRoom({ need_approve: 1 })
  await book(room, { title: '改名前的预约' })
  const id = await host({
    attendees: [2],
    agenda_items: [{ title: '一', start: '', end: '', attendees: [{ id: 2 }], seats: {} }],
  })
  const opened = await read(id)
  const rename = (user: number, name: string) =>
    app.database.change(
      ({ sql }) => sql`update members set name = ${name} where company = 9 and user_id = ${user}`,
    )
  onTestFinished(async () => {
    await rename(2, '陈国梁')
    await rename(3, '李小满')
  })
  for (const user of [2, 3]) await rename(user, '王伟')

  expect(await read(id)).toMatchObject({
    host_name: '王伟',
    attendees: [{ id: 2, name: '王伟' }],
    agenda_items: [{ attendees: [{ id: 2, name: '王伟' }] }],
  })
  expect((await manager('GET /meet/pending')).data!.list.at(-1)).toMatchObject({
    user_id: 3,
    user_name: '王伟',
  })
  expect((await admin('POST /meet/book', booking(room))).msg).toBe('10:00-12:00 已被王伟预约')
  const asked = (await manager('POST /meet/room/del', { id: room })).data as Question
  expect(asked.question).toContain('改名前的预约（王伟）')
  // The agenda was opened under the old names, and is saved all the same.
  const was = { agenda_items: agendaByIds(opened.agenda_items) }
  const now = { agenda_items: [{ ...was.agenda_items[0], title: '二' }] }
  expect(await staff('POST /meet/session/save', { id, was, now })).toMatchObject({ ok: true })
})

test('everybody finds their own bookings and meetings on the workbench', async () => {
  const date = dayText(40)
  vi.setSystemTime(instantOf(`${date} 08:00`))
  const [worker, manager] = [await as('staff'), await as('manager')]
  const reminders = async (who = worker) =>
    (await who('GET /dashboard/cfg')).data!.reminders.find(({ title }) => title === '我的会议')?.lines
  expect(await reminders()).toBeUndefined()
  const room = (await manager('POST /meet/room/save', ROOM)).data!.id
  await worker('POST /meet/book', booking(room, { date }))
  expect(await reminders()).toEqual([`例会 · 小会议室 · ${date} 10:00-12:00`])
  await worker('POST /meet/session/save', meeting({ start_at: `${date} 10:00`, end_at: '' }))
  for (const who of [worker, manager])
    expect(await reminders(who)).toEqual([`周会 · ${date} 10:00 · 地点待定`])
  vi.setSystemTime(instantOf(`${date} 13:30`))
  expect(await reminders(manager)).toBeUndefined()
})
