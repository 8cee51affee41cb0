declare module '../lists' {
  interface Lists {
    vendors: Vendor
  }
}

/** A supplier of the supplier master. */
export interface Vendor {
  id: string
  /** May name a branch after " · ". */
  name: string
  cat: string
  contact: string
  phone: string
  addr: string
  credit: 'A' | 'B' | 'C'
  term: string
  st: '合作中' | '暂停' | '已终止'
  /** What was bought and what was paid so far; only for who may see prices. */
  amt?: number
  paid?: number
  star: number
  orders: number
  note: string
  /** The codes of the materials that it delivers, and the names of those that the stock doesn't know. */
  mats: string[]
  /** Further stock codes that an inbound document offers for it. */
  wsku?: string[]
}

export const shortName = (vendor: string) => vendor.split(' · ')[0]!
