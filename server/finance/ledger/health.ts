/** How complete the data behind the books is. Each check reads the records as they stand now. */
import type { HealthAction, HealthApi, HealthCheck } from '../../../api/finance/ledger/health'
import { isBooked } from '../../../api/finance/ledger/invoices'
import { SUBJECTS, WAGES_OWED } from '../../../api/finance/ledger/subjects'
import { round, sum, toYuan } from '../../../api/money'
import { workedIn } from '../../../api/org/employee-rules'
import { lastDayOf, monthBefore, thisMonth } from '../../../api/times'
import type { Endpoints } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { tollSales, unbilledToll } from '../../commerce/toll-bills'
import { takingsOf } from '../../park/store/costs'
import { unpaidMonth } from '../../hr/pay/payslips'
import { employeesOf } from '../../org/employees'
import { WORKORDERS } from '../../production/orders/records'
import { PRODUCT_BILLS } from '../../sales/orders/product-bills'
import { owedInAll } from '../../sales/orders/owed'
import { CHAIN_WORK } from '../../sales/orders/records'
import { unbilledGoods } from '../../sales/orders/shipments'
import { configOf } from '../costing/config'
import { finishedJobs } from '../costing/jobs'
import { SHEETS, WORK_COSTS } from '../costing/records'
import { BUDGETS } from '../expenses/records'
import { alikeVouchers } from './alike'
import { dueDepreciation, everyAsset, isHere, missedDepreciation } from './assets'
import { type Balance, balancesOf, firstMonth, onNormalSide, openedIn } from './balances'
import { invoiceSums, openInvoices } from './invoices'
import { unbilledOpenings } from './opening-bills'
import { openingsOf } from './openings'
import { reportOf } from './reports'
import { READ } from './requests'
import { everHeld } from '../../warehouse/values'
import { leftToCarry, unbookedAsset, unbookedBills } from './closing-vouchers'
import { shopGap } from './shop-books'
import { stockGap } from './stock-value'

/** This month's balance of each account. */
type Balances = Map<string, Balance>

type Finding = readonly [
  state: HealthCheck['state'],
  hint: string,
  /** Where another button than that of its module settles it. */
  cure?: Partial<Pick<HealthCheck, 'action' | 'actionName' | 'period' | 'voucher'>>,
]

export const health: Endpoints<HealthApi> = {
  'GET /fin/health': {
    right: READ,
    async run(reading) {
      const balances = await balancesOf(reading, thisMonth())
      const items = [
        ...(await openingChecks(reading, balances)),
        ...(await bookChecks(reading, balances)),
        ...(await closingChecks(reading, balances)),
        ...(await assetChecks(reading, balances)),
        ...(await invoiceChecks(reading)),
        ...(await costingChecks(reading)),
        ...(await budgetChecks(reading)),
      ]
      const count = (state: HealthCheck['state']) => items.filter((item) => item.state === state).length
      const [done, total] = [count('ok'), items.length - count('na')]
      const score = Math.round(((done + count('part') / 2) / total) * 100)
      return {
        score,
        level: score >= 85 ? '数据完整' : score >= 55 ? '基本可用' : '缺项较多',
        done,
        total,
        items,
      }
    },
  },

  'GET /fin/unbilled': { right: READ, run: unbilled },
}

/** Whoever closes late still hears of them. What left before the books began stands in the opening balances. */
async function unbilled(reading: InCompany) {
  const [since] = [closableMonths()[0]!, await openedIn(reading)].toSorted().toReversed()
  return unbilledGoods(reading, `${since}-01`)
}

/** Checks of one module whose buttons lead to the same place. */
function checks(mod: string, action: HealthAction, actionName: string, findings: Record<string, Finding>) {
  return Object.entries(findings).map(([name, [state, hint, cure]]) => ({
    mod,
    name,
    hint,
    state,
    action,
    actionName,
    ...cure,
  }))
}

/** The first finding whose condition holds; all is well when none does. */
function judged(fine: string, ...faults: (Finding | false | 0)[]): Finding {
  return faults.find((fault): fault is Finding => Boolean(fault)) ?? ['ok', fine]
}

async function openingChecks(reading: InCompany, balances: Balances) {
  const { list, balanced, diff } = await openingsOf(reading)
  // Whoever has paid in the capital by a voucher has founded the company with these books.
  const isNew = balances.get('4001')!.end < 0
  return checks('总账', 'openingImport', '导入期初', {
    期初余额: judged(
      `已录 ${list.length} 个科目，借贷平衡；以后每月、每年自动结转`,
      !list.length && isNew && ['na', '账从股东投入开始，没有期初余额'],
      !list.length && ['missing', '还没有导入期初余额'],
      !balanced && ['part', `期初借贷不平，差 ${diff.toFixed(2)} 元`],
    ),
  })
}

