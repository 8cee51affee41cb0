/*
 * Runs the contract requests against one test app, from adding and renewing contracts through
 * their nodes and reminders to the review of contract texts. The tests share that app and its
 * data, so they use their own contract numbers and compare counts with those taken beforehand.
 * Order matters among the reviews: the first two need that no approval flow has been set, and the
 * later ones set their own. Most requests go out as manager or staff, to show what each may see or
 * do.
 */
import { expect, test } from 'vitest'
import type { Vendor } from '../../../api/warehouse/vendors'
import { dayText } from '../../../api/times'
import type { TodoItems } from '../../../api/workbench/todos'
import { shareTestApp } from '../../testing/app'

const app = await shareTestApp()
const { admin, manager, staff } = app
const send = <Key extends string>(key: Key, token: string, body?: unknown) => app.call(key, { token, body })

// The worker is on the team of C-003 and C-004 only.
const TERMS = {
  party: 'C-003',
  no: 'T-1',
  name: '供货',
  amount: 100,
  from: dayText(),
  to: dayText(),
  sign: '',
  term: '',
}
/**
 * Adds a contract to C-003 as the manager unless told otherwise; the given fields replace those in
 * TERMS.
 */
const add = (fields: object, token = manager) => send('POST /contract/add', token, { ...TERMS, ...fields })
/**
 * Reads as the administrator, so a test can look at a contract whoever added it.
 */
const contractOf = async (party: string, no: string) =>
  (await send(`GET /contract/detail?party=${party}&no=${no}`, admin)).data!.contract
const waitingFor = async (token: string, type: string) =>
  (await send('GET /todo/board', token)).data!.groups.find((group) => group.type === type)
/**
 * A group that isn't on the board counts as 0.
 */
const reviewsFor = async (token: string) => (await waitingFor(token, 'review'))?.count ?? 0
/** What contracts ask of somebody: the number, and the step if it is one. */
const contractsFor = async (token: string) =>
  ((await waitingFor(token, 'contract'))?.items ?? []).map((item) => {
    const { no, step } = item as TodoItems['contract']
    return [no, step].filter(Boolean).join(' ')
  })
/**
 * The day is counted from today, so -5 is a node five days late. The owner is given by name, and
 * an empty one names nobody.
 */
const addNode = (contract: number, name: string, days: number, token = manager, owner = '') =>
  send('POST /ctr/node/save', token, {
    contract,
    kind: 'pay',
    name,
    dueDate: dayText(days),
    amount: 0,
    owner,
  })

// The first two cases are wrong in two ways each, which fixes the order of the checks: number
// before name, and name before amount. 2026-02-30 has the right form but is no real day.
test.each([
  [{ no: ' ', name: '' }, '请填写合同编号'],
  [{ name: '', amount: 0 }, '请填写合同名称'],
  [{ amount: -5 }, '合同金额需大于 0'],
  [{ to: '2026-02-30' }, '请填写生效与到期日期'],
  [{ to: dayText(-1) }, '到期日期不能早于生效日期'],
])('a contract with %o is refused', async (fields, msg) => {
  expect((await add(fields)).msg).toBe(msg)
})

test('two forms that were offered the same number get two numbers', async () => {
  const { no } = (await send('GET /contract/proposal?party=C-001', manager)).data!
  const first = await add({ party: 'C-001', no, proposed: true })
  const second = await add({ party: 'C-002', no, proposed: true })
  // The first form keeps the offered number; the second, for another customer, is accepted too but
  // under a different one.
  expect([first.data!.no === no, second.ok, second.data!.no === no]).toEqual([true, true, false])
  // Without `proposed` the number counts as typed by hand, so a duplicate is refused instead of
  // replaced.
  expect((await add({ party: 'C-001', no })).msg).toBe(`合同编号「${no}」已存在`)
})

