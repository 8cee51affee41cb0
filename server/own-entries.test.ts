/** Nobody but the owner decides on what they have entered, whichever level and rights they have. */
import { expect, test } from 'vitest'
import { dayText } from '../api/times'
import type { AnyEndpoint } from './base/endpoints'
import { endpoints } from './subsystems'
import { employeesOf } from './org/employees'
import { stockRows } from './warehouse/stock/rows'
import { COMPANY, shareTestApp } from './testing/app'
import { FIELD_PUNCH } from './testing/employees'

const app = await shareTestApp()
// As an admin, the second person has the rights to decide, so a refusal below comes from whose
// entry it is and not from a missing right.
await app.database.change(
  ({ sql }) => sql`update members set role = 'admin' where company = ${COMPANY} and user_id = 2`,
)
const OWNER = { token: app.admin, id: 1 }
const LEADER = { token: await app.signIn('manager'), id: 2 }
type Person = typeof OWNER

/**
 * Expects success and names the endpoint if there is none, so a broken preparation shows up here.
 * The refusal under test therefore calls `app.call` directly.
 */
async function send({ token }: Person, key: string, body?: object) {
  const reply = await app.call(key, { token, body })
  expect(reply, `${key}: ${reply.msg}`).toMatchObject({ ok: true })
  return reply.data
}
/**
 * Counts on the list having the newest entry first, and on nothing else being entered between
 * saving and reading.
 */
const newestOf = async (person: Person, path: string) =>
  (await send(person, `GET ${path}`)).list[0].id as number

/** Enters what the decision is about, and answers the body that lets it pass. */
const ENTRIES: Record<string, (person: Person) => Promise<object>> = {
  async 'POST /pur/order/status'(person) {
    // The two people's orders differ in quantity: 1001 for the owner, 1002 for the leader.
    const items = [{ sku: 'P-001', qty: 1000 + person.id, price: 99 }]
    const order = { supplier_id: 'S-002', expect_date: '', wh: 'WH-03', items }
    return { id: (await send(person, 'POST /pur/order/save', order)).id, status: 1 }
  },
  async 'POST /wms/count/approve'(person) {
    const rows = await stockRows({ sql: app.database.sql, session: { company: COMPANY } })
    // Read afresh for each count, so `sys` matches the stock whatever an earlier count did to it.
    // The warehouse needs at least one item in stock.
    const { sku, wh, qty } = rows.find((row) => row.wh === 'WH-03' && row.qty > 0)!
    // One more than the system knows, so that there is a difference to approve.
    const lines = [{ sku, sys: qty, real: qty + 1 }]
    // Whoever counted, the one who submits it doesn't decide either.
    return { no: (await send(person, 'POST /wms/count/submit', { wh, by: '李小满', lines })).count.no }
  },
  async 'POST /expense/claim/decide'(person) {
    const claim = { dept: '生产部', item: '办公费用', amt: 90 + person.id, memo: '' }
    return { no: (await send(person, 'POST /expense/claim', claim)).no, act: 'pass' }
  },
  async 'POST /expense/request/decide'(person) {
    const change = {
      scope: '年度',
      month: 1,
      dept: '生产部',
      item: '办公费用',
      newV: 70_000 + person.id,
      memo: '扩产',
    }
    await send(person, 'POST /expense/request', change)
    // The id is taken from the top of the list, so this too needs the newest request to come
    // first.
    return { id: (await send(person, 'GET /expense/requests')).at(0).id, act: 'pass' }
  },
  async 'POST /prodreport/confirm'(person) {
    const report = {
      wo_no: 'WO-2201',
      op_seq: 1,
      op_name: '印刷',
      good_qty: 9 + person.id,
      bad_qty: 0,
      remark: '',
    }
    await send(person, 'POST /prodreport/save', report)
    return { id: await newestOf(person, '/prodreport/list'), action: 'pass' }
  },
  async 'POST /ops/handle'(person) {
    await send(person, 'POST /ops/save', { kind: 'in', mat_name: '棉纱', qty: person.id, unit: '包' })
    return { id: await newestOf(person, '/ops/list'), action: 'pass' }
  },
  async 'POST /msg/force/decide'(person) {
    const message = { content: '底价', ckey: 'all', kind: 'chat', toId: 0 }
    return { id: (await send(person, 'POST /msg/force/request', message)).auditId, pass: true }
  },
  async 'POST /ctrreview/step'(person) {
    const { flow } = await send(OWNER, 'GET /ctrreview/flow')
    const { legal_enabled, legal_user_id, leader_levels } = flow
    const was = { legal_enabled, legal_user_id, leader_levels, leader_users: [] }
    // Only the first entry finds the list of leaders empty and fills it; the second keeps the flow
    // as it is. That is also why `was` can state an empty list.
    if (!flow.leader_users.length) {
      // Makes the leader the one who reviews, so their own contract would come to themselves.
      const now = { ...was, leader_levels: 1, leader_users: [{ id: LEADER.id }] }
      await send(OWNER, 'POST /ctrreview/flow', { was: { flow: was }, now: { flow: now } })
    }
    const text = '采购合同，甲方与乙方约定货物的数量、金额和付款方式。'.repeat(3)
    const { id } = await send(person, 'POST /ctrreview/save', { case_key: '', name: '', text, advice: [] })
    // Saving alone leaves a draft; handing it in starts the steps that the decision is about.
    await send(person, 'POST /ctrreview/confirm', { id, note: '' })
    return { id, action: 'pass', opinion: '' }
  },
  async 'POST /att/field/decide'(person) {
    return { no: (await send(person, 'POST /att/field/submit', FIELD_PUNCH)).no, ok: true, op: '' }
  },
  async 'POST /att/fix/decide'(person) {
    const card = { date: dayText(-1), period: '上班卡', reason: '手机没电' }
    // Submitting answers the number as `id`, while the decision takes it as `no`.
    return { no: (await send(person, 'POST /att/fix/submit', card)).id, ok: true }
  },
  async 'POST /hr/leave/decide'(person) {
    // A single day, five days ahead: `from` and `to` are the same.
    const leave = { type: '事假', from: dayText(5), to: dayText(5), reason: '' }
    return { no: (await send(person, 'POST /hr/leave/submit', leave)).no, ok: true }
  },
  async 'POST /hr/ot/decide'(person) {
    const overtime = { date: dayText(), hours: 2, reason: '' }
    return { no: (await send(person, 'POST /hr/ot/submit', overtime)).no, ok: true }
  },
  async 'POST /hr/transfer/decide'(person) {
    // Moves whoever is last in the list of employees, for both people alike. The company needs at
    // least one employee.
    const { no: emp } = (await employeesOf(app.database.sql, COMPANY)).at(-1)!
    // `emp` is who is moved, while the entry belongs to whoever submits it; the test is about the
    // latter.
    const move = { emp, dept: '仓储部', pos: '仓管', date: dayText(), kind: '平级调动', reason: '' }
    return { no: (await send(person, 'POST /hr/transfer/submit', move)).no, ok: true }
  },
}

