/*
 * Follows one list row for somebody who already has a record through an account: it is parsed,
 * refused while the importing admin is not the owner, accepted once they are, and then parsed
 * again as a duplicate.
 */
import { expect, test } from 'vitest'
import { parseImport } from '../../api/hr/import-rules'
import { employeesOf } from '../org/employees'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { person } from '../testing/people'

const app = await shareTestApp()

test('who came by an account gets the salary and the entry date of the list, once', async () => {
  const boss = await person(app, 'admin', OTHER_COMPANY)
  await (await person(app, 'staff', OTHER_COMPANY)).must('POST /hr/emp/enrol', {})
  const people = () => employeesOf(app.database.sql, OTHER_COMPANY)
  const { no, name, ph } = (await people()).find(({ userId }) => userId)!
  // Invisible direction marks surround the phone number, yet the parsed row must hold the bare
  // one. 2020/3/5 ends up stored as 2020-03-05.
  const text = `姓名,手机号,部门,岗位,入职日期,基本工资\n${name},\u202d${ph}\u202c,,,2020/3/5,7000`
  // People are fetched anew on each call, so the second reading meets the record already filled.
  const read = async () => parseImport(text, await people(), [])
  const rows = await read()
  expect(rows).toMatchObject([{ ph, isFilled: true, err: '' }])
  // It is the caller's own record, and nobody but the owner sets their own salary.
  const owns = (owner: number) =>
    app.database.change(
      ({ sql }) => sql`update members set owner = ${owner} where company = ${OTHER_COMPANY} and user_id = 1`,
    )
  await owns(0)
  expect(await boss.call('POST /hr/emp/import', { rows })).toMatchObject({
    msg: '自己的月薪请由主管理员调整',
  })
  await owns(1)
  expect(await boss.must('POST /hr/emp/import', { rows })).toEqual({ count: 0, filled: 1 })
  const record = (await people()).find((each) => each.no === no)
  expect(record).toMatchObject({ salary: 7000, join: '2020-03-05' })
  expect((await read())[0]!.err).toContain('疑似重复')
})