test('nodes are counted, survive a new number, and stay closed to who copies the number', async () => {
  const { no } = (await add({ party: 'C-002', no: 'N-1' })).data!
  const contract = await contractOf('C-002', no)
  // Added out of order on purpose: they must come back by date, as -5, 7 and 30.
  for (const [name, days] of [
    ['尾款', 30],
    ['首款', -5],
    ['二期', 7],
  ] as const)
    await addNode(contract.id, name, days)
  // `was` states the number that the sender last saw, which lets the server notice a change in
  // between.
  const renumber = (was: string, no: string) =>
    send('POST /contract/save', manager, { id: contract.id, was: { no: was }, now: { no } })
  await renumber('N-1', 'N-2')
  // By now the number is N-2, so an edit that still starts from N-1 is refused and names the newer
  // value.
  expect((await renumber('N-1', 'N-3')).msg).toContain('刚被其他人改为「N-2」')
  const nodesOf = ({ id }: { id: number }, token = manager) =>
    send(`GET /ctr/node/list?contract=${id}`, token)
  const nodes = (await nodesOf(contract)).data!
  expect(nodes.map(({ left, flag }) => `${left} ${flag}`)).toEqual(['-5 overdue', '7 soon', '30 '])
  // Closes the node due in 7 days. That leaves the late one as the next and only overdue node in
  // the summary below.
  await send('POST /ctr/node/done', manager, { id: nodes[1]!.id, done: true })

  // The worker may use N-2 again for another customer, but the same number must not open the
  // manager's contract or its nodes.
  expect((await add({ no: 'N-2' }, staff)).ok).toBe(true)
  const own = await contractOf('C-003', 'N-2')
  await addNode(own.id, '自己的', 1, staff)
  const summary = async (token: string) =>
    (await send('POST /ctr/node/summary', token, { ids: [contract.id, own.id] })).data
  expect(await summary(manager)).toMatchObject({
    [contract.id]: { n: 3, done: 1, overdue: 1, next: '首款' },
    [own.id]: { n: 1 },
  })
  // Both ids were asked for; the contract the worker can't reach is simply missing from the
  // answer.
  expect(Object.keys((await summary(staff))!)).toEqual([String(own.id)])
  const { list } = (await send('GET /contract/list', staff)).data!
  expect(new Set(list.map(({ party }) => party))).toEqual(new Set(['C-003', 'C-004', 'S003']))
  for (const refused of [
    await nodesOf(contract, staff),
    await addNode(contract.id, '别人的', 1, staff),
    await send('POST /ctr/node/done', staff, { id: nodes[0]!.id, done: true }),
    await send('POST /ctr/node/del', staff, { id: nodes[0]!.id }),
    await send('POST /contract/renew', staff, { id: contract.id }),
    await add({ party: 'C-002' }, staff),
  ])
    expect(refused.ok).toBe(false)
})

