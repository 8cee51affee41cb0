/*
 * Drives budgets, claims, carry-overs, requests, invoices and reimbursements through the app's
 * endpoints, as an owner and two managers of a company that is not the demonstration. The tests
 * share one database and run in order, so later counts and sums include what earlier tests left
 * behind, and a changed setting or role stays changed. Most tests therefore add an item of their
 * own and check its figures alone. Helpers above the tests send the calls and read months,
 * vouchers and waiting work back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { BudgetBook } from '../../../api/finance/expenses/budgets'
import { monthOfItem, rateOf, yearBudget } from '../../../api/finance/expenses/rules'
import { dayText } from '../../../api/times'
import { fileDocument } from '../../approval/documents/door'
import { bookedFor } from '../../testing/books'
import { findCaller } from '../../base/caller'
import { departmentId } from '../../org/department-ids'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
// Some tests set the clock to another year. Without this reset, the tests behind them would file
// and book in that year.
afterEach(() => void vi.useRealTimers())

// A real company: its owner and two managers.
await app.database.change(async ({ sql }) => {
  // User 1 is the owner and administrator, 2 and 3 are managers. The members may be there already,
  // so a conflict overwrites their name, role, owner flag and department.
  for (const user of [1, 2, 3]) {
    await sql`insert into members (company, user_id, name, role, owner, dept, pos, status)
      values (${OTHER_COMPANY}, ${user}, ${`同事${user}`}, ${user === 1 ? 'admin' : 'manager'}, ${user === 1 ? 1 : 0}, '市场部', '', 1)
      on conflict (company, user_id) do update set name = excluded.name, role = excluded.role, owner = excluded.owner, dept = excluded.dept`
  }
})
/**
 * Moves every member of the company at once, and sets the department's name and its id together so
 * that they agree.
 */
const moveTo = (dept: string) =>
  app.database.change(
    async ({
      sql,
    }) => sql`update members set dept = ${dept}, dept_id = ${await departmentId(sql, OTHER_COMPANY, dept)}
      where company = ${OTHER_COMPANY}`,
  )
// The insert above wrote the department's name alone; this fills in its id before anyone signs in.
await moveTo('市场部')
/**
 * The three tokens belong to the users 1, 2 and 3 in this order. Later tests rely on it: first is
 * compared with byId 2, and the role given to uid 3 falls on second.
 */
const owner = await app.signIn('admin', OTHER_COMPANY)
const first = await app.signIn('manager', OTHER_COMPANY)
const second = await app.signIn('staff', OTHER_COMPANY)

/**
 * Answers the whole reply, so that a test can look at ok, msg or status of a refusal. The get
 * below answers the data alone.
 */
const post = (path: string, body: object, token = owner): Promise<any> =>
  app.call(`POST /expense${path}`, { token, body })
const get = async (path: string, token = owner): Promise<any> =>
  (await app.call(`GET /expense${path}`, { token })).data
const book = (): Promise<BudgetBook> => get('/book')
const dept = '市场部'
/**
 * The exclamation mark is for the type only: an item without a budget gives undefined, and one
 * test expects just that.
 */
const budgetOf = async (item: string) => (await book()).budgets.find((row) => row.item === item)!
/**
 * A month without a figure of its own has its share of the year, so a budget of 12,000 gives 1000
 * here.
 */
const monthOf = async (item: string, month: number) => monthOfItem(await book(), item, month).budget

/**
 * Files a claim and answers its number, by which it is decided, corrected and found in the ledger.
 */
async function claim(item: string, amt: number, token = owner): Promise<string> {
  return (await post('/claim', { dept, item, amt, memo: '' }, token)).data.no
}

/**
 * The item is added with a budget of 0, so that the department's budget can then be set by the
 * call under test. The expectation stops a test early if that fails.
 */
async function newItem(item: string, amt: number) {
  await post('/item/add', { name: item, budget: 0 })
  expect(await post('/budget/add', { dept, item, amt })).toMatchObject({ ok: true })
  return item
}

/**
 * Matches the claim's own key exactly. Corrections are booked under that key with more text behind
 * it and do not appear here. The amounts are in cents.
 */
const linesOf = (no: string) => app.database.sql`
  select v.period, v.summary, l.code, l.debit, l.credit from fin_vouchers v
  join fin_lines l on l.company = v.company and l.voucher = v.id
  where v.company = ${OTHER_COMPANY} and v.source_key = ${`claim ${no}`} order by l.place`

/**
 * A kind of work with nothing waiting may have no group on the board, which counts as 0.
 */