/** These look like decisions, and let nobody's own entry pass. */
const OTHERS = [
  'POST /account/approve', // Who applies isn't in the company yet.
  'POST /company/invite/approve',
  'POST /invite/accept', // Whoever was asked answers for themselves.
  'POST /friend/accept',
  'POST /park/access/visitor/approve',
  'POST /ann/confirm',
  'POST /hr/pay/confirm',
  'POST /approval/decide', // The flow asks nobody about their own paper, unless it is drawn so.
  'POST /approval/batch',
  'POST /operator/decide', // Checks it in its steps.
  'POST /ctrreview/confirm', // Hands in.
  'POST /meet/approve', // Whoever keeps a room may use it, and whoever holds a meeting may invite.
  'POST /meet/session/invite/handle',
  'POST /pur/pay/confirm', // These tell what has happened.
  'POST /park/cam/alarm/handle',
  'POST /park/fire/alarm/handle',
  'POST /home/ticket/handle',
  'POST /fin/alike/decide', // Changes a voucher's twin, or what the assistant understands.
  'POST /ai/learn',
]

/** By its name, or since whoever sends it may say no as well. */
const looksLikeDecision = ([key, { body }]: [string, AnyEndpoint]) =>
  /^POST .*(approve|decide|confirm|accept|handle)$/.test(key) ||
  Object.entries<{ enum?: unknown[] }>(body?.properties ?? {}).some(
    ([name, field]) =>
      /^(ok|pass)$/.test(name) || field.enum?.some((each) => each === 'reject' || each === 'no'),
  )

/**
 * The cast gives up the exact type of each endpoint, so that all of them can be searched in the
 * same way.
 */
const all = Object.entries(endpoints as unknown as Record<string, AnyEndpoint>)
/**
 * An endpoint with `passes` is tested below; one without it has to be listed in `OTHERS` if it
 * looks like a decision.
 */
const decisions = all.filter(([, { passes }]) => passes)

// Compares both ways: a new endpoint that looks like a decision fails until it has `passes` or a
// place in `OTHERS`, and so does a listed one that no longer belongs there. Sorting makes the
// order irrelevant.
test('each decision says whose entry it lets pass', () =>
  expect(
    all
      .filter((each) => looksLikeDecision(each) && !each[1].passes)
      .map(([key]) => key)
      .toSorted(),
  ).toEqual(OTHERS.toSorted()))

test.each(decisions.map(([key]) => key))('%s', async (key) => {
  // A decision without a preparation in `ENTRIES` leaves this undefined, and its test fails at the
  // call below.
  const enter = ENTRIES[key]!
  const own = { token: LEADER.token, body: await enter(LEADER) }
  const refused = await app.call(key, own)
  expect(refused.ok).toBe(false)
  // The text is checked as well, since a faulty body or a missing right would also be a refusal.
  expect(refused.msg).toMatch(/不能审批自己提交的申请|正在等待 岚峪|不是由你确认/)
  // The same body passes when the owner sends it, which shows that it was valid and that the
  // refused attempt left the entry undecided.
  await send(OWNER, key, own.body)
  // The owner may decide on their own entry too, the one exception to the rule.
  await send(OWNER, key, await enter(OWNER))
})
