/** Cards, visits and alarms that are under way while people and departments are renamed, and while two share a name. */
import { expect, test } from 'vitest'
import { OTHER_COMPANY } from '../../testing/app'
import { DOOR, sharePark } from '../../testing/park'
import { addEmployee } from '../../org/employees'

/**
 * Drives the real endpoints through `admin`, `manager`, `staff` and the device gateway, then reads
 * lists, logs and notices back to see whom each card or message is tied to. One park and one
 * database serve the whole run, and later tests need what earlier ones left: E900 and card C1 come
 * from the first, E901 and C4 from the second. The tests must therefore run in this order, and
 * none after the first two can be counted on alone.
 */
const { admin, manager, staff, gateway, database } = await sharePark()
const company = OTHER_COMPANY

/**
 * With `job_no` empty and no `emp`, `employeeMeant` has only the name to go by, unless a test
 * supplies one of them.
 */
const PERSON = { dept: '', job_no: '', phone: '', person_type: '员工', status: 1 }
/**
 * Goes through `call` rather than `must`, because some tests expect a refusal and read its `msg`.
 */
const authorise = (person: object) => admin.call('POST /park/access/person/save', { ...PERSON, ...person })
const holderOf = async (card: string) =>
  (await admin.must('GET /park/access/persons')).find(({ card_no }) => card_no === card)!
const employ = (no: string, name: string) =>
  database.change(({ sql }) =>
    addEmployee(sql, company, { no, name, dept: '销售部', pos: '业务员', tags: [] }),
  )
/**
 * Reports a passage as a door would, then takes the top log entry as the one just made. Extra
 * passages reported in between would make it read the wrong one.
 */
async function pass(card_no: string) {
  await gateway('/access/report', { items: [{ door_code: 'D1', card_no }] })
  const [{ person_name, dept, stopped } = {}] = await admin.must('GET /park/access/logs?limit=1')
  return { person_name, dept, stopped }
}
const rename = (name: string) => staff.must('POST /me/profile', { name })

await admin.must('POST /hr/emp/enrol')
await admin.must('POST /dept/save', { id: 0, name: '保安部' })
await admin.must('POST /park/access/door/save', { ...DOOR, code: 'D1' })

await admin.must('POST /park/fire/save', {
  name: '烟感',
  type: 'smoke',
  code: 'S1',
  location: '',
  gateway: '',
  protocol: 'http',
  unit: '%',
})
// The first test reports 9, which is above 8, so one reading is enough for an alarm.
await admin.must('POST /park/fire/rule/save', {
  name: '浓度超限',
  dev_type: 'smoke',
  op: 'gt',
  threshold: 8,
  level: 'critical',
  enabled: 1,
})

test('a card, a visit and an alarm stay with the person who is renamed while another takes the old name', async () => {
  await authorise({ name: '李小满', card_no: 'C1', dept: '保安部' })
  const visitor = { name: '王强', phone: '', org: '', reason: '', plate_no: '', idcard: '', host: '李小满' }
  const { id } = await manager.must('POST /park/access/visitor/save', visitor)
  await admin.must('POST /park/fire/notify/save', { was: {}, now: { targets: '李小满' } })

  await rename('李满仓')
  // Only the name changes. The authorisation keeps `dept_id`, and `asToday` prefers the joined
  // department's name to the one saved in the row.
  await database.change(
    ({ sql }) => sql`update departments set name = '安保部' where company = ${company} and name = '保安部'`,
  )
  // Has to follow the rename: from here a lookup by the old name would find E900 instead of the
  // person who was meant.
  await employ('E900', '李小满')

  expect(await pass('C1')).toEqual({ person_name: '李满仓', dept: '安保部', stopped: 0 })
  expect(await holderOf('C1')).toMatchObject({ name: '李满仓', dept: '安保部' })
  expect((await admin.must('GET /park/access/visitors'))[0]).toMatchObject({ host: '李满仓' })
  expect((await admin.must('GET /park/fire/notify')).targets).toBe('李满仓')
  await staff.must('POST /park/access/visitor/approve', { id, pass: 1 })
  await gateway('/fire/report', { items: [{ code: 'S1', val1: 9 }] })
  // Array lengths count in `toMatchObject`: exactly one fire notice for the renamed person and
  // none for the admin.
  expect([await staff.notices('fire'), await admin.notices('fire')]).toMatchObject([[{}], []])

  // The name now means the newcomer.
  await authorise({ name: '李小满', card_no: 'C2' })
  expect(await holderOf('C2')).toMatchObject({ emp: 'E900' })
})

