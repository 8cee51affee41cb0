/*
 * Sends requests to the finance endpoints as the administrator of a company whose books start
 * empty, and checks the answers down to single amounts. The tests share one app and its database
 * and run from top to bottom, so later ones build on what earlier ones have booked: the vouchers
 * of December 2011 give the opening profit of 2012, the cash of the current month and the day from
 * which old machines are charged. Tests that look at vouchers keep to months of their own, so that
 * lists and numbers stay predictable. Only payments, receipts and wages are posted by direct calls
 * within a database change.
 */
import { describe, expect, test, vi } from 'vitest'
import type { Voucher } from '../../../api/finance/ledger/vouchers'
import type { Report } from '../../../api/finance/ledger/reports'
import { dayText, thisMonth } from '../../../api/times'
import { expectSoonRead } from '../../../test/large-texts'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { postPayment } from './automatic'
import { postReceipt } from './receipt-vouchers'
import { postWages } from './wage-vouchers'

const app = await shareTestApp()
/**
 * Nearly everything is booked with this token. `app.admin` belongs to the demonstration, and
 * serves where ready data or a stranger is needed.
 */
const token = await app.signIn('admin', OTHER_COMPANY)
const call = <Key extends string>(key: Key, body?: unknown) => app.call(key, { token, body })

/**
 * Amounts are in yuan, and a credit that is left out counts as 0.
 */
type Line = [code: string, debit: number, credit?: number]
const itemsOf = (lines: Line[]) => lines.map(([code, debit, credit = 0]) => ({ code, debit, credit }))
/**
 * The `period` stays 2010-01 whatever the date is, because the voucher is filed by its `vdate`:
 * one of 2010-03-05 gets the number 记-201003-001.
 */
const save = (vdate: string, lines: Line[]) =>
  call('POST /fin/voucher', {
    period: '2010-01',
    vdate,
    attach: '',
    summary: '摘要',
    items: itemsOf(lines),
  })
/**
 * `was` repeats what the caller has read, and the server refuses the change if the stored voucher
 * differs from it by now. So pass a voucher that was just read, unless a stale one is the point of
 * the test.
 */
function edit({ id, vdate, items }: Voucher, date: string, lines: Line[]) {
  const opened = items.map(({ subject_code: code, debit, credit }) => ({ code, debit, credit }))
  const now = { vdate: date, items: itemsOf(lines) }
  return call('POST /fin/voucher', { id, was: { vdate, items: opened }, now })
}
const transfer = (debit: string, credit: string, yuan: number): Line[] => [
  [debit, yuan],
  [credit, 0, yuan],
]
const vouchersOf = async (period: string) => (await call(`GET /fin/voucher/list?period=${period}`)).data!.list
const reportOf = async (period: string) => (await call(`GET /fin/report?period=${period}`)).data!
/**
 * All four sections become one object, so that a test can name figures of the profit, the balance
 * sheet and the cash flow side by side. Of two rows with the same key, the later would win.
 */
const amounts = ({ pl, bs_a, bs_l, cf }: Report) =>
  Object.fromEntries([...pl, ...bs_a, ...bs_l, ...cf].map(({ key, value }) => [key, value]))
const stateOf = async (name: string) =>
  (await call('GET /fin/health')).data!.items.find((check) => check.name === name)!.state

// This has to come first: any voucher that is saved before it would put balances into the trial of
// this month.
test('a new company has empty books, and the demonstration has sound ones', async () => {
  expect(await call('GET /fin/health')).toMatchObject({ data: { score: 0, done: 0 } })
  expect(await call(`GET /fin/trial?period=${thisMonth()}`)).toMatchObject({ data: { list: [] } })
  const { items } = (await app.call('GET /fin/health', { token: app.admin })).data!
  expect(items.filter(({ mod, state }) => mod === '总账' && state !== 'ok')).toEqual([])
})

