/** The lines of the three statements: where each takes its amount from, and what it tells the reader. */
import {
  CASH_SUBJECTS,
  SUBJECT_CODES,
  type SubjectCode,
  SUBJECTS,
  WAGES_OWED,
} from '../../../api/finance/ledger/subjects'
import { type Balance, isProfitOrLoss } from './balances'

/**
 * Sets up, as plain data, the rules by which the profit and loss, the balance sheet and the cash
 * flow are worked out. Small factories pair a figure of a balance with a list of subjects, and
 * other lines combine the results by key. A computed line names lines that stand before it, so the
 * order within a table matters, and a renamed key must be changed wherever a sum names it. Nothing
 * is calculated here beyond the choice of subjects, which happens once, when the module loads.
 */
interface Named {
  key: string
  name: string
  desc: string
}

/** A line that adds up a figure of some subjects. A manual amount may take its place. */
interface Booked extends Named {
  codes: SubjectCode[]
  /**
   * Gives the amount with the sign the statement shows, so computed lines needn't know on which
   * side a subject stands.
   */
  figure(balance: Balance): number
}

/** A line that adds and subtracts earlier lines. */
interface Computed extends Named {
  /**
   * Keys, not subjects. A total may stand here in place of its parts, but never beside them, or
   * they would count twice.
   */
  plus: string[]
  minus: string[]
}

/**
 * The two carry no tag: `codes` and `figure` mark the one, `plus` and `minus` the other.
 */
export type LineRule = Booked | Computed

/**
 * Takes the figure and the wording first, and returns a maker of lines that share both.
 */
function booked(figure: Booked['figure'], tell: (subjects: string) => string) {
  return (key: string, name: string, codes: SubjectCode[], desc?: string): Booked => {
    // A code without an entry in `SUBJECTS` would throw here, while the module loads.
    const subjects = codes.map((code) => `${code} ${SUBJECTS.get(code)!.name}`).join('、')
    return { key, name, codes, figure, desc: desc ?? tell(subjects) }
  }
}

/**
 * `closing` counts debits as positive. Sales of 100 that were closed have debit 100, credit 100
 * and closing 100, which gives 100 again instead of 0.
 */
const income = booked(
  ({ debit, credit, closing }) => credit - debit + closing,
  (subjects) => `取 ${subjects} 的本期贷方净发生额，不含结转本年利润的凭证。`,
)
/**
 * The mirror image: costs of 80 that were closed have debit 80, credit 80 and closing -80, which
 * gives 80.
 */
const expense = booked(
  ({ debit, credit, closing }) => debit - credit - closing,
  (subjects) => `取 ${subjects} 的本期借方净发生额，不含结转本年利润的凭证。`,
)
const asset = booked(
  ({ end }) => end,
  (subjects) => `取 ${subjects} 的期末余额，借方为正、贷方为负。`,
)
/**
 * Balances are positive on the debit side, so a debt of 500 ends at -500 and is shown as 500.
 */
const owed = booked(
  ({ end }) => -end,
  (subjects) => `取 ${subjects} 的期末余额，贷方为正、借方为负。`,
)
const received = booked(
  ({ cash_in }) => cash_in,
  (subjects) => `本期凭证中，对方科目为 ${subjects} 的现金收入。`,
)
const paid = booked(
  ({ cash_out }) => cash_out,
  (subjects) => `本期凭证中，对方科目为 ${subjects} 的现金支出。`,
)
/**
 * Wages have a single line for both directions: 1000 paid and 50 returned show as 950. That is why
 * the lines for other receipts and other payments both leave out `WAGES_OWED`.
 */
const wages = booked(
  ({ cash_in, cash_out }) => cash_out - cash_in,
  (subjects) => `本期凭证中，对方科目为 ${subjects} 的现金支出，减去退回的。`,
)

function computed(key: string, name: string, desc: string, plus: string[], minus: string[] = []): Computed {
  return { key, name, desc, plus, minus }
}

/** The lines, followed by their sum. */
function summed(key: string, name: string, lines: LineRule[]): LineRule[] {
  // Every line passed in is added, so a subtotal among them would be counted twice.
  const keys = lines.map((line) => line.key)
  return [...lines, computed(key, name, '以上各项之和。', keys)]
}

