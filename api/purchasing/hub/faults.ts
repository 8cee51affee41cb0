/** What the hub refuses. The form checks by these rules before it sends, and the back end decides by them. */
import { type InvoiceFault, invoiceFault, plainInvoiceNo } from '../../approval/documents/invoices'
import { round, sum, yuan } from '../../money'
import { dayText } from '../../times'
import { exceeds } from '../amounts'
import { SIGNERS } from './choices'
import { isStocked, type Line, orderFigures, type UnpricedLine } from './figures'
import type { NewOrder, NewPrepayment, NewReceipt, Overpaid, PaymentProof } from './hub'
import type { OrderFile, Payment, PurchaseInvoice } from './records'

export function orderFault({ name, qty, price, expectDate }: NewOrder) {
  if (!name.trim()) return '请填写物料名称'
  if (!(qty > 0)) return '请填写数量'
  if (!(price > 0)) return '请填写单价'
  if (!expectDate) return '请选择预计到货时间'
  return expectDate < dayText() ? '预计到货时间不能早于今天' : undefined
}

/** Of several lines that fail, the last one is reported. */
export function shipmentFault(lines: readonly Line[], quantities: readonly number[]) {
  const faults = lines.map(({ name, toShip }, at) => {
    const qty = quantities[at] ?? 0
    return qty < 0 ? '数量不能为负' : qty > toShip && `${name} 发货数超过待发数量（待发 ${toShip}）`
  })
  const isEmpty = !lines.some((_, at) => quantities[at])
  return faults.findLast(Boolean) || (isEmpty ? '请填写本次发货数量' : undefined)
}

/** The order's lines with what a receipt counts of each. */
export function countedLines<Each extends UnpricedLine>(
  lines: readonly Each[],
  counts: NewReceipt['counts'],
) {
  return lines.map((line, at) => {
    const { ok = 0, bad = 0 } = counts[at] ?? {}
    return { ...line, ok, bad }
  })
}

export function receiptFault(
  lines: readonly UnpricedLine[],
  { counts, photos, signs, whId, bin }: NewReceipt,
) {
  const counted = countedLines(lines, counts)
  const faults = counted.map(({ name, mayCome, ok, bad }) => {
    if (ok < 0 || bad < 0) return '数量不能为负'
    if (ok > mayCome) return `${name} 合格数超过待收数量（待收 ${mayCome}）`
    return round(ok + bad, 6) > mayCome && `${name} 合格+不良合计超过待收数量（待收 ${mayCome}）`
  })
  const last = faults.findLast(Boolean)
  if (last) return last
  if (!counted.some(({ ok, bad }) => ok || bad)) return '请填写验收数量'
  if (!photos.delivery.length) return '请上传供应商送货单原件照片'
  if (!photos.receipt.length) return '请上传收货现场照片'
  for (const [signer, who] of SIGNERS) {
    if (!signs[signer].name.trim()) return `请填写${who}姓名`
    if (!signs[signer].img) return `请${who}签名`
  }
  if (!whId) return '请选择收货仓库'
  return bin.trim() ? undefined : '请选择入库仓位'
}

/** Why an order can't be paid yet. */
export function gateFault({ receipts }: OrderFile) {
  if (!receipts.length) return '尚无验收单，无法生成付款单'
  return receipts.some(isStocked)
    ? undefined
    : '尚无入库单，请先完成入库（收货时选择仓库仓位会自动生成入库单）'
}

/**
 * `need` is what is to be paid now, and `used` the document that the register names for the invoice. The supplier whose
 * `payments` have used it is paid by it until its amount is reached. `order` is the one that is to be paid.
 */
