/** One customer through the CRM and the archive, and who gets to see it. */
import { expect, test } from 'vitest'
import { editOf } from '../../../api/edits'
import type { PartyFile } from '../../../api/sales/customers/archive'
import type { Party } from '../../../api/sales/customers/parties'
import { dayText } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

/**
 * One app serves the whole file, so what a test stores is still there for the next. Tests that
 * count therefore compare with a figure taken beforehand, or search for their own names.
 */
const app = await shareTestApp()
const { admin, manager, staff } = app
/**
 * The user id behind the `staff` token, the same in both companies.
 */
const STAFF = 3
/**
 * Gives the whole answer and not just its data, so that refusals can be checked by `ok`, `msg` or
 * `status`.
 */
const send = <Key extends string>(key: Key, token: string, body?: unknown) => app.call(key, { token, body })

/**
 * Id 0 asks for a new record. `fields` come last and may replace the name.
 */
async function newCustomer(fields = {}) {
  const { id: rid } = (await send('POST /crm/customer/save', manager, { id: 0, name: '远帆贸易', ...fields }))
    .data!
  // The CRM answers with the number, the archive wants the text id: 12 becomes 'C-012'.
  return { rid, id: `C-${String(rid).padStart(3, '0')}` }
}
const fileOf = async (id: string, token = manager) =>
  (await send(`GET /archive/detail?id=${id}`, token)).data as PartyFile

/** An edit by somebody who has just opened the record. */
async function editInArchive(id: string, token: string, now: object) {
  // The record is read as the manager, whoever then sends the edit. So `was` is right even for a
  // worker who can't open the file, and a refusal comes from access and not from outdated values.
  // The collaborators are joined because the form sends them as one text.
  const { collabs, ...party } = (await fileOf(id)).party as Party
  const was = { ...party, collabs: collabs?.join() }
  return send('POST /archive/save', token, { id, ...editOf(was, now) })
}

/** The worker in the other company, where they have a role with the CRM. */
async function salesperson() {
  const token = await app.signIn('staff', OTHER_COMPANY)
  // The role is written straight into the database and carries just `crm.edit`, so it brings no
  // right to assign teams. More than one test calls this, hence the insert that puts up with an
  // existing row.
  await app.database.change(async ({ sql }) => {
    await sql`insert into roles (company, id, name, note, perms) values (${OTHER_COMPANY}, 77, '销售', '', '["crm.edit"]')
      on conflict do nothing`
    await sql`update members set role = 'staff', role_id = 77 where company = ${OTHER_COMPANY} and user_id = ${STAFF}`
  })
  return token
}

