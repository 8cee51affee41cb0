export type VendorState = '合作中' | '暂停' | '已终止'
export const VENDOR_STATES: Record<VendorState, { active?: true }> = {
  合作中: { active: true },
  暂停: {},
  已终止: {},
}

/** A supplier of the supplier master. Its details are only for who may see prices. */
export interface Vendor extends Partial<VendorDetails> {
  id: string
  /** May name a branch after " · ". */
  name: string
  cat: string
  /** The codes of the materials that it delivers, and the names of those that the stock doesn't know. */
  mats: string[]
  /** Further stock codes that an inbound document offers for it. */
  wsku?: string[]
}

export interface VendorDetails {
  contact: string
  phone: string
  addr: string
  credit: 'A' | 'B' | 'C'
  term: string
  st: VendorState
  /** What was bought and what was paid so far. */
  amt: number
  paid: number
  star: number
  orders: number
  note: string
}

export const shortName = (vendor: string) => vendor.split(' · ')[0]!
