/** Who takes customers' orders, has them made, and sends the goods. */
export const SELLING = { module: 'chain', edit: true } as const

/** Production makes what the chain's work orders ask for, as whoever sells may. */
export const SEES_CHAIN_WORK = { module: ['chain', 'mes'] } as const
export const MAKING = { ...SEES_CHAIN_WORK, edit: true } as const

/** Who sells asks for a customer's invoice. The finance office issues and reverses it, and so may who sells. */
export const SEES_INVOICES = { module: ['erp', 'fin'] } as const
export const INVOICING = { ...SEES_INVOICES, edit: true } as const

/** Who is asked whether a quote may go out at its price. */
export const QUOTE_DECIDING = { role: 'admin', module: 'erp', edit: true } as const
/** The sales desk enters what customers pay, and so does the finance office among the receivables. Either takes it back. */
export const RECEIVING = { module: ['erp', 'fin'], edit: true } as const

/** Who reminds customers of what they owe. Buyers have the ERP too, but no customers. */
export const COLLECTING = [RECEIVING, { module: ['chain', 'crm', 'fin'] }] as const
