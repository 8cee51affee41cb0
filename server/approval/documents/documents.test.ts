/*
 * Runs the approval endpoints, and now and then the functions behind them, against one shared app.
 * A typical test draws a template with its flow, files a document by it, decides with the token of
 * whoever is asked, and reads back what each person may see. The company, its people and its
 * departments are shared by the tests, so what one leaves behind is there for the next. Tests that
 * change employee records put them back, and two that change roles or let somebody go open a
 * company of their own.
 */
import { describe, expect, test, vi } from 'vitest'
import type { ApprovalDocument } from '../../../api/approval/documents/record'
import type { Field, Flow, FlowNode, Template } from '../../../api/approval/model'
import { nodeOf } from '../../../api/approval/flows'
import type { Employee } from '../../../api/org/people'
import { DEMO_PEOPLE } from '../../../api/demo'
import { DAY, dayText, HOUR, timeText } from '../../../api/times'
import { findCaller } from '../../base/caller'
import { refuse } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { addDepartment } from '../../org/departments'
import { saveEmployee } from '../../testing/employees'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { FLOWS, TEMPLATES } from '../forms/lists'
import { standingIn } from './decisions'
import { letHear } from '../../base/hears'
import { fileDocument, onStatus } from './door'

const app = await shareTestApp()
/**
 * The people and the tokens below go together in this order: the boss owns the company and signs
 * in as admin, the chief as manager, the worker as staff. Expectations compare ids of the former
 * with what the latter may do.
 */
const [boss, chief, worker] = [DEMO_PEOPLE[0]!, DEMO_PEOPLE[1]!, DEMO_PEOPLE[2]!]
const [admin, manager, staff] = [
  await app.signIn('admin', OTHER_COMPANY),
  await app.signIn('manager', OTHER_COMPANY),
  await app.signIn('staff', OTHER_COMPANY),
]
const PICTURE = 'data:image/png;base64,AAAA'
const AMOUNT: Field = { l: '金额', t: '金额', req: true }

/**
 * Lets a test call server functions directly, in one database change and with the session that the
 * token stands for. The token must belong to somebody signed in, because the caller is taken as
 * found.
 */
function as<Result>(token: string, work: (change: Acting) => Promise<Result>) {
  return app.database.change(async ({ sql }) =>
    work({ sql, session: (await findCaller(sql, `Bearer ${token}`))! }),
  )
}

/**
 * Counts up over the whole run, so that each drawn template has an id of its own. A search by type
 * then finds just the documents of one test.
 */
let drawn = 0
/** A template with its flow. Answers its id, which is also its name. */
async function draw(nodes: FlowNode[], flow: Partial<Flow> = {}, template: Partial<Template> = {}) {
  const id = `单据${++drawn}号`
  await as(admin, async (change) => {
    // The given parts are spread last and so win over the defaults. A test can thus give a name
    // that differs from the id, and still gets the id back to file by.
    await TEMPLATES.put(change, { id, name: id, order: 0, fields: [AMOUNT], ...template })
    await FLOWS.put(change, { id, type: id, cond: null, limit: 24, readers: [], ccs: [], nodes, ...flow })
  })
  return id
}

const post = (path: string, token: string, body?: object) =>
  app.call(`POST /approval/${path}` as string, { token, body })
const get = async (path: string, token: string) =>
  (await app.call(`GET /approval/${path}` as string, { token })).data

/**
 * A refused filing fails here and not later in the test. What `more` holds replaces whole entries:
 * its `vals` take the place of the amount of 100 and aren't merged with it.
 */
async function file(template: string, token = staff, more: object = {}): Promise<ApprovalDocument> {
  const reply = await post('docs', token, { template, vals: { 金额: '100' }, ...more })
  expect(reply).toMatchObject({ ok: true })
  return reply.data
}

/**
 * Sends the step of the document as the test holds it, which the engine compares as `seen`. A test
 * that wants to act on a newer state must pass the newer document.
 */
const decide = ({ no, step }: ApprovalDocument, token: string, more: object = {}) =>
  post('decide', token, { no, step, ok: true, op: '', ...more })

/**
 * Some notices carry the number in the title and others in the content, so both are searched. The
 * titles keep the order of the list, with the newest first.
 */
async function notices(token: string, no: string) {
  const { list } = (await app.call('GET /notice/list', { token })).data!
  return list.filter(({ title, content }) => (title + content).includes(no)).map(({ title }) => title)
}