async function bookChecks(reading: InCompany, balancesNow: Balances) {
  const period = thisMonth()
  const report = await reportOf(reading, period, balancesNow)
  const balances = [...balancesNow]
  const isEmpty = balances.every(([, { open, debit, credit }]) => !open && !debit && !credit)
  const unused: Finding | false = isEmpty && ['na', '还没有账务数据']
  // Cash and goods can't be less than none. Other accounts may well stand on their other side.
  const reversed = balances
    .filter(([code, { end }]) => /^1[04]/.test(code) && onNormalSide(code, end) < 0)
    .map(([code]) => SUBJECTS.get(code)!.name)
  return checks('总账', 'vFinReport', '查看报表', {
    本期凭证: judged(
      `${period} 已有凭证`,
      !balances.some(([, { debit, credit }]) => debit || credit) && ['missing', `${period} 还没有凭证`],
    ),
    资产负债表平衡: judged(
      '资产等于负债加所有者权益',
      !report.balanced && ['missing', `差额 ${report.diff.toFixed(2)} 元，请核对期初余额和手工录入的金额`],
      unused,
    ),
    现金核对: judged(
      '现金流量与货币资金的变动一致',
      !report.cash_match && ['missing', '现金流量与货币资金的变动不一致，请核对手工录入的金额'],
      unused,
    ),
    资金与存货余额: judged(
      '没有负数余额',
      reversed.length && ['part', `${reversed.join('、')}余额为负，可能缺少期初或入库凭证`],
      unused,
    ),
  })
}

/** What no action books by itself, and without which the statements are wrong. */
async function closingChecks(reading: Acting, balances: Balances) {
  const period = thisMonth()
  const [sales, overhead] = [balances.get('6001')!, balances.get('5101')!]
  const past = new Map<string, Balances>()
  for (const month of closableMonths()) past.set(month, await balancesOf(reading, month))
  const { worth, booked: inBooks, causes, rests } = await stockGap(reading, balances)
  const isSettled = !causes.length && !rests.length
  // Where the stock is kept and settled, sales without a cost were no goods but services.
  const isKept = (await everHeld(reading)).size > 0
  const isWhole = isSettled && isKept
  const lacksCost = async (month: string, of: Balances): Promise<Finding | false> =>
    !isWhole &&
    of.get('6001')!.credit > 0 &&
    // Tax that was taken off an invoice by hand may have left this account below 0.
    of.get('6401')!.debit <= 0 &&
    of.get('6001')!.credit > (await tollSales(reading, month)) && [
      'missing',
      `${month} 有收入而没有结转成本，利润偏高`,
      isSettled ? { period: month } : { action: 'stockGap', actionName: '补凭证' },
    ]
  const lackCost: (Finding | false)[] = []
  for (const [month, of] of past) lackCost.push(await lacksCost(month, of))
  const ofOverhead = await leftToCarry(reading, '5101')
  const inWork = await leftToCarry(reading, '5001')
  const owed = await owedInAll(reading)
  const booked = toYuan(balances.get('1122')!.end)
  const opened = owed < booked ? await unbilledOpenings(reading) : []
  const { seesPrices } = reading.session
  const pairs = await alikeVouchers(reading)
  const twice = checks('总账', 'alikeVouchers', '核对', {
    重复登记: ['part', `${pairs.length} 笔可能重复登记，请核对`],
  })
  const closing = checks('月末结账', 'vouchers', '去记账', {
    销售成本: judged(
      `${period} 已结转销售成本`,
      ...lackCost,
      !sales.credit && ['na', `${period} 还没有销售收入`],
      await lacksCost(period, balances),
    ),
    工资: await wagesCheck(reading, past),
    制造费用: judged(
      '以前月份的制造费用都已结转',
      !overhead.open && !overhead.debit && ['na', '没有待结转的制造费用'],
      leftOver(ofOverhead, '制造费用'),
    ),
    生产成本: judged(
      '以前月份没有对应订单的领料都已结转',
      !inWork.amount && ['na', '没有待结转的领料'],
      leftOver(inWork, '没有对应订单的领料'),
    ),
    应收账款: judged(
      '应收台账等于应收账款科目余额',
      !owed && !booked && ['na', '没有应收余额'],
      opened.length && [
        'part',
        `期初欠款 ${opened.map(({ who, missing }) => `${who} ${toYuan(missing).toFixed(2)}`).join('、')} 还没有登记应收`,
        { action: 'openingBills', actionName: '登记应收' },
      ],
      owed !== booked && [
        'part',
        `应收台账 ${owed.toFixed(2)}，应收账款科目 ${booked.toFixed(2)}；手工新增的应收不会自动记账`,
        { voucher: await unbookedBills(reading, round(owed - booked)) },
      ],
    ),
  })
  const names = (await unbilled(reading)).map(({ cus, amount }) => `${cus} ${amount.toFixed(2)}`).join('、')
  const shipped = checks('月末结账', 'vAR', '登记应收', {
    无订单发货: names ? ['part', `${names} 已发货，还没有登记应收`] : ['na', '没有漏登记的应收'],
  })
  const stock = checks('月末结账', 'stockGap', '补凭证', {
    库存成本: judged(
      '库存的成本等于原材料和库存商品科目余额',
      !worth && !inBooks && isSettled && ['na', '没有库存成本'],
      !isKept &&
        inBooks > 0 && [
          'part',
          '账上有存货，仓库还没有录入：请仓库先录入期初库存，不要补凭证',
          { action: 'vWms', actionName: '去录入' },
        ],
      !isSettled && [
        'part',
        `${seesPrices ? `库存的成本 ${worth.toFixed(2)}，原材料和库存商品科目 ${inBooks.toFixed(2)}` : '库存的成本与科目余额不一致'}；库存直接销售、盘点、报废和手工出入库月末按月补记`,
      ],
    ),
  })
  const shops = checks('月末结账', 'shops', '记账', { 门店和网店收入: await shopsCheck(reading) })
  const toll = checks('月末结账', 'tollFees', '登记应收', { 来料加工费: await tollCheck(reading) })
  return [...(pairs.length ? twice : []), ...closing, ...shops, ...toll, ...shipped, ...stock]
}

