/*
 * Gives the access tests a freshly saved patrol point, whose owner and only user is the first
 * employee listed.
 */
import type { AccessSamples } from '../testing/access'

export const samples: AccessSamples = {
  edits: {
    async 'POST /patrol/point/save'(call) {
      const [{ id }] = (await call('GET /company/employees')).data
      const point = { point: '配电房', area: '', freq: '每日 1 次', typeId: 1, ownerId: id, users: [id] }
      return { ...(await call('POST /patrol/point/save', point)).data, fields: ['point', 'area'] }
    },
  },
}
