/*
 * Drives patrols through the HTTP endpoints of a shared test app, from a saved point over its
 * tasks to the orders they raise. Most tests work in one company and leave their points and orders
 * behind, so their order matters: the first expects a single point and the numbers R-1000 and
 * R-1001, and a later one needs an order left over from it. The test of a leaver opens a company
 * of its own. Tests that move the clock get real time back afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { DAY, dayText, instantOf, shortDay, thisMonth } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'

const app = await shareTestApp()
const [admin, manager, staff] = [
  await app.signIn('admin', OTHER_COMPANY),
  await app.signIn('manager', OTHER_COMPANY),
  await app.signIn('staff', OTHER_COMPANY),
]
const [ADMIN, MANAGER, WORKER] = [1, 2, 3]
/**
 * Accepted as a picture by the upload, unlike noPicture in the first test, which claims the same
 * type.
 */
const PHOTO = 'data:image/jpeg;base64,/9j/4AAQ'

/**
 * Paths are relative to /patrol/, and the admin acts unless another token is given.
 */
const post = (path: string, body: object, token = admin) => app.call(`POST /patrol/${path}`, { token, body })
const rowsOf = async (list: string) =>
  (await app.call(`GET /lists/window?list=${list}`, { token: admin })).data!.rows as any[]
/**
 * The token matters: the admin sees the points of others too, a worker those they are named for.
 */
const today = async (point: string, token = admin) =>
  (await app.call('GET /patrol/today', { token })).data!.tasks.filter((task) => task.point === point)
const fileStatus = async (url: string) => (await app.fastify.inject({ url })).statusCode

/**
 * Form type 1 is 日常巡检 with its four items, whose texts the first test expects back in the orders.
 */
const USUAL = { id: 0, area: '', freq: '每日 1 次', typeId: 1, ownerId: MANAGER, users: [WORKER] }
/**
 * Returns the first task of the day; for a point with two rounds that is the one at 09:00.
 */
async function newPoint(point: string, fields = {}) {
  const { id } = (await post('point/save', { ...USUAL, point, ...fields })).data
  return { id, task: (await today(point))[0]!.id }
}

afterEach(() => vi.useRealTimers())

test('a submission logs its evidence, raises an order for each abnormal item and tells the owner', async () => {
  const { task: id } = await newPoint('配电房')
  // Two people answer the same task at once, and no answer may overwrite another. Item 2 is left
  // open on purpose, which makes done 3 of 4 below.
  await Promise.all([
    post('task/answer', { id, item: 0, r: '异常' }, staff),
    post('task/answer', { id, item: 1, r: '正常' }, manager),
    post('task/answer', { id, item: 3, r: '异常' }, staff),
    post('task/photo', { id, data: PHOTO }, staff),
  ])
  const { data: task } = await post('task/submit', { id }, staff)
  expect(task).toMatchObject({ st: '异常', done: 3 })
  expect(await rowsOf('rectifications')).toMatchObject([
    { no: 'R-1001', item: '应急照明可用', st: '待整改', due: dayText(2) },
    { no: 'R-1000', item: '设备防护罩完好', point: '配电房' },
  ])
  expect(JSON.stringify(await app.call('GET /dashboard/cfg', { token: manager }))).toContain('巡检异常待整改')
  // One normal and two abnormal answers give a rate of 1 in 3; the open item is left out.
  expect((await app.call('GET /patrol/figures', { token: manager })).data).toEqual({
    points: 1,
    open: 2,
    month: { count: 1, rate: 33, abnormal: 2, open: 2 },
  })

  // Submitted again, it is the same patrol with the same findings.
  await post('task/submit', { id }, staff)
  // The orders stay at 2 because raiseRectifications skips what is already open for the same point
  // and item today, and the log still counts one patrol.
  expect((await app.call('GET /patrol/figures', { token: manager })).data).toMatchObject({
    open: 2,
    month: { count: 1, abnormal: 2 },
  })
  // The data calls itself a JPEG but holds a script tag, so the declared type alone must not be
  // enough.
  const noPicture = `data:image/jpeg;base64,${btoa('<script>')}`
  expect((await post('task/photo', { id, data: noPicture }, staff)).status).toBe(400)

  // The log keeps a photo that is taken off the task afterwards.
  await post('task/photo/del', { id, url: task.photos[0] }, staff)
  const { lines } = (await app.call('GET /patrol/log', { token: manager })).data!
  expect(await fileStatus(lines[0]!.photos[0]!)).toBe(200)

  const step = async (st: string, token = manager) =>
    (await post('rectify/next', { no: 'R-1000', st }, token)).ok
  // The worker neither owns the order nor may change patrols. The manager's first step succeeds,
  // and repeating it fails because the order has left 待整改.
  expect([await step('待整改', staff), await step('待整改'), await step('待整改')]).toEqual([
    false,
    true,
    false,
  ])
  // The step out of 整改中 closes R-1000, which is why only R-1001 is listed below while the count
  // stays 2.
  expect([await step('整改中'), await step('整改中')]).toEqual([true, false])
  // However few are asked for, those that wait come along.
  const { rows, count, month } = (await app.call('GET /patrol/rectifications?newest=1', { token: manager }))
    .data!
  expect([rows.map(({ no, st }) => [no, st]), count, month]).toEqual([[['R-1001', '待整改']], 2, 2])
  const { groups } = (await app.call('GET /todo/board', { token: manager })).data!
  expect(groups.find(({ type }) => type === 'rectify')).toMatchObject({ count: 1, items: [{ no: 'R-1001' }] })
})

