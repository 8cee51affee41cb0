/*
 * Drives the chat endpoints through one test app, as an admin, a manager and a staff member whose
 * user ids are 1, 2 and 3. A chat of two is keyed by both ids, the smaller first, and 'all' is the
 * company's group. The tests share the stored rows and lean on their order: some count everything
 * in a chat, so what an earlier test leaves behind matters. Most steps go through three helpers
 * that write a message, fetch messages and look up a chat in the caller's list.
 */
import { expect, test, vi } from 'vitest'
import { COMPANY, shareTestApp, OTHER_COMPANY } from '../testing/app'

const app = await shareTestApp()
const { admin, manager, staff } = app

const send = (token: string, ckey: string, content: string, more = {}) =>
  app.call('POST /corp/msg', { token, body: { ckey, content, ...more } })
/**
 * Fetching without `after` and `seen` also counts as reading and brings the caller's unread count
 * to 0. A test that must leave the count alone passes `seen=0`.
 */
const read = async (token: string, ckey: string, query = '') =>
  (await app.call(`GET /corp/msgs?ckey=${ckey}${query}`, { token })).data!
/**
 * Undefined means that the chat isn't in the caller's list, which is how the tests below check
 * that it is gone.
 */
const listed = async (token: string, ckey: string) =>
  (await app.call('GET /corp/chats', { token })).data?.chats.find((chat) => chat.ckey === ckey)

test('two colleagues write, read, take back and clear', async () => {
  const first = await send(admin, 'dm:1-2', '早，<b>"3 号机"</b> 好了吗？')
  expect(first.ok).toBe(true)
  await send(admin, 'dm:1-2', '看图', { more: { at: ['陈国梁'], code: { lang: 'js', text: 'a\n  b' } } })
  expect(await listed(manager, 'dm:1-2')).toMatchObject({
    name: '岚峪',
    ctype: 'direct',
    peerUid: 1,
    last: '看图',
    unread: 2,
  })
  // Taking messages in is not reading them.
  expect((await read(manager, 'dm:1-2', '&after=0&seen=0')).msgs).toHaveLength(2)
  // `readers` holds how far the others have read. The manager has fetched both messages but
  // reported `seen=0`, so the mark is still 0.
  expect((await read(admin, 'dm:1-2')).readers).toEqual([0])

  // A device that was offline tells later up to where its user had read.
  await read(manager, 'dm:1-2', `&after=1&seen=${first.data!.id}`)
  // Two were unread and the mark now stands at the first message, so one is left.
  expect(await listed(manager, 'dm:1-2')).toMatchObject({ unread: 1 })

  const page = await read(manager, 'dm:1-2')
  expect(page).toMatchObject({
    me: 2,
    msgs: [
      { from_uid: 1, from_name: '岚峪', content: '早，<b>"3 号机"</b> 好了吗？' },
      { content: '看图', more: { at: ['陈国梁'], code: { lang: 'js', text: 'a\n  b' } } },
    ],
  })
  expect((await listed(manager, 'dm:1-2'))?.unread).toBe(0)
  // The plain fetch moved the manager's mark at least to the second message, and the admin sees
  // that.
  expect((await read(admin, 'dm:1-2')).readers[0]).toBeGreaterThanOrEqual(page.msgs[1]!.id)

  // What changes later arrives with the next question; nobody takes back another's words.
  const { id } = first.data!
  const recall = (token: string) => app.call('POST /corp/recall', { token, body: { ckey: 'dm:1-2', id } })
  expect(await recall(manager)).toMatchObject({ ok: false, msg: '只能撤回自己发出的消息' })
  await recall(admin)
  // The recalled message is the older of the two and was already on `page`, yet it comes again
  // after `page.next`: the cursor follows changes, not just new messages. Asking from `later.next`
  // then brings nothing, so the change arrives once.
  const later = await read(manager, 'dm:1-2', `&after=${page.next}`)
  expect(later.msgs).toMatchObject([{ id, recalled: true, content: '' }])
  expect((await read(manager, 'dm:1-2', `&after=${later.next}`)).msgs).toEqual([])

  await app.call('POST /corp/clear', { token: manager, body: { ckey: 'dm:1-2' } })
  expect(await listed(manager, 'dm:1-2')).toBeUndefined()
  expect((await read(manager, 'dm:1-2')).msgs).toEqual([])
  // Clearing works for one person only. The admin keeps both rows, the recalled one with empty
  // content.
  expect((await read(admin, 'dm:1-2')).msgs).toHaveLength(2)
  await send(admin, 'dm:1-2', '还在吗')
  // A new message brings the chat back to the manager's list, and only that message counts: 1
  // unread, not 3.
  expect(await listed(manager, 'dm:1-2')).toMatchObject({ unread: 1 })
})