/**
 * Amounts that reduce the profit are positive and stand in `minus`. With revenue 1000, cost 600
 * and selling expenses 100, the operating profit is 300; 20 of other income and 5 of other expense
 * make it 315 before tax.
 */
export const PROFIT_AND_LOSS: LineRule[] = [
  income('rev_main', '一、主营业务收入', ['6001']),
  income('rev_other', '＋其他业务收入', ['6051']),
  expense('cost_main', '减　主营业务成本', ['6401']),
  expense('cost_other', '　　其他业务成本', ['6402']),
  expense('tax_sur', '　　税金及附加', ['6403']),
  expense('exp_sale', '　　销售费用', ['6601']),
  expense('exp_mgr', '　　管理费用', ['6602']),
  expense('exp_rd', '　　研发费用', ['6604']),
  expense('exp_fin', '　　财务费用', ['6603']),
  expense('impairment', '　　资产减值损失', ['6701']),
  income('invest', '＋投资收益', ['6111']),
  computed(
    'profit_op',
    '二、营业利润',
    '日常经营取得的利润。',
    ['rev_main', 'rev_other', 'invest'],
    ['cost_main', 'cost_other', 'tax_sur', 'exp_sale', 'exp_mgr', 'exp_rd', 'exp_fin', 'impairment'],
  ),
  income('nonop_in', '＋营业外收入', ['6301']),
  expense('nonop_out', '减　营业外支出', ['6711']),
  computed(
    'profit_total',
    '三、利润总额',
    '缴纳所得税之前的利润。',
    ['profit_op', 'nonop_in'],
    ['nonop_out'],
  ),
  expense('tax_income', '减　所得税费用', ['6801']),
  computed('profit_net', '四、净利润', '本期最终的盈亏，亏损以括号表示。', ['profit_total'], ['tax_income']),
]

/** What lies in the stores, or in production. */
const INVENTORY = SUBJECT_CODES.filter((code) => /^(14|5)/.test(code))

/**
 * Subjects that offset an asset share its line and lower it by their credit balance: 1601 at 1000
 * and 1602 at -300 give 700. The grand total adds the two subtotals alone.
 */
export const ASSETS: LineRule[] = [
  ...summed('assets_current', '流动资产合计', [
    asset('cash', '货币资金', CASH_SUBJECTS),
    asset('notes_in', '应收票据', ['1121']),
    asset('receivable', '应收账款', ['1122', '1231']),
    asset('prepaid', '预付账款', ['1123']),
    asset('receivable_other', '其他应收款', ['1221']),
    asset(
      'inventory',
      '存货',
      INVENTORY,
      '取 1402 至 1411 的存货科目、5001 生产成本和 5101 制造费用的期末余额，是实际成本，含在产品。仓库的「库存金额」按参考单价估算，两者不必相等。',
    ),
  ]),
  ...summed('assets_long', '非流动资产合计', [
    asset('equity_held', '长期股权投资', ['1511']),
    asset('fixed', '固定资产', ['1601', '1602', '1606']),
    asset('building', '在建工程', ['1604']),
    asset('intangible', '无形资产', ['1701', '1702']),
    asset('deferred', '长期待摊费用', ['1801']),
  ]),
  computed('assets', '资产总计', '必须等于负债和所有者权益总计。', ['assets_current', 'assets_long']),
]

/**
 * Retained earnings include the profit and loss subjects, so both sides agree before a month is
 * closed as well. Open income of 100 and costs of 80 add 20 here; closing moves the 20 to 4103 and
 * the line stays the same.
 */
export const LIABILITIES: LineRule[] = [
  ...summed('debts', '负债合计', [
    owed('loan_short', '短期借款', ['2001']),
    owed('notes_out', '应付票据', ['2201']),
    owed('payable', '应付账款', ['2202']),
    owed('advances', '预收账款', ['2203']),
    owed('wages', '应付职工薪酬', ['2211']),
    owed('taxes', '应交税费', ['2221']),
    owed('payable_other', '其他应付款', ['2231', '2232', '2241']),
    owed('loan_long', '长期借款', ['2501']),
  ]),
  ...summed('equity', '所有者权益合计', [
    owed('capital', '实收资本', ['4001']),
    owed('capital_reserve', '资本公积', ['4002']),
    owed('surplus', '盈余公积', ['4101']),
    owed(
      'retained',
      '未分配利润',
      ['4103', '4104', ...SUBJECT_CODES.filter(isProfitOrLoss)],
      '取 4103 本年利润、4104 利润分配的期末余额，加上尚未结转的损益。',
    ),
  ]),
  computed('debts_equity', '负债和所有者权益总计', '必须等于资产总计。', ['debts', 'equity']),
]

