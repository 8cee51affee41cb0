/** What follows from the warehouse's orders and the inspection of what arrives. */
import { round, strictPercent, sum } from '../../money'

/** An order above this amount waits for approval. */
export const APPROVAL_LIMIT = 50_000

export const REASONS = ['—', '外观破损', '规格不符', '含水率超标', '印刷适性差', '其他'] as const

export const RETURN_WAYS = {
  换货: '供应商换货（补足数量）',
  退款: '供应商退款（冲减采购额）',
  让步接收: '让步接收（降价入库）',
  报废: '我方报废（供应商拒赔）',
}

export const amountOf = (lines: readonly { qty: number; price?: number }[]) =>
  sum(lines, ({ qty, price = 0 }) => qty * price)

export function arrivalFault({ total, good, why }: { total: number; good: number; why: string }) {
  if (!(total > 0)) return '请输入到货总数'
  if (good < 0) return '合格数量不能为负'
  if (good > total) return '合格数量不能大于到货总数'
  return good < total && why === '—' ? '存在不合格品，请选择不合格原因' : undefined
}

export interface Inspected {
  total: number
  good: number
}

/** In whole per cent. */
export const rejectRate = ({ total, good }: Inspected) => strictPercent(round(total - good, 6), total)