test('a message sent again after a lost reply stands there once, also when both arrive together', async () => {
  // Both calls carry the same key, which is what marks them as one message; the stored message
  // shows it as `once`.
  const request = { token: admin, body: { ckey: 'dm:1-3', content: '发货了' }, requestKey: 'k'.repeat(24) }
  const [one, two] = await Promise.all([
    app.call('POST /corp/msg', request),
    app.call('POST /corp/msg', request),
  ])
  expect(one.data).toEqual(two.data)
  // An expected array of one element also fixes the length, so a second copy would fail here.
  expect((await read(staff, 'dm:1-3')).msgs).toMatchObject([{ once: request.requestKey }])
})

test('the company writes to all of its people, page by page, and misses nothing that is written at once', async () => {
  const people = [admin, manager, staff]
  // The senders take turns, 40 messages each, all under way together. The counts of 120 below hold
  // only while no earlier test writes to 'all'.
  await Promise.all(Array.from({ length: 120 }, (_, i) => send(people[i % 3]!, 'all', `第 ${i} 条`)))
  const newest = await read(admin, 'all')
  expect(newest).toMatchObject({ more: true })
  // Pages run from old to new, so the first message of the newest page is where the older page has
  // to end.
  const older = await read(admin, 'all', `&before=${newest.msgs[0]!.id}`)
  // The set shows that no text is missing, but would hide one that came on both pages. The forward
  // reading below counts an array instead, so there a repeated message would fail as well.
  expect(new Set([...older.msgs, ...newest.msgs].map(({ content }) => content)).size).toBe(120)
  const since = await read(staff, 'all', '&after=0')
  expect([...since.msgs, ...(await read(staff, 'all', `&after=${since.next}`)).msgs]).toHaveLength(120)
})

test.each([
  ['a chat of two others', 'dm:1-2', () => staff],
  ['one with somebody outside the company', 'dm:1-999', () => admin],
  ['a key whose ids stand the wrong way round', 'dm:2-1', () => admin],
  ['no key at all', '', () => admin],
])('refuses %s', async (_, ckey, token) => {
  // One reply serves all four cases, for sending and for reading alike, so a stranger to a chat
  // hears the same as somebody who names a key that fits no chat.
  const refusal = { ok: false, msg: '对方不在本企业，或已经离开' }
  expect(await send(token(), ckey, '你好')).toMatchObject(refusal)
  expect(await app.call(`GET /corp/msgs?ckey=${ckey}`, { token: token() })).toMatchObject(refusal)
})

test('what a colleague wrote before leaving is read, counted and removed, and nothing is written back', async () => {
  await send(staff, 'dm:2-3', '钥匙在门卫')
  const work = (status: number) =>
    app.database.change(
      ({ sql }) => sql`update members set status = ${status} where company = ${COMPANY} and user_id = 3`,
    )
  // With status 0 the member no longer counts as active. The chat can still be listed and read,
  // but the manager's reply is refused.
  await work(0)
  expect(await listed(manager, 'dm:2-3')).toMatchObject({ unread: 1 })
  expect((await read(manager, 'dm:2-3')).msgs).toMatchObject([{ content: '钥匙在门卫' }])
  expect(await listed(manager, 'dm:2-3')).toMatchObject({ unread: 0 })
  expect(await send(manager, 'dm:2-3', '谢谢')).toMatchObject({ ok: false })
  // Without the account, the employee's record still has the name.
  const rename = (from: number, to: number) =>
    app.database.change(
      ({ sql }) => sql`update members set user_id = ${to} where company = ${COMPANY} and user_id = ${from}`,
    )
  // Moves the member row to an id that nobody has, so no member row answers to user 3 while the
  // chat key still names them.
  await rename(3, 999)
  expect(await listed(manager, 'dm:2-3')).toMatchObject({ name: '李小满' })
  expect((await read(manager, 'dm:2-3')).msgs).toMatchObject([{ from_name: '李小满' }])
  // The order matters: `work` looks for user 3, so the id has to be back before `work(1)` can
  // match the row. Later tests sign requests as this member and need both restored.
  await rename(999, 3)
  await app.call('POST /corp/clear', { token: manager, body: { ckey: 'dm:2-3' } })
  expect(await listed(manager, 'dm:2-3')).toBeUndefined()
  await work(1)
})

test('the company’s group goes before anybody has written to it, and nobody gets into a chat by removing it', async () => {
  const elsewhere = await app.signIn('admin', OTHER_COMPANY)
  expect(await listed(elsewhere, 'all')).toMatchObject({ last: '' })
  await app.call('POST /corp/clear', { token: elsewhere, body: { ckey: 'all' } })
  expect(await listed(elsewhere, 'all')).toBeUndefined()
  // Staff has no part in this chat. Clearing it must not leave a row that would list it for them.
  await app.call('POST /corp/clear', { token: staff, body: { ckey: 'dm:1-2' } })
  expect(await listed(staff, 'dm:1-2')).toBeUndefined()
})

