import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  edits: {
    async 'POST /mat/edit'(call) {
      const texts = { name: '牛皮纸', cat: '纸张', unit: '卷', spec: '', std: '', use: '', loc: '' }
      return { sku: (await call('POST /mat/save', { ...texts, price: 5, min: 1, shelf: 1 })).data.sku }
    },
  },
}