test('a worker gets nothing of a customer until they are on its team, and loses it again', async () => {
  const { id } = await newCustomer({ phone: '13911112222', owner: '陈国梁' })
  const visit = { party: id, type: '会议', at: '', by: '', txt: '底价八折' }
  const product = { party: id, name: '底价品', spec: '', unit: '', price: 1, moq: '' }
  await send('POST /archive/visit', manager, visit)
  await send('POST /archive/product/save', manager, product)
  // A function, so that the same six changes can be tried at each stage: before joining the team,
  // while on it and after leaving. The product is deleted before it is saved again, so the next
  // round finds one to delete; its id is looked up as the manager, since the worker may not see
  // it.
  const changes = async () => [
    await send('POST /archive/visit', staff, visit),
    await send('POST /archive/follow', staff, { party: id, txt: '跟进' }),
    await send('POST /archive/product/del', staff, { id: (await fileOf(id)).products[0]!.id }),
    await send('POST /archive/product/save', staff, product),
    await send('POST /archive/avatar', staff, { id, data: 'data:image/png;base64,AAAA' }),
    await editInArchive(id, staff, { phone: '13911112222' }),
  ]
  // The phone number and 底价 are searched for in the raw answers, so it doesn't matter in which
  // field they might turn up. The locked file tells the owner's name and nothing else.
  async function expectNothing() {
    expect(await fileOf(id, staff)).toEqual({ lockedBy: '陈国梁' })
    for (const path of [
      '/lists?customers=&partyVisits=&partyProducts=&customerFollows=&customerContacts=',
      `/lists/window?list=partyVisits&of=${id}`,
      '/archive/directory?kind=customer',
      '/crm/customer/list',
    ])
      expect(JSON.stringify(await send(`GET ${path}`, staff)), path).not.toMatch(/13911112222|底价/)
    expect((await changes()).filter(({ ok }) => ok)).toEqual([])
  }
  await expectNothing()

  // Workers can't put themselves in charge, even of a record whose id they know.
  expect(
    (await send('POST /archive/assign', staff, { id, was: {}, now: { team: { owner: STAFF, collabs: [] } } }))
      .status,
  ).toBe(403)
  // The owner is also sent as a collaborator, and the answer below lists only the worker: nobody
  // is both on one record.
  const assigned = await send('POST /archive/assign', manager, {
    id,
    was: { team: { owner: 2, collabs: [] } },
    now: { team: { owner: 2, collabs: [2, STAFF] } },
  })
  expect(assigned.data).toEqual({ owner: '陈国梁', collabs: ['李小满'] })
  // The visit was sent with an empty `by`, so the name in it is the one the server filled in for
  // the manager.
  expect((await fileOf(id, staff)).visits).toMatchObject([{ by: '陈国梁', txt: '底价八折' }])
  // The very changes that were refused before now go through, which shows that the team made the
  // difference and not the form of the requests.
  expect((await changes()).filter(({ ok }) => !ok)).toEqual([])
  // The worker's edit named no owner, and that changed nothing.
  expect((await fileOf(id)).party).toMatchObject({ ownerId: 2, collabIds: [STAFF] })

  // A misspelt name would reach nobody.
  for (const [typed, name] of [
    [{ owner: '陈国粱' }, '陈国粱'],
    [{ collabs: '李小满,李小曼' }, '李小曼'],
  ] as const)
    expect(await editInArchive(id, manager, typed)).toMatchObject({
      ok: false,
      msg: `没有叫「${name}」的同事，请从列表中选择`,
    })
  await send('POST /archive/assign', manager, {
    id,
    was: { team: { owner: 2, collabs: [STAFF] } },
    now: { team: { owner: 2, collabs: [] } },
  })
  // The visits and the product are still stored at this point, so this shows access ending and not
  // data vanishing.
  await expectNothing()
})

test('a visit counts in the archive and in the CRM, wherever it is entered', async () => {
  // The customer starts with a follow-up due today, so that the empty next day sent below has
  // something to clear.
  const { id, rid } = await newCustomer({ next_follow: dayText() })
  const followUp = { customer_id: rid, type: 'visit', content: '看样灯', next_date: '' }
  expect(await send('POST /crm/follow/save', manager, followUp)).toMatchObject({ ok: true })
  const visit = { party: id, type: '电话沟通', at: '', by: '', txt: '报价' }
  await send('POST /archive/visit', manager, visit)
  const { party, visits, follows } = await fileOf(id)
  expect(party).toMatchObject({ nextFollow: '', visitedAt: expect.stringContaining(dayText()) })
  // The contact entered in the CRM as 'visit' is kept among the archive's visits, which is why
  // `follows` is empty. The texts are sorted because both were entered at nearly the same moment,
  // and their order isn't the point here.
  expect([visits.map(({ txt }) => txt).toSorted(), follows]).toEqual([['报价', '看样灯'], []])
  const { follows: told } = (await send(`GET /crm/customer/detail?id=${rid}`, manager)).data!
  // On the way back the archive's 电话沟通 is told as 'call', the work of `wayOf`.
  expect(told.map(({ type, content }) => `${type} ${content}`).toSorted()).toEqual([
    'call 报价',
    'visit 看样灯',
  ])
})

test('in the CRM, a salesperson sees only their own customers and names no owner', async () => {
  const [boss, seller] = [await app.signIn('admin', OTHER_COMPANY), await salesperson()]
  const save = (token: string, body: object) => send('POST /crm/customer/save', token, body)
  const theirs = (await save(boss, { id: 0, name: '别人的' })).data!.id
  // The salesperson names somebody else as owner, here and in the next edit. Neither is refused;
  // the list shows that the names were simply not taken over.
  const own = (await save(seller, { id: 0, name: '自己的', owner: '岚峪' })).data!.id
  await save(seller, { id: own, was: { owner: '李小满', collabs: '' }, now: { owner: '', collabs: '岚峪' } })
  // `toMatchObject` also compares the length of an array, so this proves that the other customer
  // is absent as well as that the team is unchanged.
  expect((await send('GET /crm/customer/list', seller)).data!.list).toMatchObject([
    { name: '自己的', owner: '李小满', collabs: '' },
  ])
  const opp = {
    id: 0,
    title: '商机',
    customer_id: theirs,
    amount: 1,
    stage: 'need',
    expect_date: '',
    remark: '',
  }
  // Editing, opening, deleting and adding an opportunity get the same words, which leave open
  // whether the customer exists.
  for (const refused of [
    await save(seller, { id: theirs, was: {}, now: { owner: '李小满' } }),
    await send(`GET /crm/customer/detail?id=${theirs}`, seller),
    await send('POST /crm/customer/del', seller, { id: theirs }),
    await send('POST /crm/opp/save', seller, opp),
  ])
    expect(refused.msg).toBe('档案不存在，或无查看权限')
})

