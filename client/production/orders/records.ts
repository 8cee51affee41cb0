/** The work orders as this page sees them. A company may have thousands: `windowOf('workOrders', …)` reads a part. */
import { mirror } from '../../shell/mirrors'

export const WORKORDERS = mirror('workOrders')
