/*
 * Checks the messaging rules on fixed inputs: whom a scope addresses among five people, then read
 * rates, mentions and field heights.
 */
import { expect, test } from 'vitest'
import { type Addressee, addressed, readRate } from './announcement-rules'
import { mentionsOf } from './mentions'
import { rowsOf } from './work-log-rules'

const DEPTS = ['总经办', '生产部', '生产部一组', '空部门']
const person = (name: string, dept: string, more: Partial<Addressee> = {}) => ({
  name,
  dept,
  deptId: DEPTS.indexOf(dept),
  pos: '操作工',
  hasLeft: false,
  headsDept: false,
  leads: false,
  ...more,
})
const PEOPLE = [
  person('甲', '总经办', { userId: 1, pos: '总经理' }),
  person('乙', '生产部', { userId: 2, headsDept: true }),
  person('丙', '生产部', { userId: 3, hasLeft: true, headsDept: true, pos: '主任' }),
  person('丁', '生产部一组'),
  person('戊', '生产部一组', { userId: 5, leads: true }),
]

// User 3 has left but still supplies the department, which leaves 乙; user 99 is unknown, so
// everyone active is addressed.
test.each([
  ['', 1, '甲乙丁戊'],
  ['仅部门主管', 1, '乙'],
  ['仅管理层', 1, '甲戊'],
  ['仅本部门', 3, '乙'],
  ['仅本部门', 99, '甲乙丁戊'],
  ['生产部', 1, '乙'],
  ['空部门', 1, ''],
])('the scope "%s" of user %i addresses "%s"', (scope, byId, names) => {
  expect(
    addressed({ scope, deptId: DEPTS.includes(scope) ? DEPTS.indexOf(scope) : undefined, byId }, PEOPLE)
      .map(({ name }) => name)
      .join(''),
  ).toBe(names)
})

test('rates, mentions and heights of fields', () => {
  // 29 * 100 / 200 is exactly 14.5 and rounds to 15; dividing first would fall just short and give
  // 14.
  expect([readRate(0, 0), readRate(1, 8), readRate(29, 200)]).toEqual([100, 13, 15])
  // One letter before a space is no mention; without a space, the match runs on to four.
  expect(mentionsOf('@李小满 请看，@王 和@岚峪请看一下 @李小满')).toEqual(['李小满', '岚峪请看', '李小满'])
  // A parsed 0 falls back to 3 like "abc", while -2 is raised to 1.
  expect(['0', '-2', 'abc', '2.7', ' 5行', '10'].map(rowsOf)).toEqual([3, 1, 3, 2, 5, 10])
})
