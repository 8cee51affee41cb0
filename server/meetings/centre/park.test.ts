import { afterEach, expect, test, vi } from 'vitest'
import { dayText, instantOf } from '../../../api/times'
import { storePassage } from '../../park/access/passages'
import { COMPANY, shareTestApp } from '../../testing/app'

const app = await shareTestApp()
afterEach(() => void vi.useRealTimers())
const date = dayText(1)

test('the booker switches the sample room’s devices, and the smart office shows it', async () => {
  vi.setSystemTime(instantOf(`${date} 09:10`))
  const token = app.manager
  const { booking_id, devices } = (await app.call('GET /meet/now', { token })).data!.active[0]!
  const idOf = (type: string) => devices.find((device) => device.type === type)!.id
  for (const [type, action] of [
    ['light', { on: true }],
    ['curtain', { pos: 100 }],
  ] as const)
    expect(
      await app.call('POST /meet/ctrl', { token, body: { booking_id, device_id: idOf(type), action } }),
    ).toMatchObject({ ok: true })
  const office = (await app.call('GET /home/devices', { token })).data!
  const stateOf = (type: string) => office.find(({ id }) => id === idOf(type))!.state
  expect([stateOf('light').on, stateOf('curtain').pos]).toEqual([true, 0])
})

test('who comes in by the linked door checks in, but not who is refused, visits, is early or leaves again before', async () => {
  const token = app.manager
  const session_id = (await app.call('GET /meet/sessions', { token })).data!.list[0]!.id
  const door = (await app.call('GET /meet/doors', { token })).data!.list[0]!
  await app.call('POST /meet/session/door', { token, body: { session_id, door_id: door.id } })
  const passes = [
    ['陈国梁', '员工', '08:55', 'pass', 'in'],
    ['陈国梁', '员工', '09:30', 'pass', 'in'],
    ['岚峪', '访客', '09:00', 'pass', 'in'],
    ['岚峪', '员工', '09:01', 'deny', 'in'],
    ['岚峪', '员工', '08:29', 'pass', 'in'],
    ['岚峪', '员工', '08:40', 'pass', 'in'],
    ['岚峪', '员工', '08:50', 'pass', 'out'],
  ] as const
  await app.database.change(async ({ sql }) => {
    for (const [name, person_type, time, result, direction] of passes) {
      const [holder] = await sql<{ id: number }>`select id from access_persons
        where company = ${COMPANY} and name = ${name} and person_type = ${person_type}`
      const who = { id: holder?.id ?? 1, name, person_type, dept: '', card_no: '' }
      await storePassage(sql, { ...door, company: COMPANY, demo: 1 }, who, {
        at: `${date} ${time}:00`,
        direction,
        result,
      })
    }
  })
  const { list } = (await app.call(`GET /meet/session/checkins?session_id=${session_id}`, { token })).data!
  expect(list.filter(({ done }: { done: boolean }) => done)).toEqual([
    { name: '陈国梁', done: true, at: '08:55', way: 'face' },
  ])
})
