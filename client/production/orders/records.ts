/** The work orders as this page sees them. A company may have thousands, so these screens ask for what they show. */
import { mirror } from '../../shell/requests/mirrors'
import { apiGet } from '../../shell/requests/rest'

export const WORKORDERS = mirror('workOrders')

export const loadWorkOrder = (no: string) => apiGet(`/prod/wo?${new URLSearchParams({ no })}`)

/** Newest first. */
export const loadWorkOrders = (newest: number, st?: string) =>
  apiGet(`/prod/wos?${new URLSearchParams({ newest: String(newest), ...(st && { st }) })}`)