test('who is responsible for a node hears of it, has it to do from its day on, and reports it done', async () => {
  const toDo = async (token: string) => (await contractsFor(token)).filter((text) => text.startsWith('R-1'))
  // Ends in 99 days, so that the ending itself asks nothing of anybody and only the nodes can show
  // up.
  await add({ party: 'C-001', no: 'R-1', to: dayText(99) })
  const { id } = await contractOf('C-001', 'R-1')
  await addNode(id, '尾款', 1, manager, '李小满')
  expect((await send('GET /notice/list', staff)).data!.list[0]).toMatchObject({
    title: '📌 合同节点由你负责',
    record: expect.stringMatching(/^C-001 \d+ R-1$/),
  })
  // The node is due tomorrow: the notice has come already, but there is nothing to do yet.
  expect(await toDo(staff)).toEqual([])
  await addNode(id, '验收', 0, manager, '李小满')
  // The person named on the node has it to do, and the manager who added it doesn't.
  expect([await toDo(staff), await toDo(manager)]).toEqual([['R-1 验收'], []])
  expect((await send('GET /contract/list', staff)).data!.list.some((each) => each.id === id)).toBe(true)
  const { data: file } = await send('GET /contract/detail?party=C-001&no=R-1', staff)
  // Being responsible for a node opens the contract for reading only.
  expect(file).toMatchObject({ contract: { id }, editable: false })
  // What it is worth is for those who may see amounts.
  expect(file!.contract).not.toHaveProperty('amount')
  expect(file).not.toHaveProperty('ordered')
  // The first node is the one due today, as the list goes by date. Its owner may report it done
  // but not delete it.
  const [node] = (await send(`GET /ctr/node/list?contract=${id}`, staff)).data!
  expect((await send('POST /ctr/node/del', staff, { id: node!.id })).ok).toBe(false)
  expect((await send('POST /ctr/node/done', staff, { id: node!.id, done: true })).ok).toBe(true)
  expect(await toDo(staff)).toEqual([])
  const { list: told } = (await send('GET /notice/list', staff)).data!
  // The notice about this node is read by now, though nothing here has opened it.
  expect(told.find(({ content }) => content.includes('验收'))).toMatchObject({ is_read: true })
})

test("a supply contract counts its supplier's purchase orders", async () => {
  const linked = async () =>
    (await send('GET /contract/list', admin)).data!.list.find(({ party }) => party === 'S003')!.linked
  // Taken before the order is placed, since the supplier may have orders already.
  const before = await linked()
  const vendors = (await send('GET /lists/window?list=vendors', admin)).data!.rows as Vendor[]
  const { id } = vendors.find(({ name }) => name.startsWith('彩源油墨'))!
  const order = {
    supplier_id: id,
    expect_date: dayText(3),
    wh: 'WH-01',
    items: [{ sku: 'P-001', qty: 1, price: 1 }],
  }
  expect((await send('POST /pur/order/save', admin, order)).msg).toBeUndefined()
  expect(await linked()).toBe(before + 1)
})

test('contracts that ended long ago are out of sight, but counted and found', async () => {
  const ledger = async (query: object) =>
    (await send(`GET /contract/list?${new URLSearchParams({ filter: '销售合同', ...query })}`, manager)).data!
  // The totals are kept from before, because contracts of other tests are counted in them too.
  const before = (await ledger({})).totals
  for (const days of [-900, -800, 0, 90])
    await add({ no: `L${days}`, from: dayText(-999), to: dayText(days) })
  const shown = await ledger({ text: 'l', expired: '1' })
  // Of the four, L-900 is held back and `more` says so. The lower-case search text finds the
  // upper-case numbers.
  expect([shown.list.map(({ no }) => no), shown.more]).toEqual([['L-800', 'L0', 'L90'], true])
  // A search that fits only the old contract does bring it up.
  const [old] = (await ledger({ text: 'l-900', expired: '1' })).list
  expect(old!.left).toBe(-900)
  await addNode(old!.id, '尾款', -890)
  // An open node brings the contract back into the shorter list, although it ended just as long
  // ago.
  expect((await ledger({ text: 'l', expired: '1' })).list[0]!.no).toBe('L-900')
  // Of the four added, L0 is about to end, L-900 and L-800 have ended, and L90 is neither. Each is
  // worth 100, so two more contracts add 200 to the amount.
  for (const [filter, added] of [
    ['全部', 4],
    ['供应合同', 0],
    ['即将到期', 1],
    ['已到期', 2],
  ] as const) {
    const { count, amount } = before[filter]
    expect(shown.totals[filter]).toEqual({ count: count + added, amount: amount + 100 * added })
  }
})