describe('filing', () => {
  test('in a new company the owner approves, and the back end stamps the document', async () => {
    const vals = {
      请假类型: '事假',
      开始日期: dayText(),
      结束日期: dayText(3),
      请假天数: '4',
      请假事由: '回家',
      无票报销: '是',
    }
    // The status and the filer's name sent along are false on purpose. The reply must show the
    // real ones, and the answer about a missing invoice mustn't mark a leave request as a claim
    // without one.
    const doc = await file('leave', staff, { vals, st: '已通过', by: '岚峪' })
    expect(doc).toMatchObject({
      type: '请假申请',
      st: '待审批',
      by: '李小满',
      dept: '后道车间',
      noInv: false,
    })
    expect(doc.nodes.map(({ users }) => users[0]!.id)).toEqual([boss.id, boss.id])
    const { groups } = (await app.call('GET /todo/board', { token: admin })).data!
    // The group must hold exactly this one item. A test placed before this one that leaves a
    // document waiting for the owner would break it.
    expect(groups).toContainEqual(
      expect.objectContaining({ type: 'appr', items: [expect.objectContaining({ no: doc.no })] }),
    )
    // This token belongs to another company. The number may mean something else there, so the
    // check rules out this leave request and not every answer.
    expect(await get(`doc?no=${doc.no}`, app.staff)).not.toMatchObject({ type: '请假申请' })
  })

  test('why somebody is away is read by who decides and who keeps their records, not by all who see the papers', async () => {
    const vals = {
      请假类型: '病假',
      开始日期: dayText(9),
      结束日期: dayText(9),
      请假天数: '1',
      请假事由: '复查',
    }
    const { no } = await file('leave', staff, { vals })
    // What the manager should see: the same values without the reason. The rest of the leave, its
    // type included, stays readable to them.
    const { 请假事由: _, ...when } = vals
    for (const [token, seen] of [
      [admin, vals],
      [staff, vals],
      [manager, when],
    ] as const) {
      expect((await get(`doc?no=${no}`, token)).vals).toEqual(seen)
      const scope = token === staff ? 'submit' : 'all'
      const { list } = await get(`docs?scope=${scope}&search=${no}`, token)
      // The list of documents leaves the reason out even for those who read it in the document
      // itself.
      expect(list[0].vals).not.toHaveProperty('请假事由')
      const rows = (await app.call(`GET /lists/window?list=leaves&key=${no}`, { token })).data!.rows
      expect(rows).toEqual([
        expect.objectContaining({ type: '病假', ...(token !== manager && { reason: '复查' }) }),
      ])
      // objectContaining passes over additional keys, so the expectation above would also hold if
      // the reason were there. Its absence needs a check of its own.
      if (token === manager) expect(rows[0]).not.toHaveProperty('reason')
    }
  })

  test.each([
    [{ vals: { 金额: ' ' } }, '请填写必填项：金额'],
    [{ vals: { 金额: '60,000' } }, '金额请填数字'],
    [{ files: [{ field: '合同', url: '/api/files/guessed' }] }, '没有上传成功'],
    [{ template: 'gone' }, '模板不存在'],
    [{ vals: { 金额: '1', 类别: '设备。' } }, '没有选项「设备。」'],
    [{ vals: { 金额: '1', 用途: '自用、转卖' } }, '没有选项'],
    [{ vals: { 金额: '1', 承担部门: '无此部门' } }, '部门「无此部门」不存在'],
    [{ vals: { 金额: '1', 数量: '六万' } }, '数量请填数字'],
    [{ picks: [{ node: 0, users: [worker.id] }] }, '不能选自己'],
  ])('refuses %o', async (body, reason) => {
    const may = (l: string, t: Field['t'], opt = ''): Field => ({ l, t, opt, req: false })
    const fields = [
      AMOUNT,
      may('合同', '附件'),
      may('类别', '下拉', '纸张/设备'),
      may('用途', '多选', '自用/出租'),
      may('承担部门', '部门'),
      may('数量', '单行文本'),
    ]
    // The condition compares 数量 with a number. That is why 六万 is refused, although the field is an
    // optional single line of text. The node is also one whose approver the filer picks, which the
    // last case of the table needs.
    const node = nodeOf('审批', boss, { atype: 'pick', conds: [{ field: '数量', op: '>', val: 9 }] })
    const template = await draw([node], {}, { fields })
    // The body is spread last, so a case can replace the template or the values as a whole. A case
    // that gives no values keeps a valid amount and fails for its own reason alone.
    expect((await post('docs', staff, { template, vals: { 金额: '1' }, ...body })).msg).toContain(reason)
  })

  test('people are found by their type, and the owner stands in for one without an account', async () => {
    // Two levels: the chief heads the upper department, and the worker, who files below, heads the
    // lower one. Both departments remain in the shared company after this test.
    await as(admin, async ({ sql }) => {
      const dept = { posts: [], parent: 0 }
      const parent = await addDepartment(sql, OTHER_COMPANY, { ...dept, name: '生产部', heads: [chief] })
      await addDepartment(sql, OTHER_COMPANY, { ...dept, parent, name: '后道车间', heads: [worker] })
    })
    // Expected in turn: the head above the filer's own department, then the owner because no
    // further head exists, the filer themselves, the picked chief, and the owner for the second
    // pick, which nobody made. The accountant added below has id 0, so the owner stands in there
    // too.
    const types = ['deptHead', 'deptHead2', 'self', 'pick', 'pick'] as const
    const nodes = types.map((atype) => nodeOf(atype, boss, { atype, users: [], emptyAction: 'auto' }))
    const template = await draw([
      ...nodes,
      nodeOf('会计', { id: 0, name: '郑文静' }, { emptyAction: 'auto' }),
    ])
    const doc = await file(template, staff, { picks: [{ node: 3, users: [chief.id] }] })
    // The filer heads their own department, and doesn't decide there.
    expect(doc.nodes.map(({ users }) => users[0]?.name)).toEqual([
      '陈国梁',
      '岚峪',
      '李小满',
      '陈国梁',
      '岚峪',
      '岚峪',
    ])
  })
})

