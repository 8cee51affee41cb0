/** 数据体检: which data the books still lack. */
import { monthBefore, thisMonth } from '../../times'
import type { SubjectCode } from './subjects'

/** What is checked, in the order of the page: the check's card, and where the button beside it leads. */
export const CHECKS = {
  期初余额: ['总账', 'openingImport', '导入期初'],
  本期凭证: ['总账', 'vFinReport', '查看报表'],
  资产负债表平衡: ['总账', 'vFinReport', '查看报表'],
  现金核对: ['总账', 'vFinReport', '查看报表'],
  资金与存货余额: ['总账', 'vFinReport', '查看报表'],
  重复登记: ['总账', 'alikeVouchers', '核对'],
  销售成本: ['月末结账', 'vouchers', '去记账'],
  工资: ['月末结账', 'vouchers', '去记账'],
  制造费用: ['月末结账', 'vouchers', '去记账'],
  生产成本: ['月末结账', 'vouchers', '去记账'],
  应收账款: ['月末结账', 'vouchers', '去记账'],
  未完成的门店订单: ['月末结账', 'vStore', '去处理'],
  门店和网店收入: ['月末结账', 'shops', '记账'],
  来料加工费: ['月末结账', 'tollFees', '登记应收'],
  无订单发货: ['月末结账', 'vAR', '登记应收'],
  库存成本: ['月末结账', 'stockGap', '补凭证'],
  资产台账: ['固定资产', 'vFinAssets', '去处理'],
  台账与总账一致: ['固定资产', 'vFinAssets', '去处理'],
  本期折旧: ['固定资产', 'vFinAssets', '去处理'],
  发票查验: ['发票', 'vFinInvoices', '去处理'],
  发票入账: ['发票', 'vFinInvoices', '去处理'],
  核算方式: ['成本核算', 'vInitWiz', '去设置'],
  '产品 BOM': ['成本核算', 'vCostSheet', '去处理'],
  本期成本单: ['成本核算', 'vCostSheet', '去处理'],
  工单成本: ['成本核算', 'vCostWo', '去核算'],
  费用预算: ['费控', 'vItems', '去设置'],
} as const

/** Opens a screen, or settles something there. `vouchers` is the page of vouchers. */
type HealthAction =
  | (typeof CHECKS)[keyof typeof CHECKS][1]
  | ('openingBills' | 'typedBills' | 'depreciation' | 'vSalary' | 'vWms' | 'vShop')

/** What a check has found. */
export type Finding = readonly [
  state: HealthCheck['state'],
  hint: string,
  /** Where another button than the check's own settles it. */
  cure?: Partial<Pick<HealthCheck, 'action' | 'actionName' | 'period' | 'voucher'>>,
]

/** A check without a finding isn't shown. */
export type Findings = { [Name in keyof typeof CHECKS]?: Finding | undefined }

/** The first finding whose condition holds; all is well when none does. */
export const judged = (fine: string, ...faults: (Finding | false | 0)[]): Finding =>
  faults.find((fault) => fault !== false && fault !== 0) ?? ['ok', fine]

/** A month is closed in the first days of the next one, or later. Its wages can be paid for so long. */
export const closableMonths = () => [3, 2, 1].map((back) => monthBefore(thisMonth(), back))

export interface HealthCheck {
  mod: string
  name: string
  hint: string
  state: 'ok' | 'part' | 'na' | 'missing'
  action: HealthAction
  actionName: string
  /** The month whose books lack it, where only one is meant. */
  period?: string
  /** It settles this once the accountant has saved it. */
  voucher?: ProposedVoucher
}

export interface ProposedVoucher {
  vdate: string
  summary: string
  items: { code: SubjectCode; debit: number; credit: number }[]
}

/** The lines that move an amount from one account to another. */
export const movedTo = (debit: SubjectCode, credit: SubjectCode, amount: number) => [
  { code: debit, debit: amount, credit: 0 },
  { code: credit, debit: 0, credit: amount },
]

export interface Health {
  score: number
  level: string
  done: number
  total: number
  items: HealthCheck[]
}

export interface HealthApi {
  'GET /fin/health': { data: Health }
}