function leftOver(
  { amount, voucher }: Awaited<ReturnType<typeof leftToCarry>>,
  what: string,
): Finding | false {
  const yuan = Math.abs(amount).toFixed(2)
  const hint =
    amount < 0
      ? `${what}后来更正过，多结转了 ${yuan} 元`
      : `以前月份的${what} ${yuan} 元还没有结转，仍计在存货里`
  return amount !== 0 && ['part', hint, { voucher }]
}

/** A month is closed in the first days of the next one, or later. Its wages can be paid for so long. */
const closableMonths = () => [3, 2, 1].map((back) => monthBefore(thisMonth(), back))

/** Payslips book a month's wages when they are paid. Somebody may also write them down by hand. */
async function wagesCheck(reading: InCompany, months: ReadonlyMap<string, Balances>): Promise<Finding> {
  let booked = ''
  for (const [month, balances] of months) {
    if (balances.get(WAGES_OWED)!.credit > 0) {
      booked = month
      continue
    }
    const employees = await employeesOf(reading.sql, reading.session.company, lastDayOf(month))
    if (employees.some((each) => each.salary && workedIn(each, month)) && (await unpaidMonth(reading, month)))
      return [
        'missing',
        `${month} 的工资还没有发放，人事发放后才记入该月`,
        { action: 'vSalary', actionName: '去发放' },
      ]
  }
  return booked ? ['ok', `${booked} 的工资已记账`] : ['na', '没有待记账的工资']
}

/** What customers pay in the shops, and what those buy and spend, is booked by a tap at the month's end. */
async function shopsCheck(reading: InCompany): Promise<Finding> {
  const { months } = await shopGap(reading)
  const [open] = months
  if (open?.takings) {
    const { amount } = await takingsOf(reading, open.month)
    return [
      'part',
      `${open.month} 门店和网店已完成 ${amount.toFixed(2)}，还有 ${open.takings.toFixed(2)} 没有记账`,
    ]
  }
  if (open) {
    const spent = sum(open.costs, ({ amount }) => amount)
    return ['part', `${open.month} 门店采购和支出还有 ${spent.toFixed(2)} 没有记账`]
  }
  const period = thisMonth()
  const sold =
    (await takingsOf(reading, period)).orders || (await takingsOf(reading, monthBefore(period))).orders
  return sold ? ['ok', '已完成的门店和网店订单都已记账'] : ['na', '没有门店和网店订单']
}

async function tollCheck(reading: InCompany): Promise<Finding> {
  const { fee, orders } = await unbilledToll(reading)
  if (!orders.length) return ['na', '没有待登记的加工费']
  return ['part', `${orders.length} 张加工单已完成，加工费 ${fee.toFixed(2)} 还没有登记应收`]
}