test('flows go by the employee record, and a head or a post without an account isn’t an empty node', async () => {
  await app.call('POST /hr/emp/enrol', { token: admin, body: {} })
  // Kept to put the record back at the end. Enrolling has to come first, since it is what gives
  // the members their employee records.
  const before = (await app.call('GET /hr/emps', { token: admin })).data!.find(
    ({ userId }) => userId === worker.id,
  )
  // The record now names another department and post than the member had. The condition node can
  // only open, and the template can only be used, if both are read from the record.
  const record = { ...before, dept: '外协部', pos: '跟单员' }
  // This person heads the department and holds the post but has no account. The owner must be
  // asked in their place, even though both nodes are set to 'auto' for when they are empty.
  const head = { no: 'E2', name: '没有账号', dept: '外协部', pos: '外协主管', isHead: true }
  for (const each of [record, head]) await saveEmployee(app, admin, each as Employee)
  const conds = [
    { field: '发起人部门', op: '=' as const, val: '外协部' },
    { field: '发起人职务', op: '=' as const, val: '跟单员' },
  ]
  const template = await draw(
    [
      nodeOf('条件', chief, { conds }),
      nodeOf('主管', chief, { atype: 'deptHead', emptyAction: 'auto' }),
      nodeOf('角色', chief, { atype: 'role', posts: ['外协主管'], emptyAction: 'auto' }),
    ],
    {},
    { filers: { users: [], depts: [], positions: ['跟单员'] } },
  )
  const doc = await file(template)
  // The records are put back before anything is checked, so a failed expectation doesn't leave
  // them changed for the following tests.
  await saveEmployee(app, admin, before!)
  await as(admin, ({ sql }) => sql`delete from employees where company = ${OTHER_COMPANY}`)
  expect(doc.nodes).toMatchObject([
    { state: 'open' },
    { users: [{ id: boss.id }] },
    { users: [{ id: boss.id }] },
  ])
})

test('a role asks the holders of its posts, a connector the owner, and a bare name never the filer', async () => {
  await as(
    admin,
    ({ sql }) =>
      sql`update members set pos = '生产主管' where company = ${OTHER_COMPANY} and user_id = ${chief.id}`,
  )
  // The connector names the chief, yet the owner is asked. The last node has the filer's name
  // without an id. Taking the name at its word would let the worker decide on their own paper, so
  // that goes to the owner as well.
  const template = await draw([
    nodeOf('角色', boss, { atype: 'role', posts: ['生产主管'], emptyAction: 'auto' }),
    nodeOf('连接器', chief, { atype: 'connector', emptyAction: 'auto' }),
    nodeOf('同名', { id: 0, name: worker.name }),
  ])
  expect((await file(template)).nodes.map(({ users }) => users.map(({ id }) => id))).toEqual([
    [chief.id],
    [boss.id],
    [boss.id],
  ])
})

test('a customer, a supplier and a post stay meant when they are renamed', async () => {
  const add = async (kind: string, name: string) =>
    (
      await app.call('POST /archive/add' as string, {
        token: admin,
        body: { kind, name, contact: '张', tel: '13800000000', addr: '', tag: '' },
      })
    ).data
  const party = await add('supplier', '顺达纸业')
  const dept = (
    await app.call('POST /dept/save' as string, { token: admin, body: { name: '品控部' } })
  ).data.find(({ name }: { name: string }) => name === '品控部').id
  // Without an old name this adds the post; with one it renames it.
  const rename = (old: string | undefined, name: string) =>
    app.call('POST /dept/post', { token: admin, body: { dept, old, name } })
  await rename(undefined, '检验员')
  await app.call('POST /hr/emp/enrol', { token: admin, body: {} })
  const records = (await app.call('GET /hr/emps', { token: admin })).data!.filter(
    ({ userId }) => userId === worker.id || userId === chief.id,
  )
  // The worker and the chief both hold the post. As the worker files, the chief is the one left to
  // ask at the node for that post.
  for (const record of records) await saveEmployee(app, admin, { ...record, dept: '品控部', pos: '检验员' })

  const field: Field = { l: '供应商', t: '供应商', req: true }
  const conds = [{ field: '供应商', op: '=' as const, val: '顺达纸业' }]
  const template = await draw(
    [],
    {},
    { fields: [field], filers: { users: [], depts: [], positions: ['检验员'] } },
  )
  const nodes = [nodeOf('核价', chief, { conds }), nodeOf('检验', boss, { atype: 'role', posts: ['检验员'] })]
  const flow = { nodes, readers: [], ccs: [], limit: 24 }
  const was = { nodes: [], readers: [], ccs: [], limit: 24 }
  // The nodes go through the endpoint that people save flows with, and not straight into the store
  // as `draw` does it. It takes the state before the change along with the new one.
  expect(await post('flow/save', admin, { type: template, was, now: flow })).toMatchObject({ ok: true })

  const asked = async (name: string) => {
    // The document says by id which supplier is meant. The text beside it, with contact and
    // telephone, is merely what was shown when it was chosen.
    const means = { 供应商: { id: 0, party: party.id } }
    const doc = await file(template, staff, { vals: { 供应商: `${name}（张 13800000000）` }, means })
    return doc.nodes.map(({ state, users }) => [state, users[0]!.id])
  }
  // The first node is open because its condition holds. The second has no condition, and therefore
  // no state.
  const wanted = [
    ['open', chief.id],
    [undefined, chief.id],
  ]
  expect(await asked('顺达纸业')).toEqual(wanted)
  await rename('检验员', '质量工程师')
  await app.call('POST /archive/save' as string, {
    token: admin,
    body: { id: party.id, was: { name: '顺达纸业' }, now: { name: '顺达集团' } },
  })
  // A different supplier now bears the old name. Both filings below still carry the id of the
  // renamed one, so the condition must hold for the new name and for the old one alike.
  await add('supplier', '顺达纸业')
  expect([await asked('顺达集团'), await asked('顺达纸业')]).toEqual([wanted, wanted])
  for (const record of records) await saveEmployee(app, admin, record)
  await as(admin, ({ sql }) => sql`delete from employees where company = ${OTHER_COMPANY}`)
})

