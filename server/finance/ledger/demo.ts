/** The demonstration company's books: opening balances, three months of vouchers, assets and invoices. */
import { DEMO_COMPANY } from '../../../api/demo'
import type { VoucherSource } from '../../../api/finance/ledger/sources'
import type { SubjectCode } from '../../../api/finance/ledger/subjects'
import { toCents } from '../../../api/money'
import { dayText, instantOf, monthBefore, thisMonth } from '../../../api/times'
import type { Change } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { addAsset } from './assets/assets'
import { depreciate } from './assets/depreciation'
import { putInvoice, unverified } from './invoices/invoices'
import { putOpening } from './openings'
import { postVoucher } from './vouchers'
import type { VoucherLine } from './voucher-draft'

/** Yuan; a credit balance is negative. */
const OPENINGS: [SubjectCode, yuan: number][] = [
  ['1001', 68_000],
  ['1002', 1_260_000],
  ['1122', 482_800],
  ['1403', 352_000],
  ['1405', 218_000],
  ['1601', 2_194_400],
  ['2001', -500_000],
  ['2202', -318_000],
  ['4001', -3_000_000],
  ['4104', -757_200],
]

/**
 * Each row becomes one balanced voucher, its first subject debited and its second credited with
 * the same amount. The order of the rows sets their days, two apart: thirteen rows fall on the 1st
 * to the 25th, which every month has. A sixteenth would fall on the 31st and spill over in shorter
 * months.
 */
const MONTH: [
  source: VoucherSource,
  summary: string,
  debit: SubjectCode,
  credit: SubjectCode,
  yuan: number,
][] = [
  ['purchase', '采购原材料入库', '1403', '2202', 412_000],
  ['issue', '生产领料', '5001', '1403', 396_000],
  ['salary', '计提车间工资', '5001', '2211', 168_000],
  ['salary', '计提管理人员工资', '6602', '2211', 62_000],
  ['manual', '完工产品入库', '1405', '5001', 552_000],
  ['sale', '销售发货', '1122', '6001', 860_000],
  ['sale_cost', '结转销售成本', '6401', '1405', 574_000],
  ['receipt', '收到货款', '1002', '1122', 795_000],
  ['payment', '支付供应商货款', '2202', '1002', 388_000],
  ['salary_pay', '发放工资', '2211', '1002', 230_000],
  ['manual', '支付房租', '6602', '1002', 24_000],
  ['manual', '支付运费', '6601', '1002', 31_500],
  ['manual', '缴纳城建税及附加', '6403', '1002', 5_800],
]

/**
 * The original values add up to 1,860,000 + 248,000 + 86,400 = 2,194,400 yuan, the opening balance
 * of 1601. Change one and the other must follow, or the assets and the books disagree.
 */
const ASSETS = [
  ['一号生产线主机', 'machine', 1_860_000, 10, 5, '一号车间'],
  ['厢式货车', 'vehicle', 248_000, 4, 5, '厂区车库'],
  ['空压机', 'machine', 86_400, 6, 4, '动力房'],
] as const

/**
 * Amounts are before tax. `demoBooks` adds the tax, so the first invoice totals 1200 + 156 = 1356
 * yuan.
 */
const INVOICES = [
  ['26332000000012840001', '办公费', 1200, 156, '文汇办公用品有限公司'],
  ['26332000000012840002', '运输费用', 8600, 774, '顺达物流有限公司'],
] as const

/** The amounts are `percent` of what `MONTH` tells. */
async function bookMonth(change: InCompany, period: string, percent: number) {
  for (const [place, [source, summary, debit, credit, yuan]] of MONTH.entries()) {
    // Yuan times percent is cents already, as the two hundreds cancel out: 412,000 yuan at 92
    // percent are 37,904,000 cents, or 379,040 yuan.
    const cents = yuan * percent
    const day = dayText(2 * place, instantOf(`${period}-01`))
    const lines: VoucherLine[] = [
      { code: debit, debit: cents },
      { code: credit, credit: cents },
    ]
    // Nothing is dated ahead: in the current month, a row whose day is still to come is booked
    // today.
    const date = day < dayText() ? day : dayText()
    await postVoucher(change, { source, summary, date, attach: 1, lines })
  }
}

/** What the demonstration books when a month begins. */
export async function bookDemoMonth({ sql }: Pick<Change, 'sql'>) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  // The month that has just ended is depreciated now, because `demoBooks` leaves out the month in
  // which it runs.
  await depreciate(change, monthBefore(thisMonth()))
  await bookMonth(change, thisMonth(), 100)
}

export async function demoBooks({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  const periods = [monthBefore(monthBefore(thisMonth())), monthBefore(thisMonth()), thisMonth()]
  for (const [code, yuan] of OPENINGS) {
    // A signed balance is split into two columns that are never negative: -500,000 becomes a debit
    // of 0 and a credit of 500,000 yuan, both in cents.
    const [debit, credit] = [toCents(Math.max(0, yuan)), toCents(Math.max(0, -yuan))]
    await putOpening(change, { code, debit, credit, period: periods[0]! })
  }

  for (const [name, cat, origin_value, dep_years, salvage_rate, location] of ASSETS) {
    // Bought in the month before the first period, since their value is already part of the
    // opening balances.
    const texts = { spec: '', use_dept: '', keeper: '', buy_date: `${monthBefore(periods[0]!)}-15` }
    await addAsset(change, { ...texts, name, cat, origin_value, dep_years, salvage_rate, location })
  }

  for (const [at, period] of periods.entries()) {
    await bookMonth(change, period, 92 + 4 * at)
    if (period < thisMonth()) await depreciate(change, period)
  }

  for (const [number, category, amount, tax, seller] of INVOICES) {
    const texts = {
      itype: 'digital_special',
      code: '',
      idate: dayText(-3),
      seller_taxno: '',
      check_code: '',
      applicant: '',
    }
    await putInvoice(
      change,
      unverified({ ...texts, number, category, amount, tax, total: amount + tax, seller }),
    )
  }
}
