/*
 * Prepares one record for each of four edit endpoints by calling the API itself, then tells which
 * record it is and which of its fields an edit may set. Where a field refers to a department, two
 * real ones are made to serve as its values.
 */
import type { AccessSamples, Call } from '../testing/access'

async function addDepartments(call: Call, ...names: string[]) {
  let ids: number[] = []
  for (const name of names) {
    const { data } = await call('POST /dept/save', { name })
    // Looked up anew in each reply: after the first of two names the second is still undefined,
    // after the last both have their id.
    ids = names.map((each) => data.find((dept: { name: string }) => dept.name === each)?.id)
  }
  return ids
}

export const samples: AccessSamples = {
  edits: {
    async 'POST /hr/emp/save'(call) {
      await call('POST /hr/emp/save', { no: 'S1', name: '样例', dept: '', pos: '' })
      return { no: 'S1', fields: ['pos', 'emg'] }
    },
    async 'POST /dept/save'(call) {
      const [id, one, other] = await addDepartments(call, '样例部', '上级甲', '上级乙')
      return { id, fields: ['name', 'parent'], values: { parent: { 2: one, 8: other } } }
    },
    async 'PUT /member/:id'(call) {
      const account = { u: 'sample1', n: '样例员工', r: '员工', st: '启用', ph: '', dept: '', password: '' }
      await call('POST /account/save', account)
      const { data } = await call('GET /member/list')
      const [one, other] = await addDepartments(call, '员工甲部', '员工乙部')
      const { id } = data.find(({ name }: { name: string }) => name === account.n)
      return { id, fields: ['name', 'deptId'], values: { deptId: { 2: one, 8: other } } }
    },
    async 'POST /perm/role/save'(call) {
      await call('POST /perm/role/save', { name: '样例角色', note: '', perms: [] })
      const { data } = await call('GET /perm/roles')
      // Relies on the list ending with the role just saved.
      return { id: data.at(-1).id }
    },
  },
}
