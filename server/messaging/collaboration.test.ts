/*
 * Drives one shared app through its endpoints as four signed-in people and checks what each of
 * them then sees. Admin, manager and staff belong to one company, where their user ids are 1, 2
 * and 3; the outsider is the admin of another. A test writes through `post` or `announce`, then
 * reads back through `get` or counts notices, often as somebody other than the writer. Several
 * tests send requests at the same moment, to show that a limit or a count holds when they cross.
 * As the app is shared, some tests undo what they changed about a person, and ids and totals
 * depend on what is already there.
 */
import { expect, onTestFinished, test } from 'vitest'
import { DEMO_COMPANY } from '../../api/demo'
import { timeText } from '../../api/times'
import { runDueJobs } from '../base/jobs'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { scheduledAnnouncements } from './announcements/records'

const app = await shareTestApp()
const { admin, manager, staff } = app
const outsider = await app.signIn('admin', OTHER_COMPANY)

/**
 * Gives back the whole reply, so that a test can check `status`, `ok` or `msg` of a refusal as
 * well as `data`.
 */
const post = <Path extends string>(token: string, path: Path, body = {}) =>
  app.call(`POST ${path}`, { token, body })
/**
 * Gives back `data` alone. The `!` only quiets the type checker: where there is nothing to show,
 * the value is undefined at run time, and some tests expect just that.
 */
const get = async <Path extends string>(token: string, path: Path) =>
  (await app.call(`GET ${path}`, { token })).data!
/**
 * Counts by a part of the title, read or unread. The words have to be particular to one test, or
 * notices from another would count too.
 */
const noticesAbout = async (token: string, words: string) =>
  (await get(token, '/notice/list')).list.filter(({ title }: { title: string }) => title.includes(words))
    .length
/**
 * Counts like `noticesAbout`, but drops to 0 once the notices are read.
 */
const toRead = async (token: string, words: string) =>
  (await get(token, '/notice/list')).list.filter(
    ({ title, is_read }: { title: string; is_read: boolean }) => !is_read && title.includes(words),
  ).length
/**
 * The defaults make an announcement to everybody that asks for a confirmation; `more` is spread
 * last, so it can replace each of them.
 */
const announce = (token: string, title: string, more = {}) =>
  post(token, '/ann/save', {
    title,
    type: '通知',
    body: '正文',
    scope: '全员',
    top: false,
    needRead: true,
    ...more,
  })
/**
 * Cut to 16 characters, the length of a time to the minute such as `2026-02-30T09:00`. Losing the
 * seconds puts it up to a minute short of an hour from now.
 */
const IN_AN_HOUR = timeText(Date.now() + 3_600_000).slice(0, 16)

test('a scheduled announcement is published once, however many back ends look', async () => {
  expect((await announce(staff, '盘点')).status).toBe(403)
  // The form is right, but February has no 30th day: the date itself has to exist.
  expect((await announce(admin, '盘点', { when: '2026-02-30T09:00' })).msg).toBe('时间格式不正确')
  expect((await announce(admin, '{设备} 检修')).msg).toBe('请把「{设备}」换成实际内容')
  const { id } = (await announce(admin, '盘点', { when: IN_AN_HOUR })).data!
  // Runs the job with a clock set some hours ahead, so nothing has to wait for the schedule.
  const round = (hours: number) =>
    runDueJobs(app.database, { scheduledAnnouncements }, Date.now() + hours * 3_600_000)
  await round(0.5)
  expect(await noticesAbout(staff, '新公告：盘点')).toBe(0)
  // At all three times the announcement is due, and the runs overlap. Were it published by each,
  // the counts below would be 3 instead of 1.
  await Promise.all([round(2), round(2), round(3)])
  // The author gets no notice of their own announcement, hence the 0 for admin.
  expect(
    await Promise.all([admin, manager, staff].map((token) => noticesAbout(token, '新公告：盘点'))),
  ).toEqual([0, 1, 1])
  expect((await post(admin, '/ann/publish', { id })).msg).toBe('该公告已经发布')

  // Asking twice must leave one notice, not two.
  await post(staff, '/ann/catchup')
  await post(staff, '/ann/catchup')
  expect(await noticesAbout(staff, '1 条公告待确认已读')).toBe(1)
  // Staff confirms twice at once, yet stands only once among the names below.
  await Promise.all([staff, staff, manager].map((token) => post(token, '/ann/confirm', { id })))
  expect((await get(admin, `/ann/detail?id=${id}`)).reads.toSorted()).toEqual(['岚峪', '李小满', '陈国梁'])
  // What had told them of it no longer counts as unread.
  const { list } = (await app.call('GET /notice/list', { token: staff })).data!
  // A notice points to its announcement by `record`, which holds the id as text.
  const notices = list.filter(({ record }) => record === `${id}`)
  expect(notices.map(({ is_read }) => is_read)).toEqual([true, true])
  // The id is one of the other company's, so the outsider's confirmation finds nothing to confirm.
  expect((await post(outsider, '/ann/confirm', { id })).ok).toBe(false)
})