test('a rejected document isn’t filed again past a condition on a field that it lacks', async () => {
  const id = await draw([nodeOf('审批', boss)])
  const doc = await file(id)
  await decide(doc, admin, { ok: false, op: '不行' })
  // Between the rejection and the second filing the template exchanges its field, and the flow
  // gets a condition on the new one. The old values have no 总价, so filing again must stop at the
  // required field and not slip past the condition.
  await as(admin, async (change) => {
    const nodes = [nodeOf('审批', boss, { conds: [{ field: '总价', op: '>', val: 1 }] })]
    await TEMPLATES.put(change, { id, name: id, order: 0, fields: [{ ...AMOUNT, l: '总价' }] })
    await FLOWS.put(change, { ...(await FLOWS.get(change, id))!, nodes })
  })
  expect((await post('resubmit', staff, doc)).msg).toContain('请填写必填项：总价')
})

describe('hidden fields stay hidden', () => {
  const seen = async ({ no }: ApprovalDocument) => (await get(`doc?no=${no}`, staff)).vals

  test.each([
    ['transfer', '岚峪'],
    ['signer', '李小满'],
  ])('after a %s to %s', async (path, name) => {
    // The manager files, so the worker takes part as an approver and nothing else. The amount is
    // the template's one field, which makes an empty object the sign that it stays hidden.
    const doc = await file(await draw([nodeOf('核对', worker, { hidden: ['金额'] })]), manager)
    expect((await post(path, staff, { no: doc.no, name })).data.vals).toEqual({})
    // The worker added themselves as signer. Deciding once moves past the node that hides the
    // amount, and the amount must not show up afterwards.
    if (path === 'signer') await decide(doc, staff)
    expect(await seen(doc)).toEqual({})
  })

  test('from whom the approver mentions, at a node that may not view, and behind a skipped node', async () => {
    const blind = { perms: { view: false } }
    const mentioned = await file(await draw([nodeOf('核对', boss, blind)]), manager)
    await decide(mentioned, admin, { op: '@李小满' })
    // The amount filed is 100, and 100 > 999 is false, so this node is skipped. It hides nothing,
    // but as the worker never had their turn there, it mustn't open what the following node keeps
    // from them.
    const skipped = nodeOf('大额', worker, { conds: [{ field: '金额', op: '>', val: 999 }] })
    const behind = await file(await draw([skipped, nodeOf('核对', worker, blind)]), manager)
    expect([await seen(mentioned), await seen(behind)]).toEqual([{}, {}])
  })
})

