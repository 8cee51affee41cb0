/*
 * Tests who finds what on the to-do board, and when it goes away again. The first three tests work
 * in the second company of a shared app: they create something that asks for a decision or an
 * action, compare the boards of different members, settle it and look again. Their order matters,
 * since the first expects empty boards and leaves one newcomer waiting, so the later ones look at
 * the board by type. The last test calls no endpoint and compares the kinds that the subsystems
 * declare with the recommended roles.
 */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { holderOf, mayAll } from '../../api/rights'
import { dayText } from '../../api/times'
import { subsystems } from '../subsystems'
import { shareTestApp, OTHER_COMPANY } from '../testing/app'
import { FIELD_PUNCH } from '../testing/employees'
import { material } from '../testing/materials'
import { person } from '../testing/people'

const app = await shareTestApp()

test('newcomers wait for who may let them in, in their own company, until somebody has decided', async () => {
  // Nothing waits in this company at first.
  const admin = await app.signIn('admin', OTHER_COMPANY)
  const manager = await app.signIn('manager', OTHER_COMPANY)
  const staff = await app.signIn('staff', OTHER_COMPANY)
  // Sums up the three boards in the order admin, manager, staff. Each starts with its total,
  // followed by a text for each group with its type, its count and the number of items sent, so an
  // empty board is just [0].
  const boards = () =>
    Promise.all(
      [admin, manager, staff].map(async (token) => {
        const { total, groups } = (await app.call('GET /todo/board', { token })).data!
        return [total, ...groups.map(({ type, count, items }) => `${type} ${count} ${items.length}`)]
      }),
    )
  expect(await boards()).toEqual([[0], [0], [0]])

  const invite = { deptName: '印刷车间', expireDays: 7 }
  const { code } = (await app.call('POST /company/invite/create', { token: manager, body: invite })).data!
  // The last digit of the phone number ends up in the name, which gives 新同事 1 and 新同事 2.
  for (const phone of ['13900000001', '13900000002']) {
    const body = { code, name: `新同事 ${phone.at(-1)}`, phone, password: 'secret-1' }
    await app.call('POST /company/invite/join', { body })
  }
  expect(await boards()).toEqual([[2, 'join 2 2'], [2, 'join 2 2'], [0]])
  // The administrator of the first company may have other things waiting there, so only the
  // absence of newcomers is checked.
  const elsewhere = (await app.call('GET /todo/board', { token: app.admin })).data!
  expect(elsewhere.groups.map(({ type }) => type)).not.toContain('join')
  // The brief board still counts both newcomers but sends only the first of them. The match would
  // fail on a second item, because arrays have to agree in length.
  expect((await app.call('GET /todo/board?brief=1', { token: admin })).data).toMatchObject({
    total: 2,
    groups: [{ count: 2, items: [{ name: '新同事 1', dept: '印刷车间' }] }],
  })

  // The home page sums up the board in a single reminder that leads to it. Whoever has nothing
  // waiting gets no such reminder, rather than one that says zero.
  const waits = async (token: string) =>
    (await app.call('GET /dashboard/cfg', { token })).data!.reminders.filter(({ view }) => view === 'vTodo')
  expect(await waits(manager)).toMatchObject([{ title: '2 项待办', lines: ['加入申请 2 项'] }])
  expect(await waits(staff)).toEqual([])

  // Turning somebody down settles the matter as well: the total falls from 2 to 1 for both who
  // could decide.
  const [first] = (await app.call('GET /company/invite/pending', { token: manager })).data!
  const rejection = { id: first!.id, action: 'reject' }
  await app.call('POST /company/invite/approve', { token: manager, body: rejection })
  expect(await boards()).toEqual([[1, 'join 1 1'], [1, 'join 1 1'], [0]])
})

