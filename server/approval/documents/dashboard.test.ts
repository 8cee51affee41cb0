/*
 * Tests the dashboard's figures through the endpoint, against documents that are really filed and
 * decided in one shared app. The clock is faked and moved by hand, so each duration comes out as
 * an exact number. The order counts: the clean-up runs before the tests, and the last test builds
 * on the five documents that the one before it leaves.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { HOUR } from '../../../api/times'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { approvalRights, APPROVAL_PERM } from '../forms/lists'

const app = await shareTestApp()
// Date alone is faked. Real timers go on running, so whatever the app waits for still happens.
vi.useFakeTimers({ toFake: ['Date'] })
afterAll(() => void vi.useRealTimers())

const wait = (hours: number) => vi.setSystemTime(Date.now() + hours * HOUR)
const figures = async (token: string, scope = 'all') =>
  (await app.call(`GET /approval/dashboard?scope=${scope}`, { token })).data!

/**
 * Each request takes the next date, so no two of them ask for the same day.
 */
let day = 10
async function overtime(token = app.staff) {
  const vals = { 加班日期: `2026-03-${day++}`, 加班时长: '2', 加班事由: '赶工' }
  return (await app.call('POST /approval/docs', { token, body: { template: 'overtime', vals } })).data!
}

// With nothing to divide by, the means must come out as 0 and not as NaN.
test('a company without documents has figures of nothing, and staff get none', async () => {
  const empty = await figures(await app.signIn('admin', OTHER_COMPANY))
  expect(empty).toMatchObject({ documents: 0, hours: 0, nodeHours: 0, types: [], approvers: [] })
  expect(await app.call('GET /approval/dashboard', { token: app.staff })).toMatchObject({ status: 403 })
})

// What else the demonstration's people have asked for would only add to the sums.
beforeAll(() =>
  app.database.change(async ({ sql }) => {
    await sql`delete from approval_documents
      where company = ${COMPANY} and (by_id = 0 or substr(no, 1, 1) in ('L', 'O', 'T'))`
    // Steps are counted without looking at their documents when everybody's figures are asked for,
    // so steps left behind would still count.
    await sql`delete from approval_steps
      where company = ${COMPANY} and doc not in (select id from approval_documents where company = ${COMPANY})`
  }),
)

// The demonstration claim is there too: it was filed 6 hours before, and the supervisor took 2 hours over it.
// So is the supervisor's quote, which they filed and agreed to just now.
test('documents, hours and late documents are counted from what happened', async () => {
  const [passed, rejected, late] = [await overtime(), await overtime(), await overtime()]
  for (const [{ no, step }, ok] of [[passed, true] as const, [rejected, false] as const]) {
    wait(2)
    const body = { no, step, ok, op: '意见' }
    expect(await app.call('POST /approval/decide', { token: app.manager, body })).toMatchObject({ ok: true })
  }
  // Four hours have gone by, so this makes limit - 1 since filing: one hour is left, which lies
  // within the two hours that count as soon.
  wait(late.limit - 5)
  expect(await figures(app.admin)).toMatchObject({ soon: 1, soonDocs: [{ no: late.no }] })

  wait(2)
  await app.call('POST /approval/urge', { token: app.admin, body: { no: late.no } })
  const now = await figures(app.admin)
  // With a limit of 24, hours would be (2 + 4 + 75 + 6) / 5 = 17.4. The supervisor's steps took 2,
  // 2 and 4 hours, and 8 / 3 rounds to 2.7.
  expect(now).toMatchObject({
    documents: 5,
    submitters: 2,
    pending: 3,
    passed: 1,
    rejected: 1,
    soon: 0,
    hours: (2 + 4 + 3 * (late.limit + 1) + 6) / 5,
    nodeHours: 2.7,
    types: [
      { name: '加班申请', count: 3 },
      { name: '报价审批', count: 1 },
      { name: '费用报销', count: 1 },
    ],
    depts: [
      { name: '后道车间', count: 4 },
      { name: '生产部', count: 1 },
    ],
    approvers: [{ name: '陈国梁', count: 3, passed: 2, hours: 2.7 }],
    urgedDocs: [{ no: late.no, urges: [{ by: '岚峪' }] }],
  })
  expect(now.overdueDocs.map(({ no }) => no)).toContain(late.no)
  expect(await figures(app.admin, 'mine')).toMatchObject({ documents: 0, overdueDocs: [], approvers: [] })
})

test('a manager who may not see all documents counts only those they take part in', async () => {
  const vals = { 调岗员工: '甲', 原部门岗位: '乙', 调入部门岗位: '丙', 生效日期: '2026-03-05' }
  await app.call('POST /approval/docs', { token: app.admin, body: { template: 'transfer', vals } })
  expect((await figures(app.manager)).documents).toBe(6)
  // The other rights are spread in first, so that only the roles that may view are replaced. The
  // administrator's transfer then drops out of the manager's six.
  await app.database.change(async ({ sql }) => {
    const within = { sql, session: { company: COMPANY } }
    await APPROVAL_PERM.put(within, { ...(await approvalRights(within)), viewRoles: ['admin'] })
  })
  expect((await figures(app.manager)).documents).toBe(5)
})
