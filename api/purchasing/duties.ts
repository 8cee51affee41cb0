/** Who may change what in purchasing: the right to edit one of the named modules, together with the price right. */

/** Buyers and storekeepers keep suppliers and orders, and take goods in. */
export const BUYING = { module: ['erp', 'wms'], edit: true, prices: true } as const

/** A storekeeper also orders what runs short, without seeing what other orders cost. */
export const ORDERING = { module: BUYING.module, edit: true } as const

/** Who plans production reckons which materials the orders lack, and so does who buys them. */
export const MRP = { module: ['mes', ...BUYING.module] } as const
export const MRP_EDIT = { ...MRP, edit: true } as const

/** A supervisor of purchasing or of the warehouse decides on orders above the limit. */
export const APPROVING = { ...BUYING, role: 'manager' } as const

/** A buyer or the finance office brings the invoice and asks for a payment. */
export const REQUESTING = { module: ['erp', 'fin'], edit: true, prices: true } as const

/** Only the finance office says that money has gone out. */
export const PAYING = { module: ['fin'], edit: true, prices: true } as const

/** Who buys and keeps the stores. Who only sells may order too, but sees neither purchases nor arrivals. */
const SEES_PURCHASES = { module: 'wms' } as const
export const BUYERS = [BUYING, SEES_PURCHASES] as const
export const RETURNING = [ORDERING, SEES_PURCHASES] as const

/** Who has a supplier's invoice and may ask for the payment. */
export const BILLED = [REQUESTING, { module: ['wms', 'fin'] }] as const