test("a schedule is its author's or an administrator's, and a draft only its author's", async () => {
  const ofAdmin = (await announce(admin, '年会', { when: IN_AN_HOUR, needRead: false })).data!
  // Being a manager isn't enough for a colleague's schedule, and the answer doesn't even admit
  // that it exists.
  expect((await post(manager, '/ann/unschedule', ofAdmin)).msg).toBe('公告不存在')
  const { id } = (await announce(manager, '调休', { when: IN_AN_HOUR })).data!
  const opens = async (token: string) => (await app.call(`GET /ann/detail?id=${id}`, { token })).ok
  expect(await Promise.all([admin, manager, staff].map(opens))).toEqual([true, true, false])
  expect(JSON.stringify(await get(staff, '/dashboard/cfg'))).not.toContain('调休')
  // Unscheduling turns the announcement back into a draft of its author's. Admin could open it
  // while it was scheduled, but no longer finds it in the list below.
  expect((await post(admin, '/ann/unschedule', { id })).ok).toBe(true)
  const sees = async (token: string) =>
    (await get(token, '/ann/list')).list.some((each: { id: number }) => each.id === id)
  expect(await Promise.all([admin, manager, staff].map(sees))).toEqual([false, true, false])
  expect(JSON.stringify(await get(staff, '/dashboard/cfg'))).not.toContain('调休')
  // Two are told, admin and staff: the author isn't counted.
  expect((await post(manager, '/ann/publish', { id })).data).toEqual({ told: 2 })
  // The count is 1 because staff has confirmed the announcement of the first test. Without that,
  // this reminder would name both.
  expect((await get(staff, '/dashboard/cfg')).reminders).toContainEqual(
    expect.objectContaining({ title: '1 条公告待确认已读', lines: ['调休'] }),
  )
})

test('of four pins at once, three hold', async () => {
  // Pinned in the outsider's company, so the limit there is reached without touching the pins of
  // the other one. Which of the four loses is left open; only one refusal may come.
  const replies = await Promise.all([1, 2, 3, 4].map((n) => announce(outsider, `置顶 ${n}`, { top: true })))
  expect(replies.filter(({ ok }) => !ok).map(({ msg }) => msg)).toEqual([
    '最多置顶 3 条公告\n请先取消其他置顶',
  ])
})

test('likes and comments at once all count; mentions are told; filters fit together', async () => {
  expect((await post(staff, '/comm/post', { sec: '', text: ' ' })).msg).toBe('请输入文字，或添加图片/视频')
  // No `mentioned` is sent here, so the name in the text alone has to lead to the manager.
  await post(staff, '/comm/post', { sec: '安全生产', text: '@陈国梁 护罩松了' })
  expect(await noticesAbout(manager, '李小满 在员工社区 @ 了你')).toBe(1)
  const { id } = (await get(staff, '/comm/feed')).posts[0]!
  // Manager likes and comments twice. `on: true` states the wish instead of switching it over, so
  // the likes come to 2, one for each person, while all three comments stay.
  await Promise.all(
    [admin, manager, manager].flatMap((token) => [
      post(token, '/comm/like', { id, on: true }),
      post(token, '/comm/comment', { id, text: '收到' }),
    ]),
  )
  const feed = await get(admin, `/comm/feed?sec=${encodeURIComponent('安全生产')}`)
  expect(feed).toMatchObject({ total: 1, posts: [{ likes: 2, isLiked: true, comments: { length: 3 } }] })
  // The same section with a department that has no posts gives 0: both filters must fit, not
  // either.
  expect((await get(admin, `/comm/feed?sec=${encodeURIComponent('安全生产')}&dept=x`)).total).toBe(0)
  await post(manager, '/comm/top', { id: 1, on: true })
  // `most` shortens the list but not `total`, and the pinned post comes before the newer one.
  expect(await get(staff, '/comm/feed?most=2')).toMatchObject({ total: 4, posts: [{ id: 1 }, { id }] })
  const twin = { name: '安全生产', icon: '💬', desc: '' }
  expect((await post(admin, '/comm/section/save', twin)).msg).toBe('板块名称重复')
})