const SALES: SubjectCode[] = ['1121', '1122', '2203', '6001', '6051']
/**
 * Sorted because the description lists the subjects in this order.
 */
const GOODS = [...INVENTORY, '1123', '2201', '2202', '6401', '6402'].toSorted() as SubjectCode[]
const TAXES: SubjectCode[] = ['2221', '6403', '6801']
const LONG_LIVED: SubjectCode[] = ['1601', '1602', '1604', '1606', '1701', '1702', '1801']
const HOLDINGS: SubjectCode[] = ['1511', '6111']
const LOANS: SubjectCode[] = ['2001', '2501']
const CAPITAL: SubjectCode[] = ['4001', '4002']
const RETURNS: SubjectCode[] = ['2231', '2232', '4101', '4103', '4104']
// Whatever belongs to neither investing nor financing is operating, so no payment is left out.
const OPERATING = SUBJECT_CODES.filter(
  (code) => ![LONG_LIVED, HOLDINGS, LOANS, CAPITAL, RETURNS].flat().includes(code),
)
/**
 * Used for the catch-all lines: whatever the named lines of that direction don't take. A subject
 * added to a named line must be excluded here too, or its cash counts twice.
 */
const operatingBut = (...named: SubjectCode[]) => OPERATING.filter((code) => !named.includes(code))

/** One activity's receipts and payments, followed by what is left of them. */
function activity(key: string, name: string, receipts: Booked[], payments: Booked[]): LineRule[] {
  // Payments are positive amounts, so they go to `minus`.
  const [plus, minus] = [receipts, payments].map((lines) => lines.map((line) => line.key))
  return [...receipts, ...payments, computed(key, name, '收到的现金减去支付的现金。', plus!, minus)]
}

/**
 * In each direction a subject belongs to one line. Money returned to a customer isn't netted
 * against `cf_sales` but falls under `cf_other_out`, and a supplier's refund under `cf_other_in`.
 * Financing takes `CAPITAL` and `RETURNS` together both ways, so neither drops out of `cf_net`.
 */
export const CASH_FLOW: LineRule[] = [
  ...activity(
    'cf_operating',
    '经营活动产生的现金流量净额',
    [
      received('cf_sales', '销售商品、提供劳务收到的现金', SALES),
      received(
        'cf_other_in',
        '收到其他与经营活动有关的现金',
        operatingBut(...SALES, WAGES_OWED),
        '不属于其他各行的现金收入。',
      ),
    ],
    [
      paid('cf_goods', '购买商品、接受劳务支付的现金', GOODS),
      wages('cf_wages', '支付给职工的现金', [WAGES_OWED]),
      paid('cf_taxes', '支付的各项税费', TAXES),
      paid(
        'cf_other_out',
        '支付其他与经营活动有关的现金',
        operatingBut(...GOODS, WAGES_OWED, ...TAXES),
        '不属于其他各行的现金支出，如各项费用。',
      ),
    ],
  ),
  ...activity(
    'cf_investing',
    '投资活动产生的现金流量净额',
    [
      received('cf_divest', '收回投资及投资收益收到的现金', HOLDINGS),
      received('cf_dispose', '处置长期资产收到的现金', LONG_LIVED),
    ],
    [paid('cf_build', '购建长期资产支付的现金', LONG_LIVED), paid('cf_invest', '投资支付的现金', HOLDINGS)],
  ),
  ...activity(
    'cf_financing',
    '筹资活动产生的现金流量净额',
    [
      received('cf_borrow', '取得借款收到的现金', LOANS),
      received('cf_capital', '吸收投资等收到的现金', [...CAPITAL, ...RETURNS]),
    ],
    [
      paid('cf_repay', '偿还借款支付的现金', LOANS),
      paid('cf_returns', '分配利润、偿付利息等支付的现金', [...RETURNS, ...CAPITAL]),
    ],
  ),
  computed('cf_net', '现金净增加额', '应等于货币资金的期末余额减期初余额。', [
    'cf_operating',
    'cf_investing',
    'cf_financing',
  ]),
]