async function waiting(type: string, token: string) {
  const { data } = await app.call('GET /todo/board', { token })
  return data!.groups.find((group) => group.type === type)?.count ?? 0
}

test('a real company begins with the six items and nothing else', async () => {
  expect(await book()).toMatchObject({
    isDemo: false,
    budgets: [],
    spent: [],
    carries: [],
    items: { length: 6 },
  })
  expect(await get('/invoices')).toMatchObject({ list: [], more: false, repeats: 0 })
  // The department belongs to no one in this company, so the claim is refused before anything is
  // stored.
  expect((await post('/claim', { dept: '印刷车间', item: '差旅招待', amt: 5, memo: '' })).msg).toContain(
    '不存在',
  )
})

test('two managers pass one claim of 39,120 against 48,000 at once: one voucher, 82 % used', async () => {
  const item = '差旅招待'
  await post('/budget/add', { dept, item, amt: 48_000 })
  const no = await claim(item, 39_120)
  expect(await waiting('expense', first)).toBe(1)

  // Both decisions are sent before either is answered. Whichever comes second finds the claim no
  // longer waiting and is refused, which is what keeps the voucher single. Sorting puts false
  // first, so it does not matter who wins.
  const replies = await Promise.all(
    [first, second].map((token) => post('/claim/decide', { no, act: 'pass' }, token)),
  )
  expect(replies.map(({ ok }) => ok).sort()).toEqual([false, true])
  const voucher = { period: dayText().slice(0, 7), summary: '—（同事1）' }
  // 39,120 yuan are 3,912,000 cents, debited to the item's account and credited to cash. The
  // summary begins with a dash because the claim had an empty memo.
  expect(await linesOf(no)).toEqual([
    { ...voucher, code: '6602', debit: 3_912_000, credit: 0 },
    { ...voucher, code: '1001', debit: 0, credit: 3_912_000 },
  ])
  // 39,120 of 48,000 is 81.5 %, which is rounded to 82.
  expect(rateOf(await budgetOf(item))).toBe(82)
  expect(yearBudget(await book())).toEqual({ budget: 48_000, used: 39_120 })
  expect(await waiting('expense', first)).toBe(0)

  const reminders = async () => (await app.call('GET /dashboard/cfg', { token: first })).data!.reminders
  expect(await reminders()).toContainEqual(expect.objectContaining({ lines: ['市场部 · 差旅招待 82%'] }))
  // The threshold goes from 80 to 85, above the 82 % used, so the reminder disappears. The setting
  // stays at 85 for the tests that follow.
  await post('/alert', { was: { threshold: 80 }, now: { threshold: 85 } })
  expect(await reminders()).not.toContainEqual(expect.objectContaining({ view: 'vCost' }))
})

test('only the owner passes their own claim; a rejection books nothing; a claim needs no budget', async () => {
  // A half cent: 10.005 has to become 10.01 and not 10.00, in the claim as well as in the notice.
  const no = await claim('设备维修', 10.005, first)
  // The filer's own claim is not counted as work for the filer, but it is for the other manager.
  expect([await waiting('expense', first), await waiting('expense', second)]).toEqual([0, 1])
  expect((await post('/claim/decide', { no, act: 'pass' }, first)).msg).toBe('不能审批自己提交的申请')
  await post('/claim/decide', { no, act: 'reject' }, second)
  // A rejected claim is settled. Not even the owner can pass it afterwards.
  expect((await post('/claim/decide', { no, act: 'pass' })).ok).toBe(false)
  expect(await linesOf(no)).toEqual([])
  expect(await get('/mine', first)).toMatchObject([{ no, amt: 10.01, st: '已驳回' }])
  const [notice] = (await app.call('GET /notice/list', { token: first })).data!.list
  expect(notice).toMatchObject({ title: '❌ 费用报销被驳回', content: `${no} · 设备维修 ¥10.01` })

  // The owner may pass a claim of their own, unlike the manager above.
  const own = await claim('设备维修', 7)
  await post('/claim/decide', { no: own, act: 'pass' })
  expect(await linesOf(own)).toMatchObject([{ code: '5101' }, { code: '1001' }])
  // Passing a claim without a budget books the cost but does not create a budget row.
  expect(await budgetOf('设备维修')).toBeUndefined()
  // The limit of 1 holds for each state, so the newest passed and the newest rejected claim both
  // come. The totals ignore it: 39,120 from the test before and 7 from this one make 39,127.
  expect(await get('/claims?most=1')).toMatchObject({
    list: [{ no: own }, { no }],
    totals: { 已通过: { count: 2, amt: 39_127 }, 待审批: { count: 0, amt: 0 } },
  })
})

