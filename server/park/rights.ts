/** Who may look at the park, and who may change something in it. */
export const SEES_PARK = { module: 'park' } as const
export const RUNS_PARK = { module: 'park', edit: true } as const
export const RUNS_OFFICE = { module: 'office', edit: true } as const