describe('vouchers', () => {
  // The first column is both the title of the test and the message that is expected. The amount
  // 0.004 rounds to no cents at all, so neither of its lines counts and the voucher is refused as
  // empty, not as unbalanced.
  test.each<[string, string, Line[]]>([
    [
      '借贷不平：借 100.00，贷 99.99',
      '2010-01-05',
      [
        ['6602', 100],
        ['1001', 0, 99.99],
      ],
    ],
    ['科目不存在：9999', '2010-01-05', transfer('9999', '1001', 1)],
    ['请至少填一行分录', '2010-01-05', transfer('6602', '1001', 0.004)],
    ['同一行不能同时填借方和贷方', '2010-01-05', [['6602', 5, 5]]],
    ['凭证日期不正确', '2010-02-30', transfer('6602', '1001', 1)],
  ])('%s', async (msg, date, lines) => {
    expect(await save(date, lines)).toMatchObject({ ok: false, msg })
  })

  // The number belongs to the month: a new day within March keeps 记-201003-001, while April gives
  // the voucher a number of its own and leaves March empty.
  test('a voucher moves with its date, and a refused change leaves it as it was', async () => {
    expect(await save('2010-03-05', transfer('6602', '1001', 10))).toMatchObject({
      data: { vno: '记-201003-001' },
    })
    const [voucher] = await vouchersOf('2010-03')
    // A debit of 7 without any credit is refused. The whole voucher is compared afterwards, so a
    // change that was saved by half would show.
    await edit(voucher!, '2010-03-05', [['6602', 7]])
    expect(await vouchersOf('2010-03')).toEqual([voucher])
    expect(await edit(voucher!, '2010-03-09', transfer('6602', '1001', 9))).toMatchObject({
      data: { vno: '记-201003-001' },
    })
    // `voucher` still has the date 2010-03-05, but 2010-03-09 is stored since the last change. The
    // refusal names the newer value, and the voucher must be read again before it can be moved to
    // April.
    expect(await edit(voucher!, '2010-03-20', transfer('6602', '1001', 8))).toMatchObject({
      msg: '「凭证日期」刚被其他人改为「2010-03-09」，请核对后再保存',
    })
    const [now] = await vouchersOf('2010-03')
    expect(await edit(now!, '2010-04-01', transfer('6602', '1001', 9))).toMatchObject({
      data: { vno: '记-201004-001' },
    })
    expect(await vouchersOf('2010-03')).toEqual([])
    const body = { id: voucher!.id }
    // The other company's administrator knows the id and still can't delete the voucher. That its
    // owner can do so right after shows that it was still there.
    expect(await app.call('POST /fin/voucher/del', { token: app.admin, body })).toMatchObject({ ok: false })
    expect(await call('POST /fin/voucher/del', body)).toMatchObject({ ok: true })
  })
})

