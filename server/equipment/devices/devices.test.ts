/*
 * Tests devices, their checks, repairs, maintenance and known faults through the app's endpoints,
 * and looks at the lists, notices and to-do board afterwards. Nearly all tests work on one shared
 * app with the demonstration data, so they build on each other: numbers such as FX-2208, the
 * spares left and the lines that stand depend on what ran before. Tests that would disturb one
 * another create a device of their own, and whoever changes a member's role or employment puts it
 * back at the end. The helpers send requests as the manager unless told otherwise, but report and
 * check as the staff member, who is user 3.
 */
import { expect, test } from 'vitest'
import type { ServerNotice } from '../../../api/messaging/notices'
import { dayText } from '../../../api/times'
import { COMPANY, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { FAN } from '../../testing/devices'
import { LINES } from '../../production/structure/records'
import { DEVICES } from './records'
import { stockAt } from '../../warehouse/stock/rows'
import { stockShelf } from '../../testing/shelf'

const app = await shareTestApp()
/**
 * Gives the whole answer, so that a test can look at `ok`, `msg` or `status` of a refusal as well
 * as at `data`.
 */
const post = (path: string, body: object, token = app.manager) => app.call(`POST ${path}`, { token, body })
const get = async (path: string, token = app.manager) => (await app.call(`GET ${path}`, { token })).data
/**
 * The name goes into the address as it is, so a filter can be appended to it, as in
 * `deviceChecks&of=…`.
 */
const rowsOf = async (list: string): Promise<any[]> => (await get(`/lists/window?list=${list}`)).rows
/**
 * Spares have no `id` and are found by their `sku`. The result is undefined if no row has the key.
 */
const rowOf = async (list: string, key: string) =>
  (await rowsOf(list)).find(({ id, sku }) => (id ?? sku) === key)
const newestNotice = async (token: string) => (await get('/notice/list', token)).list[0]

const FORM = { ...FAN, name: '#09 风机', line: 'L-99' }
/**
 * Creates a device of its own for a test and gives its id. What is in `more` replaces the fields
 * of `FORM`.
 */
const newDevice = async (more = {}): Promise<string> =>
  (await post('/bizdata/device/save', { ...FORM, ...more })).data.id
const report = (id: string, token = app.staff) =>
  post('/device/repair/report', { id, fault: '异响', level: '中', by: '李小满' }, token)
const check = (id: string, results: string[], note = '') =>
  post('/device/check', { id, by: '', results, note }, app.staff)
/**
 * Names the technician without an account number. That is enough for the staff member to finish
 * the repair later on. With an empty `sku` no spare is taken, whatever `qty` says.
 */
const assign = (id: string, sku = '', qty = 1, token = app.manager) =>
  post('/device/repair/assign', { id, assignee: '李小满', estH: 2, sku, qty }, token)

// Has to run while no other test has reported a fault or taken spares, since it expects exact
// order numbers and quantities.
test('a fault stops device and line, its repair takes spares that are there, and the reporter is told', async () => {
  const { data } = await report('EQ-01')
  expect(data).toEqual({ fid: 'FX-2208', stoppedLine: 'L-01' })
  expect(await rowOf('devices', 'EQ-01')).toMatchObject({ st: '故障' })
  expect(await rowOf('lines', 'L-01')).toMatchObject({ st: '停机维护', util: 0 })
  expect(await newestNotice(app.manager)).toMatchObject({ content: 'FX-2208 #01 胶印机：异响（中级）' })
  // At first these are the unfinished FX-2200 and FX-2201 of the demonstration data and the new
  // FX-2208.
  const waiting = async () =>
    (await get('/todo/board')).groups.find(({ type }: any) => type === 'repair').count
  // One of them is mended by somebody without an account.
  expect(await waiting()).toBe(3)
  // The line stands already, so the next fault doesn't claim to have stopped it.
  expect((await report('EQ-02')).data).toEqual({ fid: 'FX-2209' })

  const session = { company: COMPANY, user: 1, name: '岚峪' }
  // The warehouse gets 3 of SP-02, while the spares list says 6. The two are counted separately,
  // which the quantities below show.
  const stocked = { sku: 'SP-02', wh: 'WH-01', qty: 3, fresh: { name: '模切刀模' } }
  await app.database.change(({ sql }) => stockShelf({ sql, session }, [stocked]))
  expect((await assign('FX-2208', 'SP-02', 2)).data).toEqual({ left: 4 })
  // After the first 2 of 6 there are 4 left, and both requests want 3 at once. Whichever comes
  // second finds 1 and is refused. `flatMap` drops the missing message of the one that succeeds,
  // so the result is the same in either order.
  const both = await Promise.all([assign('FX-2209', 'SP-02', 3), assign('FX-2201', 'SP-02', 3, app.admin)])
  expect(both.flatMap(({ msg }) => msg ?? [])).toEqual(['备件库存不足\n模切刀模 仅剩 1 套'])
  expect(await rowOf('spares', 'SP-02')).toMatchObject({ qty: 1 })
  // The warehouse had 3 and 5 were used in total, yet its stock ends at 0 and not below.
  expect(await stockAt({ sql: app.database.sql, session }, 'SP-02', 'WH-01')).toMatchObject({ qty: 0 })
  // FX-2209 had made it four. Assigning FX-2208 and one of the two competing orders leaves two.
  expect(await waiting()).toBe(2)
  expect((await assign('FX-2208', 'SP-02', 0)).msg).toBe('备件数量要大于 0')
  expect((await assign('FX-2208', 'SP-77')).msg).toBe('备件不存在')

  expect((await post('/device/repair/done', { id: 'FX-2208' })).data).toEqual({ st: '运行' })
  expect(await newestNotice(app.staff)).toMatchObject({
    title: '✅ 设备已修复',
    content: 'FX-2208 #01 胶印机',
  })
  // The line's other machine is broken still.
  await post('/device/repair/done', { id: 'FX-2209' })
  // Finishing the last repair doesn't start the line again. The notice says so, and the line is
  // still 停机维护.
  expect((await newestNotice(app.staff)).content).toBe('FX-2209 #02 胶印机\n一号胶印线还停着，可在产线页启动')
  expect(await rowOf('lines', 'L-01')).toMatchObject({ st: '停机维护' })
  expect((await assign('FX-2208', 'SP-01')).msg).toBe('FX-2208 已修复，无需再处理')
})

test('a device stands still until its last repair is finished, and who is replaced as its technician is told', async () => {
  const device = await newDevice()
  // The elements are awaited one after the other, so `first` has the lower number. Both reports
  // come from the same person, who isn't asked whether they mean one fault.
  const [first, second] = [(await report(device)).data.fid, (await report(device)).data.fid]
  const assignTo = (assigneeId: number) =>
    post('/device/repair/assign', { id: first, assignee: '—', assigneeId, estH: 1, sku: '', qty: 0 })
  await assignTo(3)
  await assignTo(2)
  expect(await newestNotice(app.staff)).toMatchObject({ title: '🧑‍🔧 维修任务已改派' })
  // Counts just the notices that begin with the first order's number, as the shared app has sent
  // these people others.
  const unread = async (token: string) =>
    (await get('/notice/list', token)).list
      .filter((notice: ServerNotice) => !notice.is_read && notice.content.startsWith(first))
      .map(({ title }: ServerNotice) => title)
  // The earlier assignment no longer shows as unread for the one who was replaced; just the change
  // does.
  expect(await unread(app.staff)).toEqual(['🧑‍🔧 维修任务已改派'])
  expect(await unread(app.manager)).toEqual(['🧑‍🔧 维修任务指派'])
  // The second order is still open, so the device stays 维修中 instead of running.
  expect((await post('/device/repair/done', { id: first })).data).toEqual({ st: '维修中' })
  // Finishing the order also settles the technician's notice about it.
  expect(await unread(app.manager)).toEqual([])
  expect((await post('/device/repair/done', { id: second })).data).toEqual({ st: '运行' })
})

test('a fault that two people find is mended once', async () => {
  const id = await newDevice()
  const { fid } = (await report(id)).data
  // With no answer in `twins`, the request is turned back with a question, as a colleague has
  // reported this device already.
  const found = { id, fault: '不转', level: '中', by: '', twins: {} }
  expect(await post('/device/repair/report', found)).toMatchObject({ ok: false, twin: { drops: true } })
  // The key names the order that was asked about, and `same` says that it is that fault. The check
  // then gives back the existing number instead of a new one.
  const checked = { id, by: '', results: ['异常'], note: '', twins: { [`repair ${fid}`]: 'same' } }
  expect((await post('/device/check', checked)).data).toMatchObject({ reported: { fid } })
  expect((await rowsOf('repairs')).filter(({ dev }) => dev === id)).toHaveLength(1)
})

test('a worker closes only the repairs that are assigned to them', async () => {
  const { fid } = (await report(await newDevice())).data
  expect((await post('/device/repair/done', { id: fid }, app.staff)).ok).toBe(false)
  await assign(fid)
  expect((await post('/device/repair/done', { id: fid }, app.staff)).ok).toBe(true)

  // Nobody was assigned, so whoever finishes the order is entered as its technician, here user 1,
  // while the reporter stays user 3.
  const unassigned = (await report(await newDevice())).data.fid
  await post('/device/repair/done', { id: unassigned }, app.admin)
  expect(await rowOf('repairs', unassigned)).toMatchObject({ byId: 3, assigneeId: 1 })
})

test('who is named for a repair does it, even with a role that leaves devices out', async () => {
  const mine = (await report(await newDevice())).data
  const foreign = (await report(await newDevice(), app.manager)).data
  await assign(mine.fid)
  // Written straight into the database: a role that can see finances and nothing about devices.
  await app.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${COMPANY}, 3, '出纳', '', '["fin.view"]')`
    await sql`update members set role_id = 3 where company = ${COMPANY} and user_id = 3`
  })
  const seen = (await get('/lists/window?list=repairs', app.staff)).rows
  expect(seen.map(({ id }: any) => id)).toContain(mine.fid)
  // Without the right to devices, the list holds just the orders that the person reported or is
  // assigned to.
  expect(seen.every(({ byId, assigneeId }: any) => [byId, assigneeId].includes(3))).toBe(true)
  expect((await post('/device/repair/done', { id: foreign.fid }, app.staff)).status).toBe(403)
  expect((await post('/device/repair/done', { id: mine.fid }, app.staff)).ok).toBe(true)
  // Takes the role away again, as later tests need the staff member to check and report devices.
  await app.database.change(({ sql }) => sql`update members set role_id = null where company = ${COMPANY}`)
})

// Each case gives the results, the note, the device's state afterwards, what the check's row holds
// and the repair order, if one is expected. 不适用 counts as an item but not as abnormal. Without a
// note the number of abnormal items stands in for it, and a typed note loses its outer blanks.
test.each([
  [['合格', '不适用'], '主轴声音偏大', '运行', { result: '合格', note: '主轴声音偏大', items: 2 }, undefined],
  [
    ['异常', '合格', '异常'],
    '',
    '故障',
    { result: '异常', note: '2 项异常' },
    { level: '中', fault: '点检异常 2 项' },
  ],
  [
    ['异常', '异常', '异常'],
    ' 漏油 ',
    '故障',
    { note: '漏油', by: '李小满' },
    { level: '高', fault: '漏油' },
  ],
])('a point check of %j', async (results, note, st, record, order) => {
  const id = await newDevice()
  await check(id, results, note)
  // The dates move on after an abnormal check too, by the 7 days of the device's cycle.
  expect(await rowOf('devices', id)).toMatchObject({ st, last: dayText(), next: dayText(7) })
  expect((await rowsOf(`deviceChecks&of=${id}`))[0]).toMatchObject(record)
  // `toMatchObject` compares the length of arrays as well, so the empty one demands that no order
  // was opened.
  expect((await rowsOf('repairs')).filter(({ dev }) => dev === id)).toMatchObject(order ? [order] : [])
})

test('a point check of the wrong machine is taken back, and the machine is still to be checked', async () => {
  const id = await newDevice({ cycle: 1 })
  const before = await rowOf('devices', id)
  const undo = async (token = app.staff) => {
    // The window lists the newest check first, so this takes back the last one made.
    const [{ id: no }] = await rowsOf(`deviceChecks&of=${id}`)
    return post('/device/check/undo', { id: no }, token)
  }
  await check(id, ['合格'])
  expect(await rowOf('devices', id)).toMatchObject({ st: '运行', last: dayText() })
  await undo()
  const { st, last, next } = before
  // State and both dates are as before the check, so the device is due when it was due before.
  expect(await rowOf('devices', id)).toMatchObject({ st, last, next })
  expect(await rowsOf(`deviceChecks&of=${id}`)).toEqual([])
  await check(id, ['异常'])
  // Not even the manager can take back this check by itself, because it opened its own order,
  // which has to be withdrawn instead.
  expect((await undo(app.manager)).msg).toContain('报修单')
})

// The check joins an order that the manager reported. In one case that order is assigned and goes
// on; in the other it is withdrawn before the check is.
test.each([false, true])(
  'a check that found a colleague’s fault is taken back by itself, also after their repair (%j)',
  async (isWithdrawn) => {
    const id = await newDevice()
    const { fid } = (await post('/device/repair/report', { id, fault: '异响', level: '中', by: '' })).data
    if (!isWithdrawn) await assign(fid)
    const twins = { [`repair ${fid}`]: 'same' }
    await post('/device/check', { id, by: '', results: ['异常'], note: '', twins }, app.staff)
    if (isWithdrawn) await post('/device/repair/undo', { id: fid })
    const [{ id: no }] = await rowsOf(`deviceChecks&of=${id}`)
    expect(await post('/device/check/undo', { id: no }, app.staff)).toMatchObject({ ok: true })
    expect(await rowsOf(`deviceChecks&of=${id}`)).toEqual([])
    // Taking back the check leaves the colleague's repair alone: while it goes on the device is
    // 维修中, and once it is withdrawn the device stays 待机.
    expect(await rowOf('devices', id)).toMatchObject({ st: isWithdrawn ? '待机' : '维修中' })
    expect((await rowsOf('repairs')).filter(({ dev }) => dev === id)).toHaveLength(isWithdrawn ? 0 : 1)
  },
)

// 停用 outlasts a passed check, a reported fault and its finished repair. Just reactivating ends it,
// and not the ordinary switch.
test('a sealed device stays out of use, and stops no line, until it is put back', async () => {
  const id = await newDevice({ line: 'L-02' })
  await post('/device/shelve', { id, as: '封存', reason: '淡季' })
  expect((await check(id, ['合格'])).data.st).toBe('停用')
  const { data } = await report(id)
  expect(data.stoppedLine).toBeUndefined()
  await assign(data.fid)
  expect((await post('/device/repair/done', { id: data.fid })).data).toEqual({ st: '停用' })
  expect((await post('/device/switch', { id, from: '停用' })).msg).toContain('无法直接切换')

  await post('/device/reactivate', { id })
  // The blanks around the line are dropped, as the event's note below shows.
  await post('/device/transfer', { id, line: ' L-03 ' })
  expect((await post('/device/switch', { id, from: '待机' })).data).toEqual({ st: '运行' })
  // `from` is the state that the caller saw. The device runs by now, so the same request a second
  // time is refused.
  expect((await post('/device/switch', { id, from: '待机' })).ok).toBe(false)
  expect(await rowOf('devices', id)).not.toHaveProperty('disposal')
  // Newest first: the transfer, the reactivation, then the sealing with its reason.
  expect((await rowsOf(`deviceEvents&of=${id}`)).map(({ note }) => note)).toEqual([
    'L-02 → L-03',
    '重新启用',
    '淡季',
  ])
})

test('a line that is typed by its name stops with its device', async () => {
  const line = await rowOf('lines', 'L-03')
  const { name } = line
  const id = await newDevice({ line: name })
  // The line may stand because of earlier tests, and a line that stands already isn't reported as
  // stopped, so it is set running first.
  await app.database.change((change) =>
    LINES.put({ ...change, session: { company: COMPANY } }, { ...line, st: '运行' }),
  )
  expect((await report(id)).data.stoppedLine).toBe('L-03')
  // The device was saved with the line's name, and its row holds the line's id.
  expect(await rowOf('devices', id)).toMatchObject({ line: 'L-03' })
})

test('a line that is set up after its device stops with it too', async () => {
  const id = await newDevice({ line: '夜班线' })
  // The line gets the name that the device was given while no such line was there, so the two must
  // be matched when the fault is reported.
  const line = { ...(await rowOf('lines', 'L-03')), id: 'L-77', name: '夜班线', st: '运行' }
  await app.database.change((change) => LINES.put({ ...change, session: { company: COMPANY } }, line))
  expect((await report(id)).data.stoppedLine).toBe('L-77')
})

test('the repair of somebody who has left waits for the head of equipment', async () => {
  const { data } = await report(await newDevice())
  await assign(data.fid)
  // The group is missing when no repair waits at all, which counts as not waiting.
  const waiting = async () =>
    (await get('/todo/board')).groups
      .find(({ type }: any) => type === 'repair')
      ?.items.some(({ no }: any) => no === data.fid) ?? false
  expect(await waiting()).toBe(false)
  // Sets whether user 3 still works for the company. It has to be 1 again at the end, as the tests
  // that follow sign in as them.
  const works = (is: number) =>
    app.database.change(
      ({ sql }) => sql`update members set works = ${is} where company = ${COMPANY} and user_id = 3`,
    )
  await works(0)
  expect(await waiting()).toBe(true)
  await works(1)
})

// The line L-88 is made for this test, so faults of other tests can't keep it standing.
test('a fault on the wrong machine is taken back, and device and line go on unless another fault stops them', async () => {
  const session = { company: COMPANY, user: 1, name: '岚峪' }
  const line = { ...(await rowOf('lines', 'L-03')), id: 'L-88', name: '试验线', st: '运行', util: 70 }
  await app.database.change(({ sql }) => LINES.put({ sql, session }, line))
  const id = await newDevice({ line: 'L-88', st: '运行' })
  const undo = (fid: string, token = app.staff) => post('/device/repair/undo', { id: fid }, token)
  const stands = async () => [(await rowOf('devices', id)).st, (await rowOf('lines', 'L-88')).st]

  const first = (await report(id)).data.fid
  const second = (await post('/device/repair/report', { id, fault: '漏油', level: '中', by: '' })).data.fid
  // The manager reported the second fault, so the staff member may not withdraw it.
  expect((await undo(second)).status).toBe(403)
  await undo(first)
  // The second fault is still open and holds both the device and the line.
  expect(await stands()).toEqual(['故障', '停机维护'])
  await assign(second)
  await undo(second, app.manager)
  expect(await stands()).toEqual(['运行', '运行'])
  // Reporting a fault sets a line's `util` to 0, so the 70 from before must have been kept and put
  // back.
  expect(await rowOf('lines', 'L-88')).toMatchObject({ util: 70 })
  expect(await newestNotice(app.staff)).toMatchObject({ title: '🧑‍🔧 误报的维修已撤回' })

  // An older fault on the line, which ran on without that machine, doesn't keep it down.
  await report(await newDevice({ line: 'L-88' }))
  // Sets the line running although the other device on it is still broken.
  await app.database.change(({ sql }) => LINES.put({ sql, session }, line))
  const { reported } = (await check(id, ['异常'])).data
  expect(await stands()).toEqual(['故障', '停机维护'])
  await undo(reported.fid)
  expect(await stands()).toEqual(['运行', '运行'])
  // Withdrawing the order also takes back the check that opened it, so the device has its earlier
  // dates and has never been checked.
  expect(await rowOf('devices', id)).toMatchObject({ st: '运行', last: '', next: dayText(7) })
  expect(await rowsOf(`deviceChecks&of=${id}`)).toEqual([])
  expect((await get(`/device/history?id=${id}`)).repairs).toEqual([])
})

test('those who keep the devices hear of a check on its day, and see to a repair by somebody without an account', async () => {
  // These helpers hide the ones above. They work in a company of its own, give the data directly
  // and take a role's name instead of a token, so the board holds nothing but this test's device.
  const { post, get, inside } = await openCompany(app, 141)
  const groups = async () =>
    (await get('/todo/board', 'manager')).groups.map(({ type, items }: any) => [
      type,
      items.map(({ dev, assignee = '' }: any) => dev + assignee),
    ])
  const { id } = await post('/bizdata/device/save', FAN)
  expect(await groups()).toEqual([])
  // A new device is due only after its cycle of 7 days, so its date is moved to today directly in
  // the list.
  await inside(async (change) => {
    const device = (await DEVICES.get(change, id))!
    await DEVICES.put(change, { ...device, next: dayText() })
  })
  expect(await groups()).toEqual([['check', ['风机']]])

  const { fid } = await post('/device/repair/report', { id, fault: '异响', level: '中', by: '' })
  // An `assigneeId` of 0 stands for somebody without an account. The manager's board shows the
  // order although it is assigned.
  const outsider = { id: fid, assignee: '王师傅', assigneeId: 0, estH: 1, sku: '', qty: 0 }
  await post('/device/repair/assign', outsider)
  // It is mended before it is checked.
  expect(await groups()).toEqual([['repair', ['风机王师傅']]])
  await post('/device/repair/done', { id: fid }, 'manager')
  // The repair doesn't count as a check, so the device is due again as soon as it is finished.
  expect(await groups()).toEqual([['check', ['风机']]])
  await post('/device/check', { id, by: '', results: ['合格'], note: '' })
  expect(await groups()).toEqual([])
})

test('an edit neither undoes a fault nor passes over one that came meanwhile', async () => {
  // A fault would stop a line that was made up.
  expect(await rowOf('devices', await newDevice({ line: '' }))).toMatchObject({
    line: '',
    cycle: 7,
    next: dayText(7),
  })
  const id = await newDevice({ line: 'L-01', st: '运行' })
  await report(id)
  // `was` is what the editor saw and `now` what they typed. Just the fields named there are
  // compared and written.
  const edit = (was: object, now: object) => post('/bizdata/device/save', { id, was, now })
  // The editor saw 待机 but the device is 故障 by now, so the edit is refused instead of ending the
  // fault.
  expect((await edit({ st: '待机' }, { st: '运行' })).msg).toContain('刚被其他人改为「故障」')
  // The state isn't part of this edit, so the fault stays while the line is cleared.
  await edit({ line: 'L-01' }, { line: '' })
  expect(await rowOf('devices', id)).toMatchObject({ st: '故障', line: '' })
})

test('maintenance that two people tick off is logged once, under its owner', async () => {
  const { id, rev } = await rowOf('maintenancePlans', 'MT-04')
  // Both send the same `rev`, so the second comes too late to log the work again.
  await Promise.all(
    [app.manager, app.admin].map((token) => post('/device/maintenance/done', { id, rev }, token)),
  )
  expect(await rowOf('maintenancePlans', id)).toMatchObject({ last: dayText(), next: dayText(7) })
  // Three rows are the two of the demonstration data and one new. It is logged under the plan's
  // owner, though the manager and the administrator ticked it off.
  expect(await rowsOf('maintenanceLog')).toMatchObject([{ id: 'ML-1111', by: '李小满' }, {}, {}])
  // The new entry adds to the count alone: the hours are 4 + 2 and the cost is 1200 + 450 from the
  // demonstration data.
  expect(await get('/device/maintenance/stats')).toMatchObject({ count: 3, hours: 6, cost: 1650 })
  expect(await newestNotice(app.staff)).toMatchObject({ title: '🗓 保养完成' })
})

test('a worker whose role leaves out devices performs the maintenance that they are named for, and no other', async () => {
  await post('/perm/role/save', { name: '门卫', note: '', perms: ['notice.view'] }, app.admin)
  const roleId = (await get('/perm/roles', app.admin)).find(({ name }: any) => name === '门卫').id
  await post('/perm/assign', { uid: 3, roleId }, app.admin)
  const plans = await rowsOf('maintenancePlans')
  const own = plans.filter(({ ownerId }) => ownerId === 3)
  // The staff member's list must equal the manager's list cut down to their own plans, in the same
  // order.
  expect((await get('/lists/window?list=maintenancePlans', app.staff)).rows).toEqual(own)
  const done = ({ id, rev }: any) => post('/device/maintenance/done', { id, rev }, app.staff)
  expect((await done(own[0])).ok).toBe(true)
  expect((await done(plans.find(({ ownerId }) => ownerId !== 3))).status).toBe(403)
  // Takes the role off again with 0, so that it doesn't limit the staff member afterwards.
  await post('/perm/assign', { uid: 3, roleId: 0 }, app.admin)
})

test('a known fault gets a number that was never used, and holds what was typed', async () => {
  const entry = { cat: ' ', fault: '不启动', cause: '', solution: '', level: '高' }
  // The demonstration data ends at FK-06, and new numbers go on without the leading zero.
  expect((await post('/device/knowledge/save', entry)).data.id).toBe('FK-7')
  await post('/device/knowledge/del', { id: 'FK-01' })
  // Six entries are left after the deletion, as before FK-7 was added, but the next number is 8:
  // it doesn't follow from how many rows there are.
  expect((await post('/device/knowledge/save', entry)).data.id).toBe('FK-8')
  const edit = { was: { cause: '' }, now: { cause: '断电' } }
  await post('/device/knowledge/save', { id: 'FK-7', ...edit })
  // The edit named just the cause, so the other fields are as first typed, except that the blank
  // category was saved as empty.
  expect(await rowOf('faultKnowledge', 'FK-7')).toMatchObject({ ...entry, cat: '', cause: '断电' })
})