test("a month's whole rest is carried over once, and taken back once", async () => {
  const item = await newItem('展会', 12_000)
  const carry = (amt: number, token = owner) =>
    post('/carry', { item, fromM: 3, toM: 4, amt, memo: '' }, token)
  // Each month has 1000. Half a yuan above the rest is the limit, and 1000.51 is just over it.
  expect((await carry(1000.51)).msg).toBe('结转金额不能超过可用结余 ¥1,000')
  // Either carry-over alone would fit. Once one has emptied March, the other finds no rest left,
  // so April ends with 2000 and not 3000.
  const replies = await Promise.all([carry(1000, first), carry(1000, second)])
  expect(replies.map(({ ok }) => ok).sort()).toEqual([false, true])
  expect([await monthOf(item, 3), await monthOf(item, 4)]).toEqual([0, 2000])

  const { id } = replies.find(({ ok }) => ok).data
  // The first undo succeeds and removes the entry, the second finds none.
  for (const ok of [true, false]) expect((await post('/carry/undo', { id })).ok).toBe(ok)
  expect([await monthOf(item, 3), await monthOf(item, 4)]).toEqual([1000, 1000])
  // The number of an undone carry-over is not given out again, so an old id cannot undo a newer
  // one.
  expect((await carry(5)).data.id).not.toBe(id)
})

test('a monthly request must fit the year when it is filed and when it is passed', async () => {
  const item = await newItem('培训', 12_000)
  // Answers the excess if the request was turned away on filing, otherwise the id of the newest
  // request, which leads the list.
  const ask = async (scope: string, month: number, newV: number, token = first) => {
    const { data } = await post('/request', { scope, month, dept, item, newV, memo: '加课' }, token)
    return data.excess ?? (await get('/requests'))[0].id
  }
  const pass = (id: string, token = owner) => post('/request/decide', { id, act: 'pass' }, token)
  // Eleven months of 1000 and one of 1013 make 12,013, which is refused; 1012 makes 12,012 and is
  // still accepted.
  expect(await ask('月度', 5, 1013)).toEqual({ months: 12_013, year: 12_000 })
  // Both requests fit when they are filed, since neither has changed a month yet. Only one of them
  // can still fit once the other has passed.
  const [may, june] = [await ask('月度', 5, 1012), await ask('月度', 6, 1012)]
  const own = await ask('年度', 1, 24_000, owner)
  // The three requests wait for the owner alone; a manager who may file them has none to decide.
  expect([await waiting('budget', owner), await waiting('budget', second)]).toEqual([3, 0])
  // Nobody else may decide on the owner's.
  await post('/request/decide', { id: own, act: 'reject' })
  expect((await pass(may, second)).status).toBe(403)

  expect((await pass(may)).data).toEqual({})
  expect((await pass(may)).ok).toBe(false)
  // May already has 1012, so June's 1012 would bring the months to 12,024. The reply names the
  // excess, and June keeps its 1000.
  expect((await pass(june)).data).toEqual({ excess: { months: 12_024, year: 12_000 } })
  expect([await monthOf(item, 5), await monthOf(item, 6)]).toEqual([1012, 1000])

  await pass(await ask('年度', 1, 6000))
  expect((await budgetOf(item)).budget).toBe(6000)
  // The newest entry comes first. There are exactly three: the rejected request and the one that
  // no longer fitted left nothing in the log.
  expect(await get(`/budget/log?${new URLSearchParams({ dept, item })}`)).toMatchObject([
    { from: 12_000, to: 6000, by: '同事1', memo: '审批通过（年度）加课' },
    { from: 1000, to: 1012, memo: '审批通过（5月）加课' },
    { from: 0, memo: '新增预算项' },
  ])
})