describe('statements', () => {
  test('cash is told by what it was for, and a closing voucher leaves the profit as it is', async () => {
    await save('2011-12-01', transfer('1002', '4001', 50_000))
    // Money that goes from the bank to the till is no cash flow, so these 2000 turn up in none of
    // the figures below.
    await save('2011-12-02', transfer('1001', '1002', 2000))
    // The customer pays 6000 of 11,300. All of the 6000 count as cash from sales, and no share of
    // them is told as tax.
    await save('2011-12-03', [
      ['1002', 6000],
      ['1122', 5300],
      ['6001', 0, 10_000],
      ['2221', 0, 1300],
    ])
    // The input tax follows the machine it was paid for: 8000 + 1040 = 9040 is spent on building
    // up assets, and `cf_taxes` stays 0.
    await save('2011-12-04', [
      ['1601', 8000],
      ['2221', 1040],
      ['1002', 0, 9040],
    ])
    await save('2011-12-05', transfer('6602', '1001', 700))
    // Closing moves the revenue to 4103, which leaves 6001 with a balance of 0. The report must
    // still show 10,000 of revenue, and a profit of 10,000 - 700 = 9300.
    await save('2011-12-31', transfer('6001', '4103', 10_000))
    // The net cash flow is 50,000 + 6000 - 9040 - 700 = 46,260, which is also what bank and till
    // hold together. The test of manual amounts relies on that sum.
    expect(amounts(await reportOf('2011-12'))).toMatchObject({
      rev_main: 10_000,
      profit_net: 9300,
      retained: 9300,
      cf_capital: 50_000,
      cf_sales: 6000,
      cf_build: 9040,
      cf_taxes: 0,
      cf_other_out: 700,
      cf_net: 46_260,
    })
  })

  test('a new year begins with the old one’s result in the retained profit', async () => {
    const { list } = (await call('GET /fin/trial?period=2012-01')).data!
    // Codes are compared as text, so this leaves the accounts after 4001. Revenue, expenses and
    // 4103 open with nothing; their 9300 stand in 4104 alone.
    expect(list.filter(({ code }) => code > '4001')).toMatchObject([{ code: '4104', open: 9300 }])
  })

  test('a manual amount counts in its month until the booked one is entered again', async () => {
    // `was` is the manual amount that the caller believes to be stored, with 0 for none.
    const enter = (key: string, amount: number, was = 0) =>
      call('POST /fin/entry', { period: thisMonth(), key, was: { amount: was }, now: { amount } })
    expect(await enter('assets', 1)).toMatchObject({ msg: '该行由公式自动计算，不需手工填写' })
    await enter('cash', 46_000)
    // Bank and till carry 46,260 over from 2011, so the typed 46,000 puts the balance sheet out by
    // -260 and no longer agrees with the cash flow.
    expect(await reportOf(thisMonth())).toMatchObject({ balanced: false, diff: -260, cash_match: false })
    expect([await stateOf('资产负债表平衡'), await stateOf('现金核对')]).toEqual(['missing', 'missing'])
    expect(await reportOf('2011-12')).toMatchObject({ balanced: true })
    // This sends 0 as the former amount while 46,000 is stored, so it is refused like a stale
    // voucher.
    expect(await enter('cash', 1)).toMatchObject({ msg: '「金额」刚被其他人改为「46000」，请核对后再保存' })
    // The booked amount, entered by hand, ends the manual one. The next voucher proves it: the
    // cash falls by 5 to 46,255, where a fixed amount would have stayed at 46,260.
    await enter('cash', 46_260, 46_000)
    await save(dayText(), transfer('6602', '1001', 5))
    expect(await reportOf(thisMonth())).toMatchObject({ balanced: true, cash_bs: 46_255 })
  })
})

// Whatever the text holds, the answer has to be `ok`: lines that can't be read are reported, not
// raised as a failure.
test('200 kB of anything are soon read as opening balances', () =>
  expectSoonRead(async (text) =>
    expect(await call('POST /fin/opening/import', { text, replace: false })).toMatchObject({ ok: true }),
  ))

test('pasted opening balances are read or named, and an imbalance is told', async () => {
  const paste = async (replace: boolean, ...lines: string[]) =>
    (await call('POST /fin/opening/import', { text: lines.join('\r\n'), replace })).data
  // Three lines count: 1002, one of the two equal lines of 2202, and 1403. Brackets mean a
  // negative amount, so the debits are 1200.50 - 60 = 1140.50, the credits 1000 - 60 = 940, and
  // the difference is 200.50. The 1,200 of 1122 has no quotes, so its comma makes a column too
  // many.
  expect(
    await paste(
      true,
      '科目代码\t科目名称\t期初借方\t期初贷方',
      '1002\t银行存款\t ¥ 1,200.50 \t ¥ -   ',
      '2202,应付账款,,"1,000"',
      '2202,应付账款,,"1,000"',
      '1403\t原材料\t(60.00)\t(60.00)',
      '1122,应收账款,1,200,',
      '100201\t工行\t5\t',
      '1001\t库存现金\t很多\t',
    ),
  ).toMatchObject({
    imported: 3,
    miss_list: [
      '2202 应付账款（与前面一行完全相同，只录一次）',
      expect.stringContaining('1122 应收账款（列数不对'),
      '100201 工行（明细科目不录，只录上级科目 1002）',
      '1001 库存现金（金额「很多」不是数字）',
    ],
    diff: 200.5,
  })
  expect([await stateOf('期初余额'), await stateOf('资产负债表平衡')]).toEqual(['part', 'missing'])
  // Text without a single balance clears nothing, even where it is to replace everything: the
  // debits are still 1140.50.
  expect(await paste(true, '不是余额表')).toMatchObject({ imported: 0, debit_total: 1140.5 })
  // Without `replace`, only the pasted account changes. 2202 goes from 1000 to 1200.50, and with
  // the -60 of 1403 the credits come to 1140.50, as much as the debits.
  expect(await paste(false, '2202,,,1200.5')).toMatchObject({ credit_total: 1140.5, balanced: true })
  // The chart for small enterprises gives the same accounts other codes.
  expect(await paste(true, '4001,生产成本,300', '3001,实收资本,,300')).toMatchObject({ balanced: true })
  // The pasted 4001 is the cost of production and becomes 5001, while 3001 becomes 4001. Both have
  // to be translated from the pasted codes at once, or the new 4001 would be taken for the old
  // one. Nothing of the former paste is left.
  expect((await call('GET /fin/opening/list')).data!.list).toEqual([
    { code: '4001', debit: 0, credit: 300 },
    { code: '5001', debit: 300, credit: 0 },
  ])
})

