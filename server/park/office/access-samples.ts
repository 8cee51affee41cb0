import type { AccessSamples } from '../../testing/access'

export const samples: AccessSamples = { forms: ['cn'] }