test('of two colleagues with one name, the one who was picked hears of a mention', async () => {
  const rename = (name: string) =>
    app.database.change(
      ({ sql }) => sql`update members set name = ${name} where company = ${DEMO_COMPANY} and user_id = 2`,
    )
  // Registered before the renaming, so the name is put back even if an expectation below fails.
  onTestFinished(() => void rename('陈国梁'))
  await rename('李小满')
  // `mentionsOf` is declared further down, which works because `mentions` is first called after
  // that.
  const mentions = async () => [await mentionsOf(manager), await mentionsOf(staff)]
  const mentionsOf = async (token: string) =>
    (await get(token, '/notice/list')).list.filter(({ content }: { content: string }) =>
      content.includes('换班'),
    ).length
  // Both now bear the name in the text, so only the id in `mentioned` can tell them apart.
  await post(admin, '/comm/post', { sec: '', text: '@李小满 换班', mentioned: [2] })
  expect(await mentions()).toEqual([1, 0])
})

test("a work log is read in its department only, and its difficulty reaches the writer's superior", async () => {
  expect((await post(staff, '/worklog/save', { values: { done: '装订' } })).msg).toBe('请填写：明日工作计划')
  await post(staff, '/worklog/save', { values: { done: '装订', plan: '打包', issue: '缺胶', other: 'x' } })
  const { id, values } = (await get(staff, '/worklog/list')).logs[0]!
  // The unknown field `other` is dropped, and `hours`, which wasn't filled in, comes back as an
  // empty text.
  expect(values).toEqual({ done: '装订', plan: '打包', issue: '缺胶', hours: '' })
  // The numbers for all tabs come with each of them: admin's team has no logs, though there are 4
  // in all.
  expect(await get(admin, '/worklog/list?tab=team')).toEqual({ logs: [], all: 4, mine: 1, team: 0 })
  expect(await get(admin, `/worklog/detail?id=${id}`)).toBeUndefined()
  expect((await post(staff, '/worklog/escalate', { id })).ok).toBe(true)
  // The sum leaves open which of the two is the superior, but not that exactly one is told.
  expect((await noticesAbout(admin, '有困难')) + (await noticesAbout(manager, '有困难'))).toBe(1)
})

test('people without a department don’t read each other’s work logs', async () => {
  // Everybody there now has the same empty department. Comparing departments alone would make them
  // one team.
  await app.database.change(
    ({ sql }) => sql`update members set dept = '', dept_id = 0 where company = ${OTHER_COMPANY}`,
  )
  const worker = await app.signIn('staff', OTHER_COMPANY)
  await post(worker, '/worklog/save', { values: { done: '装订', plan: '打包' } })
  const { id } = (await get(worker, '/worklog/list')).logs[0]!
  expect(await get(outsider, '/worklog/list?tab=team')).toMatchObject({ logs: [], team: 0 })
  expect(await get(outsider, `/worklog/detail?id=${id}`)).toBeUndefined()
})

test('a renamed department keeps its work logs, and gets what was scheduled for it', async () => {
  await post(staff, '/worklog/save', { values: { done: '清点', plan: '入库' } })
  const { id, dept } = (await get(staff, '/worklog/list')).logs[0]!
  const scheduled = (await announce(admin, '搬迁', { scope: dept, when: IN_AN_HOUR })).data!
  const old = (await get(admin, '/dept/list')).find(({ name }: { name: string }) => name === dept)!
  const { deptId } = (await get(admin, '/member/list')).find(({ id }: { id: number }) => id === 2)!
  // Moves the manager into the writer's department, so that the log must show up in the manager's
  // team tab after the renaming.
  await app.call('PUT /member/2', { token: admin, body: { was: { deptId }, now: { deptId: old.id } } })
  const renaming = { id: old.id, was: { name: dept }, now: { name: '新车间' } }
  expect((await post(admin, '/dept/save', renaming)).ok).toBe(true)
  expect((await get(manager, '/worklog/list?tab=team')).logs[0]).toMatchObject({ id })
  // The scope was saved under the old name, and staff must be reached under the new one.
  await post(admin, '/ann/publish', scheduled)
  expect(await noticesAbout(staff, '新公告：搬迁')).toBe(1)
})

