/** Who plans production: its lines, routings and dispatches, and what workers report. */
export const PLANNING = { role: 'manager', module: 'mes', edit: true } as const

/** What colleagues earned at their steps is for supervisors. */
export const SEES_WAGES = { role: 'manager', module: ['hr', 'mes'] } as const

/** Who sets up workshops and lines, and makes work orders from sales orders. */
export const DISPATCHING = { ...PLANNING, role: 'admin' } as const
