/*
 * Drives call signalling through real WebSockets against two back ends that share one database, so
 * news often has to cross from one to the other. `member` writes a signed-in user into the
 * database, and `open` connects a page and queues what it hears. Tests take that news with `next`,
 * or show with `isQuiet` that none came. The clock is faked, and `beat` moves it on and waits
 * until the database shows the result. Sockets end with each test, but rows stay, so every test
 * makes new users.
 */
import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { type News, SIGNED_OUT } from '../../../api/meetings/calls'
import { buildApp } from '../../app'
import { hashOf } from '../../base/caller'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { shareTestApp } from '../../testing/app'
import { iceServers } from './ice'
import { BEAT } from './switchboard'

// The back ends' beats come when a test says so.
vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
const app = await shareTestApp()
/**
 * Built after the timers are faked, since an interval set before that would run on real time.
 */
const second = buildApp(app.database)
/**
 * Port 0 lets the system pick a free port, and `listen` returns the address that `open` turns into
 * a socket's.
 */
const backEnds = await Promise.all(
  [app.fastify, second].map((each) => each.listen({ port: 0, host: '127.0.0.1' })),
)
afterAll(() => second.close())

const sockets: WebSocket[] = []
// `splice(0)` empties the list while handing out its sockets, so none is terminated twice.
afterEach(() => sockets.splice(0).forEach((socket) => socket.terminate()))

let pages = 0
let users = 100

/** A member who is signed in; the user id is the session's token too. */
async function member(company = 9) {
  const id = ++users
  await app.database.change(async ({ sql }) => {
    await sql`insert into users (id, password, created_at) values (${id}, '', 0)`
    await sql`insert into members (company, user_id, name, role) values (${company}, ${id}, ${`同事${id}`}, 'staff')`
    // The table keeps the hash of the token, while pages and requests send the plain one.
    await sql`insert into sessions (token, user_id, company, device_type, device_id, device_name, created_at, last_at)
      values (${hashOf(String(id))}, ${id}, ${company}, 'pc', '', '', ${Date.now()}, ${Date.now()})`
  })
  return id
}

/** An open page of a user. Pages go to the two back ends in turn. */
async function open(id: number, page = `page${pages}`) {
  // The default page name is made before `pages` goes up, so names differ. An even count leads to
  // the first back end, an odd one to the second. Passing a name plays a page that connects again.
  const socket = new WebSocket(
    `${backEnds[pages++ % 2]!.replace('http', 'ws')}/ws/call?token=${id}&page=${page}`,
  )
  sockets.push(socket)
  const heard: News[] = []
  socket.on('message', (frame) => heard.push(JSON.parse(String(frame))))
  // The listener above fills the queue before this wait goes on. A refused connection emits an
  // error, which makes `once` reject, and so `open` too.
  const next = async () => {
    while (!heard.length) await once(socket, 'message')
    return heard.shift()!
  }
  const send = (message: object) => socket.send(JSON.stringify(message))
  // Takes the greeting out of the queue, so that tests only see what follows it.
  expect(await next()).toEqual({ t: 'ready' })
  /** Waits until the back end has dealt with what this page sent, and checks that nothing else came meanwhile. */
  const isQuiet = async () => {
    // Nobody has the id 0, so the answer is `offline`, and anything heard earlier would come out
    // of the queue first. The page is part of the call id because the first page to use an id
    // holds it, and a second page of the same user would get no answer.
    send({ t: 'call', to: 0, callId: 'nobody' + page })
    expect(await next()).toMatchObject({ t: 'offline' })
  }
  return { id, page, socket, send, next, isQuiet }
}

const someone = async (company?: number) => open(await member(company))

const linesOf = (one: number, other: number) =>
  app.database.sql<{ seen_at: number }>`select seen_at from call_lines where user_id in (${one}, ${other})`

/** Waits until the back ends have confirmed the two users' lines: a beat that is still on its way would undo the next. */
async function beat(one: { id: number }, other: { id: number }) {
  vi.advanceTimersByTime(BEAT)
  // This is the time before the jump. A line whose `seen_at` is no later hasn't been confirmed by
  // this beat yet.
  const since = Date.now() - BEAT
  while ((await linesOf(one.id, other.id)).some(({ seen_at }) => seen_at <= since)) await pause(10)
}