test('what was announced to one’s own department stays there when its author moves to another', async () => {
  const members = await get(admin, '/member/list')
  const [author, reader] = [2, 3].map((user) => members.find(({ id }: { id: number }) => id === user)!)
  // `was` has to name the department the manager is in at that moment, so each call starts where
  // the last one ended.
  const place = (was: number, now: number) =>
    app.call('PUT /member/2', { token: admin, body: { was: { deptId: was }, now: { deptId: now } } })
  await place(author.deptId, reader.deptId)
  const { id } = (await announce(manager, '换针', { scope: '仅本部门' })).data!
  // The author now has no department, while the announcement must still wait for the reader in the
  // old one.
  await place(reader.deptId, 0)
  const { items } = (await get(staff, '/todo/board')).groups.find(({ type }: any) => type === 'ann')!
  expect(items).toContainEqual(expect.objectContaining({ id, title: '换针' }))
  // The app's icon counts what waits for its user, and nothing that is for others.
  const icons = [staff, admin].map(async (token) => (await get(token, '/ann/list')).toConfirm)
  const boards = [staff, admin].map(async (token) => {
    const { groups } = await get(token, '/todo/board')
    return groups.find(({ type }: { type: string }) => type === 'ann')?.count ?? 0
  })
  expect(await Promise.all(icons)).toEqual(await Promise.all(boards))
  await post(staff, '/ann/confirm', { id })
  await place(0, author.deptId)
})

test('who is told of an announcement finds it among their to-dos, and nobody else does', async () => {
  const { dept } = (await get(admin, '/member/list')).find(({ id }: { id: number }) => id === 3)!
  const reached: string[] = []
  for (const scope of ['仅部门主管', '仅管理层', '仅本部门', dept])
    for (const [author, readers] of [
      [admin, { manager, staff }],
      [manager, { admin, staff }],
    ] as const) {
      // Scope and first reader together make each title unique, for instance `仅管理层 manager` when
      // admin writes. Otherwise notices from other rounds would be counted.
      const title = `${scope} ${Object.keys(readers)[0]}`
      expect((await announce(author, title, { scope })).ok).toBe(true)
      for (const [name, token] of Object.entries(readers)) {
        const waiting = (await get(token, '/todo/board')).groups.find(({ type }: any) => type === 'ann')
        const waits = waiting?.items.some((item: any) => item.title === title) ?? false
        // Title and name are compared along with the result, so a failure shows which case it was.
        expect([title, name, waits]).toEqual([
          title,
          name,
          (await noticesAbout(token, `新公告：${title}`)) === 1,
        ])
        if (waits) reached.push(name)
      }
    }
  // If nobody were reached, to-dos and notices would agree all the same. This makes sure that each
  // of the three was reached at least once.
  expect(new Set(reached)).toEqual(new Set(['admin', 'manager', 'staff']))
})

test('friends are found by their code alone, and two crossing requests make one friendship', async () => {
  const [mine, theirs] = [await get(staff, '/friend/qr'), await get(outsider, '/friend/qr')]
  expect(mine.code).toMatch(/^LYUID-\d{20}$/)
  // A code made from the plain user id finds nobody.
  expect(await get(outsider, '/friend/lookup?code=LYUID-3')).toBeUndefined()
  // The id and the code belong to different people, and both have to fit.
  expect((await post(outsider, '/friend/add', { uid: 3, code: theirs.code })).ok).toBe(false)
  expect((await post(staff, '/friend/add', { uid: 3, code: mine.code })).msg).toBe('不能添加自己为好友')
  expect((await post(staff, '/friend/msg', { fid: 1, content: '你好' })).msg).toBe('你们还不是好友')
  const asked = await Promise.all([
    post(staff, '/friend/add', { uid: theirs.id, code: theirs.code }),
    post(outsider, '/friend/add', { uid: mine.id, code: mine.code }),
  ])
  // Whichever request comes second finds the other waiting and completes the friendship, so just
  // one reply says `mutual`.
  expect(asked.filter(({ data }) => data!.mutual)).toHaveLength(1)
  await Promise.all(['一', '二'].map((content) => post(outsider, '/friend/msg', { fid: 3, content })))
  expect(await get(staff, '/friend/list')).toMatchObject({
    requests: [],
    friends: [{ fid: 1, company: theirs.company, unread: 2 }],
  })
  // Two messages leave one unread notice, and no request is left to answer, whichever of the two
  // came first.
  expect([await toRead(staff, '发来消息'), await toRead(staff, '想加你为好友')]).toEqual([1, 0])
  expect((await get(staff, '/friend/msgs?fid=1')).msgs).toHaveLength(2)
  expect((await get(staff, '/friend/list')).friends[0]!.unread).toBe(0)
  expect(await toRead(staff, '发来消息')).toBe(0)
})

