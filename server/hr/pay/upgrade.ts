/** Brings the payslips of older versions up to date. */
import { sum } from '../../../api/money'
import type { Upgrade } from '../../base/upgrades'
import { isPaid, keepSlip, type KeptSlip, keptSlips } from './kept'

interface Older {
  /** What it paid for pieces, by the month in which they were made. */
  pieces?: Record<string, number>
  /** The hours of earlier months that a typed 加班费 paid as well. */
  otLate?: Record<string, number>
  overpaid?: number
}

/** Only pieces came with the next pay by themselves. What else had changed since a payday was settled by hand, and stays. */
export const settledLate: Upgrade = async (change) => {
  for (const slip of await keptSlips(change, { from: '' })) {
    const { pieces, otLate = {}, overpaid: _, ...kept } = slip as KeptSlip & Older
    const { [slip.month]: wages, ...earlier } = pieces ?? {}
    const entry = (month: string, amount: number, otH = 0) => ({ month, amount, otH, why: '计件' })
    const late = Object.entries(earlier).map(([month, amount]) => entry(month, amount))
    // What was taken back had lowered the pay for the slip's own pieces.
    const less = sum(late, ({ amount }) => amount)
    if (less < 0) late.push(entry(slip.month, -less))
    late.push(...Object.entries(otLate).map(([month, otH]) => entry(month, 0, otH)))
    const isLate = isPaid(slip) && (pieces || late.length)
    await keepSlip(change, { ...kept, wages, late: isLate ? late : undefined } as KeptSlip)
  }
}
