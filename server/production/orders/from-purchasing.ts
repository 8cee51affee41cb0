/** What the work orders read of purchasing. It keeps neither list yet: connect them here when it does. */
import type { InCompany } from '../../base/lists'

/** The suppliers' quotes, by material. */
export async function priceBook(_reading: InCompany): Promise<{ mat: string; quotes: { p: number }[] }[]> {
  return []
}

/** The incoming inspections, newest first. */
export async function incomingInspections(
  _reading: InCompany,
): Promise<{ mat: string; vendor: string; total: number; good: number }[]> {
  return []
}
