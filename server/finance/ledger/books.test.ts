/** Whatever is done to the books, in whatever order and across a year's end, they stay books that add up. */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import type { Api, DataOf } from '../../../api/contract'
import { CASH_SUBJECTS, type SubjectCode, SUBJECTS } from '../../../api/finance/ledger/subjects'
import { sum, toCents, toYuan } from '../../../api/money'
import { thisMonth } from '../../../api/times'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)

/**
 * Cuts the query off a key, so `GET /fin/trial?period=2024-01` finds its reply type under `GET
 * /fin/trial`. A key without a question mark stays as it is.
 */
type Route<Key> = (Key extends `${infer Path}?${string}` ? Path : Key) & keyof Api

/**
 * Fails the test on a refused call, naming the route. Steps that may rightly be refused use
 * `app.call` and judge the reply themselves.
 */
async function ask<Key extends string>(key: Key, body?: unknown) {
  const reply = await app.call(key, { token, body })
  expect(reply, key).toMatchObject({ ok: true })
  return reply.data as DataOf<Route<Key>>
}

// Invoices are booked today, so this month is one of the periods.
const PERIODS = ['2023-11', '2023-12', '2024-01', '2024-02', thisMonth()]

const period = fc.constantFrom(...PERIODS)
const cents = fc.integer({ min: 1, max: 99_999_999 })
/**
 * Half of the draws come from the short second list, so that cash flow and profit are moved often
 * and not only by chance. Both sides of a transfer may be the same subject.
 */
const subject = fc.oneof(
  fc.constantFrom(...SUBJECTS.keys()),
  fc.constantFrom(...CASH_SUBJECTS, '6001', '6602'),
)
/** Each transfer is a debit and a credit line of one amount; a negative one is a correction in red. */
const transfers = (amount: fc.Arbitrary<number>) =>
  fc.array(fc.tuple(subject, subject, amount), { minLength: 1, maxLength: 3 })
const lines = transfers(
  fc.oneof({ arbitrary: cents, weight: 4 }, { arbitrary: cents.map((n) => -n), weight: 1 }),
)
/**
 * The `const` type parameter keeps each name a literal type. Without it, `Step` would be no union
 * that the switch in `take` can narrow.
 */
const kind = <const Kind>(name: Kind) => fc.constant(name)

/**
 * Vouchers make up a third of the steps, 3 of a total weight of 9. `pick` is any natural number,
 * because how many vouchers there will be is known only when the step is taken.
 */
const step = fc.oneof(
  fc.record({ kind: kind('opening'), lines: transfers(cents) }),
  { arbitrary: fc.record({ kind: kind('voucher'), period, lines }), weight: 3 },
  fc.record({ kind: kind('edit'), pick: fc.nat(), period, lines }),
  fc.record({ kind: kind('delete'), pick: fc.nat() }),
  fc.record({ kind: kind('asset'), cents, years: fc.constantFrom(0.25, 1, 6) }),
  fc.record({ kind: kind('depreciate'), period }),
  fc.record({ kind: kind('invoice'), cents }),
)
type Step = typeof step extends fc.Arbitrary<infer Each> ? Each : never

/**
 * Counts on through all runs and isn't reset with the books, so no invoice number comes twice.
 */
let invoices = 0
/** Opening balances may have said meanwhile when the books begin. */
const BEFORE_THE_BOOKS = '此前的金额已在期初余额中'

/**
 * Sees only the months in `PERIODS`. A step that booked into another month would escape the sums
 * in `expectSoundBooks`.
 */
async function allVouchers() {
  const lists = await Promise.all(PERIODS.map((each) => ask(`GET /fin/voucher/list?period=${each}`)))
  return lists.flatMap(({ list }) => list)
}

