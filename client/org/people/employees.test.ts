import { beforeEach, expect, test, vi } from 'vitest'
import { device } from '../../shell/storage/device'
import { reloadLists } from '../../shell/storage/lists'
import { activeEmps, empsReload, EMPLOYEES, syncEmployees, telOf } from './employees'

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
    return Response.json({ ok: data !== undefined, data })
  })
})

function enter(id: number | string, name = '') {
  device.write('ly_company', { id, name })
  reloadLists()
}

const person = { no: 'E200', name: '王芳', dept: '财务部', pos: '会计' }

test.each([
  ['a real company', 9, '', [], 0, false],
  ['a real company', 9, '', [person], 1, false],
  ['a real company', 9, '', undefined, 0, false],
  ['the demonstration company', '8', '', [], 8, true],
  ['a company named so', 12, '青禾演示', [], 8, true],
  ['the demonstration company', 8, '', [person], 1, false],
  ['the demonstration company', 8, '', undefined, 8, false],
])('%s (%s%s) with the records %o has %i people', async (_, id, name, records, count, uploads) => {
  enter(id, name)
  const list = EMPLOYEES
  replies['/api/hr/emps'] = records
  await empsReload()
  expect([EMPLOYEES.length, list === EMPLOYEES]).toEqual([count, true])
  expect(sent.includes('/api/hr/emp/bulk')).toBe(uploads)
})

test('members without a record join once, with free numbers that stay theirs', async () => {
  enter(9)
  replies['/api/hr/emps'] = [
    { ...person, userId: 1 },
    { ...person, no: 'E201', name: '已走', st: '离职', userId: 4 },
  ]
  replies['/api/company/employees'] = ['小芳', '新人', '新人', '已走'].map((name, at) => ({
    id: at + 1,
    name,
    dept_name: '',
    role: 'staff',
    phone: '13900000000',
  }))
  for (let session = 0; session < 2; session++) {
    enter(9)
    await syncEmployees()
    expect(EMPLOYEES.map(({ no, name, userId }) => no + name + userId)).toEqual([
      'E200王芳1',
      'E201已走4',
      'E202新人2',
      'E203新人3',
    ])
  }
  expect(activeEmps().map(telOf)).toEqual(['', '13900000000', '13900000000'])
  enter(10)
  expect(EMPLOYEES).toEqual([])
})