test('where two employees share a name, the form asks which one is meant', async () => {
  await employ('E901', '李小满')
  // Two working employees match and the empty `job_no` picks neither, so the choice is refused
  // with their number.
  expect(await authorise({ name: '李小满', card_no: 'C3' })).toMatchObject({
    msg: '有 2 位同事叫「李小满」，请从列表中选择',
  })
  await authorise({ name: '李小满', card_no: 'C3', emp: 'E901' })
  // Gives C4 the staff number E900, which the next test runs into.
  await authorise({ name: '李小满', card_no: 'C4', job_no: 'E900' })
  // A visitor may be called like anybody.
  await authorise({ name: '李小满', card_no: 'C5', person_type: '访客' })
  const holders = await Promise.all(['C3', 'C4', 'C5'].map(holderOf))
  expect(holders.map(({ emp }) => emp)).toEqual(['E901', 'E900', ''])
})

test('a staff number, by which time clocks know people, belongs to one person with any number of cards', async () => {
  const second = { name: '李小满', job_no: 'E900', card_no: 'C7' }
  // C4 already carries job number E900 for employee E900, so the same number for E901 is refused.
  // Without `emp`, the number itself selects E900 among the namesakes, and a second card for the
  // same employee is accepted.
  expect(await authorise({ ...second, emp: 'E901' })).toMatchObject({
    msg: '工号 E900 已授权给李小满，请核对工号',
  })
  expect(await authorise(second)).toMatchObject({ ok: true })
})

test('a card that goes to a colleague leaves the passages before to whoever made them', async () => {
  const { id, name, emp } = await holderOf('C1')
  const was = { name, emp }
  // As the employee changes, saving moves C1's earlier passages to a fresh person id. Otherwise
  // both passages would count for the new holder.
  await admin.must('POST /park/access/person/save', { id, was, now: { name: '李小满', emp: 'E901' } })
  await pass('C1')
  const { list } = await admin.must('GET /park/access/att/month')
  const attended = list.filter(({ days }) => days).map(({ person_name }) => person_name)
  expect(attended.toSorted()).toEqual(['李小满', '李满仓'])
})

test('a card that was withdrawn stays so when a colleague saves a form that was opened before', async () => {
  const { id } = await holderOf('C2')
  await manager.must('POST /park/access/person/save', { id, was: { status: 1 }, now: { status: 0 } })
  // The edit names only `phone`, so the stale form can't put `status` back to 1.
  await admin.must('POST /park/access/person/save', { id, was: { phone: '' }, now: { phone: '13900000000' } })
  expect(await holderOf('C2')).toMatchObject({ status: 0, phone: '13900000000' })
  expect(await pass('C2')).toMatchObject({ stopped: 1 })
})

test('the gate hears once a day that the card of who has left still opens a door', async () => {
  await authorise({ name: '陈国梁', card_no: 'C8' })
  const { emp: no } = await holderOf('C8')
  const change = (st: string) => admin.must('POST /hr/emp/state', { no, st, account: false })
  await change('离职')
  // The row's own status is still 1; `asToday` answers 0 because the employee no longer works
  // here. That is also why returning to work revives the card below without a new authorisation.
  expect(await holderOf('C8')).toMatchObject({ status: 0 })
  const warned = async () =>
    (await admin.notices('门禁')).filter(({ content }) => content.includes('C8')).length
  const before = await warned()
  // The first stopped passage counts 1 and warns; the second counts 2, and `warnGate` returns
  // early.
  for (let times = 0; times < 2; times++) expect(await pass('C8')).toMatchObject({ stopped: 1 })
  expect([before, await warned()]).toEqual([0, 1])
  await change('在职')
  expect(await pass('C8')).toMatchObject({ stopped: 0 })
})
