export const INVOICE_TYPES = [
  '全电发票（增值税专用）',
  '增值税专用发票',
  '增值税普通发票',
  '电子发票',
] as const
export const PREPAY_WAYS = ['银行转账', '网银支付', '承兑汇票'] as const
/** 票据背书 hands on a bill of exchange that a customer gave; 抵应收 settles what a supplier owes as a customer. */
export const PAY_WAYS = [...PREPAY_WAYS, '现金', '微信/支付宝', '票据背书', '抵应收'] as const
/** How a supplier pays money back. */
export const REFUND_WAYS = ['银行转账', '现金', '微信/支付宝'] as const
export const USUAL_BUDGET_ITEM = '原辅材料'

/** Who signs a receipt, in order. */
export const SIGNERS = [
  ['delivery', '送货人'],
  ['receiver', '验收人'],
  ['reviewer', '复核人'],
] as const
