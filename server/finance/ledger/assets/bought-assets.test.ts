/** An asset that was bought is in the books once, whoever enters it first: its cost as an asset, its price as paid. */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText, thisMonth } from '../../../../api/times'
import type { TwinAnswers } from '../../../../api/same-event'
import { shareTestApp } from '../../../testing/app'
import { openCompany } from '../../../testing/company'
import { openBooks } from '../../../testing/hand-kept'
import { material, newInvoice } from '../../../testing/materials'
import { person } from '../../../testing/people'

/**
 * Runs one purchase through the real endpoints by several roads and in several orders, and
 * compares the closing balances. `founded` opens a company with two people: one registers the
 * machine and follows the health check, the other brings in the invoice, claim or voucher. `enter`
 * answers the questions about twins on the way, `follow` books what the check proposes, and `ends`
 * reads the result. The counters for companies and invoices are shared by the cases and only go
 * up, so no case meets the books of another.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())
type Person = Awaited<ReturnType<typeof person>>

/**
 * The cost without tax. With the 11,700 of a special invoice, 101,700 is paid.
 */
const COST = 90_000
let company = 800
let invoices = 20_000_000

/** Without an `answer`, whoever is asked knows that there is only one machine. */
async function enter(by: Person, key: string, body: object, answer: 'same' | 'other' = 'same') {
  // Answers pile up here and go out again with every try, since one entry may raise several
  // questions in turn. The loop ends at the first reply that asks nothing.
  const twins: TwinAnswers = {}
  for (;;) {
    const reply = await by.call(key, { ...body, twins })
    if (!reply.twin) return reply
    twins[reply.twin.id] = answer
  }
}

const line = (code: string, debit: number, credit: number) => ({ code, debit, credit })
const voucher = (summary: string, ...items: object[]) => ({
  period: thisMonth(),
  vdate: dayText(),
  attach: 0,
  summary,
  items,
})

/**
 * The tax is passed apart from the amount: 90,000 and 11,700 for a special invoice, 90,000 and 0
 * for a normal one. Only the second call can ask about a twin here, as it is the one that goes
 * through `enter`.
 */
async function bill(by: Person, itype: string, amount: number, tax: number) {
  const number = String(++invoices)
  const fields = newInvoice({ itype, number, amount, tax, seller: '大族', category: '办公费' })
  const { id } = await by.must('POST /fin/invoice/save', fields)
  return enter(by, 'POST /fin/invoice/to-voucher', { ids: [id] })
}

/** Each road with what the machine costs by it, tax included. */
const ROADS: Record<string, [paid: number, enter: (by: Person, boss: Person) => Promise<unknown>]> = {
  专票: [101_700, (by) => bill(by, 'special', COST, 11_700)],
  普票: [COST, (by) => bill(by, 'normal', COST, 0)],
  报销: [
    COST,
    async (by, boss) => {
      const texts = { code: '', head: '', note: '' }
      await boss.call('POST /dept/save', { id: 0, name: '财务部', parent: 0, parentId: 0, ...texts })
      const { depts, items } = await by.must('GET /expense/choices')
      const claim = { dept: depts[0], item: items[0], amt: COST, memo: '' }
      const { no } = await by.must('POST /expense/claim', claim)
      // The claim is decided by the other person, and the question about a twin is answered at
      // this step, not when the claim is made.
      return enter(boss, 'POST /expense/claim/decide', { no, act: 'pass' })
    },
  ],
  手工凭证: [
    101_700,
    (by) =>
      enter(
        by,
        'POST /fin/voucher',
        voucher('激光机', line('1601', COST, 0), line('2221', 11_700, 0), line('1002', 0, 101_700)),
      ),
  ],
  手工记费用: [
    COST,
    (by) => enter(by, 'POST /fin/voucher', voucher('付大族', line('6602', COST, 0), line('1002', 0, COST))),
  ],
}

function machine(name: string, origin_value: number) {
  // Bought today, so its first charge falls in the next month and no depreciation blurs the
  // balances.
  const texts = { cat: 'machine', spec: '', buy_date: dayText(), use_dept: '', location: '', keeper: '' }
  return { id: 0, name, ...texts, origin_value, dep_years: 10, salvage_rate: 5 }
}

