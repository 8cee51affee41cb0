/*
 * Builds sample records and request bodies, keyed by endpoint, mostly by calling the endpoints
 * themselves. Samples that need a person go through `someEmployee` first, and a saved record is
 * answered as its id with the names of some of its fields.
 */
import { thisMonth } from '../../api/times'
import type { AccessSamples } from '../testing/access'
import { OFFICE_HOURS } from '../../api/hr/office-hours'

async function someEmployee(call: (key: string, body?: unknown) => Promise<{ data?: any }>): Promise<string> {
  // Enrolment has to come first, since the next line reads the first row without checking for an
  // empty list.
  await call('POST /hr/emp/enrol')
  return (await call('GET /hr/emps')).data[0].no
}

export const samples: AccessSamples = {
  edits: {
    async 'POST /att/group/save'(call) {
      const { id: _, on: __, ...hours } = OFFICE_HOURS
      const users = [await someEmployee(call)]
      const { data } = await call('POST /att/group/save', { ...hours, name: '样例组', users })
      return { id: data.id, fields: ['name', 'place'] }
    },
    'POST /hr/leave/quota': async () => ({}),
    async 'POST /hr/assess/type/save'(call) {
      const type = { name: '样例考核', dept: '全部', cycle: '月度', base: 100, note: '', rules: [] }
      await call('POST /hr/assess/type/save', type)
      // The answer to the save goes unused; the id is that of the list's first row.
      const { data } = await call('GET /lists/window?list=assessTypes')
      return { id: data.rows[0].id, fields: ['name', 'note'] }
    },
    async 'POST /hr/shift/save'(call) {
      const emp = await someEmployee(call)
      const shift = { date: '2026-01-05', bz: '样例组', who: '本人', emp, cls: '早班' }
      const { data } = await call('POST /hr/shift/save', shift)
      const values = { date: { 2: '2026-01-06', 8: '2026-01-07' } }
      return { id: data.id, fields: ['bz', 'date'], values }
    },
    'POST /hr/pay/edit': async (call) => ({ month: thisMonth(), no: await someEmployee(call) }),
  },
  adding: {
    // A slip is paid and confirmed once.
    'POST /hr/pay/pay': false,
    'POST /hr/pay/confirm': false,
    async 'POST /hr/pay/batch'(call) {
      // The returned number isn't needed, as the batch names all departments: this call is made
      // just so that somebody is enrolled.
      await someEmployee(call)
      return { month: thisMonth(), dept: '全部部门', field: 'bonus', amount: 100, note: '' }
    },
  },
}
