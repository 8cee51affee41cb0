/** Who sees all customers, suppliers and contracts, beside those whom a record names. */
export const SEES_ALL_PARTIES = { role: 'manager', module: ['crm', 'erp', 'fin'] } as const

/** Only they say who is in charge of a record. */
export const ASSIGNING = { ...SEES_ALL_PARTIES, edit: true } as const
