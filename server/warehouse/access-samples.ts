import type { AccessSamples } from '../testing/access'
import { material } from '../testing/materials'

export const samples: AccessSamples = {
  edits: {
    async 'POST /mat/edit'(call) {
      return { sku: (await call('POST /mat/save', material({ name: '牛皮纸', min: 1, shelf: 1 }))).data.sku }
    },
  },
}
