/*
 * Checks which account an employee record belongs to and whom the lookups in `people` find.
 * Records and accounts are made through the endpoints, while the lookups are called directly with
 * the app's database. The tests share one app and build on its seeded members 1, 2 and 3, so names
 * and employee numbers have to stay distinct between them.
 */
import { expect, test } from 'vitest'
import { COMPANY, OTHER_COMPANY, PHONES, shareTestApp } from '../testing/app'
import { departmentId } from './department-ids'
import { saveEmployee } from '../testing/employees'
import { employeesOf } from './employees'
import { headsOf, memberById, memberByName, membersByRole, ownerOf } from './people'

const app = await shareTestApp()
const { admin, staff } = app
/**
 * Stands in for a request: the lookups need no more than a database and a company.
 */
const within = { sql: app.database.sql, session: { company: COMPANY } }

/**
 * The salary matters: `openToStaff` recognises a record that is open to its reader by the salary
 * in it. `more` comes last and can override the department.
 */
const save = (no: string, name: string, more = {}) =>
  saveEmployee(app, admin, { no, name, dept: '仓储部', pos: '', salary: 9000, ...more })
const rename = (name: string) => app.call('POST /me/profile', { token: staff, body: { name } })
const openToStaff = async () =>
  (await app.call('GET /hr/emps', { token: staff })).data!.filter(({ salary }) => salary).map(({ no }) => no)
const ownerOfRecord = async (no: string) =>
  (await employeesOf(within.sql, COMPANY)).find((each) => each.no === no)!.userId

let accounts = 0
/**
 * The counter keeps login names unique. The new id is read from the end of the member list, so
 * accounts have to be added one after another, not in parallel.
 */
async function addAccount(n: string, ph = '') {
  const body = { u: `user${++accounts}`, n, r: '员工', st: '启用', ph, dept: '', password: '' }
  await app.call('POST /account/save', { token: admin, body })
  return (await app.call('GET /member/list', { token: admin })).data!.at(-1)!.id
}

test.each(['王\u0000五', '王\u200b五'])('%j is refused wherever a name enters', async (name) => {
  // A real code, so that the request to join has nothing wrong with it but the name.
  const { data } = await app.call('POST /company/invite/create', {
    token: admin,
    body: { deptName: '', expireDays: 1 },
  })
  const [phone, password, code] = ['13900000009', 'secret-1', '000000']
  const employee = { no: 'E900', name, dept: '', pos: '' }
  const account = { u: 'wangwu', n: name, r: '员工', ph: phone, dept: '', password }
  const company = { companyName: '新厂', industry: '', scale: '', agentCode: '', province: '浙江', city: '' }
  const requests = {
    'POST /me/profile': { name },
    'PUT /member/3': { was: { name: '李小满' }, now: { name } },
    'POST /account/save': { ...account, st: '启用' },
    'POST /account/apply': { ...account, company: COMPANY, code },
    'POST /company/invite/direct': { name, phone, deptName: '', pos: '', role: 'staff' },
    'POST /company/invite/join': { code: data!.code, name, phone, password },
    'POST /company/register': { ...company, name, phone, code, password },
    'POST /hr/emp/save': employee,
    'POST /hr/emp/bulk': { items: [employee] },
  }
  for (const [key, body] of Object.entries(requests)) {
    // The message has to be about the name, so no other check may answer first. The key tells
    // which endpoint failed.
    expect((await app.call(key, { token: admin, body })).msg, key).toContain('不可见字符')
  }
})

test('a nickname opens no record, and the own record stays one’s own under any name', async () => {
  // Takes away the staff member's own record, so that the test starts with none open to them.
  await app.database.change(
    ({ sql }) => sql`delete from employees where company = ${COMPANY} and user_id = 3`,
  )
  await rename('王五')
  await save('E100', '王五')
  expect(await openToStaff()).toEqual([])
  // Here the phone number, which is the account's own, ties the record to user 3.
  expect(await save('E101', '李小满', { ph: PHONES.staff })).toMatchObject({ data: { userId: 3 } })
  await rename('小满')
  // Neither save moves anything: user 3 already has a record and gets no second one, and E101
  // stays with user 3 although user 2 is named.
  await save('E100', '王五', { userId: 3 })
  await save('E101', '小满', { userId: 2 })
  expect(await openToStaff()).toEqual(['E101'])
})

