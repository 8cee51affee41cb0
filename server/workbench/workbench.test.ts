/*
 * Calls the workbench's endpoints as people of different roles in two companies, and checks who
 * may change it, what each of them sees and which input is refused. All tests share one app and
 * its records, so what one leaves behind is there for the next. The last test removes members of
 * the second company, so a test added after it would find only the administrator there.
 */
import { expect, test } from 'vitest'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'

const app = await shareTestApp()

const PICTURE = 'data:image/png;base64,iVBORw0KGgo='
/**
 * Six bytes, of which those at positions 2 and 3 hold the values 2 and 3. The test of ranges
 * relies on that.
 */
const VIDEO = 'data:video/mp4;base64,AAECAwQF'

const look = async (token: string) => (await app.call('GET /dashboard/cfg', { token })).data!

test('only administrators set the workbench up, and everyone in their company sees it', async () => {
  const { admin, manager } = app
  const elsewhere = await app.signIn('manager', OTHER_COMPANY)
  const layout = [
    { k: 'mes', s: 1 },
    { k: 'crm', s: 0 },
  ]
  // The spaces around the name have to be trimmed, while the markup in it must be kept as plain
  // text.
  const items = [{ icon: '🖨️', name: ' 夜班“排程”<b> ', act: 'vSchedHome()' }]
  // The order matters. The manager is refused all five, but the administrator sends only the first
  // three, as the last two would undo what is checked next.
  const changes = [
    ['POST /dashboard/layout', { was: {}, now: { layout } }],
    ['POST /dashboard/banner/save', { data: PICTURE, title: '质量月' }],
    ['POST /ind/cards/save', { was: {}, now: { items } }],
    ['POST /ind/cards/reset', {}],
    ['POST /dashboard/banner/del', { id: 1 }],
  ] as const
  // Read before any change, so that the other company can be compared with its own earlier state.
  const before = await look(elsewhere)
  for (const [key, body] of changes)
    expect(await app.call(key, { token: manager, body })).toMatchObject({ ok: false, status: 403 })
  for (const [key, body] of changes.slice(0, 3))
    expect(await app.call(key, { token: admin, body })).toMatchObject({ ok: true })

  const { banners, industry, ...seen } = await look(manager)
  expect(seen.layout).toEqual(layout)
  expect(banners).toMatchObject([{ type: 'image', title: '质量月' }])
  expect(industry).toMatchObject({ code: 'print', cards: [{ ...items[0], name: '夜班“排程”<b>' }] })
  expect(await look(elsewhere)).toEqual(before)
  expect(before).toMatchObject({ layout: null, banners: [], industry: { code: 'general' } })

  // With no cards of its own stored, the company falls back to those of its industry.
  await app.call('POST /ind/cards/reset', { token: admin })
  const { list, default_cards } = (await app.call('GET /ind/cards', { token: admin })).data!
  expect(list).toEqual([])
  expect((await look(manager)).industry.cards).toEqual(default_cards)
})

test('a banner loads without a token, plays in pieces, and its file goes with it', async () => {
  const { admin } = app
  await app.call('POST /dashboard/banner/save', { token: admin, body: { data: VIDEO } })
  // The picture from the test before is still there, so the new video is taken from the end.
  const { id, url, type } = (await look(admin)).banners.at(-1)!
  expect(type).toBe('video')
  // The range includes both ends, so `bytes=2-3` asks for two bytes.
  const piece = await app.fastify.inject({ url, headers: { range: 'bytes=2-3' } })
  expect([piece.statusCode, piece.headers['content-range'], [...piece.rawPayload]]).toEqual([
    206,
    'bytes 2-3/6',
    [2, 3],
  ])

  // An administrator too, but of another company. Deleting looks for the id within the caller's
  // company only, so it finds no row, and the file must still load.
  const stranger = await app.signIn('admin', OTHER_COMPANY)
  const body = { id }
  expect(await app.call('POST /dashboard/banner/del', { token: stranger, body })).toMatchObject({ ok: false })
  expect((await app.fastify.inject({ url })).statusCode).toBe(200)
  expect(await app.call('POST /dashboard/banner/del', { token: admin, body })).toMatchObject({ ok: true })
  // The file has to go with its row, or its address would still work for whoever kept it.
  expect((await app.fastify.inject({ url })).statusCode).toBe(404)
})

