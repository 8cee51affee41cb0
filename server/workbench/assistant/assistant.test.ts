/*
 * Runs the assistant's endpoints against a real database: what it logs and is taught, the day's
 * figures by role, the rankings, and the notice of a lost device. Rows for past days or in a given
 * state are written straight into the tables, and the answers are then read through the API. All
 * tests share one app, and all but the last work mainly in OTHER_COMPANY, so each finds what the
 * earlier ones left there. The order matters: the output test measures differences because pieces
 * are already booked, and the module test takes production away from the manager for good.
 */
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { dayText, MINUTE } from '../../../api/times'
import { together } from '../../../api/warehouse/units'
import { newId } from '../../base/database'
import { runDueJobs } from '../../base/jobs'
import { offlineDevices } from '../../park/offline-devices'
import { addToDay } from '../../production/work-done/daily-output'
import { ROUTINGS } from '../../production/structure/records'
import { bookShift } from '../../production/work-done/shift-pieces'
import { bookWork } from '../../production/work-done/book-work'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { piecesOf } from '../../testing/plant'

const app = await shareTestApp()
const [admin, manager, staff] = [
  await app.signIn('admin', OTHER_COMPANY),
  await app.signIn('manager', OTHER_COMPANY),
  await app.signIn('staff', OTHER_COMPANY),
]

/**
 * Amounts are lists with one entry per unit; this is the list for work counted in 件 alone.
 */
const pieces = (qty: number) => [{ qty, unit: '件' }]

// Eight questions are logged, four of them not understood. 还剩啥 was asked twice, so it leads the
// unmatched list with n = 2.
test('what was not understood is listed until it is taught or ignored, in one company only', async () => {
  for (const [q, ok] of [
    ['还剩啥', false],
    ['还剩啥', false],
    ['哈哈', false],
    ['咋样', false],
    ['查库存', true],
    ['查库存', true],
    ['查库存', true],
    ['关灯', true],
  ] as const)
    await app.call('POST /ai/learn', { token: staff, body: { q, intent: '', ok } })
  const learnt = async (token = admin) => (await app.call('GET /ai/learn/list', { token })).data!
  expect(await learnt()).toMatchObject({ total: 8, bad: 4, byRole: [{ role: 'staff', n: 8 }] })
  expect((await learnt()).unmatched[0]).toEqual({ q: '还剩啥', n: 2 })

  const teach = (q: string, intent: string, token = admin) =>
    app.call('POST /ai/alias/save', { token, body: { q, intent } })
  expect(await teach('还剩啥', 'stock', manager)).toMatchObject({ status: 403 })
  // A name that is not among the intents that can be taught is refused, so nothing is stored for
  // it.
  expect(await teach('还剩啥', 'doLogout')).toMatchObject({ ok: false })
  await teach('还剩啥', 'pick')
  await teach('哈哈', 'none')
  // Teaching a phrase again replaces its intent, since company and phrase are the key, and gives
  // the row a new id. The list runs from the newest id down, so 还剩啥 comes before 哈哈, although it
  // was first taught earlier.
  await teach('还剩啥', 'stock')
  const phrases = async (token: string) => (await app.call('GET /ai/alias/list', { token })).data!.list
  expect(await phrases(staff)).toEqual([
    { q: '还剩啥', intent: 'stock' },
    { q: '哈哈', intent: 'none' },
  ])
  // 哈哈 was taught as `none`, which also takes it off the list; only 咋样 is still open.
  expect((await learnt()).unmatched).toEqual([{ q: '咋样', n: 1 }])
  expect([await phrases(app.staff), (await learnt(app.admin)).total]).toEqual([[], 0])

  const hot = async (token: string) => (await app.call('GET /ai/profile', { token })).data!.hot
  // A question becomes hot once the same person has asked it three times with success. 关灯 was
  // asked once, and the manager asked nothing.
  expect([await hot(staff), await hot(manager)]).toEqual([['查库存'], []])
})