test('a contract is renewed once, by whoever keeps the customer, and then nobody is reminded of it', async () => {
  // The reminder's title begins with the number of contracts, which is all that `parseInt` reads
  // from it.
  const due = async () =>
    parseInt(
      (await send('GET /dashboard/cfg', manager)).data!.reminders.find(
        ({ view }) => view === 'vContractsDue',
      )!.title,
    )
  const before = await due()
  const toRenew = async (token: string) => (await contractsFor(token)).filter((text) => text.startsWith('D-'))
  for (const days of [-31, -1, 0, 30, 31])
    await add({ no: `D-${days}`, from: dayText(-99), to: dayText(days), term: '现款' })
  // The days 31 before and 31 after today fall just outside the range. The worker gets the rest,
  // because C-003 is theirs.
  expect([await toRenew(staff), await toRenew(manager)]).toEqual([['D--1', 'D-0', 'D-30'], []])
  const { id } = await contractOf('C-003', 'D-30')
  // Both requests are sent at once, and a single refusal means that exactly one of them renewed
  // the contract.
  const twice = await Promise.all([1, 2].map(() => send('POST /contract/renew', staff, { id })))
  expect(twice.flatMap(({ msg }) => msg ?? [])).toEqual(['该合同已续签过（D-30-R）'])
  expect((await contractOf('C-003', 'D-30')).st).toBe('已续签')
  // The new contract starts the day after the old one ends: day 30 gives day 31.
  expect(await contractOf('C-003', 'D-30-R')).toMatchObject({ from: dayText(31), st: '履行中', amount: 100 })
  // D-0 and D-30 both end within the coming 30 days, but the renewed D-30 no longer counts, so one
  // is added.
  expect([await due(), await toRenew(staff)]).toEqual([before + 1, ['D--1', 'D-0']])
})

const TEXT = `采购合同 甲方 乙方 违约金 35.5% ${'正文'.repeat(25)}`

/**
 * Saves a text and confirms it at once. The score and advice sent along are made up, so that a
 * test can see whether the server believes them.
 */
async function fileReview(token: string, case_key = '') {
  const claimed = { score: 100, advice: [{ t: '伪造的意见' }] }
  const saved = await send('POST /ctrreview/save', token, { case_key, name: '', text: TEXT, ...claimed })
  return {
    ...saved.data!,
    steps: (await send('POST /ctrreview/confirm', token, { id: saved.data!.id, note: '' })).data!.steps,
  }
}
/**
 * Leaving `legal` undefined switches the legal step off, while 0 keeps it on with nobody assigned.
 * The present flow is always read as the administrator, so `token` matters only for the change
 * itself.
 */
async function setFlow(legal: number | undefined, leaders: number[], token = admin) {
  const { legal_enabled, legal_user_id, leader_levels, leader_users } = (
    await send('GET /ctrreview/flow', admin)
  ).data!.flow
  const approvers = leader_users.map(({ id }) => ({ id }))
  const was = { legal_enabled, legal_user_id, leader_levels, leader_users: approvers }
  const now = {
    legal_enabled: Number(legal !== undefined),
    legal_user_id: legal ?? 0,
    leader_levels: leaders.length,
    leader_users: leaders.map((id) => ({ id })),
  }
  return send('POST /ctrreview/flow', token, { was: { flow: was }, now: { flow: now } })
}
const decide = (token: string, id: number, action = 'pass', step?: number) =>
  send('POST /ctrreview/step', token, { id, action, opinion: '意见', step })
const reviewOf = async (id: number, token = admin) => (await send(`GET /ctrreview/get?id=${id}`, token)).data

test('without a flow a review is complete at once, with the score that the back end found', async () => {
  const { id, steps } = await fileReview(manager)
  // No steps are left to pass, and the stored score is 25 instead of the 100 that was sent.
  expect([steps, await reviewOf(id)]).toMatchObject([
    0,
    { status: '已完成', score: 25, advice: [], name: expect.stringMatching(/^采购合同/) },
  ])
  // The worker neither filed this review nor approves it, so it is hidden from them both alone and
  // in the list.
  expect(await reviewOf(id, staff)).toBeFalsy()
  expect((await send('GET /ctrreview/list', staff)).data!.list).toEqual([])
})