const register = (by: Person) => by.must('POST /fin/asset/save', machine('激光机', COST))

/** Saves what 数据体检 proposes for the assets, as long as it does. */
async function follow(by: Person, answer?: 'other') {
  // At most three proposals may be needed. If the fourth look still finds one, it is saved too,
  // but the test fails.
  for (let round = 0; round < 4; round++) {
    const { items } = await by.must('GET /fin/health')
    const found = items.find(({ name }: { name: string }) => name === '台账与总账一致')
    if (!found.voucher) return
    const { vdate, summary, items: lines } = found.voucher
    // Period and day come after the spread, so that the proposal's own day replaces today and the
    // period is cut from it: 2031-05-31 gives 2031-05.
    const proposed = { ...voucher(summary, ...lines), period: vdate.slice(0, 7), vdate }
    await enter(by, 'POST /fin/voucher', proposed, answer)
  }
  throw new Error('It goes on proposing')
}

/** A company of today with two people who keep its books. */
async function founded() {
  const { inside } = await openCompany(app, ++company)
  await inside(async ({ sql }) => {
    await sql`update companies set created_at = ${Date.now()} where id = ${company}`
    await sql`update members set role = 'admin' where company = ${company} and user_id = 2`
  })
  return [await person(app, 'admin', company), await person(app, 'manager', company)] as const
}

/** What the accounts hold, without those that hold nothing. */
async function ends(by: Person) {
  const { list } = await by.must(`GET /fin/trial?period=${thisMonth()}`)
  const all = list.map(({ code, end }: { code: string; end: number }) => [code, end])
  // Accounts at nil are dropped, so a `toEqual` on the result also proves that no expense account
  // kept a part of the price.
  return Object.fromEntries(all.filter(([, end]: [string, number]) => end))
}

/**
 * The check comes after both entries, or between them and again at the end. In the second order it
 * has to book the asset before any payment is known.
 */
const ORDERS = ['road register check', 'register check road check', 'register road check']

// Five roads in three orders make fifteen cases, each with a company of its own.
test.each(Object.keys(ROADS).flatMap((road) => ORDERS.map((order) => [road, order] as const)))(
  '%s: %s',
  async (road, order) => {
    const [first, second] = await founded()
    const [paid, buy] = ROADS[road]!
    for (const step of order.split(' ')) {
      if (step === 'road') await buy(second, first)
      if (step === 'register') await register(first)
      if (step === 'check') await follow(first)
    }
    // The proposal knew of no tax. A second voucher by hand isn't written, so the first one keeps its amount.
    const tax = road === '手工凭证' && order.startsWith('register check') ? 0 : paid - COST
    // An end is counted on the account's own side. Deductible tax is a debit on 2221 and so shows
    // as -11,700, like the money that left 1002. Without tax, the spread adds no key.
    expect(await ends(first)).toEqual({
      1601: COST,
      [road === '报销' ? 1001 : 1002]: -COST - tax,
      ...(tax && { 2221: -tax }),
    })
  },
)

test.each(ORDERS)('a machine that was registered with its tax is brought to its cost: %s', async (order) => {
  const [first, second] = await founded()
  const check = async () => {
    const { items } = await first.must('GET /fin/health')
    return items.find(({ name }: { name: string }) => name === '台账与总账一致')
  }
  for (const step of order.split(' ')) {
    if (step === 'road') await bill(second, 'special', COST, 11_700)
    // The register takes the price paid, 101,700, while the invoice puts only 90,000 into the
    // cost. The difference is the 11,700 of tax.
    if (step === 'register') await first.must('POST /fin/asset/save', machine('激光机', 101_700))
    if (step === 'check') await follow(first)
  }
  expect((await check()).hint).toContain('激光机 的原值含有已抵扣的税额，请在台账中改为 ¥90,000')
  const [{ id }] = (await first.must('GET /fin/asset/list')).list
  // The edit carries the old value next to the new one, and only for the field that changes.
  const edit = { id, was: { origin_value: 101_700 }, now: { origin_value: COST } }
  await first.must('POST /fin/asset/save', edit)
  await follow(first)
  expect((await check()).state).toBe('ok')
  expect(await ends(first)).toEqual({ 1601: COST, 1002: -101_700, 2221: -11_700 })
})

