/*
 * Checks who can read the reason for a leave, through the list of leaves and through the approval
 * document alike. One worker files three requests, and after each step everybody in the factory
 * tries to read the reason. The steps build on each other: roles and departments are set first,
 * then requests are decided by different people, and last the approval flow itself is changed.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { FLOWS } from '../../approval/forms/lists'
import { departmentId } from '../../org/department-ids'
import { shareTestApp } from '../../testing/app'
import { openFactory, OWNER } from '../../testing/factory'

const COMPANY = 492
const { by, people, idOf, inside } = await openFactory(await shareTestApp(), COMPANY)
// The owner, HR, the worker and two of 中层 in the worker's department: one has a role that sees personnel, one has no role.
const [hr, foreman, plain, worker] = ['人事专员', '车间主任', '生产计划员', '操作工'] as const

async function readersOf(no: string) {
  const found: string[] = []
  for (const who of people) {
    const { rows } = await by(who, `GET /lists/window?list=leaves&key=${no}`)
    // A refused document counts as one that isn't readable, so the loop goes on to the next
    // person.
    const doc = await by(who, `GET /approval/doc?no=${no}`).catch(() => undefined)
    const [inList, inDocument] = [rows[0]?.reason === '复查', doc?.vals.请假事由 === '复查']
    // Whoever gets both the row and the document must find the reason in both or in neither.
    if (doc && rows[0]) expect(inDocument, who).toBe(inList)
    if (inList || inDocument) found.push(who)
  }
  return found.toSorted()
}

test('why somebody is away is read by who decides, by HR and by nobody else of 中层', async () => {
  await inside(async ({ sql }) => {
    // Without a role, this person can read a reason only through leading the worker or deciding.
    await sql`update members set role_id = null where company = ${COMPANY} and user_id = ${idOf(plain)}`
  })
  await by(OWNER, 'POST /dept/save', { name: '机加工' })
  const dept = await inside(({ sql }) => departmentId(sql, COMPANY, '机加工'))
  for (const { no, name, deptId } of await by(OWNER, 'GET /hr/emps'))
    if ([foreman, plain, worker].includes(name))
      await by(OWNER, 'POST /hr/emp/save', { no, was: { deptId }, now: { deptId: dept } })
  // Each call takes another day, so the three requests don't overlap.
  const ask = async (day: number) => {
    const asked = { type: '病假', from: dayText(day), to: dayText(day), reason: '复查' }
    return (await by(worker, 'POST /hr/leave/submit', asked)).no as string
  }

  // Nobody was drawn to decide, so whoever leads the worker may, in the owner's place.
  const first = await ask(1)
  expect(await readersOf(first)).toEqual([OWNER, hr, worker, plain].toSorted())
  await by(OWNER, 'POST /hr/leave/decide', { no: first, ok: true })
  // The owner has decided, so the leader who could have done so no longer reads the reason.
  expect(await readersOf(first)).toEqual([OWNER, hr, worker].toSorted())
  const second = await ask(2)
  await by(plain, 'POST /hr/leave/decide', { no: second, ok: true })
  // Here the leader decided and therefore keeps access.
  expect(await readersOf(second)).toEqual([OWNER, hr, worker, plain].toSorted())

  // With somebody named in the only node left, the leader no longer stands in for the third
  // request.
  await inside(async (change) => {
    const flow = (await FLOWS.get(change, 'leave'))!
    const users = [{ id: idOf('会计'), name: '会计' }]
    await FLOWS.put(change, {
      ...flow,
      nodes: flow.nodes.slice(0, 1).map((node) => ({ ...node, users, standIns: undefined })),
    })
  })
  expect(await readersOf(await ask(3))).toEqual([OWNER, hr, worker, '会计'].toSorted())
})