test('who asks again gets what is new: nothing, or the chats without all members of the company', async () => {
  const ask = async (since: string) =>
    (await app.call(`GET /corp/chats?since=${since}`, { token: admin })).data
  const first = await ask('')
  // Nothing has changed since that stamp, so the answer is null rather than an empty list.
  expect(await ask(first!.stamp)).toBeNull()
  await send(manager, 'all', '开会')
  const second = await ask(first!.stamp)
  // An answer to a stamp leaves `members` out; asking with an empty `since` brings them again.
  expect([second!.chats[0]!.last, second!.members]).toEqual(['开会', undefined])
  expect((await ask(''))!.members).toEqual(first!.members)
})

test('the same two people have another chat in another company', async () => {
  const elsewhere = await app.signIn('admin', OTHER_COMPANY)
  await send(admin, 'dm:1-2', '只在这家企业')
  // The key is valid in the other company too, so the answer is an empty list and not a refusal.
  expect((await read(elsewhere, 'dm:1-2')).msgs).toEqual([])
  expect(await listed(elsewhere, 'dm:1-2')).toBeUndefined()
})

test('a listed word is refused; an administrator lets the message pass, once', async () => {
  vi.stubEnv('SENSITIVE_WORDS', '底价,SECRET')
  // Case is ignored: 'secret' matches the listed 'SECRET', and the refusal quotes the word as the
  // list spells it.
  const said = { ckey: 'all', content: '底价是多少 secret' }
  expect((await app.call('POST /corp/msg', { token: staff, body: said })).msg).toBe(
    '内容含敏感词：底价、SECRET',
  )
  const { data } = await app.call('POST /msg/force/request', {
    token: staff,
    body: { ...said, kind: 'chat', toId: 0 },
  })
  const notices = await app.call('GET /notice/list', { token: admin })
  expect(notices.data!.list[0]!.content).toContain(`编号 ${data!.auditId}`)

  const decide = () =>
    app.call('POST /msg/force/decide', { token: admin, body: { id: data!.auditId, pass: true } })
  // Two decisions on the same request run together, and exactly one may succeed; otherwise the
  // message would be posted twice.
  expect((await Promise.all([decide(), decide()])).filter(({ ok }) => ok)).toHaveLength(1)
  const { msgs } = (await app.call('GET /corp/msgs?ckey=all', { token: admin })).data!
  // The message stands under the name of whoever wrote it, not of the administrator who let it
  // pass.
  expect(msgs.filter(({ content }) => content === said.content)).toMatchObject([{ from_name: '李小满' }])
  vi.unstubAllEnvs()
})

test('a recall deletes the file that was uploaded for the message, and no other that a message names', async () => {
  // Staff sends and recalls the message in each case; only the uploader and the `chat` flag vary.
  async function afterRecall(uploader: string, chat?: true) {
    const { url } = (
      await app.call('POST /files', { token: uploader, body: { data: 'data:image/png;base64,AAAA', chat } })
    ).data!
    const file = { name: '图.png', size: '3 B', ext: 'png', kind: 'image', url }
    const { id } = (
      await app.call('POST /corp/msg', { token: staff, body: { ckey: 'all', content: '图', more: { file } } })
    ).data!
    await app.call('POST /corp/recall', { token: staff, body: { ckey: 'all', id } })
    // The stored url starts with '/api', which the paths given to `app.call` leave out.
    return (await app.call(`GET ${url.slice('/api'.length)}`)).status
  }
  // Only the first file goes: staff uploaded it, and for a chat. The second lacks the flag, and
  // the third was uploaded by somebody other than the sender.
  expect([await afterRecall(staff, true), await afterRecall(staff), await afterRecall(admin, true)]).toEqual([
    404, 200, 200,
  ])
})

test('a search finds what stands in the caller’s own chats, by its text or its file’s name', async () => {
  // The text has to be encoded, since a bare % in a query would be read as the start of an escape.
  const search = async (token: string, text: string) =>
    (await app.call(`GET /corp/search?q=${encodeURIComponent(text)}`, { token })).data!.map(
      ({ content }) => content,
    )
  await send(admin, 'dm:1-3', '打样 100%_OK')
  await send(admin, 'all', '打样明天寄出')
  // Newest first: the message to the group was sent second.
  expect(await search(staff, '打样')).toEqual(['打样明天寄出', '打样 100%_OK'])
  // In an SQL LIKE pattern % and _ are wildcards, yet a text holding both still finds the message,
  // and lower-case 'ok' matches 'OK'.
  expect(await search(staff, '0%_ok')).toEqual(['打样 100%_OK'])
  expect(await search(manager, '打样')).toEqual(['打样明天寄出'])
  await app.call('POST /corp/clear', { token: staff, body: { ckey: 'dm:1-3' } })
  // A cleared message is out of reach for the search as well.
  expect(await search(staff, '100%')).toEqual([])
})
