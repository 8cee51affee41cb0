import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  open: [
    // Whoever registers a company has no session yet.
    'GET /agent/program',
    // These two count attempts.
    'POST /agent/apply',
    'POST /agent/login',
    // These need the centre's own token; `providers/providers.test.ts` tries each of them without one.
    'GET /agent/my',
    'GET /agent/kpi',
    'GET /agent/quota',
    'GET /agent/profile',
    'POST /agent/profile/save',
    'GET /agent/leads',
    'GET /agent/lead/detail',
    'GET /agent/visits',
    'POST /agent/lead/add',
    'POST /agent/lead/update',
    'POST /agent/lead/release',
    'POST /agent/lead/claim',
    'POST /agent/lead/assign',
    'POST /agent/visit/add',
    'GET /agent/staff/list',
    'POST /agent/staff/add',
    'POST /agent/staff/update',
    'POST /agent/staff/del',
  ],
  across: ['GET /me/realname'],
  edits: {
    'POST /company/profile': async () => ({ fields: ['scale', 'address'] }),
  },
}
