/** The price of a print job. The back end reckons with this, and so does a device without a network. */
import { exact, round, sum } from '../../money'

export const PROCESSES = { jin: '烫金', mo: '模切', fu: '覆膜', zhe: '折页' }

export interface QuoteParams {
  /** Spoilage, as a fraction of the sheets. */
  lossRate?: number
  /** Yuan for each copy: of printing, and of each finishing process. */
  printUnit?: number
  proc?: Record<string, number>
  procName?: Record<string, string>
  /** The factor from cost to suggested price. */
  margin?: number
}

/** What `PrintJob` describes. */
type Job = Record<'w' | 'h' | 'n' | 'pw' | 'ph' | 'g' | 'price', number> & { procs: readonly string[] }

export function priceOf({ w, h, n, pw, ph, g, price, procs }: Job, params: QuoteParams) {
  const { lossRate = 0, printUnit = 0, proc = {}, procName = {}, margin = 1 } = params
  const fit = (side: number, piece: number) => Math.floor(exact(side / piece))
  const open = Math.max(fit(pw, w) * fit(ph, h), fit(pw, h) * fit(ph, w), 1)
  const sheets = Math.ceil(exact((n / open) * (1 + lossRate)))
  const paper = sheets * (pw / 1000) * (ph / 1000) * (g / 1000) * (price / 1000)
  const priced = [...new Set(procs)].filter((key) => proc[key])
  const finishing = sum(priced, (key) => n * proc[key]!)
  const total = paper + n * printUnit + finishing
  return {
    /** Pieces on one sheet. */
    open,
    sheets,
    paperCost: round(paper, 0),
    printCost: round(n * printUnit, 0),
    procCost: round(finishing, 0),
    total: round(total, 0),
    quote: round(total * margin, 0),
    procs: priced.map((key) => procName[key] ?? key),
  }
}
export type Price = ReturnType<typeof priceOf>

/** The share of the price that is left after the cost, such as "25.9%". A price of 0 has none. */
export const marginText = (real: number, cost: number) =>
  real > 0 ? `${round(((real - cost) / real) * 100, 1).toFixed(1)}%` : '—'