test('a forwarded file outlives the recall, and only a member of the chat forwards or lists it', async () => {
  const { url } = (await post(admin, '/files', { data: 'data:text/plain;base64,QUJD', chat: true })).data!
  const file = { name: 'a.txt', size: '3 B', ext: 'txt', kind: 'file', url }
  const { id } = (await post(admin, '/corp/msg', { ckey: 'dm:1-2', content: '[文件]', more: { file } })).data!
  // Staff is neither 1 nor 2, so knowing the chat's key and the message's id doesn't help.
  expect((await post(staff, '/corp/forward', { ckey: 'dm:1-2', id, to: 'all' })).ok).toBe(false)
  expect(await get(staff, '/corp/files?ckey=dm:1-2')).toEqual([])
  await post(manager, '/corp/forward', { ckey: 'dm:1-2', id, to: 'dm:2-3' })
  // Recalling empties the message and hands its file's address to `dropChatFile`; the copy in the
  // other chat has to survive that.
  await post(admin, '/corp/recall', { ckey: 'dm:1-2', id })
  expect(await get(manager, '/corp/files?ckey=dm:1-2')).toEqual([])
  const [copy] = await get(staff, '/corp/files?ckey=dm:2-3')
  expect((await app.fastify.inject(copy!.more!.file!.url)).body).toBe('ABC')
})

test('reminders go to who has not read, change no receipt, and claim nothing without a gateway', async () => {
  const message = {
    ckey: 'all',
    id: (await post(admin, '/corp/msg', { ckey: 'all', content: '早会' })).data!.id,
  }
  // Opening the newest page without `seen` marks the chat as read up to its latest change, so the
  // manager needs no reminder.
  await get(manager, '/corp/msgs?ckey=all')
  expect((await post(staff, '/corp/remind', { ...message, way: 'app', skip: 0 })).ok).toBe(false)
  await post(admin, '/corp/remind', { ...message, way: 'quick', skip: 0 })
  expect([await noticesAbout(manager, '群消息催读'), await noticesAbout(staff, '群消息催读')]).toEqual([0, 1])
  // Staff has been reminded but still counts as unread: only reading the chat changes that.
  expect((await get(admin, `/corp/readers?ckey=all&id=${message.id}`)).unread).toEqual([
    { id: 3, name: '李小满' },
  ])
  const reach = (uid: number, way: string) => post(admin, '/corp/remind/phone', { ...message, uid, way })
  expect((await reach(3, 'sms')).msg).toBe('未配置短信网关，短信没有发出')
  // A call without a gateway is answered with a result, where a text message is refused.
  expect((await reach(3, 'tel')).data).toBe('notConfigured')
  expect((await reach(2, 'tel')).msg).toBe('对方已读，无需提醒')
  // Reading moves `seen` forward, and that same step marks the chat's reminders as read.
  await get(staff, '/corp/msgs?ckey=all')
  expect(await toRead(staff, '群消息催读')).toBe(0)
})

test('nothing names a file that was never stored, or that is another company’s', async () => {
  const { url } = (await post(outsider, '/files', { data: 'data:text/plain;base64,QUJD' })).data!
  // The first address exists, but in the outsider's company; the second was never given out. Both
  // get the same answer, in posts, announcements and chats alike.
  for (const address of [url, '/api/files/invented']) {
    const file = { name: 'a.txt', url: address, size: '1KB' }
    const carried = { file: { ...file, ext: 'txt', kind: 'file' } }
    for (const reply of [
      await post(admin, '/comm/post', { sec: '', text: '看附件', files: [file] }),
      await announce(admin, '看附件', { files: [file] }),
      await post(admin, '/corp/msg', { ckey: 'dm:1-2', content: '[文件]', more: carried }),
    ])
      expect(reply.msg).toBe('附件没有上传成功，请重新选择文件')
  }
})

test('a role without chats has no community, but speaks to the assistant', async () => {
  await post(admin, '/perm/role/save', { id: 0, name: '仓管', note: '', perms: ['wms.edit'] })
  // The role just saved is taken to be the last in the list.
  await post(admin, '/perm/assign', { uid: 3, roleId: (await get(admin, '/perm/roles')).at(-1)!.id })
  for (const key of ['GET /corp/chats', 'GET /comm/feed'] as const)
    expect((await app.call(key, { token: staff })).status).toBe(403)
  // This refusal is about the missing service, not a 403: the request got past the check of
  // rights.
  expect((await post(staff, '/asr', { audio: 'AAAA' })).msg).toBe('未配置语音识别服务')
  await post(admin, '/perm/assign', { uid: 3, roleId: 0 })
})
