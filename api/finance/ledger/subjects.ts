/** The chart of accounts. It is the same for every company, and its codes are those of the national standard. */

export interface Subject {
  code: SubjectCode
  name: string
  /** The side on which its balance normally stands. */
  side: 'debit' | 'credit'
}

const CHART = [
  ['1001', '库存现金', 'debit'],
  ['1002', '银行存款', 'debit'],
  ['1012', '其他货币资金', 'debit'],
  ['1121', '应收票据', 'debit'],
  ['1122', '应收账款', 'debit'],
  ['1123', '预付账款', 'debit'],
  ['1221', '其他应收款', 'debit'],
  ['1231', '坏账准备', 'credit'],
  ['1402', '在途物资', 'debit'],
  ['1403', '原材料', 'debit'],
  ['1405', '库存商品', 'debit'],
  ['1408', '委托加工物资', 'debit'],
  ['1411', '周转材料', 'debit'],
  ['1511', '长期股权投资', 'debit'],
  ['1601', '固定资产', 'debit'],
  ['1602', '累计折旧', 'credit'],
  ['1604', '在建工程', 'debit'],
  ['1606', '固定资产清理', 'debit'],
  ['1701', '无形资产', 'debit'],
  ['1702', '累计摊销', 'credit'],
  ['1801', '长期待摊费用', 'debit'],
  ['2001', '短期借款', 'credit'],
  ['2201', '应付票据', 'credit'],
  ['2202', '应付账款', 'credit'],
  ['2203', '预收账款', 'credit'],
  ['2211', '应付职工薪酬', 'credit'],
  ['2221', '应交税费', 'credit'],
  ['2231', '应付利息', 'credit'],
  ['2232', '应付股利', 'credit'],
  ['2241', '其他应付款', 'credit'],
  ['2501', '长期借款', 'credit'],
  ['4001', '实收资本', 'credit'],
  ['4002', '资本公积', 'credit'],
  ['4101', '盈余公积', 'credit'],
  ['4103', '本年利润', 'credit'],
  ['4104', '利润分配', 'credit'],
  ['5001', '生产成本', 'debit'],
  ['5101', '制造费用', 'debit'],
  ['6001', '主营业务收入', 'credit'],
  ['6051', '其他业务收入', 'credit'],
  ['6111', '投资收益', 'credit'],
  ['6301', '营业外收入', 'credit'],
  ['6401', '主营业务成本', 'debit'],
  ['6402', '其他业务成本', 'debit'],
  ['6403', '税金及附加', 'debit'],
  ['6601', '销售费用', 'debit'],
  ['6602', '管理费用', 'debit'],
  ['6603', '财务费用', 'debit'],
  ['6604', '研发费用', 'debit'],
  ['6701', '资产减值损失', 'debit'],
  ['6711', '营业外支出', 'debit'],
  ['6801', '所得税费用', 'debit'],
] as const

/** A mistyped number of an account doesn’t compile. */
export type SubjectCode = (typeof CHART)[number][0]

export const SUBJECTS = new Map<string, Subject>(
  CHART.map(([code, name, side]) => [code, { code, name, side }]),
)
export const SUBJECT_CODES = CHART.map(([code]) => code)

const BY_NAME = new Map([...SUBJECTS.values()].map((subject) => [subject.name, subject]))

/** Other standards give the same accounts other codes. */
export const subjectNamed = (name: string) => BY_NAME.get(name.replace(/\s/g, ''))

export const CASH_SUBJECTS: SubjectCode[] = ['1001', '1002', '1012']
/** Where the money lies with which people pay in a shop, the usual way first. */
export const SHOP_MONEY = ['1012', '1001', '1002'] as const
/** In place of such an account: somebody has booked a shop's costs already, by invoices or claims. */
export const BOOKED_ELSEWHERE = 'elsewhere' as const
export const TAX_PAYABLE = '2221' as const
/** 银行存款, for money of which nobody says how it moved. */
export const BANK = '1002' as const
/** 应收账款 and 应付账款. */
export const RECEIVABLE = '1122' as const
export const PAYABLE = '2202' as const
/** 应收票据 and 应付票据. */
export const BILLS_HELD = '1121' as const
export const BILLS_GIVEN = '2201' as const
/** Accounts of what somebody owes the company, or the company owes them. Their lines say who that is. */
export const DEBTS: SubjectCode[] = ['1121', '1122', '1123', '1221', '2201', '2202', '2203', '2241']
/** 预付账款. */
export const PREPAID = '1123' as const
/** 预收账款. */
export const RECEIVED_AHEAD = '2203' as const
/** 其他应收款: what employees were given to pay with, and have borrowed. */
export const LENT = '1221' as const
/** 固定资产. */
export const FIXED_ASSET = '1601' as const
/** 应付职工薪酬. */
export const WAGES_OWED = '2211' as const
/** 原材料. */
export const MATERIAL = '1403' as const
/** 生产成本: what production holds until its order leaves. */
export const IN_WORK = '5001' as const
/** 制造费用. */
export const OVERHEAD = '5101' as const
/** 主营业务收入 and 主营业务成本. */
export const SALES = '6001' as const
export const SOLD_COST = '6401' as const
/** 资产减值损失: debts that nobody will pay, among others. */
export const LOSS = '6701' as const
export const PROFIT_OF_YEAR = '4103' as const
/** The accounts to which the accountant may book what the stock differs from 原材料 by and no movement explains. */
export const REST_SUBJECTS = ['6401', '6602', '6711', '2202', '4104'] as const

/** The accounts that a department's wages may go to. Where none is chosen, its work decides. */
export const WAGE_SUBJECTS = [OVERHEAD, '6601', '6604', '6602'] as const
export type WageSubject = (typeof WAGE_SUBJECTS)[number]

const WAGES: [RegExp, WageSubject][] = [
  [/车间|生产|制造|工厂|班组|机台|质检|品质|设备/, OVERHEAD],
  [/销售|市场|营销|业务|客服|门店|网店|电商/, '6601'],
  [/研发|技术|工艺/, '6604'],
]

/** The account of a new department's wages, guessed by the department's name. */
export const wagesByName = (dept: string) => WAGES.find(([names]) => names.test(dept))?.[1] ?? ''

const EXPENSE_SUBJECTS = new Map<string, SubjectCode>([
  ['原辅材料', '1403'],
  ['设备维修', OVERHEAD],
  ['运输费用', '6601'],
  ['广告费', '6601'],
  ['研发支出', '6604'],
])

/** What others do for the production, and what wears out in it. */
const FOR_PRODUCTION = /外协|委外|外发|委托加工|加工费|模具|刀具/

/** The account that an expense item is debited to. Whatever has none of its own is an administrative expense. */
export const expenseSubject = (item: string): SubjectCode =>
  EXPENSE_SUBJECTS.get(item) ?? (FOR_PRODUCTION.test(item) ? OVERHEAD : '6602')
