/** Who lets people into the company, and keeps the members' names, phones and departments. */
export const INVITING = { role: 'manager', module: 'hr', edit: true } as const

/** Who hires, and keeps everybody's records and pay. */
export const HIRING = { ...INVITING, role: 'admin' } as const