test('a renamed item keeps all that it had; one with data is deleted only by a warned administrator', async () => {
  // The spaces around the name are cut off, as the next call shows by being refused as a
  // repetition. The budget of 1234.5 is rounded to 1235.
  await post('/item/add', { name: ' 绿化 ', budget: 1234.5 })
  expect((await post('/item/add', { name: '绿化', budget: 0 })).msg).toBe('该科目已存在')
  const no = await claim('绿化', 3)
  await post('/carry', { item: '绿化', fromM: 1, toM: 2, amt: 100, memo: '' })
  await post('/request', { scope: '年度', month: 1, dept, item: '绿化', newV: 9, memo: '补种' }, first)
  await post('/item/rename', { name: '绿化', to: '园林' })
  expect((await get('/items')).at(-1)).toEqual({ name: '园林', budget: 1235, used: 0, docs: 1, depts: 1 })
  // A twelfth of 1235 is 103 in whole yuan, and the 100 carried over from January make 203.
  expect(await monthOf('园林', 2)).toBe(203)
  // Searching the whole replies as text catches the old name wherever it might be left, in
  // budgets, carry-overs, requests or claims.
  expect(JSON.stringify([await book(), await get('/requests'), await get('/claims')])).not.toContain('绿化')

  const remove = async (withData: boolean, token: string) =>
    (await post('/item/del', { name: '园林', withData }, token)).ok
  // The calls run from left to right. A manager is refused even with the flag, and the owner is
  // refused without it, so the item is still there for the third call.
  expect([await remove(true, first), await remove(false, owner), await remove(true, owner)]).toEqual([
    false,
    false,
    true,
  ])
  expect(JSON.stringify(await book())).not.toContain('园林')
  // The claim outlives its item and shows the last name that the item had.
  expect((await get('/claims')).list[0]).toMatchObject({ no, item: '园林' })
  // Deleting the item has settled its open request as rejected, so it cannot be passed any more.
  const [{ id }] = await get('/requests')
  expect((await post('/request/decide', { id, act: 'pass' })).msg).toContain('已驳回')
})

test("a claim passed in the new year's first hour belongs to the new year, whose budgets begin unused", async () => {
  const no = await claim('差旅招待', 100)
  const year = (await book()).year + 1
  // Half past midnight at +08:00 is still 31 December in UTC, so a day taken from UTC would book
  // into the old year. Only Date is replaced; real timers go on, which the app's calls may need.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${year}-01-01T00:30:00+08:00`) })
  await post('/claim/decide', { no, act: 'pass' })
  expect(await linesOf(no)).toMatchObject([{ period: `${year}-01` }, {}])
  // The carry-overs made by earlier tests belong to the year before and are not in the new year's
  // book.
  expect(await book()).toMatchObject({ year, month: 1, carries: [], spent: [{ month: 1, amt: 100 }] })
  // The yearly budget of 48,000 goes on, while usage begins again: 100, without the 39,120 of the
  // old year.
  expect(await budgetOf('差旅招待')).toMatchObject({ budget: 48_000, used: 100 })
})

