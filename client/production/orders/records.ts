/** The work orders as this page sees them. A company may have thousands, so these screens ask for what they show. */
import type { Reply } from '../../../api/contract'
import type { Stamps } from '../../../api/lists'
import { inIndustryWords, mirror } from '../../shell/mirrors'
import { apiGet } from '../../shell/rest'

export const WORKORDERS = mirror('workOrders')

export const loadWorkOrder = (no: string) => inWords(apiGet(`/prod/wo?${new URLSearchParams({ no })}`))

/** Newest first. */
export const loadWorkOrders = (newest: number, st?: string) =>
  inWords(apiGet(`/prod/wos?${new URLSearchParams({ newest: String(newest), ...(st && { st }) })}`))

type Row = Pick<Stamps, 'demo'>

/** Puts the demonstration rows of a reply into the words of the device's industry. */
export async function inWords<Data extends Row | Row[]>(request: Promise<Reply<Data>>) {
  const reply = await request
  if (reply.ok) for (const row of [reply.data].flat() as Row[]) inIndustryWords(row)
  return reply
}