test('only a session opens the socket, and its end closes it', async () => {
  // User ids here start above 100, so the token 5 belongs to no session.
  await expect(open(5)).rejects.toThrow('401')
  const [talker, listener] = [await someone(), await someone()]
  // The waits begin before the sessions go, so neither close can be missed. The first argument of
  // the event is the close code.
  const closed = [talker, listener].map(async ({ socket }) => (await once(socket, 'close'))[0])
  await app.database.change(
    ({ sql }) => sql`delete from sessions where user_id in (${talker.id}, ${listener.id})`,
  )
  // The talker is found out by its next message. The listener sends nothing, so only the beat
  // finds it.
  talker.send({ t: 'room-join', roomId: 'ABCD' })
  expect(await closed[0]).toBe(SIGNED_OUT)
  vi.advanceTimersByTime(BEAT)
  expect(await closed[1]).toBe(SIGNED_OUT)
})

test('long and many messages cross to another back end in order, under the name of who really sent them', async () => {
  const [a, b] = [await someone(), await someone()]
  // Broken JSON, no object, a wrong type and a message that only the back end may send. None may
  // reach `b` or close the socket, as the first news `b` takes is the real call.
  for (const frame of ['{', 'null', '{"t":"call","to":"x"}', `{"t":"taken","to":${b.id},"callId":"c"}`])
    a.socket.send(frame)
  const sdp = { type: 'offer', sdp: 'v'.repeat(20_000) }
  // `from` and `fromName` are made up here. What arrives must carry the sender's own id and name
  // instead.
  a.send({ t: 'call', mode: 'video', to: b.id, callId: 'c', from: 1, fromName: '老板' })
  a.send({ t: 'sdp', sdp, to: b.id, callId: 'c' })
  for (let cand = 0; cand < 30; cand++) a.send({ t: 'ice', cand, to: b.id, callId: 'c' })
  expect(await b.next()).toEqual({
    t: 'call',
    mode: 'video',
    callId: 'c',
    from: a.id,
    fromName: `同事${a.id}`,
  })
  expect(await b.next()).toMatchObject({ sdp })
  // The candidates must come in the order they were sent, with none lost.
  for (let cand = 0; cand < 30; cand++) expect(await b.next()).toMatchObject({ cand })
})

test('someone without a socket, or in another company, is offline', async () => {
  const [a, stranger] = [await someone(), await someone(8)]
  // One callee has no page open, the other has one in company 8. The caller gets the same answer
  // for both, and the stranger hears nothing.
  for (const to of [await member(), stranger.id]) {
    a.send({ t: 'call', mode: 'audio', to, callId: `c${to}` })
    expect(await a.next()).toEqual({ t: 'offline', from: to, callId: `c${to}` })
  }
  await stranger.isQuiet()
})

test('a fire alarm rings on its readers’ open pages, and on one that was out of reach, until it is read', async () => {
  const [a, b, other] = [await someone(), await someone(), await someone()]
  const session = { company: 9 }
  await app.database.change(({ sql }) =>
    notify({ sql, session }, [a.id, b.id], '🔥 消防告警', '喷漆房', 'fire', 7),
  )
  // Published after the change is done, so the back ends find the notice when they look for it.
  app.database.publish('urgent notice', session.company)
  const id = expect.any(Number)
  const alarm = {
    t: 'urgent',
    id,
    title: '🔥 消防告警',
    content: '喷漆房',
    record: '7',
    others: 0,
    newest: id,
  }
  for (const each of [a, b]) expect(await each.next()).toEqual(alarm)
  await other.isQuiet()
  // A page opened after the alarm gets it on connecting, without another publish.
  const again = await open(a.id)
  expect(await again.next()).toEqual(alarm)
  // What is less grave stands behind it.
  for (const [record, title] of ['🔥 紧急消防告警', '🔥 消防告警'].entries())
    await app.database.change(({ sql }) => notify({ sql, session }, a.id, title, '水池', 'fire', record))
  app.database.publish('urgent notice', session.company)
  // Three alarms are unread now. The gravest is shown, and the other two are only counted.
  expect(await again.next()).toMatchObject({ title: '🔥 紧急消防告警', others: 2 })
  for (const record of [7, 0, 1])
    await app.database.change(({ sql }) => settleNoticesOf({ sql, session }, 'fire', record))
  await (await open(a.id)).isQuiet()
})

