/** Vouchers. Amounts are yuan here; the back end keeps whole cents. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Filled, type Saving, Text, Typed } from '../../schemas'
import { Period } from './fields'
import type { VoucherSource } from './sources'
import type { SubjectCode } from './subjects'

export interface Voucher {
  id: number
  vno: string
  vdate: string
  source: VoucherSource
  summary: string
  attach: number
  items: { subject_code: SubjectCode; subject_name: string; debit: number; credit: number }[]
  debit: number
  credit: number
  balanced: boolean
}

export const VoucherFields = Type.Object({
  vdate: Text('凭证日期', 10),
  attach: Typed('附件张数'),
  summary: Text('摘要', 200),
  items: Type.Array(Type.Object({ code: Filled('科目', 20), debit: Typed('借方'), credit: Typed('贷方') }), {
    maxItems: 200,
    title: '分录',
  }),
})
export type VoucherFields = Static<typeof VoucherFields>

export const NewVoucher = Type.Object({
  /** Counts only without `vdate`: the voucher is then dated the period's first day. */
  period: Period,
  ...VoucherFields.properties,
})
export type NewVoucher = Static<typeof NewVoucher>

export interface VouchersApi {
  'GET /fin/subjects': { data: { list: { code: string; name: string }[] } }
  'POST /fin/subject/init': { data: { total: number } }
  /** `?period=` */
  'GET /fin/voucher/list': { data: { list: Voucher[] } }
  /** `lost` names the bills that it has written off. */
  'POST /fin/voucher': { body: Saving<ById, NewVoucher>; data: ById & { vno: string; lost: string[] } }
  'POST /fin/voucher/del': { body: ById; data: null }
}