describe('deciding', () => {
  test('nobody is asked about their own paper, unless the node says so or they own the company', async () => {
    // When the worker files, the owner replaces them where they stand alone, and the chief remains
    // where two could decide. Paying goes to the owner too. Only the node of type 'self' keeps the
    // filer. When the owner files, the people stay as they are drawn.
    const either = nodeOf('会签', worker, { mode: '多人或签', users: [worker, chief] })
    const nodes = [nodeOf('审批', worker), either, nodeOf('确认', boss, { atype: 'self', users: [] })]
    const template = await draw([...nodes, nodeOf('打款', worker, { pays: true })])
    const asked = async (token: string) =>
      (await file(template, token)).nodes.map(({ users }) => users.map(({ id }) => id))
    expect(await asked(staff)).toEqual([[boss.id], [chief.id], [worker.id], [boss.id]])
    expect(await asked(admin)).toEqual([[worker.id], [worker.id, chief.id], [boss.id], [worker.id]])
  })

  test('the owner takes a paper over from somebody who is ill', async () => {
    const doc = await file(await draw([nodeOf('审批', worker)]), manager)
    const away = { no: doc.no, id: worker.id }
    expect((await post('take-over', manager, away)).status).toBe(403)
    // The owner can see the document before taking it over, but it isn't their turn.
    expect((await get(`docs?scope=all&search=${doc.no}`, admin)).list).toMatchObject([{ myTurn: false }])
    const taken = await post('take-over', admin, away)
    // Taking over hands the owner the turn but doesn't decide. That still takes a decision, made
    // here on the document that the reply brought.
    expect((await decide(taken.data, admin)).data.st).toBe('已通过')
    // Who was asked reads there what has become of it.
    expect(await notices(staff, doc.no)).toEqual([expect.stringContaining('接手')])
    expect((await get(`doc?no=${doc.no}`, staff)).log[0].op).toContain('李小满 暂时无法处理')
    expect((await post('take-over', admin, away)).msg).toBe('该单据已不在等待此人审批')
  })

  test('of two approvers who act at once, one is told', async () => {
    const doc = await file(await draw([nodeOf('审批', boss, { mode: '多人或签', users: [boss, chief] })]))
    // Both send the same step, and either may come first. The checks therefore don't say who wins,
    // just that one succeeds, that the other is told who was faster, and that the log has a single
    // entry.
    const replies = await Promise.all([decide(doc, admin), decide(doc, manager, { ok: false, op: '不行' })])
    expect(replies.filter(({ ok }) => ok)).toHaveLength(1)
    expect(replies.find(({ ok }) => !ok)!.msg).toMatch(/该单据已由 .+ (通过|驳回)/)
    expect((await get(`doc?no=${doc.no}`, staff)).log).toHaveLength(1)
  })

  test('a worker sees a document only by taking part, and not its hidden fields', async () => {
    const doc = await file(
      await draw([nodeOf('审批', boss), nodeOf('核对', worker, { hidden: ['金额'] })]),
      manager,
    )
    // Before their node is reached, the worker is told that the document doesn't exist, and not
    // that it isn't their turn.
    expect(await decide(doc, staff)).toMatchObject({ ok: false, msg: '单据不存在' })
    // The name is followed directly by more text and must be recognised all the same. The mention
    // comes together with the worker's turn, and the hidden amount stays out of both the document
    // and the list.
    await decide(doc, admin, { op: '请@李小满核对' })
    expect((await get(`doc?no=${doc.no}`, staff)).vals).toEqual({})
    expect((await get(`docs?scope=todo&search=${doc.no}`, staff)).list[0].vals).toEqual({})
    expect(await notices(staff, doc.no)).toEqual([expect.stringContaining('@了你')])
  })

  test('a person whom an approver puts in place of another is meant from then on', async () => {
    const fields: Field[] = [{ l: '经办人', t: '人员', req: true }]
    const conds = [{ field: '经办人', op: '=' as const, val: chief.name, people: [chief] }]
    // The second node applies if the chief is meant. Were the worker still meant after the first
    // approver's change, the condition would fail and the document would pass at once, instead of
    // waiting at node 1.
    const nodes = [nodeOf('核对', chief, { editable: ['经办人'] }), nodeOf('批准', boss, { conds })]
    const template = await draw(nodes, {}, { fields })
    const filed = () => file(template, staff, { vals: { 经办人: worker.name } })
    const change = { vals: { 经办人: chief.name } }
    expect((await decide(await filed(), manager, change)).data).toMatchObject({ st: '待审批', cur: 1 })
    // A change made while rejecting is kept as well, and the document filed again takes it over.
    const { data: rejected } = await decide(await filed(), manager, { ...change, ok: false, op: '不是他' })
    expect((await post('resubmit', staff, { no: rejected.no })).data).toMatchObject(change)
  })

  test('a transfer, a signer and named approvers change this document alone', async () => {
    const template = await draw([
      nodeOf('一级', boss, { pickNext: true, nextScope: 'role_admin' }),
      nodeOf('二级', boss),
    ])
    const [doc, other] = [await file(template), await file(template)]
    // A part of a name isn't enough; the colleague's full name is asked for.
    expect((await post('transfer', admin, { no: doc.no, name: '陈' })).ok).toBe(false)
    // Who has filed it would let their own paper pass.
    expect((await post('signer', admin, { no: doc.no, name: '李小满' })).ok).toBe(false)
    // The owner adds themselves as signer and then gives the current turn to the chief. That makes
    // three nodes: the chief's, the added one with the owner, and the second level. The choice of
    // the next approver passes over the added signer and changes the second level.
    await post('signer', admin, { no: doc.no, name: '岚峪' })
    await post('transfer', admin, { no: doc.no, name: '陈国梁' })
    expect((await decide(doc, manager, { next: [worker.id] })).msg).toContain('不在可选范围内')
    const { data } = await decide(doc, manager, { next: [chief.id] })
    expect(data.nodes.map(({ users }: FlowNode) => users[0]!.name)).toEqual(['陈国梁', '岚峪', '陈国梁'])
    expect(await notices(manager, doc.no)).toEqual([`📌 您被指定为「${template}」下一级审批人`])
    // The other document was filed by the same template, and its nodes are unchanged: all this
    // happened to the document and not to the flow.
    expect((await get(`doc?no=${other.no}`, staff)).nodes).toEqual(other.nodes)
  })

  test('a rejected claim takes its invoice along once, and is paid only with a proof', async () => {
    const vals = {
      报销类型: '差旅费',
      费用发生日期: dayText(),
      费用明细: '打车 ¥80',
      报销金额: '80',
      收款方式: '现金',
    }
    const invoice = { no: '1234 5678', amt: 80, date: dayText(), imgs: [PICTURE] }
    const rejected = await file('claim', staff, { vals, invoice })
    await decide(rejected, admin, { ok: false, op: '补充说明' })
    const { msgs } = (await app.call('GET /corp/msgs?ckey=dm:1-3', { token: staff })).data!
    expect(msgs.at(-1)!.content).toBe(
      `【审批驳回】${rejected.no} 费用报销\n驳回人：岚峪\n原因：补充说明\n请修改后重新提交`,
    )

    // The owner may read the rejected claim, but filing it again is up to whoever filed it.
    expect((await post('resubmit', admin, rejected)).ok).toBe(false)
    // A rejected document isn't reopened. A new one takes its place, with the invoice, an empty
    // log and a reference to the old one.
    let doc = (await post('resubmit', staff, rejected)).data
    expect(doc).toMatchObject({ resubmitOf: rejected.no, invoice: rejected.invoice, log: [] })
    // The second attempt is refused with the number of the new document, so one invoice can't end
    // up in two claims.
    expect((await post('resubmit', staff, rejected)).msg).toContain(doc.no)

    // The owner only stands in for everybody else, and agrees once.
    doc = (await decide(doc, admin)).data
    expect(doc).toMatchObject({ nodes: { [doc.cur]: { name: '财务打款' } }, log: [{}, { kind: 'auto' }] })
    const docs = [doc, rejected].map(({ no, step }) => ({ no, step }))
    // The first document waits at the paying node, which a batch can't pass without a proof, so it
    // counts as a payout. The rejected one waits for nobody and is skipped.
    expect((await post('batch', admin, { docs, ok: true, op: '批量通过' })).data).toEqual({
      done: 0,
      payouts: 1,
      skipped: 1,
    })
    // The amount paid needn't be the amount claimed, which was 80. It is rounded to two places:
    // 12.346 becomes 12.35.
    const proof = { amt: 12.346, date: dayText(), way: '现金', serial: '', imgs: [PICTURE] }
    expect((await decide(doc, admin, { proof })).data).toMatchObject({
      st: '已通过',
      paidBy: '岚峪',
      payProof: { amt: 12.35 },
    })
    // This decision both approves and pays, and the filer gets one notice that tells both.
    expect(await notices(staff, doc.no)).toEqual(['✅ 费用报销已通过，已打款 ¥12.35'])
  })

  test('a rejected claim without an invoice is filed again once', async () => {
    const vals = {
      报销类型: '其他',
      费用发生日期: dayText(),
      费用明细: '打车',
      报销金额: '8',
      收款方式: '现金',
    }
    const rejected = await file('claim', staff, { vals, noInvoice: { reason: '遗失', amt: 8, memo: '打车' } })
    await decide(rejected, admin, { ok: false, op: '补充说明' })
    const again = (await post('resubmit', staff, rejected)).data
    // Each rejected document can be followed by one new document. The new one, once rejected, may
    // be followed by another, and stays marked as having no invoice without the reason being given
    // anew.
    expect((await post('resubmit', staff, rejected)).msg).toContain(`已由 ${again.no} 重新提交`)
    await decide(again, admin, { ok: false, op: '还不清楚' })
    expect(await post('resubmit', staff, again)).toMatchObject({ ok: true, data: { noInv: true } })
  })

  test('the owner gets the turn of somebody who has left', async () => {
    const { no } = await file(await draw([nodeOf('审批', chief)]))
    // The job takes a member whose status isn't 1 as gone. The chief is disabled just for its run
    // and restored right after, for the sake of later tests. The turn stays with the owner
    // nevertheless.
    await app.database.change(async (change) => {
      const set = (status: number) =>
        change.sql`update members set status = ${status} where company = ${OTHER_COMPANY} and user_id = ${chief.id}`
      await set(0)
      await standingIn.run(change, Date.now(), app.database)
      await set(1)
    })
    expect((await decide(await get(`doc?no=${no}`, admin), admin)).data.st).toBe('已通过')
  })
})