test('at the turn of the year, each year keeps its own budget, and December’s rest goes into January', async () => {
  const item = await newItem('年会', 12_000)
  const { year } = await book()
  // Sets the clock to nine in the morning of a day. It can be called again to move on within one
  // test.
  const at = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${day}T09:00:00+08:00`) })
  at(`${year}-12-31`)
  await post('/claim/decide', { no: await claim(item, 400), act: 'pass' })
  await post('/request', { scope: '年度', month: 12, dept, item, newV: 24_000, memo: '加桌' }, first)
  const [{ id }] = await get('/requests')

  at(`${year + 1}-01-04`)
  // The request was filed in December for that year. Passing it in January still changes the old
  // year's budget, and the notice names that year.
  await post('/request/decide', { id, act: 'pass' })
  const { list } = (await app.call('GET /notice/list', { token: first })).data!
  expect(list[0]!.content).toBe(`${year} 年 · ${dept} · ${item} ¥12,000 → ¥24,000`)
  const past: BudgetBook = await get(`/book?year=${year}`)
  expect(past.budgets.find((row) => row.item === item)).toMatchObject({ budget: 24_000, used: 400 })
  // The raise to 24,000 stays in the past year. The new one keeps the 12,000 that held before.
  expect(await budgetOf(item)).toMatchObject({ budget: 12_000, used: 0 })
  const passedIn = async (which: number | '') =>
    (await get(`/claims?${new URLSearchParams({ dept, item, year: String(which) })}`)).totals.已通过.amt
  // An empty year means the current one, in which nothing has been passed for this item yet.
  expect([await passedIn(year), await passedIn('')]).toEqual([400, 0])
  // A lower bound, because the figure covers the whole company: if the tests run in a December,
  // the claims of other tests count as well.
  expect((await book()).lastDecember).toBeGreaterThanOrEqual(400)

  // A twelfth of 24,000 is 2000; less the 400 spent, December has 1600 left.
  const carry = { item, year, fromM: 12, amt: 1600, memo: '' }
  // March would lie in the year that is over, so it is refused. January is read as the month after
  // that December.
  expect((await post('/carry', { ...carry, toM: 3 })).msg).toContain('次年 1 月')
  const { data } = await post('/carry', { ...carry, toM: 1 })
  // January has its own 1000 and the 1600. Both months are read from the new year's book, so the
  // 1000 of month 12 is the coming December's and not the one that was emptied.
  expect([await monthOf(item, 1), await monthOf(item, 12)]).toEqual([2600, 1000])
  await post('/carry/undo', { id: data.id })
  expect(await monthOf(item, 1)).toBe(1000)
})

test('a short claim uses its invoice once, also when two people file at once or a rejected one is repeated', async () => {
  const imgs = ['data:image/png;base64,AAAA']
  const quick = { name: '王', dept, item: '', amt: 600, date: dayText(), reason: '车票', attach: imgs }
  // The invoice number is typed with a space; further down it is listed without one, which is the
  // form in which repetitions are found.
  const body = { ...quick, invoice: { no: '1234 5678', amt: 600, imgs } }
  // Two people hand in one invoice at the same moment. One gets a document, the other is told that
  // the invoice has been used.
  const replies = await Promise.all([first, second].map((token) => post('/reimburse', body, token)))
  expect(replies.find(({ ok }) => !ok).msg).toContain('发票已被使用')
  const doc = replies.find(({ ok }) => ok).data
  expect(doc).toMatchObject({
    no: expect.stringMatching(/^C-\d{4}-001$/),
    attach: [expect.stringMatching(/^\/api\/files/)],
  })
  expect(doc.nodes.map(({ name }: { name: string }) => name)).toContain('厂长审核')

  const document = (path: string, body: object, token: string): Promise<any> =>
    app.call(`POST /approval${path}`, { token, body })
  // Sent back to be filled in again. The document ends as rejected, which frees its invoice for
  // the resubmission.
  expect(
    await document('/decide', { no: doc.no, step: doc.step, ok: false, op: '重填' }, owner),
  ).toMatchObject({ ok: true })
  // Which of the two won above is open, so the filer is found by the document's byId.
  const again = (await document('/resubmit', { no: doc.no }, doc.byId === 2 ? first : second)).data
  // The body still holds the invoice, but a stated reason for having none takes precedence: the
  // document is listed without an invoice.
  const without = (await post('/reimburse', { ...body, noInvoice: { reason: '其他', memo: '路边摊' } })).data
  expect((await get('/invoices')).list).toMatchObject([
    { kind: '无票报销', source: without.no, amt: 600 },
    { kind: '费用发票', source: again.no, no: '12345678' },
  ])
  // Two documents of 600 wait. The rejected one was resubmitted and is not counted beside its
  // successor.
  expect((await get('/claims')).documents).toMatchObject({ count: 2, amt: 1200 })
  expect(await get('/reimbursements')).toMatchObject([
    { bearer: dept },
    { st: '待审批' },
    { st: '已驳回', amt: 600 },
  ])
  // Photos alone are not enough: the form needs either an invoice or a reason for having none.
  expect((await post('/reimburse', quick)).msg).toBe('请上传发票照片，或选择无票报销')

  const totals = {
    采购发票: { count: 0 },
    费用发票: { count: 1, amt: 600 },
    无票报销: { count: 1, amt: 600 },
  }
  // Each case has a query, the sources expected and whether more follow. A huge limit is accepted,
  // a search ignores spaces around it and the case of letters, part of a number is enough, and a
  // percent sign is looked up as itself instead of matching everything. The totals stay the same
  // whatever the filter.
  for (const [query, sources, more] of [
    ['most=1', [without.no], true],
    ['most=1e30', [without.no, again.no], false],
    [`kind=${encodeURIComponent('费用发票')}`, [again.no], false],
    [`search=%20${without.no.toLowerCase()}`, [without.no], false],
    ['search=345678', [again.no], false],
    ['search=%25', [], false],
  ] as const) {
    const list = sources.map((source) => ({ source }))
    expect(await get(`/invoices?${query}`), query).toMatchObject({ list, more, totals, repeats: 0 })
  }
})

test('the summary groups by department, kind and order, and a repeated invoice shows', async () => {
  const before = await get('/summary')
  // Three documents are counted, but the rejected one adds no money: 1200 is 600 twice.
  expect(before).toMatchObject({ count: 3, passed: 0, rejected: 1, amt: 1200, byDept: [[dept, 1200]] })
  await moveTo('仓储部')
  // Documents keep the department in which they were filed, so moving their people changes nothing
  // in the summary.
  expect(await get('/summary')).toEqual(before)
  await moveTo(dept)
  await app.database.change(async (change) => {
    // The documents are filed directly and not by an endpoint, so the caller has to be found from
    // the token as a request would do it.
    const session = (await findCaller(change.sql, `Bearer ${first}`))!
    const invoice = { no: '1234 5678', amt: 1, date: dayText(), imgs: [] }
    // One row for each difficulty: two amounts that add up to a fraction, a dash for the kind, a
    // text after the order's number, and an amount that is no number.
    for (const [amt, kind, order] of [
      ['0.1', '差旅费', 'SO-1 · 甲'],
      ['5000.2', '差旅费', 'SO-1 · 乙'],
      ['200', '—', '（公共费用）'],
      ['很多', '交通费', 'SO-2'],
    ] as const) {
      const vals = { 报销金额: amt, 报销类型: kind, '关联订单/项目': order }
      // The one of 200 also repeats the invoice of the test before, which gives the single
      // repetition counted at the end.
      await fileDocument(
        { ...change, session },
        { type: '费用报销（门店）', vals, ...(amt === '200' && { invoice }) },
      )
    }
    // A loan has an amount under the same field name but is no reimbursement, so the summary must
    // leave it out.
    await fileDocument({ ...change, session }, { type: '借款', vals: { 报销金额: '7' } })
  })
  const { count, amt, byKind, byOrder } = await get('/summary')
  // Three documents from before and four new ones. 1200, 0.1, 5000.2 and 200 make 6400.3; the
  // amount that is no number counts as 0.
  expect([count, amt]).toEqual([7, 6400.3])
  // The dash joins the documents without a kind: 1200 and 200 make 1400. The orders below lose the
  // text behind their number, so both parts of SO-1 come together as 5000.3.
  expect(byKind.flat()).toEqual(['交通费', 0, '未分类', 1400, '差旅费', 5000.3])
  expect(byOrder.flat()).toEqual(['SO-1', 5000.3, '公共费用', 1400, 'SO-2', 0])
  expect((await get('/invoices')).repeats).toBe(1)
})

test('purchase invoices need the price right, and a manager whose role only looks changes nothing', async () => {
  const kinds = async (token: string) =>
    (await get('/invoices', token)).list.map(({ kind }: { kind: string }) => kind)
  // The administrator sees the purchase invoice as well; for the manager the kind is missing from
  // the list.
  expect(await kinds(app.admin)).toEqual(['采购发票', '无票报销'])
  expect(await kinds(app.manager)).toEqual(['无票报销'])

  await app.call('POST /perm/role/save', {
    token: owner,
    body: { id: 0, name: '只看', note: '', perms: ['fin.view'] },
  })
  const roleId = (await app.call('GET /perm/roles', { token: owner })).data!.find(
    ({ name }) => name === '只看',
  )!.id
  // From here on the second manager can look but not change, so the later tests file and decide
  // with the other two.
  await app.call('POST /perm/assign', { token: owner, body: { uid: 3, roleId } })
  expect(await get('/book', second)).toBeDefined()
  expect((await post('/budget/adjust', { id: 1, was: {}, now: { budget: 1 } }, second)).status).toBe(403)
})

test('a paid reimbursement is booked by its payout, to the account of its item, and its invoice not again', async () => {
  const imgs = ['data:image/png;base64,AAAA']
  const date = dayText()
  const onShortForm = (no: string, item: string, amt: number) => {
    const body = { name: '王', dept, item, amt, date, reason: '送货', attach: [] }
    return post('/reimburse', { ...body, invoice: { no, amt, imgs } }, first)
  }
  // The same expense on the general form: the kind is chosen there as a field, and the item is
  // given beside the values.
  const onGeneralForm = (no: string, item: string, amt: number): Promise<any> => {
    const about = { 报销类型: '交通费', 费用发生日期: date, 费用明细: '送货', 收款方式: '现金' }
    const body = { template: 'claim', vals: { ...about, 报销金额: String(amt) }, item }
    return app.call('POST /approval/docs', {
      token: first,
      body: { ...body, invoice: { no, amt, date, imgs } },
    })
  }
  // Files a reimbursement, approves it step by step as the owner until it no longer waits, and
  // answers the lines booked for it as text. The proof of payment goes with each step, so it is
  // there at whichever step pays. In the text, credits are negative.
  const pay = async (number: string, item: string, amt: number, file = onShortForm) => {
    let doc = (await file(number, item, amt)).data
    const proof = { amt, date, way: '现金', serial: '', imgs }
    while (doc.st === '待审批') {
      const decision = { no: doc.no, step: doc.step, ok: true, op: '同意', proof }
      const reply = await app.call('POST /approval/decide', { token: owner, body: decision })
      expect(reply).toMatchObject({ ok: true })
      doc = reply.data
    }
    return (await bookedFor(app, owner, `报销 ${doc.no}`)).join()
  }
  // Enters an invoice into the ledger's own list. With tax it becomes a special invoice, whose
  // amount is the total less the tax: 113 with 13 gives 100.
  const enter = async (number: string, total: number, tax = 0) => {
    const texts = { code: '', seller: '', seller_taxno: '', check_code: '', category: '', applicant: '' }
    const invoice = {
      id: 0,
      itype: tax ? 'special' : 'normal',
      number,
      idate: dayText(),
      amount: total - tax,
      tax,
      total,
      ...texts,
    }
    return (await app.call('POST /fin/invoice/save', { token: owner, body: invoice })).data!.id
  }
  // Answers how many vouchers were created, so 0 means that the cost was booked already.
  const book = async (id: number, uses?: Record<string, string>) =>
    (
      await app.call('POST /fin/invoice/to-voucher', {
        token: owner,
        body: { ids: [id], uses },
      })
    ).data!.created

  // The account belongs to the item and not to its name: after the rename the cost still goes to
  // 6601.
  await post('/item/rename', { name: '运输费用', to: '物流费' })
  expect((await get('/choices')).items).toContain('物流费')
  expect(await pay('20000000000000000001', '物流费', 80, onGeneralForm)).toBe('6601 80, 1001 -80')
  // The payout has already booked this number, so entering the invoice afterwards creates no
  // second voucher.
  expect(await book(await enter('20000000000000000001', 80))).toBe(0)

  // 8 were typed in place of 80: the rest is paid by the same person, and no more than that.
  const short = (await onGeneralForm('20000000000000000003', '物流费', 80)).data
  let paid = short
  const proof = { amt: 8, date, way: '现金', serial: '', imgs }
  while (paid.st === '待审批') {
    const decision = { no: paid.no, step: paid.step, ok: true, op: '同意', proof }
    paid = (await app.call('POST /approval/decide', { token: owner, body: decision })).data
  }
  const payRest = (amt: number, token = owner): Promise<any> =>
    app.call('POST /approval/pay-rest', { token, body: { no: paid.no, proof: { ...proof, amt } } })
  // The rest belongs to the one who made the first payout. Anyone else is told that there is
  // nothing for them to pay.
  expect((await payRest(72, first)).msg).toContain('没有您要补付的金额')
  expect((await payRest(73)).msg).toContain('只差 ¥72')
  // The proof adds up: 8 and 30 make 38, and 42 more complete the 80. After that even 1 is too
  // much.
  expect((await payRest(30)).data.payProof.amt).toBe(38)
  expect((await payRest(42)).data.payProof.amt).toBe(80)
  expect((await payRest(1)).ok).toBe(false)
  const booked = await bookedFor(app, owner, `报销 ${paid.no}`)
  // Each payout has a voucher of its own, three for one document.
  expect(booked.join()).toBe('6601 8, 1001 -8,6601 30, 1001 -30,6601 42, 1001 -42')

  const bill = await enter('20000000000000000002', 70)
  // The other order: the invoice is booked as an expense first, so the payout that follows books
  // nothing.
  expect(await book(bill, { [bill]: 'expense' })).toBe(1)
  expect(await pay('20000000000000000002', '物流费', 70)).toBe('')
  expect((await get('/mine', first)).at(-1)).toMatchObject({ item: '物流费', amt: 70, isDocument: true })

  // Both have used up the department's budget, and the filer sees each once.
  await post('/budget/add', { dept, item: '物流费', amt: 1000 })
  // Reimbursements charge the budget as claims do, even before it existed: 80, 80 and 70 make 230.
  expect(await budgetOf('物流费')).toMatchObject({ used: 230 })
  const own = (await get('/mine', first)).filter(({ item }: { item: string }) => item === '物流费')
  expect(own).toHaveLength(3)
  // One of them was for the office. Its three payouts go over together.
  expect(await post('/claim/correct', { no: paid.no, dept, item: '办公费用' })).toMatchObject({ ok: true })
  expect(await budgetOf('物流费')).toMatchObject({ used: 150 })
  // The payouts share day, account, department and memo, so 8, 30 and 42 are moved as one sum of
  // 80.
  expect((await bookedFor(app, owner, `更正 ${paid.no}`)).join()).toBe('6601 -80, 6602 80')
  // The voucher of another one's invoice holds its cost.
  const correct = async (amt: number) => {
    const { no } = (await get('/mine', first)).find((each: { amt: number }) => each.amt === amt)
    await post('/claim/correct', { no, dept, item: '办公费用' })
    return (await bookedFor(app, owner, `更正 ${no}`)).join()
  }
  // The invoice was booked to 6602 already, so the account stays the same and the correction
  // changes the memo of the cost.
  expect(await correct(70)).toBe('6602 -70, 6602 70')
  // The claim is already where it should go, so the repeated call books nothing and the same two
  // lines are found.
  expect(await correct(70)).toBe('6602 -70, 6602 70')
  // The tax of an invoice that comes later is taken off where the cost stands by now.
  await pay('20000000000000000004', '物流费', 113)
  expect(await correct(113)).toBe('6601 -113, 6602 113')
  // The cost of 113 was moved to 6602 before the invoice came, so its 13 of tax are taken from
  // 6602 and not from 6601.
  await book(await enter('20000000000000000004', 113, 13))
  expect((await bookedFor(app, owner, '20000000000000000004')).join()).toBe('6602 -13, 2221 13')
})

test('what was spent before its budget existed counts, and only the management sets budgets', async () => {
  await post('/item/add', { name: '租赁', budget: 0 })
  await post('/claim/decide', { no: await claim('租赁', 900), act: 'pass' })
  const budget = { dept, item: '租赁', amt: 1000 }
  expect((await post('/budget/add', budget, first)).status).toBe(403)
  await post('/budget/add', budget)
  // Usage is summed from the passed claims, so the 900 count although they were passed before the
  // budget was set.
  expect(await budgetOf('租赁')).toMatchObject({ budget: 1000, used: 900 })
  expect((await get('/items')).at(-1)).toMatchObject({ name: '租赁', used: 900 })
})

test('a claim that was passed under the wrong item goes over with its budget and its cost, and back', async () => {
  for (const [name, amt] of [
    ['翻译', 1000],
    ['会务', 2000],
  ] as const)
    await newItem(name, amt)
  const no = await claim('翻译', 300)
  const move = (item: string) => post('/claim/correct', { no, dept, item })
  // A waiting claim has charged nothing and booked nothing, so there is nothing to correct; the
  // message names its state.
  expect((await move('会务')).msg).toContain('待审批')
  await post('/claim/decide', { no, act: 'pass' })
  const used = async () => [(await budgetOf('翻译')).used, (await budgetOf('会务')).used]
  // Debits are summed for each item, and sums of zero drop out. An item whose cost has moved away
  // therefore disappears from the result.
  const costs = () => app.database.sql`
    select memo, cast(sum(debit) as bigint) as cents from fin_lines where company = ${OTHER_COMPANY} and memo in ('翻译', '会务')
    group by memo having sum(debit) <> 0`
  await move('会务')
  expect([await used(), await costs()]).toEqual([[0, 300], [{ memo: '会务', cents: 30_000 }]])
  // The way back has to start from where the cost stands after the first correction, not from the
  // original voucher. Usage and cost end where they began.
  await move('翻译')
  expect([await used(), await costs()]).toEqual([[300, 0], [{ memo: '翻译', cents: 30_000 }]])
})

test('a department that takes the name of a deleted one also takes its budgets and claims', async () => {
  // Both departments get a budget of 1000 for the same item and a passed claim of 100, so joining
  // them has to add two rows and not just rename one.
  for (const name of ['装配一组', '装配二组']) {
    await app.call('POST /dept/save', { token: owner, body: { name } })
    await post('/budget/add', { dept: name, item: '办公费用', amt: 1000 })
    const { data } = await post('/claim', { dept: name, item: '办公费用', amt: 100, memo: '' }, first)
    await post('/claim/decide', { no: data.no, act: 'pass' })
  }
  const { data: depts } = await app.call('GET /dept/list', { token: owner })
  const [gone, id] = ['装配一组', '装配二组'].map((name) => depts!.find((each) => each.name === name)!.id)
  await app.call('POST /dept/del', { token: owner, body: { id: gone } })
  const renamed = { id, was: { name: '装配二组' }, now: { name: '装配一组' } }
  // Taking the deleted department's name is what joins the two. One budget remains, with 1000 and
  // 1000 as its amount and 100 and 100 as its usage.
  expect(await app.call('POST /dept/save', { token: owner, body: renamed })).toMatchObject({ ok: true })
  const own = (await book()).budgets.filter((row) => row.dept.startsWith('装配'))
  expect(own).toMatchObject([{ dept: '装配一组', budget: 2000, used: 200 }])
})