test('a new member gets the record that is plainly theirs, and no other', async () => {
  await save('E110', '周一')
  await save('E111', '周二', { ph: '13900000011' })
  await save('E112', '周三')
  await save('E113', '周三')
  await save('E114', '周四', { st: '离职' })
  const first = await addAccount('周一')
  await addAccount('周二', '13900000012')
  await addAccount('路人', '13900000011') // a colleague's number, typed but not proven
  const third = await addAccount('周三')
  await addAccount('周四')
  const owners = () => Promise.all(['E110', 'E111', 'E112', 'E113', 'E114'].map(ownerOfRecord))
  // Only 周一 matches one record without contradiction. 周二 has another number than the record, 周三
  // fits two records, and 周四 has left.
  expect(await owners()).toEqual([first, undefined, undefined, undefined, undefined])

  await app.call('POST /account/delete', { token: admin, body: { id: first } })
  await addAccount('周一')
  await save('E113', '周三', { userId: third })
  // Deleting the account frees E110, but a new account of the same name doesn't inherit it. E113
  // is settled because the administrator named the user.
  expect(await owners()).toEqual([undefined, undefined, undefined, third, undefined])
})

test('people are found by id, whole name, role and department, while they are active members', async () => {
  const [one, other] = [await addAccount('王伟（机长）'), await addAccount('王伟（会计）')]
  const names = ['陈国梁（主管）', '陈国', '', '（主管）', '王伟', '王伟（会计）']
  const found = await Promise.all(names.map(async (name) => (await memberByName(within, name))?.id))
  // 陈国梁 is found without regard to the title, but not by half the name. A title alone leaves an
  // empty name. 王伟 fits two people and equals neither full name, while 王伟（会计） equals one.
  expect(found).toEqual([2, undefined, undefined, undefined, undefined, other])
  expect(await ownerOf(within)).toMatchObject({ id: 1 })
  expect(await membersByRole(within, 'manager')).toMatchObject([{ id: 2 }])
  expect(await memberById({ ...within, session: { company: OTHER_COMPANY } }, one)).toBeUndefined()

  const heads = (dept: string) =>
    app.database.change(async ({ sql }) => {
      // The id is looked up inside the change, and `headsOf` reads through the same `sql`.
      const id = await departmentId(sql, COMPANY, dept)
      return (await headsOf({ ...within, sql }, id)).map((head) => head.id)
    })
  await save('E120', '王伟（机长）', { dept: '行政部', isHead: true })
  expect([await heads('生产部'), await heads('行政部'), await heads('销售部')]).toEqual([[2], [one], []])
  await app.call('POST /account/status', { token: admin, body: { id: one, st: '禁用' } })
  // The employee record still marks the head, but a disabled account is no longer an active
  // member.
  expect([await heads('行政部'), await memberById(within, one)]).toEqual([[], undefined])
  const { data: log } = await app.call('GET /audit/list', { token: admin })
  expect(log![0]).toMatchObject({ action: '账号禁用', deviceAt: null })
})

test('a head who has left is nobody’s change, and stands in the way of no other', async () => {
  await save('E130', '老主管', { dept: '品控部' })
  await save('E131', '新主管', { dept: '品控部' })
  const post = async (key: string, body: object) =>
    (await app.call(key as string, { token: admin, body })) as any
  const { id } = (await post('POST /dept/save', { name: '品控部' })).data.at(-1)
  await post('POST /dept/save', { id, was: {}, now: { heads: ['E130'] } })
  await post('POST /hr/emp/save', { no: 'E130', was: {}, now: { st: '离职' } })
  // The caller states that it saw no heads, although E130 was entered before leaving. That has to
  // pass as up to date, or the successor could not be entered.
  const { data } = await post('POST /dept/save', { id, was: { heads: [] }, now: { heads: ['E131'] } })
  expect(data.at(-1).heads).toMatchObject([{ emp: 'E131' }])
})