test('a machine that has only its price in common with an invoice keeps its cost', async () => {
  const [first, second] = await founded()
  await bill(second, 'special', COST, 11_700)
  // The cost equals the invoice's 90,000 plus 11,700, but name and day differ. The price alone
  // mustn't bring up the advice about tax.
  await first.must('POST /fin/asset/save', { ...machine('冲床', 101_700), buy_date: dayText(-400) })
  const { items } = await first.must('GET /fin/health')
  const { hint } = items.find(({ name }: { name: string }) => name === '台账与总账一致')
  expect(hint).not.toContain('税额')
})

test('two machines of one price are two, and one that was sold by a voucher is not bought again', async () => {
  const [first, second] = await founded()
  // In the first round `undefined` falls back to the default, 'same'. In the second, 'other' tells
  // the check's voucher apart from the first machine's.
  for (const answer of [undefined, 'other'] as const) {
    // No question comes up in the second round, because the register asks only about assets that
    // somebody else entered.
    await register(first)
    await follow(first, answer)
    await bill(second, 'special', COST, 11_700)
  }
  // Twice 90,000 of cost, twice 101,700 paid and twice 11,700 of tax.
  expect(await ends(first)).toEqual({ 1601: 2 * COST, 1002: -203_400, 2221: -23_400 })
  // The sale takes 90,000 off 1601, while the register still lists two machines of 180,000
  // together. The check must ask for a deletion there and not propose to book the cost again.
  const sold = voucher('卖出激光机', line('1002', COST, 0), line('1601', 0, COST))
  await first.must('POST /fin/voucher', sold)
  const { items } = await first.must('GET /fin/health')
  const check = items.find(({ name }: { name: string }) => name === '台账与总账一致')
  expect(check).toMatchObject({ state: 'part', hint: expect.stringContaining('请在台账中删除') })
  expect(check).not.toHaveProperty('voucher')

  // The other one is scrapped as 数据体检 proposes, and a colleague writes the same by hand.
  const { list } = await first.must('GET /fin/asset/list')
  // Deleting both leaves the last 90,000 on 1601, since the register doesn't touch the cost in the
  // books. The proposal that follows clears it.
  for (const { id } of list) await first.must('POST /fin/asset/del', { id })
  await follow(first)
  expect(await ends(first)).not.toHaveProperty('1601')
  const scrapped = voucher('激光机报废', line('6711', COST, 0), line('1601', 0, COST))
  // Sent without `enter`, so that the question itself comes back and can be read.
  const asked = await second.call('POST /fin/voucher', { ...scrapped, twins: {} })
  expect(asked.msg).toContain('已登记过 ¥90,000（清理 激光机')
})

test('a machine that came into the store by an order is paid once, and leaves the material as an asset', async () => {
  const books = await openBooks(app, ++company)
  const { post, get, keep } = books
  const [month] = books.months
  // The order's price includes tax: 11,300 is the invoice's 10,000 plus 1,300. The asset is
  // registered at 10,000.
  const { sku } = await post('/mat/save', material({ name: '钻床', unit: '台', price: 11_300 }))
  await books.buy(await books.supplier('大族激光'), sku, 1, 11_300, 'WH-01')
  await books.invoice(String(++invoices), '大族激光', 10_000, 1300)
  const place = { wh: 'WH-01', loc: '', rel: '', by: '', order: '' }
  await post('/wms/doc/book', { kind: '出库', sku, qty: 1, ...place })
  await post('/fin/asset/save', machine('钻床', 10_000))
  const { items } = await get('/fin/health')
  const { voucher: proposed } = items.find(({ name }: { name: string }) => name === '台账与总账一致')
  await post('/fin/voucher', { ...voucher(proposed.summary, ...proposed.items), vdate: proposed.vdate })
  // Debits are positive here, unlike in `ends`, so the tax stands at 1,300. The three figures add
  // up to nil, which leaves nothing over for material or expenses.
  keep(month, { 1601: 10_000, 2221: 1300, 1002: -11_300 })
  await books.expectAlike()
  expect(await get('/fin/stock/gap')).toMatchObject({ gap: 0, causes: [], rests: [] })
})
