/*
 * Makes sample edits for the door system. A person and a visitor are first saved through `call`,
 * so that the edit refers to a stored record; the rule samples need no such step.
 */
import type { AccessSamples } from '../../testing/access'

const person = { name: '门卫', dept: '', job_no: '', card_no: '', phone: '', person_type: '外包', status: 1 }
const visitor = { name: '访客', phone: '', org: '', reason: '', plate_no: '', idcard: '' }

export const samples: AccessSamples = {
  edits: {
    'POST /park/access/person/save': async (call) => ({
      ...(await call('POST /park/access/person/save', person)).data,
      fields: ['card_no', 'phone'],
    }),
    'POST /park/access/visitor/save': async (call) => {
      // The first member of the company serves as host; an empty list would fail at `host.id`.
      const [host] = (await call('GET /member/list')).data
      const { id } = (await call('POST /park/access/visitor/save', { ...visitor, host_id: host.id })).data
      return { id }
    },
    'POST /park/access/att/save': async () => ({
      fields: ['work_in', 'late_min'],
      values: { work_in: { 1: '07:45', 8: '08:45' } },
    }),
    'POST /park/access/notify/rule/save': async () => ({ fields: ['sms_sign', 'sms_tpl'] }),
  },
}
