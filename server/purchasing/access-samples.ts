import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = { open: ['POST /market'] }
