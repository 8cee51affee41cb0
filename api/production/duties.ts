/** Who plans production: its lines, routings and dispatches, and what workers report. */
export const PLANNING = { role: 'manager', module: 'mes', edit: true } as const