test("a customer's lead and opportunities go with it when it is handed over", async () => {
  const [boss, seller] = [await app.signIn('admin', OTHER_COMPANY), await salesperson()]
  const lead = { name: '密林茶业', contact: '', phone: '13955556666', source: '', industry: '', remark: '' }
  const leadId = (await send('POST /crm/lead/save', seller, { id: 0, ...lead })).data!.id
  const rid = (await send('POST /crm/lead/convert', seller, { id: leadId })).data!.id
  const opp = {
    title: '密林礼盒',
    customer_id: rid,
    amount: 77_700,
    stage: 'win',
    expect_date: '',
    remark: '',
  }
  const oppId = (await send('POST /crm/opp/save', seller, { id: 0, ...opp })).data!.id
  // Collects the paths whose answers still mention the customer by name, by phone or by the
  // opportunity's amount. On failure the list itself names the places that tell too much.
  const telling = async () => {
    const paths = []
    for (const path of [
      '/crm/lead/list',
      '/crm/opp/list',
      '/crm/funnel',
      '/crm/dashboard',
      '/crm/customer/list',
      '/lists?leads=',
      '/lists?opportunities=',
      `/lists/window?list=opportunities&of=${rid}`,
    ])
      if (/密林|13955556666|77700/.test(JSON.stringify(await send(`GET ${path}`, seller)))) paths.push(path)
    return paths
  }
  // All eight must tell something beforehand; otherwise the empty list after the handover would
  // prove nothing.
  expect(await telling()).toHaveLength(8)

  const id = `C-${String(rid).padStart(3, '0')}`
  // A device had kept this since the name was called `n`.
  await send('POST /archive/save', boss, {
    id,
    was: { n: '密林茶业', owner: '李小满' },
    now: { n: '密林茶庄', owner: '岚峪' },
  })
  expect(await telling()).toEqual([])
  // Each `was` that names a value gives the true one, so these are refused for want of access and
  // not as conflicting edits. Setting `customer_id` to 0 would otherwise let somebody cut an
  // opportunity loose from a customer that is no longer theirs.
  for (const refused of [
    await send('POST /crm/lead/save', seller, { id: leadId, was: {}, now: { contact: '甲' } }),
    await send('POST /crm/lead/del', seller, { id: leadId }),
    await send('POST /crm/opp/save', seller, {
      id: oppId,
      was: { customer_id: rid },
      now: { customer_id: 0 },
    }),
    await send('POST /crm/opp/stage', seller, { id: oppId, was: { stage: 'win' }, now: { stage: 'lose' } }),
    await send('POST /crm/opp/del', seller, { id: oppId }),
  ])
    expect(refused.ok).toBe(false)
  // The opportunity was never edited, yet it shows the customer's new name.
  expect((await send('GET /crm/opp/list', boss)).data!.win.list).toMatchObject([
    { customer_name: '密林茶庄' },
  ])
})

