import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { storePassage } from '../../park/access/passages'
import { COMPANY, shareTestApp } from '../../testing/app'

const at = await shareTestApp()
const date = dayText(1)

test('a pass at the linked door checks in, but not a refused one, a visitor’s or an early one', async () => {
  const token = at.manager
  const session_id = (await at.call('GET /meet/sessions', { token })).data!.list[0]!.id
  const door = (await at.call('GET /meet/doors', { token })).data!.list[0]!
  await at.call('POST /meet/session/door', { token, body: { session_id, door_id: door.id } })
  const passes = [
    ['陈国梁', '员工', '08:55', 'pass'],
    ['陈国梁', '员工', '09:30', 'pass'],
    ['岚峪', '访客', '09:00', 'pass'],
    ['岚峪', '员工', '09:01', 'deny'],
    ['岚峪', '员工', '08:29', 'pass'],
  ] as const
  await at.database.change(async ({ sql }) => {
    for (const [name, person_type, time, result] of passes) {
      const who = { id: 1, name, person_type, dept: '', card_no: '' }
      await storePassage(sql, { ...door, company: COMPANY, demo: 1 }, who, {
        at: `${date} ${time}:00`,
        direction: 'in',
        result,
      })
    }
  })
  const { list } = (await at.call(`GET /meet/session/checkins?session_id=${session_id}`, { token })).data!
  expect(list.filter(({ done }: { done: boolean }) => done)).toEqual([
    { name: '陈国梁', done: true, at: '08:55', way: 'face' },
  ])
})
