/** Who sells asks for a customer's invoice. The finance office issues and reverses it, and so may who sells. */
export const SEES_INVOICES = { module: ['erp', 'fin'] } as const
export const INVOICING = { ...SEES_INVOICES, edit: true } as const