async function take(next: Step) {
  // Each transfer becomes two lines of one amount, so whatever is drawn balances: `['1002',
  // '4001', 100_000]` debits 1002 and credits 4001 with 1000 yuan.
  const items = ('lines' in next ? next.lines : []).flatMap(([debit, credit, amount]) => [
    { code: debit, debit: toYuan(amount), credit: 0 },
    { code: credit, debit: 0, credit: toYuan(amount) },
  ])
  const voucher = 'period' in next && { period: next.period, vdate: '', attach: 0, summary: '', items }
  const vouchers = 'pick' in next ? await allVouchers() : []
  // With 3 vouchers, a pick of 7 takes the second one. With none, the remainder is NaN and nothing
  // is picked, so that edit and delete do nothing.
  const picked = 'pick' in next ? vouchers[next.pick % vouchers.length] : undefined
  switch (next.kind) {
    case 'opening': {
      const text = items.map(({ code, debit, credit }) => [code, '', debit, credit].join('\t')).join('\n')
      return ask('POST /fin/opening/import', { text, replace: true })
    }
    case 'voucher': {
      const { ok, msg } = await app.call('POST /fin/voucher', { token, body: { ...voucher, id: 0 } })
      // A refusal passes only with the message about the opening balances, since an earlier step
      // may have imported some that begin after this period.
      return expect(ok || msg?.includes(BEFORE_THE_BOOKS)).toBe(true)
    }
    case 'edit': {
      if (!picked) return
      const opened = picked.items.map(({ subject_code: code, debit, credit }) => ({ code, debit, credit }))
      // What the list showed goes along with the change, as a form would send what it had opened.
      const was = { vdate: picked.vdate, items: opened }
      const body = { id: picked.id, was, now: { vdate: `${next.period}-01`, items } }
      const reply = await app.call('POST /fin/voucher', { token, body })
      // Only vouchers entered by hand must accept the edit. For those of other sources either
      // answer will do, as the books are checked afterwards anyway.
      if (picked.source === 'manual') expect(reply.ok || reply.msg?.includes(BEFORE_THE_BOOKS)).toBe(true)
      return
    }
    case 'delete':
      return picked && ask('POST /fin/voucher/del', { id: picked.id })
    case 'asset': {
      const texts = {
        name: '机器',
        cat: 'machine',
        spec: '',
        buy_date: '',
        use_dept: '',
        location: '',
        keeper: '',
      }
      const figures = { origin_value: toYuan(next.cents), dep_years: next.years, salvage_rate: 4 }
      return ask('POST /fin/asset/save', { ...texts, ...figures, id: 0 })
    }
    case 'depreciate':
      return ask('POST /fin/asset/depreciate', { period: next.period })
    case 'invoice': {
      const texts = {
        code: '',
        idate: '',
        seller: '',
        seller_taxno: '',
        check_code: '',
        category: '',
        applicant: '',
      }
      const figures = { amount: toYuan(next.cents), tax: toYuan(next.cents * 0.13), total: '' }
      const number = String(10_000_000 + ++invoices)
      await ask('POST /fin/invoice/save', { ...texts, ...figures, id: 0, itype: 'special', number })
      const { list } = await ask('GET /fin/invoice/list')
      // Sends all listed invoices, also those that an earlier step has posted. Posting them twice
      // would show in the last sum of `expectSoundBooks`.
      return ask('POST /fin/invoice/to-voucher', { ids: list.map(({ id }) => id) })
    }
  }
}