test('a text that was kept as a round is handed in by the same request', async () => {
  const round = (case_key: string) =>
    send('POST /ctrreview/save', manager, { case_key, name: '', text: TEXT, advice: [], twins: {} })
  const { case_key } = (await round('')).data!
  const [kept, handedIn] = [await round(case_key), await round(case_key)]
  expect([kept.msg, handedIn.msg]).toEqual([undefined, undefined])
  await send('POST /ctrreview/confirm', manager, { id: handedIn.data!.id, note: '' })
  // The three saves of the same text under one key make three versions, and the last of them is
  // the one confirmed.
  expect(await reviewOf(handedIn.data!.id)).toMatchObject({ status: '已完成', version: 3 })
})

test('a review passes its own flow node by node, is returned, and comes again as a new version', async () => {
  expect((await setFlow(3, [2], manager)).status).toBe(403)
  expect((await setFlow(3, [2, 0])).msg).toBe('请为每一级指定审批人')
  expect((await setFlow(999, [])).msg).toContain('不是本企业')
  await setFlow(3, [2])
  const { id, case_key } = await fileReview(manager)
  // The flow is changed after filing, yet the review goes on with the two approvers it began with:
  // the worker, then the manager.
  await setFlow(0, [])

  const again = { case_key, name: '', text: TEXT, advice: [] }
  expect((await send('POST /ctrreview/save', manager, again)).msg).toContain('审核期间不可再修改')
  // The manager approves the second step, so the first isn't theirs to decide.
  expect((await decide(manager, id)).msg).toBe('你不是当前节点的审批人')
  expect(await reviewsFor(staff)).toBe(1)
  await decide(staff, id, 'pass', 0)
  // Naming the step keeps a late click from deciding the next one: step 0 has passed, so even the
  // administrator is refused.
  expect((await decide(admin, id, 'pass', 0)).msg).toContain('已经审核过了')
  await decide(manager, id, 'reject', 1)
  // An approver can still read the text afterwards, but continuing the case is left to the
  // manager, who filed it.
  expect(await reviewOf(id, staff)).toMatchObject({
    status: '已退回',
    steps: [{ by: '李小满' }, { act: 'reject' }],
    text: TEXT,
    may_continue: false,
  })
  expect(await reviewOf(id, manager)).toMatchObject({ may_continue: true })
  // A returned version can't be confirmed again; the text has to be saved as a new round under the
  // same key.
  expect((await send('POST /ctrreview/confirm', manager, { id, note: '' })).ok).toBe(false)

  // The legal review now has no approver, so only an administrator decides.
  const second = await fileReview(manager, case_key)
  expect([(await decide(manager, second.id)).ok, (await decide(staff, second.id)).ok]).toEqual([false, false])
  await decide(admin, second.id)
  expect((await send('GET /ctrreview/list', manager)).data!.list[0]).toMatchObject({
    case_key,
    rounds: 2,
    status: '已完成',
  })
})

test('an approver who has left leaves their turn to the administrators, and stands in the flow no more', async () => {
  await setFlow(3, [2])
  await fileReview(manager)
  // While the approver is active, the waiting review doesn't count as the administrator's.
  expect(await reviewsFor(admin)).toBe(0)
  const activate = (status: number) =>
    app.database.change(({ sql }) => sql`update members set status = ${status} where user_id = 3`)
  await activate(0)
  expect(await reviewsFor(admin)).toBe(1)
  const { flow, members } = (await send('GET /ctrreview/flow', admin)).data!
  // The inactive member is neither offered as an approver nor shown in the flow, where 0 now
  // stands in their place.
  expect([members.map(({ id }) => id), flow.legal_user_id]).toEqual([[1, 2], 0])
  expect((await setFlow(2, [2])).ok).toBe(true)
  // Makes the worker active again, since the app and its members are shared.
  await activate(1)
})