test('a subsystem files by a renamed template, hears of every status, and can undo a step', async () => {
  const heard: string[] = []
  // Refusing in here stands for a subsystem that can't go along with a decision. The status is
  // recorded just when it doesn't refuse.
  const own = onStatus('test', async (_, { st, log }) =>
    log.at(-1)!.op === '余额不足' ? refuse('余额不足') : heard.push(st),
  )
  letHear([{ documents: [own] }])
  const template = await draw([nodeOf('审批', chief)], { type: '改名之后' }, { name: '改名之后' })
  // The document is filed by the template's id while `type` still has another name. The notices
  // checked below show that the template's present name wins.
  const { no } = await as(staff, (change) =>
    fileDocument(change, { source: 'test', no: 'L-7', template, type: '请假', vals: {} }),
  )
  await post('withdraw', staff, { no })
  const doc = (await post('resubmit', staff, { no })).data
  expect(await decide(doc, manager, { op: '余额不足' })).toMatchObject({ ok: false })
  // The same step is accepted again, so the refused decision left no trace in the document.
  await decide(doc, manager)
  // Filing isn't among the statuses heard, and neither is the decision that was refused.
  expect(heard).toEqual(['已撤回', '待审批', '已通过'])
  expect(await notices(manager, no)).toEqual(['🔁 改名之后 重新提交待审批', '↩ 李小满 撤回了《改名之后》'])

  // No flow exists for this type, so the owner is asked and the document doesn't pass by itself.
  const withoutFlow = await as(staff, (change) =>
    fileDocument(change, { source: 'test', type: '没有流程', vals: {} }),
  )
  expect(withoutFlow).toMatchObject({ st: '待审批', nodes: [{ users: [{ id: boss.id }] }] })
})