test('the device that answers has the call: the other stops ringing and can’t end it', async () => {
  const [caller, phone] = [await someone(), await someone()]
  const [desk, callersDesk] = [await open(phone.id), await open(caller.id)]
  caller.send({ t: 'call', mode: 'audio', to: phone.id, callId: 'c' })
  for (const each of [phone, desk]) expect(await each.next()).toMatchObject({ t: 'call' })
  phone.send({ t: 'accept', to: caller.id, callId: 'c' })
  expect(await desk.next()).toMatchObject({ t: 'taken', callId: 'c' })
  expect(await caller.next()).toMatchObject({ t: 'accept' })
  // The phone holds this side of the call since it accepted, so the back end drops what the desk
  // sends for it.
  for (const t of ['reject', 'hangup']) desk.send({ t, to: caller.id, callId: 'c' })
  caller.send({ t: 'sdp', to: phone.id, callId: 'c' })
  expect(await phone.next()).toMatchObject({ t: 'sdp' })
  // The desk comes first: its reply shows that its `reject` and `hangup` have been dealt with
  // before the caller is asked.
  for (const each of [desk, caller, callersDesk]) await each.isQuiet()
})

test('a call leaves a record with both and a line in their chat, also when a page crashes', async () => {
  const [a, b] = [await someone(), await someone()]
  const records = async ({ id }: typeof a) =>
    (await app.call('GET /call/records', { token: String(id) })).data!.map(({ peer, mode, dur, missed }) => [
      peer,
      mode,
      missed ? 'missed' : dur,
    ])
  const ring = async (callId: string, mode: string) => {
    a.send({ t: 'call', mode, to: b.id, callId })
    expect(await b.next()).toMatchObject({ t: 'call' })
  }
  const writing = { ckey: `dm:${a.id}-${b.id}`, content: '方便通话吗' }
  // An earlier message from `b` stands in the chat. Being his own, it must not count among his
  // unread ones.
  await app.call('POST /corp/msg', { token: String(b.id), body: writing })
  await ring('1', 'video')
  b.send({ t: 'accept', to: a.id, callId: '1' })
  await a.next()
  // Moves the date without firing a beat. The call was answered before, so its record says 12
  // seconds.
  vi.setSystemTime(Date.now() + 12_000)
  // Both hangups are relayed, but the first removes the running call, so the second leaves no
  // record.
  for (let twice = 0; twice < 2; twice++) {
    a.send({ t: 'hangup', to: b.id, callId: '1' })
    await b.next()
  }
  await ring('2', 'audio')
  b.send({ t: 'reject', to: a.id, callId: '2' })
  await a.next()
  await ring('3', 'audio')
  // Nobody ends the third call. The back ends must notice that the page holding it has no line any
  // more.
  a.socket.terminate()
  while ((await linesOf(a.id, b.id)).length > 1) await pause(10)
  for (let beats = 0; beats < 7; beats++) await beat(a, b)
  // Polled because `beat` waits for the lines alone, and the lost call may be recorded a little
  // later. The newest call comes first.
  await expect
    .poll(() => records(b))
    .toEqual([
      [a.id, 'audio', 'missed'],
      [a.id, 'audio', 'missed'],
      [a.id, 'video', 12],
    ])
  expect(await records(a)).toHaveLength(3)
  const { chats } = (await app.call('GET /corp/chats', { token: String(b.id) })).data!
  // The answered call counts as read for `b`, so just the rejected and the lost one are unread.
  expect(chats.find(({ peerUid }) => peerUid === a.id)).toMatchObject({
    unread: 2,
    last: '📵 语音通话 · 未接通',
  })
})