test('the CRM and the archive each keep what only the other shows', async () => {
  const { id, rid } = await newCustomer({ short_name: '远帆', taxno: '913', source: '展会' })
  // These values are finer than the CRM can show: it sees level 'A', 0 days and status 0. A save
  // there must not write the coarse values back over them.
  await editInArchive(id, manager, { level: '重点 A 级', term: '货到付款', st: '已终止', owner: '李小满' })
  const product = { party: id, name: '礼盒', spec: '', unit: '', price: 3, moq: '', note: '烫金' }
  await send('POST /archive/product/save', manager, product)
  const { customer, products } = (await send(`GET /crm/customer/detail?id=${rid}`, manager)).data!
  expect(customer).toMatchObject({ short_name: '远帆', taxno: '913', level: 'A', status: 0, credit_days: 0 })

  const edit = (was: object, now: object) => send('POST /crm/customer/save', manager, { id: rid, was, now })
  // The whole form is sent back with just the limit changed, and that as text, the way an input
  // field gives it. Level, terms and state count as untouched because they equal what the CRM had
  // shown.
  await edit(customer, { ...customer, credit_limit: '20000' })
  const change = { was: { price: 3 }, now: { price: 3.5 } }
  // The CRM's edit names just the price, so the note entered in the archive has to survive it.
  await send('POST /crm/product/save', manager, { id: products[0]!.id, ...change })
  expect(await fileOf(id)).toMatchObject({
    party: {
      credit: 20_000,
      level: '重点 A 级',
      term: '货到付款',
      st: '已终止',
      ownerId: STAFF,
      source: '展会',
    },
    products: [{ price: 3.5, note: '烫金' }],
  })
  // Now the three coarse fields really change, so each is written in the archive's words: 45 days
  // become 月结 45 天. The limit isn't mentioned and stays at 20,000.
  await edit({ status: 0, credit_days: 0, level: 'A' }, { status: '1', credit_days: 45, level: 'C' })
  expect((await fileOf(id)).party).toMatchObject({
    credit: 20_000,
    level: 'C 级',
    term: '月结 45 天',
    st: '合作中',
  })
  // The level is C by now, so an edit that starts from A is out of date. It is refused with the
  // current value instead of overwriting it.
  expect((await edit({ level: 'A' }, { level: 'B' })).msg).toBe('「等级」刚被其他人改为「C」，请核对后再保存')
})

test('the credit totals count every customer, also where only the newest are sent', async () => {
  const { list, count, credit } = (await send('GET /crm/customer/list?kw=1390000010&most=2', admin)).data!
  // Two of the five customers found are sent, but the totals cover all five: 1,230,000 less
  // 646,700 leaves 583,300.
  expect([list.map(({ id }) => id), count, credit]).toEqual([
    [5, 4],
    5,
    { limit: 1_230_000, used: 646_700, free: 583_300, over: 1 },
  ])
})

test('what a customer without a limit owes takes up no credit', async () => {
  const boss = await app.signIn('admin', OTHER_COMPANY)
  // A `credit_limit` of 0 means that no limit is set, not that nothing may be owed.
  for (const [name, credit_limit] of [
    ['限额客户', 5000],
    ['不限额客户', 0],
  ] as const) {
    await send('POST /crm/customer/save', boss, { id: 0, name, credit_limit })
    const paper = { order_no: '', invoice_no: '', bill_date: '', due_date: '' }
    // The receivable names its customer by name, not by id, so the two names have to differ.
    await send('POST /ar/save', boss, { id: 0, customer: name, amount: 2000, received: 0, ...paper })
  }
  // The search text is also part of the second name, so one query finds both customers.
  const { list, credit } = (await send('GET /crm/customer/list?kw=限额客户', boss)).data!
  expect(list.map(({ used }) => used)).toEqual([2000, 2000])
  // Each owes 2000, but just the one with a limit counts: 5000 less 2000 leaves 3000. Counting
  // both would leave 1000.
  expect(credit).toEqual({ limit: 5000, used: 2000, free: 3000, over: 0 })
})

test.each([
  [{ name: ' ' }, '请填写客户名称'],
  [{ credit_limit: '两万' }, '信用额度请填'],
  [{ credit_days: 1.5 }, '账期请填整数'],
  [{ next_follow: '2026-02-30' }, '不是有效的日期'],
])('a new customer with %o is refused, and leaves nothing', async (fields, msg) => {
  // `all` also counts records that the worker can't open, so a customer left behind by the
  // manager's refused save would show up here.
  const count = async () => (await send('GET /archive/totals?kind=customer', staff)).data!.all
  const before = await count()
  expect((await send('POST /crm/customer/save', manager, { id: 0, name: '甲', ...fields })).msg).toContain(
    msg,
  )
  // Saving adds the row before the limit, the terms and the day are checked, so a refusal has to
  // undo the insert. A count that hasn't moved shows that it does.
  expect(await count()).toBe(before)
})