/** The reports are held against sums that this test makes of the opening balances and the voucher lists. */
async function expectSoundBooks() {
  const vouchers = await allVouchers()
  const booked = vouchers.flatMap(({ vdate, items, source }) => {
    // Judged for the whole voucher: one line on 4103 marks its other lines too, which keeps the
    // carried income and expenses out of the month's profit below.
    const isClosing = items.some(({ subject_code }) => subject_code === '4103')
    return items.map((line) => ({
      ...line,
      code: line.subject_code,
      month: vdate.slice(0, 7),
      isClosing,
      source,
    }))
  })
  const openings = (await ask('GET /fin/opening/list')).list
  const net = (rows: { debit: number; credit: number }[]) => sum(rows, ({ debit, credit }) => debit - credit)
  const isCash = ({ code }: { code: SubjectCode }) => CASH_SUBJECTS.includes(code)

  for (const each of PERIODS) {
    const own = booked.filter(({ month }) => month === each)
    // Opening balances have no month here and count in every period. Months compare rightly as
    // text, being year first.
    const upToNow = [...openings, ...booked.filter(({ month }) => month <= each)]
    const trial = await ask(`GET /fin/trial?period=${each}`)
    const debit = sum(own, (line) => line.debit)
    expect(trial.total).toEqual({ debit, credit: debit })
    const onDebitSide = ({ code, end }: (typeof trial.list)[number]) =>
      SUBJECTS.get(code)!.side === 'debit' ? end : -end
    expect(sum(trial.list, onDebitSide)).toBe(0)
    for (const row of trial.list) {
      const ledger = await ask(`GET /fin/ledger?period=${each}&code=${row.code}`)
      expect([ledger.open, sum(ledger.list, (line) => line.debit), ledger.end]).toEqual([
        row.open,
        row.debit,
        row.end,
      ])
      // Income, expenses, 4103 and 4104 are left out, because a new year moves their balances into
      // 4104. They are compared together as `retained` below.
      if (!/^(6|410[34])/.test(row.code))
        expect(toCents(onDebitSide(row))).toBe(toCents(net(upToNow.filter(({ code }) => code === row.code))))
    }

    const report = await ask(`GET /fin/report?period=${each}`)
    const valueOf = (key: string) => [...report.pl, ...report.bs_l].find((line) => line.key === key)!.value
    expect(report.bs_a.at(-1)!.value).toBe(report.bs_l.at(-1)!.value)
    expect(report).toMatchObject({
      balanced: true,
      cash_match: true,
      cash_net: net(own.filter(isCash)),
      cash_end: net(upToNow.filter(isCash)),
    })
    // Income stands in credit, so the sign is turned. Subtracting from 0 avoids -0, which `toBe`
    // tells apart from 0.
    expect(valueOf('profit_net')).toBe(
      0 - net(own.filter(({ code, isClosing }) => code >= '6' && !isClosing)),
    )
    // Carrying over only shifts amounts among these subjects, so their sum holds across years: 500
    // yuan earned in 2023-12 are still in it in 2024-01.
    expect(valueOf('retained')).toBe(0 - net(upToNow.filter(({ code }) => /^(6|410[34])/.test(code))))
  }

  // The register's accumulated depreciation must follow its vouchers, also after one of them was
  // deleted or edited.
  const written = booked.filter(({ source, code }) => source === 'depreciation' && code === '1602')
  expect((await ask('GET /fin/asset/list')).sum.acc).toBe(0 - net(written))
  const posted = (await ask('GET /fin/invoice/list')).list.filter(({ expense_id }) => expense_id)
  const paid = booked.filter(({ source }) => source === 'expense')
  expect(sum(posted, ({ total }) => total)).toBe(sum(paid, ({ credit }) => credit))
}

/**
 * Runs share one database, so each must begin from empty tables. The deletes name no company and
 * clear these tables for all of them.
 */
async function emptyTheBooks() {
  await app.database.change(async ({ sql }) => {
    await sql`delete from fin_vouchers`
    await sql`delete from fin_lines`
    await sql`delete from fin_totals`
    await sql`delete from fin_openings`
    await sql`delete from fin_depreciations`
    await sql`delete from fin_invoices`
    await sql`delete from list_rows where list = 'fixedAssets'`
  })
}

// Steps are taken one after another, since edits, deletions and postings depend on what earlier
// ones left. The first voucher puts capital into the earliest period, so no run starts with empty
// books. `size: 'max'` lets sequences really reach 24 steps, which the library's default would
// keep shorter.
test(
  'debit equals credit, the ledgers the trial balance, and the cash flow the change in cash',
  { timeout: 240_000 },
  () =>
    fc.assert(
      fc.asyncProperty(fc.array(step, { minLength: 4, maxLength: 24, size: 'max' }), async (steps) => {
        await emptyTheBooks()
        await take({ kind: 'voucher', period: PERIODS[0]!, lines: [['1002', '4001', 100_000]] })
        for (const next of steps) await take(next)
        await expectSoundBooks()
      }),
      { numRuns: 25 },
    ),
)
