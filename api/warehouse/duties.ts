/** Batches are kept from production's material home and from the warehouse. */
export const SEES_BATCHES = { module: ['mes', 'wms'] } as const
export const KEEPS_BATCHES = { ...SEES_BATCHES, edit: true } as const