describe('fixed assets', () => {
  const texts = { id: 0, name: '空压机', cat: 'machine', spec: '', use_dept: '', location: '', keeper: '' }
  // The numbers are text, as a form sends them. 86,400 less 4 % is 82,944, and over 72 months that
  // makes 1152 a month.
  const asset = { ...texts, buy_date: '2013-01-10', origin_value: '86400', dep_years: '6', salvage_rate: '4' }
  const run = async (period: string) => (await call('POST /fin/asset/depreciate', { period })).data!

  test('86,400 over six years with 4 % salvage depreciates 1,152 once a month', async () => {
    expect(await call('POST /fin/asset/save', asset)).toMatchObject({ data: { code: 'FA-0001' } })
    // A machine is charged from the month after it was bought, so January 2013 has nothing to
    // charge.
    expect(await run('2013-01')).toMatchObject({ count: 0, msg: '无可计提资产' })
    // Two runs at the same moment must not charge the month twice: one books 1152, the other finds
    // nothing left to do. Which one comes first is open, hence the sorting.
    const both = await Promise.all([run('2013-02'), run('2013-02')])
    expect(both.map(({ amount }) => amount).sort()).toEqual([0, 1152])
    await run('2013-03')
    expect((await call('GET /fin/asset/dep?period=2013-03')).data!.list).toEqual([
      { asset_id: 1, amount: 1152, acc_after: 2304 },
    ])
    // The monthly charge becomes 2000 × 0.96 / 72 = 26.67 and after two months 53.34. Both the
    // charges and their vouchers are rewritten.
    const cheaper = { id: 1, was: { origin_value: 86_400 }, now: { origin_value: 2000 } }
    // A cost that was mistyped is corrected in the months that were charged for it.
    expect((await call('POST /fin/asset/save', cheaper)).data).toMatchObject({ corrected: 2 })
    expect((await call('GET /fin/asset/dep?period=2013-03')).data!.list).toEqual([
      { asset_id: 1, amount: 26.67, acc_after: 53.34 },
    ])
    expect(await vouchersOf('2013-03')).toMatchObject([{ debit: 26.67, credit: 26.67 }])
    const dearer = { id: 1, was: { origin_value: 2000 }, now: { origin_value: 86_400 } }
    expect((await call('POST /fin/asset/save', dearer)).data).toMatchObject({ corrected: 2 })
    // A life that was mistyped is put right; another estimate holds from now on.
    const lasting = (was: number, now: number, answer: 'same' | 'other') => {
      // The server can't tell a typing error from a new estimate, so the answer under this key
      // decides: `same` corrects the months already charged, `other` leaves them alone.
      const twins = { 'price 空压机': answer }
      return call('POST /fin/asset/save', { id: 1, was: { dep_years: was }, now: { dep_years: now }, twins })
    }
    // Three years make 82,944 / 36 = 2304 a month, and both charged months get it.
    expect((await lasting(6, 3, 'same')).data).toMatchObject({ corrected: 2 })
    expect(await vouchersOf('2013-03')).toMatchObject([{ debit: 2304 }])
    expect((await lasting(3, 6, 'other')).data).toMatchObject({ corrected: 0 })
    expect((await lasting(6, 3, 'other')).data).toMatchObject({ corrected: 0 })
    await lasting(3, 6, 'same')
    // It was bought a month later, so the first month takes its charge back, and has it again.
    const dated = (was: string, now: string) =>
      call('POST /fin/asset/save', { id: 1, was: { buy_date: was }, now: { buy_date: now } })
    // Bought in February, the machine is first charged in March. February loses its voucher
    // altogether, and March has only its own 1152 behind it.
    await dated('2013-01-10', '2013-02-10')
    expect(await vouchersOf('2013-02')).toEqual([])
    expect((await call('GET /fin/asset/dep?period=2013-03')).data!.list).toMatchObject([{ acc_after: 1152 }])
    await dated('2013-02-10', '2013-01-10')
    await run('2013-02')
    // With 99 % salvage only 864 could ever be written off, which is less than the two months of
    // 1152 that are charged already.
    expect(
      await call('POST /fin/asset/save', { id: 1, was: { salvage_rate: 4 }, now: { salvage_rate: 99 } }),
    ).toMatchObject({
      msg: '应计折旧总额不能小于已计提的 ¥2,304',
    })

    const [voucher] = await vouchersOf('2013-02')
    expect(voucher).toMatchObject({
      vdate: '2013-02-28',
      items: [{ subject_code: '5101' }, { credit: 1152 }],
    })
    // The amount of a depreciation voucher belongs to the asset's record and can't be edited here.
    // The account that bears it can, as the next line shows.
    expect(await edit(voucher!, '2013-02-28', transfer('5101', '1602', 1))).toMatchObject({ ok: false })
    expect(await edit(voucher!, '2013-02-28', transfer('6602', '1602', 1152))).toMatchObject({ ok: true })
    // Deleting the voucher frees its month, and the next run charges the 1152 again.
    await call('POST /fin/voucher/del', { id: voucher!.id })
    expect(await run('2013-02')).toMatchObject({ count: 1, amount: 1152 })
    // Runs charge all machines of the company, so this one would add its 1152 to the sums of the
    // next tests.
    await call('POST /fin/asset/del', { id: 1 })
  })

  test('the last month takes what rounding has left, and then nothing more is charged', async () => {
    // A quarter of a year is three months. Bought on the last day of December, it is still charged
    // from January on.
    const short = { origin_value: 100, dep_years: 0.25, salvage_rate: 0, buy_date: '2013-12-31' }
    await call('POST /fin/asset/save', { ...asset, ...short })
    const charged = []
    for (const month of [1, 2, 3, 4]) charged.push((await run(`2014-0${month}`)).amount)
    // A third of 100 is 33.33, which leaves a cent after three months. The last month takes it, so
    // that the sum is exactly 100.
    expect(charged).toEqual([33.33, 33.33, 33.34, 0])
  })

  test('what a machine lost before the books began is never booked', async () => {
    // The first voucher above is of December 2011.
    const old = { ...asset, origin_value: 12_000, salvage_rate: 0 }
    // This one loses 1000 a month from May 2011 to April 2012. The seven months before the books
    // began make the 7000 that count as lost already.
    await call('POST /fin/asset/save', { ...old, dep_years: 1, buy_date: '2011-04-30' })
    // Its 48 months ended in May 2005, so all of the 12,000 lie before the books and no run
    // charges it.
    await call('POST /fin/asset/save', { ...old, dep_years: 4, buy_date: '2001-05-01' })
    const found = (await call('GET /fin/asset/list')).data!.list.slice(0, 2)
    expect(found.map(({ opening_dep }) => opening_dep)).toEqual([12_000, 7000])
    const amounts = []
    // The months are run out of order on purpose. Each charges its own 1000 only, May 2012 is past
    // the end of the life, and the five charges make 12,000 with the opening 7000.
    for (const month of ['2011-11', '2011-12', '2012-04', '2012-05', '2012-03', '2012-02', '2012-01'])
      amounts.push((await run(month)).amount)
    expect(amounts).toEqual([0, 1000, 1000, 0, 1000, 1000, 1000])
    expect((await call('GET /fin/asset/list')).data!.list[1]).toMatchObject({ net_value: 0, acc_dep: 12_000 })
  })

  test('in the new year, the old year’s missing depreciation and cost of sales are still told', async () => {
    await save('2021-12-20', transfer('1002', '6001', 900))
    await call('POST /fin/asset/save', { ...asset, buy_date: '2021-10-10' })
    // Only `Date` is faked: timers have to go on, or requests that wait for one would hang.
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2022-01-01T09:00:00+08:00') })
    const found = async (wanted: string) =>
      (await call('GET /fin/health')).data!.items.find(({ name }) => name === wanted)
    expect(await found('销售成本')).toMatchObject({ hint: '2021-12 有收入而没有结转成本，利润偏高' })
    // The check names the oldest month that lacks its depreciation, and moves on by one after each
    // run.
    for (const period of ['2021-11', '2021-12', '2022-01']) {
      expect(await found('本期折旧')).toMatchObject({ action: 'depreciation', period })
      await run(period)
    }
    expect(await found('本期折旧')).toMatchObject({ state: 'ok' })
    vi.setSystemTime(new Date('2022-03-01T09:00:00+08:00'))
    expect(await found('销售成本')).toMatchObject({ state: 'missing', period: '2021-12' })
    // The invoices below are checked against today and booked in this month, so they need the real
    // date.
    vi.useRealTimers()
  })

  test('the machines of the lines are imported once', async () => {
    const imported = async () =>
      (await app.call('POST /fin/asset/import-equip', { token: app.admin })).data!.imported
    expect(await imported()).toBeGreaterThan(0)
    expect(await imported()).toBe(0)
  })
})

