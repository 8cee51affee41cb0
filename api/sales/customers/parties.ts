/** Customers and suppliers. A customer is one record, whether the archive, the CRM or the ERP screens show it. */
import { Filled } from '../../schemas'

export type PartyKind = 'customer' | 'supplier'
export type Party = Customer | Supplier

export const PartyId = Filled('档案编号', 20)

/** Who is in charge of a record. The ids decide who sees it; a name without an account has the id 0. */
export interface Team {
  /** Empty while the record is unassigned. */
  owner: string
  ownerId: number
  collabs: string[]
  /** In the order of `collabs`. */
  collabIds: number[]
}

interface Archived extends Team {
  id: string
  contact: string
  addr: string
  /** The address of the record's picture. */
  avatar?: string
  /** The time of the visit that was entered last. */
  visitedAt?: string
}

/** Its `id` is "C-" and `rid` in at least three digits. Its fields are called as the CRM's requests call them. */
export interface Customer extends Archived {
  /** The number by which the CRM's requests name the customer. */
  rid: number
  name: string
  short_name: string
  type: string
  industry: string
  source: string
  /** Such as "A 级". */
  level: string
  phone: string
  taxno: string
  /** The credit limit in yuan. */
  credit: number
  /** The terms of payment, such as "月结 30 天" or "现款". */
  term: string
  /** "合作中", "暂停" or "已终止". */
  st: string
  remark: string
  /** The day of the next follow-up, or empty. */
  nextFollow: string
  createdAt: string
  /** Sales, receipts and the number of orders so far. No form changes them. */
  amt: number
  back: number
  cnt: number
  /** What the receivables say is outstanding, where they are kept. */
  realDue?: number
}

/** Its `id` is "S" and at least three digits. The supplier master `VENDORS` is another list. */
export interface Supplier extends Archived {
  name: string
  /** The names that it had before. Papers that know it only by name may bear one of them. */
  formerly?: string[]
  tel: string
  tax: string
  cat: string
}