const banner = 'POST /dashboard/banner/save'
const cards = 'POST /ind/cards/save'
const edit = (items: object[]) => ({ was: {}, now: { items } })
/**
 * One byte above the 12,582,912 allowed. As base64 that makes 16,777,220 characters, still below
 * the endpoint's limit of 18,000,000, so it is the check of the file that refuses it and not that
 * of the request's size.
 */
const tooLarge = Buffer.alloc(12 * 1024 * 1024 + 1).toString('base64')

test.each<[what: string, key: typeof banner | typeof cards, body: object, msg: string]>([
  ['a page as a banner', banner, { data: 'data:text/html;base64,PGI+' }, '图片或视频'],
  ['a drawing that may hold scripts', banner, { data: 'data:image/svg+xml;base64,PGI+' }, '图片或视频'],
  ['a file over 12 MB', banner, { data: `data:video/mp4;base64,${tooLarge}` }, '文件超过 12MB'],
  ['an address that runs something', banner, { url: 'javascript:alert(1)' }, 'http'],
  ['a banner without anything', banner, {}, 'http'],
  ['a card that opens what it may not', cards, edit([{ icon: '📌', name: '坏卡', act: 'x()' }]), '坏卡'],
  ['a card without a name', cards, edit([{ icon: '📌', name: ' ', act: 'vMes()' }]), '请填写卡片名称'],
  ['no cards at all', cards, edit([]), ''],
])('%s is refused', async (_, key, body, msg) => {
  const reply = await app.call(key, { token: app.admin, body })
  // An empty `msg`, as for no cards at all, accepts any wording.
  expect(reply).toMatchObject({ ok: false, msg: expect.stringContaining(msg) })
})

test('what waits and what is counted comes from the records of the company', async () => {
  const { staff } = app
  // The maintenance has a reminder of its own, so it is missing from the lines of the first one,
  // though `waiting` still counts it.
  const own = [
    { lines: ['消防告警 2 项', '待我报工 4 项'] },
    { title: '1 项设备保养逾期或临期' },
    { title: '待我巡检' },
  ]
  // Figures are empty for staff by role, whatever the company has on record.
  expect(await look(staff)).toMatchObject({ reminders: own, waiting: { task: 4, upkeep: 1 }, figures: [] })
  const members = { label: '企业成员', value: 3, unit: '人', note: '9 个部门' }
  expect((await look(app.manager)).figures).toContainEqual(members)
  await app.call('POST /notice/push', {
    token: app.admin,
    body: { to: '李小满', title: '消防演练', body: '明早 8 点', category: 'info' },
  })
  // The unread notice comes second: the reminder of the to-do board leads, and the others follow
  // in their fixed order.
  expect((await look(staff)).reminders).toMatchObject([
    own[0],
    { title: '1 条未读通知', lines: ['💬 同事「岚峪」：消防演练'] },
    ...own.slice(1),
  ])
  expect((await look(await app.signIn('staff', OTHER_COMPANY))).reminders).toEqual([])

  const owner = await app.signIn('admin', OTHER_COMPANY)
  expect((await look(owner)).reminders).toEqual([])
  // Leaves the administrator alone in the company, which is what brings up the reminder to invite
  // colleagues.
  await app.database.change(
    ({ sql }) => sql`delete from members where company = ${OTHER_COMPANY} and role <> 'admin'`,
  )
  expect((await look(owner)).reminders).toMatchObject([{ title: '邀请同事加入' }])
})