export function purchaseInvoiceFault(
  invoice: PurchaseInvoice,
  need: number,
  used?: string | null,
  payments: readonly Payment[] = [],
  order?: string,
): InvoiceFault | undefined {
  const { img, date, amt } = invoice
  if (!img.length) return { title: '发票照片未上传', detail: '请上传对方开具的发票照片（1-3 张）后再验真。' }
  const fault = invoiceFault(invoice)
  if (fault) {
    const details = {
      number: `发票号码应为 8 位（旧版）或 20 位（全电发票）数字。\n当前输入：${plainInvoiceNo(invoice.no) || '空'}`,
      future: `开票日期 ${date} 晚于今天，无法验真。`,
    }
    return { ...fault, detail: fault.rule ? details[fault.rule] : fault.detail }
  }
  const [first, left] = invoiceLeft(payments, invoice.no)
  if (used && !(left > 0)) {
    const payer = paidBy(payments, invoice.no).find(({ amt, moved = 0 }) => exceeds(amt, moved))
    return usedInvoice(payer?.no ?? used, payer?.po === order ? undefined : payer?.po)
  }
  if (first && exceeds(Math.abs(first.invoice.amt - amt), 0)) {
    const detail = `付款单 ${first.no} 登记的这张发票是 ${yuan(first.invoice.amt)}，请核对发票金额。`
    return { title: '发票金额不一致', detail }
  }
  const most = first ? left : amt
  if (!exceeds(need, most)) return undefined
  const only = first ? `这张发票只剩 ${yuan(most)} 未付` : `发票金额仅 ${yuan(most)}`
  const detail = `本次应付 ${yuan(need)}，${only}，差额 ${yuan(need - most)}。\n请补充发票或调整付款金额。`
  return { title: '发票金额不足', detail }
}

const paidBy = (payments: readonly Payment[], no: string) =>
  payments.filter(({ invoice }) => invoice.no === plainInvoiceNo(no))

/** The first payment by that invoice, and what it leaves for further ones. */
export function invoiceLeft(payments: readonly Payment[], no: string) {
  const own = paidBy(payments, no)
  const first = own.at(-1)
  const used = sum(own, ({ amt, moved = 0 }) => amt - moved)
  return [first, first ? round(first.invoice.amt - used) : 0] as const
}

/** The supplier's payments as they stand once what was overpaid has moved to the order that needs it. */
export const withoutOverpaid = (payments: readonly Payment[], overpaid: readonly Overpaid[]) =>
  payments.map((payment) => {
    const over = overpaid.find((each) => each.payment === payment.no)
    return over ? { ...payment, moved: round((payment.moved ?? 0) + over.amt) } : payment
  })

export function usedInvoice(used: string, other?: string): InvoiceFault {
  const detail = `该发票号已用于付款单 ${used}，同一张发票不能重复报销。`
  const swapped = other
    ? `\n它付清了 ${other} 的货。两单的发票用反了的，本单用 ${other} 的那张发票付款即可。`
    : ''
  return { title: '发票已被使用', detail: detail + swapped }
}

export function prepaymentFault({ supId, amt, proof }: NewPrepayment) {
  if (!supId) return '请选择供应商'
  if (!(round(amt) > 0)) return '请填写预付金额'
  return proof.length ? undefined : '请上传打款凭证截图（银行回单/转账截图）'
}

export const cashOf = ({ amt, offset }: Pick<Payment, 'amt' | 'offset'>) => round(amt - offset)

export function offsetFault(payment: Pick<Payment, 'amt' | 'offset'>, balance: number, amount: number) {
  if (!(round(amount) > 0)) return '请输入冲抵金额'
  if (balance <= 0 || exceeds(amount, balance)) return `冲抵金额超过预付款余额 ${yuan(balance)}`
  return exceeds(amount, cashOf(payment)) ? '冲抵金额超过付款单金额' : undefined
}

/** A payment order that prepayments cover wholly is confirmed with no cash. */
export function proofFault(payment: Payment, { proof, cash }: Pick<PaymentProof, 'proof' | 'cash'>) {
  if (!proof.length) return '请上传付款成功截图'
  const isCovered = payment.offset > 0 && !exceeds(cashOf(payment), 0)
  return round(cash) > 0 || (cash === 0 && isCovered) ? undefined : '请填写实付金额'
}

/**
 * More than a payment order asks for may be paid, but not what an offset or another payment order covers already. What is `left` of its
 * invoice is a rise in the price of its goods.
 */
export function doublePaymentFault(file: OrderFile, payment: Payment, cash: number, left: number) {
  const { payable, paid } = orderFigures(file)
  const covered = round(paid - cashOf(payment))
  const most = Math.max(round(cashOf(payment) + left), round(payable - covered))
  if (covered <= 0 || !exceeds(cash, most)) return undefined
  return `实付金额超过应付 ${yuan(most)}：其余 ${yuan(covered)} 已由预付款冲抵或在其他付款单中`
}