test('whoever lets an approver go has what waited for them at once', async () => {
  // A company of its own, because the test changes the flow for leave and lets the chief go. These
  // `post` and `get` hide the ones above and take whole paths.
  const { post, get } = await openCompany(app, 494)
  await post('/hr/emp/enrol')
  const { no: emp } = (await get('/hr/emps')).find(({ userId }: Employee) => userId === chief.id)
  // Saving a flow takes the nodes as they were, so they are read first.
  const { nodes: was } = (await get('/lists?flows=')).flows.rows.find(
    ([, flow]: [string, Flow]) => flow.type === '请假',
  )[1]
  await post('/approval/flow/save', {
    type: '请假',
    was: { nodes: was },
    now: { nodes: [nodeOf('主管', chief)] },
  })
  const leave = { type: '事假', from: dayText(1), to: dayText(1), reason: '' }
  const { no } = await post('/hr/leave/submit', leave, 'staff')
  expect((await get('/approval/inbox')).pending).toBe(0)
  await post('/hr/emp/state', { no: emp, st: '离职', account: false })
  // The turn has to move with the change of state itself, through standInForLeaver, and not wait
  // for the next run of the standingIn job.
  expect((await get('/approval/inbox')).pending).toBe(1)
  expect((await post('/approval/decide', { no, step: 1, ok: true, op: '' })).st).toBe('已通过')
})

test('a document under way follows its department into the one that takes its name', async () => {
  const department = async (name: string) => {
    await app.call('POST /dept/save', { token: admin, body: { name } })
    return (await app.call('GET /dept/list', { token: admin })).data!.find((each) => each.name === name)!.id
  }
  // The first department is deleted while a document of it is open, and the second then takes over
  // its name. The open document must get the second one's id, while the one filed without a
  // department given keeps its own.
  const [gone, id] = [await department('装订组'), await department('装帧组')]
  const filed = { source: 'bound', type: '装订', vals: {} }
  const { no } = await as(staff, (change) => fileDocument(change, { ...filed, deptId: gone }))
  const other = await as(staff, (change) => fileDocument(change, filed))
  await app.call('POST /dept/del', { token: admin, body: { id: gone } })
  const renamed = { id, was: { name: '装帧组' }, now: { name: '装订组' } }
  expect(await app.call('POST /dept/save', { token: admin, body: renamed })).toMatchObject({ ok: true })
  expect(await get(`doc?no=${no}`, admin)).toMatchObject({ deptId: id })
  expect(await get(`doc?no=${other.no}`, admin)).toMatchObject({ deptId: other.deptId })
})

test('a subsystem’s request that lacks the value of a condition goes to that node’s people', async () => {
  // The condition asks for 天数, but the request has just 请假天数. A similar label doesn't count as the
  // value, and a missing value must not skip the node: it opens for the chief.
  const type = await draw([nodeOf('总经理', chief, { conds: [{ field: '天数', op: '>', val: 3 }] })])
  const doc = await as(staff, (change) =>
    fileDocument(change, { source: 'other', type, vals: { 请假天数: '9' } }),
  )
  expect(doc).toMatchObject({ st: '待审批', nodes: [{ state: 'open' }] })
  await decide(doc, manager)
})

