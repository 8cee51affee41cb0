/*
 * Checks which people the shared list holds after loading, and when missing records are asked for.
 * A test fills `replies` by address and enters a company, which resets the list; the mocked
 * `fetch` then answers from `replies` and notes each address in `sent`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { device } from '../../shell/storage/device'
import { reloadLists } from '../../shell/storage/lists'
import { reloadEmployees, EMPLOYEES, syncEmployees } from './employees'

let replies: Record<string, unknown>
let sent: string[]

beforeEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
  device.set('ly_token', 't')
  replies = {}
  sent = []
  vi.spyOn(window, 'fetch').mockImplementation(async (url) => {
    sent.push(String(url))
    const data = replies[String(url)]
    // An address without an entry in `replies` is refused, which is how a failed load is played.
    return Response.json({ ok: data !== undefined, data })
  })
})

function enter(id: number | string, name = '') {
  device.write('ly_company', { id, name })
  reloadLists()
}

const person = { no: 'E200', name: '王芳', dept: '财务部', pos: '会计' }

// The eight are the demonstration's people. They give way to stored records, but stay when the
// reply is empty or fails; a real company ends up with nobody.
test.each([
  ['a real company', 9, '', [], 0],
  ['a real company', 9, '', [person], 1],
  ['a real company', 9, '', undefined, 0],
  ['the demonstration company', '8', '', [], 8],
  ['a company named so', 12, '青禾演示', [], 8],
  ['the demonstration company', 8, '', [person], 1],
  ['the demonstration company', 8, '', undefined, 8],
])('%s (%s%s) with the records %o has %i people', async (_, id, name, records, count) => {
  enter(id, name)
  const list = EMPLOYEES
  replies['/api/hr/emps'] = records
  await reloadEmployees()
  // The second value proves that the list was refilled in place, as other modules hold on to it.
  expect([EMPLOYEES.length, list === EMPLOYEES]).toEqual([count, true])
})

// Only member 1 has a record, so member 2 in the list is what sets off the request.
test.each([
  [[1], false],
  [[1, 2], true],
])('with the members %o, the back end is asked for missing records: %s', async (ids, asks) => {
  enter(9)
  replies['/api/hr/emps'] = [{ ...person, userId: 1 }]
  replies['/api/company/employees'] = ids.map((id) => ({ id }))
  await syncEmployees()
  expect(sent.includes('/api/hr/emp/enrol')).toBe(asks)
  // Another company must not see the people of the last one.
  enter(10)
  expect(EMPLOYEES).toEqual([])
})
