import { expect, test } from 'vitest'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'

const at = await shareTestApp()

test('who leaves names what depends on them, and is chosen for nothing more', async () => {
  const { post, get, inside } = await openCompany(at, 41)
  await post('/hr/emp/enrol')
  const employee = async (name: string) => (await get('/hr/emps')).find((each: any) => each.name === name)
  const manager = await employee('陈国梁')
  await inside(
    ({ sql }) => sql`
    insert into approval_documents (company, id, no, type, st, by_id, by_name, dept, started_at, due_at, urges, copied)
    values (41, 1, 'AP-1', '请假', '审批中', 3, '李小满', '', 0, 1, 0, 0)`,
  )
  await inside(
    ({ sql }) => sql`
    insert into approval_parts (company, user_id, part, doc, times) values (41, 2, 'turn', 1, 1)`,
  )

  expect(await get(`/hr/emp/duties?no=${manager.no}`)).toMatchObject({
    hasAccount: true,
    duties: [{ what: '待审批单据', names: ['AP-1'], count: 1 }],
  })
  const owner = await employee('岚峪')
  await expect(post('/hr/emp/state', { no: owner.no, st: '离职', account: false })).rejects.toThrow(
    '移交主管理员',
  )

  // Without the account, the person still reads what is theirs, and nobody chooses them any more.
  const offered = async () => (await get('/archive/people')).map(({ name }: { name: string }) => name)
  expect(await offered()).toContain('陈国梁')
  await post('/hr/emp/state', { no: manager.no, st: '离职', account: false })
  expect(await offered()).not.toContain('陈国梁')
  expect(await get('/me', 'manager')).toMatchObject({ user: { name: '陈国梁' } })
  await post('/hr/emp/state', { no: manager.no, st: '离职', account: true })
  expect(await get('/me', 'manager')).toBeUndefined()
})

test('deleting an account also ends the work of its holder, where that is asked', async () => {
  const { post, get } = await openCompany(at, 42)
  await post('/hr/emp/enrol')
  const states = async () => (await get('/hr/emps')).map(({ name, st = '在职' }: any) => `${name} ${st}`)
  await post('/account/delete', { id: 3, leaves: true })
  await post('/account/delete', { id: 2 })
  expect(await states()).toEqual(['岚峪 在职', '陈国梁 在职', '李小满 离职'])
})
