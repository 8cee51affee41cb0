import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  edits: {
    'POST /expense/alert': async () => ({
      fields: ['threshold', 'enabled'],
      values: { threshold: { 1: 60, 8: 95 }, enabled: { 2: false, 8: false } },
    }),
  },
}