test("each role hears of its own, its department's or the company's day, with the confirmed pieces only", async () => {
  await app.database.change(async (change) => {
    const { sql } = change
    const within = { sql, session: { company: OTHER_COMPANY } }
    // Everyone but user 1 is in 车间, so the manager's department is users 2 and 3.
    await sql`update members set dept = case when user_id = 1 then '总经办' else '车间' end
      where company = ${OTHER_COMPANY}`
    // User 3 is the staff member. The rows that must not count have large quantities, so that one
    // counted by mistake would show at once in any total.
    for (const [user, machine, good, bad, day, status] of [
      [3, '一号机', 90, 10, 0, '已确认'],
      [3, '一号机', 3000, 0, 0, '待确认'],
      [3, '一号机', 5000, 0, 0, '已驳回'],
      [3, '二号机', 40, 0, -1, '已确认'],
      [3, '二号机', 7000, 0, -40, '已确认'],
      [2, '二号机', 200, 0, 0, '已确认'],
      [1, '', 400, 0, 0, '已确认'],
    ] as const) {
      await sql`insert into prod_reports (company, id, user_id, user_name, wo_no, op_seq, op_name, machine,
          good_qty, bad_qty, finished, remark, wd, hm, status, demo)
        values (${OTHER_COMPANY}, ${newId()}, ${user}, '同名', 'WO-1', 1, '印刷', ${machine}, ${good}, ${bad}, ${good}, '',
          ${dayText(day)}, '08:00', ${status}, 0)`
      const whose = { day: dayText(day), step: '印刷', op: '印刷', machine, worker: `u${user}`, unit: '件' }
      const made = { good, bad, reported: { good, bad }, finished: { qty: good, unit: '件' } }
      // Pieces are read from the daily output, and `prod_reports` is read only for the reports
      // that still wait today. Only confirmed rows may therefore be added to the day.
      if (status === '已确认') await addToDay(within, { ...whose, ...made })
    }
  })
  await app.call('POST /att/punch', { token: staff, body: { out: false, coord: '' } })
  await app.call('POST /ops/save', { token: staff, body: { kind: 'in', mat_name: '胶水', qty: 2 } })

  const day = async (token: string) => (await app.call('GET /ai/dash', { token })).data!
  const own = await day(staff)
  // The count of 2 is one confirmed report and one that waits, but the pieces are those of the
  // confirmed one. The rate is 90 of 90 + 10, and the 40 pieces are yesterday's.
  expect(own).toMatchObject({
    scope: 'mine',
    att: { came: 1, firstIn: expect.stringMatching(/^\d\d:\d\d$/) },
    prod: { cnt: 2, good: pieces(90), bad: pieces(10), rate: 90, prevGood: pieces(40), pending: 1 },
    ops: { in: { cnt: 1 }, pick: { cnt: 0 }, pending: 1 },
  })
  expect(own.leave).toBeUndefined()
  // 90 from user 3 and 200 from user 2 make 290. The company below adds the 400 of user 1 and
  // comes to 690.
  expect(await day(manager)).toMatchObject({
    scope: 'dept',
    dept: '车间',
    prod: { good: pieces(290), people: 2 },
  })
  expect(await day(admin)).toMatchObject({
    scope: 'company',
    att: { came: 1 },
    prod: { good: pieces(690), people: 3 },
  })

  const ranking = (type: string, token = manager) => app.call(`GET /ai/agg?type=${type}`, { token })
  // Machines are ranked over 30 days: 二号机 has 200 today and 40 yesterday, while the 7000 of 40
  // days ago are too old. The 400 pieces without a machine get no row.
  expect((await ranking('machine')).data!.list).toEqual([
    { k: '二号机', good: pieces(240), bad: [] },
    { k: '一号机', good: pieces(90), bad: pieces(10) },
  ])
  // Workers are ranked by today alone, so yesterday's 40 pieces are not in it.
  expect((await ranking('worker')).data!.list.map(({ good }) => piecesOf(good))).toEqual([400, 200, 90])
  expect(await ranking('worker', staff)).toMatchObject({ status: 403 })
})