describe('invoices', () => {
  const texts = { seller: '', seller_taxno: '', check_code: '', applicant: '', category: '广告费' }
  // An empty `total` is worked out as 1000 + 60 = 1060.
  const invoice = {
    ...texts,
    id: 0,
    itype: 'special',
    code: '3300261130',
    number: '12345678',
    idate: '2020-05-06',
    amount: '1000',
    tax: '60',
    total: '',
  }
  const all = async () => (await call('GET /fin/invoice/list')).data!.list

  // The first list holds what forbids saving, the second what is merely unusual. A tax of 80 on
  // 1000 is 8 %, which is a warning only, and the test below does save such an invoice.
  test.each([
    [{}, [], []],
    [{ number: '1234567' }, ['发票号码应为 8 或 20 位数字'], []],
    [{ total: 1061 }, ['金额 + 税额 = 1060.00，与价税合计不符'], []],
    [{ idate: dayText(2) }, ['开票日期不能晚于今天'], []],
    [{ tax: 80, seller_taxno: '91' }, [], ['税率 8% 不是常见税率', '销方税号应为 18 位']],
  ])('the check of %o', async (changed, errs, warns) => {
    expect((await call('POST /fin/invoice/check', { ...invoice, ...changed })).data).toEqual({ errs, warns })
  })

  test('an invoice is entered once and booked once, until its voucher is deleted', async () => {
    await call('POST /fin/invoice/save', invoice)
    // Spaces in the number don't count, so this is the same invoice once more.
    expect(await call('POST /fin/invoice/save', { ...invoice, number: '1234 5678' })).toMatchObject({
      msg: '发票号码 12345678 已录入过，不能重复录入',
    })
    await call('POST /fin/invoice/save', { ...invoice, number: '87654321', tax: 80 })
    const ids = (await all()).map(({ id }) => id)
    const newest = async () => (await call('GET /fin/invoice/list?newest=1' as 'GET /fin/invoice/list')).data!
    // The list is cut to the newest invoice, but the sum, 1060 + 1080 = 2140, and the waiting ids
    // are of both.
    expect(await newest()).toMatchObject({ list: [{ id: ids[0] }], sum: { total: 2140 }, waiting: ids })
    // The results follow the order of `ids`, newest first: the one with the odd tax rate gets 2,
    // the plain one 1. Only the latter is booked below, so the total is 1060 and not 2140.
    expect((await call('POST /fin/invoice/verify', { ids })).data!.results).toEqual([
      { status: 2 },
      { status: 1 },
    ])
    expect(await newest()).toMatchObject({ waiting: [] })

    const post = async () => (await call('POST /fin/invoice/to-voucher', { ids })).data!.total
    expect((await Promise.all([post(), post()])).sort()).toEqual([0, 1060])
    const { id, expense_id } = (await all())[1]!
    const { items } = (await vouchersOf(thisMonth())).find((voucher) => voucher.id === expense_id)!
    expect(items.map(({ subject_code }) => subject_code)).toEqual(['6601', '2221', '1002'])
    expect(await call('POST /fin/invoice/del', { id })).toMatchObject({ ok: false })
    const edit = { id, was: { tax: 60, total: 1060 }, now: { tax: 0, total: 1000 } }
    expect((await call('POST /fin/invoice/save', edit)).msg).toContain('发票已入账')

    // The booked invoice could be neither deleted nor changed. Without its voucher it can be
    // booked anew.
    await call('POST /fin/voucher/del', { id: expense_id })
    expect(await post()).toBe(1060)
  })

  test('only a special invoice’s tax is deducted, and 8 digits may come back under another code', async () => {
    // The same 8 digits under another code are another invoice. Without any code it might be the
    // one already entered, so that is refused.
    const twin = { ...invoice, itype: 'digital', code: '3300261131' }
    expect(await call('POST /fin/invoice/save', twin)).toMatchObject({ ok: true })
    expect(await call('POST /fin/invoice/save', { ...twin, code: '' })).toMatchObject({ ok: false })
    const { id } = (await all())[0]!
    const { vno } = (await call('POST /fin/invoice/to-voucher', { ids: [id] })).data!
    expect((await vouchersOf(thisMonth())).find((voucher) => voucher.vno === vno)!.items).toMatchObject([
      { subject_code: '6601', debit: 1060 },
      { subject_code: '1002', credit: 1060 },
    ])
  })
})

