/** What can make a voucher, and what the voucher list calls it. */
export const VOUCHER_SOURCES = {
  expense: '报销',
  issue: '领料',
  purchase: '采购',
  sale: '销售',
  sale_cost: '结转成本',
  salary: '工资计提',
  salary_pay: '工资发放',
  receipt: '收款',
  payment: '付款',
  depreciation: '折旧',
  manual: '手工',
}

export type VoucherSource = keyof typeof VOUCHER_SOURCES
