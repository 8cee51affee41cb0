interface Source {
  /** What the voucher list calls it. */
  name: string
  /** An invoice may still come for what it books, and must not pay it again. Deliveries wait for theirs by themselves. */
  awaitsInvoice: boolean
  /** It may hold the price of a fixed asset, booked as something else. */
  hidesAsset: boolean
  isWages: boolean
}

/** What can make a voucher. */
export const VOUCHER_SOURCES = {
  expense: { name: '报销', awaitsInvoice: true, hidesAsset: true, isWages: false },
  issue: { name: '领料', awaitsInvoice: false, hidesAsset: false, isWages: false },
  purchase: { name: '采购', awaitsInvoice: false, hidesAsset: true, isWages: false },
  sale: { name: '销售', awaitsInvoice: false, hidesAsset: false, isWages: false },
  sale_cost: { name: '结转成本', awaitsInvoice: false, hidesAsset: false, isWages: false },
  salary: { name: '工资计提', awaitsInvoice: false, hidesAsset: false, isWages: true },
  salary_pay: { name: '工资发放', awaitsInvoice: false, hidesAsset: false, isWages: true },
  receipt: { name: '收款', awaitsInvoice: false, hidesAsset: false, isWages: false },
  payment: { name: '付款', awaitsInvoice: false, hidesAsset: true, isWages: false },
  depreciation: { name: '折旧', awaitsInvoice: false, hidesAsset: false, isWages: false },
  manual: { name: '手工', awaitsInvoice: true, hidesAsset: true, isWages: false },
} satisfies Record<string, Source>

export type VoucherSource = keyof typeof VOUCHER_SOURCES
