/** The work orders as this page sees them. A company may have thousands, so these screens ask for what they show. */
import { mirror } from '../../shell/requests/mirrors'
import { apiGet } from '../../shell/requests/rest'

export const WORKORDERS = mirror('workOrders')

export const loadWorkOrder = (no: string) => apiGet(`/prod/wo?${new URLSearchParams({ no })}`)

/** The unfinished work orders: first those that have begun. */
export const loadOpenWorkOrders = (newest: number) => apiGet(`/prod/wos?open=1&newest=${newest}`)
