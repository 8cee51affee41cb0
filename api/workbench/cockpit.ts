import type { StockRow } from '../warehouse/stock'
import type { Amount, Tried } from '../warehouse/units'

export interface Named {
  name: string
}

/** The company's figures. A part is missing where the caller may not see its records. */
export interface Cockpit {
  /** `received` by so many `payments`; `inHand` is the amount of the `open` orders. */
  sales?: { received: number; payments: number; inHand: number; open: number }
  contracts?: { amount: number; running: number; due: Named[] }
  customers?: { count: number; gradeA: number }
  /** `output`: the products that were finished today. */
  work?: { total: number; running: number; finished: number; output: Amount[] }
  /** `out` and `cap` are sums, `util` is the mean. */
  lines?: { count: number; running: number; out: number; cap: number; util: number }
  /** In per cent, over the days of the OEE board. Missing while no running time is known. */
  oee?: number
  faultyDevices: Named[]
  /** All that was ever inspected. */
  quality?: Tried[]
  stock?: {
    kinds: number
    /** Only for who may see prices. */
    value?: number
    finishedGoods: Amount[]
    low: (Named & Pick<StockRow, 'qty' | 'min' | 'unit'>)[]
  }
  /** Active is who used the system or came to work in the last seven days. */
  people: { employees: number; active: number; depts: number; activeDepts: number }
  /** The days of leave in this month. */
  leave?: { days: number; people: number }
  /** `stopped` are switched off, though their holders still work here. */
  accounts: { count: number; enabled: number; admins: number; staff: number; stopped: number }
  audit: { count: number; ofDay: number }
  /** The cloud backups of devices, and the time of the newest. */
  backups: { count: number; newest?: string }
}

export interface CockpitApi {
  'GET /cockpit': { data: Cockpit }
}