async function assetChecks(reading: InCompany, balances: Balances) {
  const period = thisMonth()
  const all = await everyAsset(reading)
  const assets = all.filter(isHere)
  const { due } = await dueDepreciation(reading, period)
  const missed = await missedDepreciation(reading, monthBefore(period))
  const incomplete = assets.filter(({ origin_value, buy_date }) => !origin_value || !buy_date).length
  const registered = sum(assets, ({ origin_value }) => origin_value)
  const depreciated = sum(assets, ({ acc_dep }) => acc_dep)
  const [booked, written] = [toYuan(balances.get('1601')!.end), -toYuan(balances.get('1602')!.end)]
  const lacking = (count: number, month: string): Finding => [
    'missing',
    `${count} 项资产还没有计提 ${month} 的折旧`,
    { action: 'depreciation', actionName: '计提', period: month },
  ]
  const missing = round(registered - booked)
  const begin = (await firstMonth(reading)) ?? period
  const voucher = missing ? await unbookedAsset(reading, all, missing, begin) : undefined
  const advice = missing > 0 && !voucher ? '；账上已清理的资产，请在台账中删除' : ''
  return checks('固定资产', 'vFinAssets', '去处理', {
    资产台账: judged(
      `共 ${assets.length} 项`,
      !assets.length && !booked && ['na', '还没有固定资产'],
      !assets.length && ['missing', '还没有登记固定资产'],
      incomplete && ['part', `${incomplete} 项缺少原值或购置日期`],
    ),
    台账与总账一致: judged(
      '台账的原值和累计折旧等于科目余额',
      registered !== booked && [
        'part',
        `台账原值 ${registered.toFixed(2)}，固定资产科目 ${booked.toFixed(2)}；资产的购入和清理不会自动记账${advice}`,
        { voucher },
      ],
      depreciated !== written && [
        'part',
        `台账累计折旧 ${depreciated.toFixed(2)}，累计折旧科目 ${written.toFixed(2)}；建账前购入的资产，此前的折旧应在期初余额中`,
      ],
      !registered && ['na', '还没有资产原值'],
    ),
    本期折旧: judged(
      `${period} 没有漏提的折旧`,
      !registered && ['na', '没有需要折旧的资产'],
      !!missed && lacking(missed.count, missed.month),
      due.length && lacking(due.length, period),
    ),
  })
}

async function invoiceChecks(reading: InCompany) {
  const { count, wait, bad } = await invoiceSums(reading)
  const open = await openInvoices(reading)
  const unbooked = open.filter((invoice) => !isBooked(invoice)).length
  const twice = open.find(({ expense_id, payment, taxOnly }) => expense_id && payment && !taxOnly)
  const unused: Finding | false = !count && ['na', '还没有录入发票']
  return checks('发票', 'vFinInvoices', '去处理', {
    发票查验: judged(
      `${count} 张都已通过本地校验`,
      unused,
      bad && ['missing', `${bad} 张查验不符`],
      wait && ['part', `${wait} 张待查验`],
    ),
    发票入账: judged(
      '都已入账',
      unused,
      !!twice && [
        'missing',
        `发票 ${twice.number} 已入账，又用于付款单 ${twice.payment}，请删除它的发票凭证`,
      ],
      unbooked && ['part', `${unbooked} 张还没有入账`],
    ),
  })
}

const costedWork = WORK_COSTS.derived(({ wo_no }) => wo_no)
const settledWork = WORK_COSTS.derived(({ wo_no, settled }) => (settled ? wo_no : undefined))

async function costingChecks(reading: InCompany) {
  const period = thisMonth()
  const { wizard_done } = await configOf(reading)
  const [bills, sheets] = [await PRODUCT_BILLS.count(reading), await SHEETS.count(reading, period)]
  const finished = await finishedJobs(reading)
  const costed = new Set(await costedWork(reading))
  const open = finished.filter((no) => !costed.has(no)).length
  const settled = new Set(await settledWork(reading))
  const isSettled = finished.every((no) => settled.has(no))
  const makes = (await WORKORDERS.count(reading)) + (await CHAIN_WORK.count(reading)) > 0
  const unused: Finding | false = !makes && !bills && !sheets && ['na', '没有生产，不用核算']
  return [
    ...checks('成本核算', 'vInitWiz', '去设置', {
      核算方式: judged(
        '已完成初始化',
        !wizard_done && unused,
        !wizard_done && ['missing', '还没有完成成本核算初始化'],
      ),
    }),
    ...checks('成本核算', 'vCostSheet', '去处理', {
      '产品 BOM': judged(`共 ${bills} 行`, unused, !bills && ['missing', '还没有录入产品的物料清单']),
      本期成本单: judged(
        `${period} 共 ${sheets} 张`,
        unused,
        !sheets && isSettled && ['na', `${period} 还没有完工的工单`],
        !sheets && ['missing', `${period} 还没有成本单`],
      ),
    }),
    ...checks('成本核算', 'vCostWo', '去核算', {
      工单成本: judged(
        `${finished.length} 张完工工单都已核算`,
        !finished.length && ['na', '还没有完工的工单'],
        open && [open < finished.length ? 'part' : 'missing', `${open} 张完工工单还没有核算成本`],
      ),
    }),
  ]
}

async function budgetChecks(reading: InCompany) {
  const budgets = await BUDGETS.count(reading)
  return checks('费控', 'vItems', '去设置', {
    费用预算: judged(`共 ${budgets} 条预算`, !budgets && ['missing', '还没有为费用项目设置预算']),
  })
}