test('a lead becomes a customer once, is followed up and won; deleting the customer keeps the business won', async () => {
  const figures = async () => (await send('GET /crm/dashboard', admin)).data!
  const before = await figures()
  // The underscore is there for the search further down, where `_` has to be taken as a plain
  // character.
  const lead = { name: '北岸_茶业', contact: '顾青', phone: '1', source: '', industry: '', remark: '' }
  const { id } = (await send('POST /crm/lead/save', admin, { id: 0, ...lead })).data!
  const rid = (await send('POST /crm/lead/convert', admin, { id })).data!.id
  // Sets the lead's status back to 0 after the conversion. The second attempt must still be
  // refused, so the check can't rest on the status alone.
  await send('POST /crm/lead/save', admin, { id, was: { phone: '1' }, now: { phone: '2', status: 0 } })
  expect((await send('POST /crm/lead/convert', admin, { id })).msg).toBe('该线索已经转为客户了')

  const follow = (next_date: string) =>
    send('POST /crm/follow/save', admin, { customer_id: rid, type: 'call', content: '报价', next_date })
  const { follow_todo } = await figures()
  // A next day of today puts the customer on the list of those to follow up, and an empty one
  // takes it off again. The third call leaves it due, which the list and the dashboard below rely
  // on.
  await follow(dayText())
  expect((await figures()).follow_todo).toBe(follow_todo + 1)
  await follow('')
  expect((await figures()).follow_todo).toBe(follow_todo)
  await follow(dayText())
  const opp = {
    id: 0,
    title: '茶盒',
    customer_id: rid,
    amount: 800,
    stage: 'need',
    expect_date: '',
    remark: '',
  }
  // The answer to saving carries the new opportunity's id, which is spread into the request that
  // moves it to 'win'.
  await send('POST /crm/opp/stage', admin, {
    ...(await send('POST /crm/opp/save', admin, opp)).data,
    was: { stage: 'need' },
    now: { stage: 'win' },
  })
  expect((await send('GET /crm/customer/list?kw=_', admin)).data!.list).toMatchObject([
    { name: '北岸_茶业', need_follow: true, opp_amount: 800, used: 0, over: false },
  ])
  // The lead's contact has become the customer's primary contact, and the three calls are all
  // kept, though each one replaced the next day.
  expect((await send(`GET /crm/customer/detail?id=${rid}`, admin)).data).toMatchObject({
    contacts: [{ name: '顾青', is_primary: true }],
    follows: [1, 2, 3].map(() => ({ type: 'call', owner: '岚峪' })),
  })
  expect((await figures()).follow_todo).toBe(before.follow_todo + 1)

  // Customer 1 comes with the test data and has business of its own, so it can't be deleted,
  // unlike the new one.
  expect((await send('POST /crm/customer/del', admin, { id: 1 })).msg).toContain('不能删除')
  await send('POST /crm/customer/del', admin, { id: rid })
  // Every figure returns to where it began, apart from the business won: one more, worth 800. Its
  // opportunity was detached and not deleted.
  expect(await figures()).toEqual({
    ...before,
    won_count: before.won_count + 1,
    won_amount: before.won_amount + 800,
  })
  // The contact person, on the other hand, must go together with the customer.
  expect(JSON.stringify(await send('GET /lists?customerContacts=', admin))).not.toContain('顾青')
})

test('a supplier lists the purchase documents that name it, for those who may see them', async () => {
  // The supplier is given as the form writes it, name and contact person in one text, and the
  // archive has to recognise the record from that.
  const vals = {
    采购类别: '油墨',
    关联供应商: '彩源油墨（何志强）',
    采购明细: '红墨 / 2 / 50',
    采购总金额: '100',
    采购事由: '补货',
  }
  const filed = await send('POST /approval/docs', admin, { template: 'purchase', vals })
  // If filing fails, this shows the reason, before the checks below fail less clearly.
  expect(filed.msg).toBeUndefined()
  const numbers = async (id: string, token: string) => (await fileOf(id, token)).documents.map(({ no }) => no)
  expect(await numbers('S003', admin)).toContain(filed.data!.no)
  // Two ways to get it wrong are checked together: listing the document under another supplier,
  // and showing it to a worker who may not see it.
  expect([...(await numbers('S002', admin)), ...(await numbers('S003', staff))]).not.toContain(filed.data!.no)
})

test('the top of the archive holds only records that the caller may open', async () => {
  const { all, seen, first } = (await send('GET /archive/totals?kind=customer', staff)).data!
  // The test data must hold customers closed to the worker; if all were open to them, the next
  // check would prove little.
  expect(seen).toBeLessThan(all)
  expect(first).toHaveLength(seen)
})
