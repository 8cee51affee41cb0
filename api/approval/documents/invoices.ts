/** The rules that an invoice must meet. The form shows their verdict, and the back end decides by them. */
import { dayText, instantOf } from '../../times'

export interface InvoicesApi {
  /** `?no=`. Answers the number of the document that has used this invoice, or null while it is free. */
  'GET /approval/invoice': { data: { used: string | null } }
}

export interface TypedInvoice {
  no: string
  amt: number
  /** YYYY-MM-DD */
  date: string
}

export interface InvoiceFault {
  /** Which rule it breaks, for a form that says more about it. */
  rule?: 'number' | 'future'
  title: string
  detail: string
}

/**
 * What a passed check is called. Nothing asks the tax office; only the demonstration company shows how that would look.
 */
export const invoiceVerdict = (isDemo: boolean) => (isDemo ? '验真通过' : '已查重，未经税局查验')

/** The number as the register keeps it. */
export const plainInvoiceNo = (no: string) => no.replace(/\s/g, '')

/** The first rule that the invoice breaks. Whether it has been used is the register's to say. */
export function invoiceFault({ no, amt, date }: TypedInvoice, today = dayText()): InvoiceFault | undefined {
  const digits = plainInvoiceNo(no)
  if (!/^(\d{8}|\d{20})$/.test(digits)) {
    const detail = `发票号码应为 8 位（旧版）或 20 位（全电发票）数字。当前输入：${digits || '空'}`
    return { rule: 'number', title: '发票号码格式错误', detail }
  }
  if (Number.isNaN(instantOf(date))) return { title: '缺少开票日期', detail: '请填写发票开具日期。' }
  if (date > today) return { rule: 'future', title: '开票日期异常', detail: `开票日期 ${date} 晚于今天。` }
  return amt > 0 ? undefined : { title: '发票金额无效', detail: '请填写发票金额。' }
}

export function usedFault(used: string): InvoiceFault {
  return { title: '发票已被使用', detail: `该发票号已用于 ${used || '其他单据'}，不能重复报销。` }
}
