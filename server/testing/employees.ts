import { editOf } from '../../api/edits'
import type { Employee } from '../../api/org/people'
import { findCaller } from '../base/caller'
import { departmentId } from '../org/department-ids'
import type { TestApp } from './app'

/** Adds an employee's record, or changes the fields that are given of the one with that number, `from` a day on. */
export async function saveEmployee(
  app: Pick<TestApp, 'call' | 'database'>,
  token: string,
  record: Employee,
  from?: string,
) {
  const { data: people } = await app.call('GET /hr/emps', { token })
  const before = people?.find(({ no }) => no === record.no)
  if (!before) return app.call('POST /hr/emp/save', { token, body: record })
  const { no, dept, ...fields } = record
  const deptId = await app.database.change(async ({ sql }) =>
    departmentId(sql, (await findCaller(sql, `Bearer ${token}`))!.company, dept),
  )
  return app.call('POST /hr/emp/save', {
    token,
    body: { no, from, ...editOf(before, { ...fields, deptId }) },
  })
}

/** A punch away from the plant, as a device sends it. */
export const FIELD_PUNCH = {
  reason: '送货',
  type: '送货',
  kind: '上班打卡',
  loc: '客户仓库',
  unlocated: false,
  photo: 'a.png',
  picture: 'data:image/png;base64,AAAA',
} as const