test('the assistant, the cockpit and the boards name one output, and quality counts every operation', async () => {
  const figures = async () => {
    const get = async <Key extends keyof Api>(key: Key) =>
      (await app.call(key, { token: admin })).data as DataOf<Key>
    const operations = (await app.call('GET /ai/agg?type=op', { token: admin })).data!.list
    const oee = (await app.call('GET /oee/board?days=30', { token: admin })).data!
    // The order is relied on below: the first three figures are what left production, the last two
    // add up the good pieces of every operation.
    return [
      (await get('GET /cockpit')).work!.output,
      (await get('GET /prod/wo/counts')).output,
      (await get('GET /ai/dash')).prod!.good,
      together(operations.flatMap(({ good }) => good)),
      oee.total.good,
    ].map(piecesOf)
  }
  const ownPieces = async (token: string) =>
    piecesOf((await app.call('GET /ai/dash', { token })).data!.prod!.good)
  // The test before has booked output in this company, so only the rise is compared.
  const before = [...(await figures()), await ownPieces(staff)]

  await app.database.change(async ({ sql }) => {
    const by = (user: number) => ({ sql, session: { company: OTHER_COMPANY, user, name: '' } })
    // The worker reports 100 pieces and names them again at the shift's end; the manager reports 50 at that step.
    const [routing] = await ROUTINGS.all({ sql, session: { company: COMPANY } })
    // A routing of the other company lends its shape. With its own code and step name, it stands
    // apart from the pieces booked at 印刷.
    const step = { ...routing!.steps[0]!, name: '裁切' }
    const at = { routing: { ...routing!, code: 'RT-9', demo: undefined }, step }
    for (const [user, qty] of [
      [2, 50],
      [3, 100],
    ] as const)
      await bookWork(by(user), { at, wo: '', qty, by: { id: `u${user}`, name: '' } })
    // These 100 pieces are the ones just reported, so they must add nothing. Counted twice, they
    // would make the operations rise by 257 and the worker by 200.
    await bookShift(by(3), { at, op: '裁切', day: dayText(), worker: 'u3', qty: 100, bad: 0 })
    await bookWork(by(1), { at: '装订', record: { no: 'WO-9', finished: 7 }, qty: 7 })
  })
  const after = [...(await figures()), await ownPieces(staff)]
  // Only the 7 pieces at 装订 are finished goods. The operations rise by 50 + 100 + 7 = 157, and the
  // staff member's own figure by 100.
  expect(after.map((pieces, i) => pieces - before[i]!)).toEqual([7, 7, 7, 157, 157, 100])
  // Equal rises could hide different starting points, so the first three totals must also be the
  // same number.
  expect(new Set(after.slice(0, 3)).size).toBe(1)
})

test('a role without a module hears nothing of it, also by a direct request', async () => {
  for (const key of ['GET /ai/learn/list', 'GET /cockpit'] as const)
    expect(await app.call(key, { token: staff })).toMatchObject({ status: 403 })
  await app.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${OTHER_COMPANY}, 77, '库管', '', '["wms.view"]')`
    // The manager's token from the top of the file is used again below, so the new role has to
    // take effect without another sign-in.
    await sql`update members set role_id = 77 where company = ${OTHER_COMPANY} and role = 'manager'`
  })
  const { data } = await app.call('GET /ai/dash', { token: manager })
  // Attendance, leave, production and field work are left out altogether, not sent as zeros.
  expect(Object.keys(data!).sort()).toEqual(['appr', 'dept', 'scope', 'stock'])
  expect(await app.call('GET /ai/agg?type=worker', { token: manager })).toMatchObject({ status: 403 })
})

test('a device that drops out leaves one notice, of which the assistant then tells', async () => {
  const devices = (await app.call('GET /home/devices', { token: app.admin })).data!
  const { id, name } = devices.find(({ type, online, owner_id }) => type === 'light' && online && !owner_id)!
  // The device now points to a gateway on this machine that gives no answer, so both commands
  // below fail.
  await app.database.change(
    ({ sql }) =>
      sql`update office_devices set protocol = 'http_gw', dev_id = 'http://127.0.0.1:1/' where id = ${id}`,
  )
  for (const action of ['on', 'off'])
    expect(await app.call('POST /home/ctrl', { token: app.admin, body: { id, action } })).toMatchObject({
      ok: false,
    })
  // The jobs are given a clock ten minutes ahead, so the test need not wait for them.
  await runDueJobs(app.database, offlineDevices.jobs!, Date.now() + 10 * MINUTE)
  const { list } = (await app.call('GET /notice/list?limit=8', { token: await app.signIn('manager') })).data!
  // Two commands failed, but the list must hold exactly one device notice.
  expect(list.filter(({ kind }) => kind === 'dev')).toMatchObject([{ title: `设备离线：${name}` }])
})