test('of seven who join at once six get a seat, and each pair has one who offers', async () => {
  const all = []
  for (let count = 0; count < 7; count++) all.push(await someone())
  for (const { send } of all) send({ t: 'room-join', roomId: 'FULL' })
  const answers = await Promise.all(all.map(({ next }) => next()))
  // Each who joins learns how many sit there already. The counts 0 to 5 appear once each, so no
  // two joined without one seeing the other. Sorting is by text, which puts digits before
  // `room-full`.
  expect(answers.map((news) => (news.t === 'room-joined' ? news.members.length : news.t)).sort()).toEqual([
    0,
    1,
    2,
    3,
    4,
    5,
    'room-full',
  ])
})

/**
 * Seats two members in a room and takes all the news this causes, so both queues are empty when
 * the test goes on.
 */
async function pairIn(roomId: string) {
  const [a, b] = [await someone(), await someone()]
  a.send({ t: 'room-join', roomId })
  await a.next()
  b.send({ t: 'room-join', roomId })
  expect(await b.next()).toEqual({
    t: 'room-joined',
    me: b.id,
    members: [{ uid: a.id, name: `同事${a.id}` }],
    max: 6,
  })
  expect(await a.next()).toMatchObject({ t: 'room-new', uid: b.id })
  return [a, b] as const
}

test('a room belongs to one company and its members, and a user has one seat', async () => {
  const [a, b] = await pairIn('OURS')
  const [stranger, outsider, desk] = [await someone(8), await someone(), await open(b.id)]
  // The same room id in another company is another room, hence the empty member list.
  stranger.send({ t: 'room-join', roomId: 'OURS' })
  expect(await stranger.next()).toMatchObject({ members: [] })
  // None of these pages has a seat in the room of `a`. Their messages and their leaving must not
  // touch it, even though the desk belongs to `b`.
  for (const each of [stranger, outsider, desk]) {
    each.send({ t: 'room-sdp', to: a.id })
    each.send({ t: 'room-leave' })
    await each.isQuiet()
  }
  await a.isQuiet()
  // Joining elsewhere gives up the user's old seat, which both `a` and the page that held it are
  // told.
  desk.send({ t: 'room-join', roomId: 'ELSE' })
  for (const each of [a, b]) expect(await each.next()).toEqual({ t: 'room-left', uid: b.id })
})

test('a seat waits for a page that connects again, but not for ever', async () => {
  const [a, b] = await pairIn('WAIT')
  const lines = () => linesOf(a.id, b.id)
  const drop = async ({ socket }: typeof b) => {
    socket.terminate()
    // One line is left when the back end has noticed the drop, as `a` stays connected.
    while ((await lines()).length > 1) await pause(10)
  }
  await drop(b)
  await beat(a, b)
  // The same page name claims the old seat, here through the other back end than before.
  const again = await open(b.id, b.page)
  while ((await lines()).length < 2) await pause(10)
  // Two more beats show that the seat isn't lost belatedly because of the short gap.
  await beat(a, b)
  await beat(a, b)
  a.send({ t: 'room-ice', to: b.id })
  expect(await again.next()).toMatchObject({ t: 'room-ice', from: a.id })
  await drop(again)
  for (let count = 0; count < 3; count++) await beat(a, b)
  // This is the first news for `a` since the pair was seated, so the short absence was never
  // announced. One beat without the page was bearable, three are too many.
  expect(await a.next()).toEqual({ t: 'room-left', uid: b.id })
})

test('the TURN credential is the signed time and user, as TURN servers check it', () => {
  // A host without a secret gives no TURN server, since nothing could be signed.
  expect(iceServers({ TURN_HOST: 'turn.test' }, 3)).toEqual([])
  const servers = iceServers(
    { STUN_HOSTS: 'a.test:1, b.test', TURN_HOST: 'turn.test', TURN_SECRET: 'secret' },
    3,
    1e12,
  )
  expect(servers.map(({ urls }) => urls).join(' ')).toBe(
    'stun:a.test:1 stun:b.test turn:turn.test?transport=udp turn:turn.test turn:turn.test?transport=tcp',
  )
  // Two STUN servers come first, so index 2 is the first TURN entry. 1e12 milliseconds are
  // 1000000000 seconds, and an hour more makes 1000003600.
  expect(servers[2]).toMatchObject({ username: '1000003600:3', credential: 'E7JA+XjbJQttHxWhzcqLf98FoSY=' })
})
