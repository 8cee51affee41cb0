import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  open: ['POST /market'],
  edits: {
    async 'POST /pur/vendor/edit'(call) {
      const texts = { name: '远山纸业', cat: '', contact: '', phone: '', addr: '', term: '' }
      return { id: (await call('POST /pur/vendor/save', { ...texts, mats: [] })).data.id }
    },
  },
}
