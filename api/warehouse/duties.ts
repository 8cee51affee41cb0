/** Batches are kept from production's material home and from the warehouse. */
export const SEES_BATCHES = { module: ['mes', 'wms'] } as const
export const KEEPS_BATCHES = { ...SEES_BATCHES, edit: true } as const

/** Goods for customers get a carrier and a delivery note from the store, or from whoever has sold them. */
export const SEES_TRANSPORT = { module: ['wms', 'chain'] } as const
export const TRANSPORTING = { ...SEES_TRANSPORT, edit: true } as const