test('payments, receipts and wages go to the accounts that their way calls for', async () => {
  // The cost to the company is 6000 + 600 - 100 = 6500. Insurance, fund and tax are no part of the
  // amount that is booked here.
  const slip = { base: 6000, ot: 0, perf: 600, bonus: 0, ins: 630, fund: 420, tax: 17, deduct: 100 }
  await app.database.change(async ({ sql }) => {
    const change = { sql, session: { company: OTHER_COMPANY } }
    await postPayment(change, { amount: 70, way: '现金', date: '2015-06-01', summary: '' })
    await postReceipt(change, { amount: 50, advance: 20, way: '承兑汇票', date: '2015-06-02', summary: '' })
    await postWages(change, '2015-06', [slip, slip])
    // The third argument holds the slips as they were booked before. Equal ones cancel out, so
    // this call leaves no voucher, and the next takes back 6500 for the slip that is gone.
    await postWages(change, '2015-06', [slip], [slip])
    await postWages(change, '2015-06', [], [slip])
  })
  const lines = (await vouchersOf('2015-06')).map(({ items }) =>
    items.map(({ subject_code, debit, credit }) => `${subject_code} ${debit - credit}`).join(', '),
  )
  // The list has the newest voucher first, hence the reversal. Of the 50 received, 20 are an
  // advance and go to 2203, and only 30 lower the receivable.
  expect(lines.toReversed()).toEqual([
    '2202 70, 1001 -70',
    '1121 50, 1122 -30, 2203 -20',
    '6602 13000, 2211 -13000',
    '6602 -6500, 2211 6500',
  ])
})