test('readers are told, reminded once a day, and confirm only for themselves', async () => {
  const doc = await file(await draw([nodeOf('审批', boss)], { readers: [worker] }), manager)
  // What was read before the approval isn't what was approved.
  expect((await post('read', staff, doc)).ok).toBe(true)
  await decide(doc, admin)
  const reminded = async () => (await post('read/remind', admin)).data.count
  const before = await get('inbox', staff)
  expect(before.mine[0]).toMatchObject({ no: doc.no, isRead: false })
  expect(await reminded()).toBe(0)
  // The clock is set to a fixed time 25 hours ahead. That is more than the day after which readers
  // are reminded, and as it stands still there, the second reminder falls on the same day and
  // counts 0.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DAY + HOUR)
  expect([(await get('centre', admin)).remind, await reminded(), await reminded()]).toEqual([true, 1, 0])
  later.mockRestore()
  expect(await notices(staff, doc.no)).toEqual([
    expect.stringContaining('传阅超时提醒'),
    expect.stringContaining('请您确认已阅'),
  ])

  expect((await post('read', manager, doc)).ok).toBe(false)
  const unread = async () => (await app.call('GET /notice/list', { token: staff })).data!.unread
  const unreadBefore = await unread()
  await post('read', staff, doc)
  // The badge counts the document once, with or without the reminder. The unread notices go down
  // by two, for the request to confirm and the reminder.
  expect((await get('inbox', staff)).badge).toBe(before.badge - 1)
  expect(await unread()).toBe(unreadBefore - 2)
  expect((await post('read/urge', manager, doc)).msg).toBe('传阅人均已确认已阅，无需催办')
})

test('the centre filters, sorts, counts and pages, and the feed counts what it lists', async () => {
  const type = await draw([nodeOf('审批', chief)], { ccs: [worker] })
  const numbers: string[] = []
  await as(staff, async (change) => {
    // 53 documents are three more than a page of 50. With a limit of 24 hours, number 1, filed 30
    // hours ago, is overdue; number 2, at 20 hours, has waited long but isn't; the others are an
    // hour old.
    for (let made = 0; made < 53; made++) {
      const filed = timeText(Date.now() - (made === 1 ? 30 : made === 2 ? 20 : 1) * HOUR)
      numbers.push((await fileDocument(change, { type, vals: { 事由: `第${made}笔` } }, filed)).no)
    }
  })
  const found = async (query: string, token = manager) => await get(`docs?type=${type}&${query}`, token)
  const firstTwo = async (sort: string) =>
    (await found(`sort=${sort}`)).list.slice(0, 2).map(({ no }: ApprovalDocument) => numbers.indexOf(no))
  // Overdue first gives 1 and then the newest, 52. By waiting time 2 follows 1, and by newest the
  // last two filed lead.
  expect([await firstTwo('超时优先'), await firstTwo('等待时长'), await firstTwo('最新')]).toEqual([
    [1, 52],
    [1, 2],
    [52, 51],
  ])
  expect(await found('')).toMatchObject({ count: 53, more: true, list: { length: 50 } })
  expect(await found('most=500')).toMatchObject({ count: 53, more: false, list: { length: 53 } })
  expect((await found(`search=${numbers[7]!.toLowerCase()}`)).count).toBe(1)
  // The query holds an encoded percent sign. It is searched for as a character, since as a
  // wildcard it would find all 53.
  expect((await found('search=%25')).count).toBe(0)
  // The text includes the characters around the digit, so 第17笔 isn't found along with 第7笔.
  expect((await found('scope=submit&text=第7笔', staff)).count).toBe(1)

  const docs = numbers.slice(0, 2).map((no) => ({ no, step: 0 }))
  await post('batch', manager, { docs, ok: false, op: '@李小满 重复' })
  // Two of the 53 were rejected, which leaves 51 waiting.
  expect((await found('scope=submit', staff)).byStatus).toEqual({ 待审批: 51, 已驳回: 2 })
  expect((await found('scope=done')).count).toBe(2)
  expect((await get('feed', staff)).more).toBe(true)
  const { items, count, more } = await get('feed?most=5000', staff)
  // Once everything fits, the count must equal the number of items, and no more may be announced.
  expect([items.length, more]).toEqual([count, false])
})

test('a 中层 to whom nobody gave expenses or reports reads no colleague’s claims, but all other papers', async () => {
  const { inside, post, get } = await openCompany(app, 493)
  const spent = {
    报销类型: '其他',
    费用明细: '打车',
    费用发生日期: dayText(),
    报销金额: '8',
    收款方式: '现金',
  }
  const noInvoice = { reason: '遗失', amt: 8, memo: '打车' }
  const claim = await post('/approval/docs', { template: 'claim', vals: spent, noInvoice }, 'staff')
  const extra = { 加班日期: dayText(), 加班时长: '2', 加班事由: '赶货' }
  const other = await post('/approval/docs', { template: 'overtime', vals: extra }, 'staff')
  const seen = async () =>
    (await get('/approval/docs?scope=all', 'manager')).list.map(({ no }: { no: string }) => no)
  // Without a role of their own the manager reads both papers. This shows that the claim is lost
  // later because of the role and not for some other reason.
  expect(await seen()).toEqual([other.no, claim.no])
  await inside(async ({ sql }) => {
    // The role may edit approvals but has neither expenses nor reports among its rights. The claim
    // then disappears from the list and can't be read by its number either.
    await sql`insert into roles (company, id, name, note, perms) values (493, 1, '车间主任', '', '["mes.edit","appr.edit"]')`
    await sql`update members set role_id = 1 where company = 493 and user_id = 2`
  })
  expect(await seen()).toEqual([other.no])
  expect(await get(`/approval/doc?no=${claim.no}`, 'manager')).toBeUndefined()
})