test('a worker does only what the plan allows now, and removes no file but a photo of the task', async () => {
  const { id: point, task: id } = await newPoint('锅炉房')
  const [photo] = (await post('task/photo', { id, data: PHOTO }, staff)).data.photos
  const { url } = (await app.call('POST /files', { token: admin, body: { data: PHOTO } })).data!
  // The worker asks to remove both files. The task's own photo goes, while the admin's upload,
  // which is not on the task, has to survive.
  for (const each of [photo, url]) await post('task/photo/del', { id, url: each }, staff)
  expect([await fileStatus(photo), await fileStatus(url)]).toEqual([404, 200])

  expect((await post('point/switch', { id: point, on: false }, staff)).status).toBe(403)
  // An edit sends the old value beside the new one. After it the worker is no longer named for the
  // point, so they neither see its task nor may submit it.
  await post('point/users', { id: point, was: { users: [WORKER] }, now: { users: [ADMIN] } })
  expect(await today('锅炉房', staff)).toEqual([])
  expect((await post('task/submit', { id }, staff)).msg).toBe('您没有被授权执行该巡检任务')
})

test('who is named patrols and puts right what they found, even with a role that leaves patrols out', async () => {
  // The role is written straight to the database and grants nothing but fin.view, so whatever the
  // worker can still do comes from being named on a point or an order.
  await app.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${OTHER_COMPANY}, 3, '出纳', '', '["fin.view"]')`
    await sql`update members set role_id = 3 where company = ${OTHER_COMPANY} and user_id = ${WORKER}`
  })
  const { task: id } = await newPoint('危化品库', { ownerId: WORKER, users: [WORKER] })
  const { task: other } = await newPoint('地下车库', { ownerId: MANAGER, users: [MANAGER] })
  await post('task/answer', { id, item: 0, r: '异常' }, staff)
  expect((await post('task/submit', { id }, staff)).ok).toBe(true)
  // The worker is not among the users of this point, so being named on another one does not help.
  expect((await post('task/submit', { id: other }, staff)).ok).toBe(false)
  const [order] = (await rowsOf('rectifications')).filter(({ point }) => point === '危化品库')
  // It waits for them on the workbench, and nobody else's does.
  const { groups } = (await app.call('GET /todo/board', { token: staff })).data!
  // The arrays must match in length, so this also proves that no other group and no other person's
  // order is listed.
  expect(groups).toMatchObject([{ type: 'rectify', count: 1, items: [{ no: order.no }] }])
  const next = { no: order.no, st: order.st }
  expect((await post('rectify/next', next, staff)).ok).toBe(true)
  // This picks an order that the first test left with the manager. Its state is sent correctly, so
  // the refusal can only come from the missing right.
  const [foreign] = (await rowsOf('rectifications')).filter(({ ownerId }) => ownerId !== WORKER)
  expect((await post('rectify/next', { no: foreign.no, st: foreign.st }, staff)).ok).toBe(false)
  // Without this reset the worker would enter the later tests with the narrow role.
  await app.database.change(
    ({ sql }) => sql`update members set role_id = null where company = ${OTHER_COMPANY}`,
  )
})

test('what somebody who leaves had to put right passes to the colleague who takes over', async () => {
  // These helpers hide the outer post: they take full paths and the name of the person who acts.
  const { post, get } = await openCompany(app, 46)
  await post('/hr/emp/enrol')
  // Member 2 is both the owner and the only patroller, so the order raised below is theirs to hand
  // over.
  const point = { point: '配电房', area: '', freq: '每日 1 次', typeId: 1, ownerId: 2, users: [2] }
  await post('/patrol/point/save', point)
  const [{ id }] = (await get('/patrol/today')).tasks
  await post('/patrol/task/answer', { id, item: 0, r: '异常' }, 'manager')
  await post('/patrol/task/submit', { id }, 'manager')
  const { no } = (await get('/hr/emps')).find(({ userId }: any) => userId === 2)
  // The successor is member 3, who must then be both the id and the name on the order.
  await post('/hr/emp/state', { no, st: '离职', account: true, to: 3 })
  expect((await get('/patrol/rectifications', 'staff')).rows).toMatchObject([{ ownerId: 3, owner: '李小满' }])
})

test('tasks follow the plan until they are begun, and each day has its own', async () => {
  const { id: point, task: id } = await newPoint('水泵房', { freq: '每日 2 次' })
  await post('task/answer', { id, item: 0, r: '正常' })
  await post('point/switch', { id: point, on: false })
  // Switching the point off withdraws the 14:00 round, which nobody has begun, but keeps the 09:00
  // one with its answer.
  expect(await today('水泵房')).toMatchObject([{ time: '09:00' }])
  await post('point/switch', { id: point, on: true })
  expect(await today('水泵房')).toMatchObject([{ time: '09:00' }, { time: '14:00' }])

  vi.setSystemTime(Date.now() + DAY)
  expect((await today('水泵房')).map(({ items }) => items[0]!.r)).toEqual(['', ''])
  // Yesterday's task can still be handed in today with the one answer it got; another day later it
  // is refused.
  expect((await post('task/submit', { id })).data).toMatchObject({ st: '已完成', done: 1 })
  vi.setSystemTime(Date.now() + DAY)
  expect((await post('task/submit', { id })).ok).toBe(false)
})

test('a monthly round waits until it was done, also by who begins it on one day and ends it on another', async () => {
  const { id: point } = await newPoint('避雷装置', { freq: '每月 1 次', ownerId: WORKER })
  // Every month has a 28th, and 20 days on from it lies between the 17th and the 20th of the next
  // month, whatever the month's length.
  const next = new Date(instantOf(`${thisMonth()}-28`) + 20 * DAY).toISOString().slice(0, 7)
  vi.setSystemTime(instantOf(`${next}-10 08:00`))
  const waiting = async () => {
    const { groups } = (await app.call('GET /todo/board', { token: staff })).data!
    return groups
      .find(({ type }) => type === 'patrol')
      ?.items.filter((item: any) => item.point === '避雷装置')
  }
  // A task id joins the planned day, the point's id and a closing 1. The round is planned for the
  // 1st and still waits on the 10th.
  const id = `${next}-01_${point}_1`
  expect(await waiting()).toMatchObject([{ id, time: `${shortDay(`${next}-01`)} 09:00` }])
  await post('task/answer', { id, item: 0, r: '正常' }, staff)
  vi.setSystemTime(instantOf(`${next}-12 08:00`))
  // Two days later it is the same task with the first answer kept, not a fresh one.
  expect(await today('避雷装置', staff)).toMatchObject([{ id, items: [{ r: '正常' }, {}, {}, {}] }])
  await post('task/submit', { id }, staff)
  expect(await waiting()).toEqual([])
})

test('a point outlives its form type, and a stale edit is refused', async () => {
  await post('form/add', { name: '环保巡检' })
  const [{ id: typeId }] = await rowsOf('patrolForms')
  // A new form type starts with a placeholder item, so this one comes second, as the last line of
  // the test expects.
  await post('form/item', { id: typeId, item: '废气排放达标' })
  await newPoint('排风口', { typeId })
  await post('form/del', { id: typeId })
  const [opened] = await rowsOf('patrolPoints')
  // Each call claims to have seen 未分区, which stands for the empty area. That holds for the first
  // edit; by the second the area is 屋顶, and the refusal names it.
  const edit = (area: string) => post('point/save', { id: opened.id, was: { area: '未分区' }, now: { area } })
  expect((await edit('屋顶')).ok).toBe(true)
  expect((await edit('地下室')).msg).toContain('刚被其他人改为「屋顶」')
  expect(await today('排风口')).toMatchObject([{ area: '屋顶', items: [{}, { n: '废气排放达标' }] }])
})

test.each([
  [{ point: ' ' }, '请填写巡检点名称'],
  [{ users: [987] }, '请至少选择 1 名可用人员'],
  [{ ownerId: 987 }, '请选择在职的负责人'],
  [{ typeId: 987 }, '请选择巡检单类型'],
])('a point with %j is refused', async (fields, msg) => {
  // The fields of a case come last and replace the usual ones, so each case breaks one rule at a
  // time.
  expect((await post('point/save', { ...USUAL, point: '门卫室', ...fields })).msg).toBe(msg)
})