test('what a colleague has to decide on waits on their board, and on no other, until it is settled', async () => {
  const [boss, worker] = [
    await person(app, 'admin', OTHER_COMPANY),
    await person(app, 'staff', OTHER_COMPANY),
  ]
  const { sku } = await boss.must('POST /mat/save', material({ name: '铜线', unit: '卷', price: 900 }))
  // Nine rolls are booked in first, so that the count below can differ from the stock: 9 in the
  // books, 8 found.
  const booking = { kind: '入库', sku, wh: 'WH-01', qty: 9, loc: 'A-01', rel: '', by: '' }
  await boss.must('POST /wms/doc/book', booking)
  const lines = [{ sku, sys: 9, real: 8 }]
  const { count } = await boss.must('POST /wms/count/submit', { wh: 'WH-01', by: '', lines })
  // 100 at 900 each come to 90000, the amount that is looked for on the board below.
  const order = { supplier_id: '', expect_date: '', wh: 'WH-01', items: [{ sku, qty: 100, price: 900 }] }
  const purchase = await boss.must('POST /pur/order/save', order)
  const punch = await worker.must('POST /att/field/submit', FIELD_PUNCH)
  const card = { date: dayText(), period: '上班卡', reason: '手机没电' }
  const fix = await worker.must('POST /att/fix/submit', card)
  const listed = { content: '底价', ckey: 'all', kind: 'chat', toId: 0 }
  const message = await worker.must('POST /msg/force/request', listed)

  // Keeps only the types that this test creates, because the newcomer left by the first test still
  // waits for an administrator. The items are turned into text so that a number or a reason can be
  // found anywhere in them.
  const todos = async ({ token }: typeof boss) =>
    (await app.call('GET /todo/board', { token }))
      .data!.groups.filter(({ type }) => ['count', 'purchase', 'field', 'fix', 'release'].includes(type))
      .map(({ type, count, items }) => [type, count, JSON.stringify(items)])
  // The order of the groups is part of what is expected.
  expect(await todos(boss)).toEqual([
    ['count', 1, expect.stringContaining(count.no)],
    ['purchase', 1, expect.stringContaining('"amt":90000')],
    ['field', 1, expect.stringContaining(punch.no)],
    ['fix', 1, expect.stringContaining('手机没电')],
    ['release', 1, expect.any(String)],
  ])
  // The worker asked for three of these decisions, but asking puts nothing on one's own board.
  expect(await todos(worker)).toEqual([])
  /** What still asks for something, or tells of a record. */
  const unread = async ({ token }: typeof boss) =>
    (await app.call('GET /notice/list', { token }))
      .data!.list.filter(({ is_read, record }) => !is_read && record)
      .map(({ kind, record }) => `${kind} ${record}`)
  // The notices are a separate list from the board: the count and the punch correction wait there
  // without an unread notice here.
  expect(await unread(boss)).toEqual([`放行 ${message.auditId}`, `外勤 ${punch.no}`, `采购 ${purchase.no}`])

  // The unread lists expected at the end run the other way round, with the latest decision first,
  // so these calls cannot be reordered alone.
  await boss.must('POST /wms/count/approve', { no: count.no })
  await boss.must('POST /pur/order/status', { id: purchase.id, status: 1 })
  await boss.must('POST /att/field/decide', { no: punch.no, ok: true, op: '' })
  await boss.must('POST /att/fix/decide', { no: fix.id, ok: true })
  await boss.must('POST /msg/force/decide', { id: message.auditId, pass: false })
  expect(await todos(boss)).toEqual([])
  // What remains tells whoever asked how it was decided.
  expect([await unread(boss), await unread(worker)]).toEqual([
    [`采购 ${purchase.no}`, `盘点 ${count.no}`],
    ['消息 all', `补卡 ${fix.id}`, `外勤 ${punch.no}`],
  ])
})

test('what somebody has to do or to read waits there too, each with the record that it opens', async () => {
  const [boss, worker] = [
    await person(app, 'admin', OTHER_COMPANY),
    await person(app, 'staff', OTHER_COMPANY),
  ]
  const groups = async ({ token }: typeof boss) => (await app.call('GET /todo/board', { token })).data!.groups
  const items = async (who: typeof boss, type: string) =>
    (await groups(who)).find((group) => group.type === type)?.items

  // The report returns the number under which the repair is then assigned and finished.
  const fault = { id: '旧冲床', by: '', fault: '漏油', level: '中' }
  const { fid } = await boss.must('POST /device/repair/report', fault)
  const assignment = { id: fid, assignee: '—', assigneeId: 3, estH: 1, sku: '', qty: 0 }
  await boss.must('POST /device/repair/assign', assignment)
  const announcement = {
    title: '年底盘点',
    type: '通知',
    body: '—',
    scope: '全员',
    needRead: true,
    top: false,
  }
  const { id } = await boss.must('POST /ann/save', announcement)
  // The whole item is compared, so a field added to it has to be added here too.
  expect(await items(worker, 'mend')).toEqual([{ no: fid, dev: '旧冲床', fault: '漏油' }])
  expect(await items(worker, 'ann')).toMatchObject([{ id, title: '年底盘点' }])
  await worker.must('POST /device/repair/done', { id: fid })
  await worker.must('POST /ann/confirm', { id })
  expect((await groups(worker)).map(({ type }) => type)).not.toEqual(expect.arrayContaining(['mend', 'ann']))
})

test('each kind of to-do reaches a recommended role, but for what administrators decide, selling and the cameras', () => {
  // Turns each recommended role into somebody who holds its permissions. A role that leads counts
  // as a manager, the others as staff, and none is an administrator or an owner.
  const holders = ROLE_TEMPLATES.map(({ p: perms, leads, prices = false }) =>
    holderOf({ role: leads ? 'manager' : 'staff', owner: false, see_price: prices, perms }),
  )
  // Collects the kinds whose right no single role meets. Subsystems without to-dos are passed
  // over.
  const unseen = subsystems
    .flatMap(({ waiting = [] }) => waiting)
    .filter(({ right }) => !holders.some((holder) => mayAll(holder, right)))
  // The list is exact and follows the order of the subsystems. A new kind that no role reaches
  // fails here until a role covers it or its name is added, and so does a listed kind that a role
  // has come to reach.
  expect(unseen.map(({ name }) => name)).toEqual([
    '消息放行',
    '加入申请',
    '盘点审批',
    '采购审批',
    '待发货结算',
    '预算调整',
    '访客未离场',
    '监控告警',
    '客户询价',
    '平台审核',
  ])
})
