/*
 * Supplies sample edits for approval endpoints, each from a function that gives the fields and
 * their values. One of them first asks the app for the owner, so that its sample names a real
 * account.
 */
import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  edits: {
    async 'POST /approval/flow/save'(call) {
      const { data: owner } = await call('GET /approval/owner')
      const someone = (name: string) => [{ id: 0, name }]
      const values = { ccs: { 2: [owner], 8: someone('外人') } }
      return { type: '请假', fields: ['limit', 'ccs'], values }
    },
    'POST /approval/rights': async () => ({
      fields: ['roles', 'viewRoles'],
      values: {
        roles: { 1: ['admin', 'staff'], 8: ['staff'] },
        viewRoles: { 2: ['manager'], 8: ['staff'] },
      },
    }),
  },
  // Only who has paid too little may pay the rest.
  adding: { 'POST /approval/pay-rest': false },
}
