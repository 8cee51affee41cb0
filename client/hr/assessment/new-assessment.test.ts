/*
 * Checks that the page shown after saving an assessment tells truthfully who was notified. Each
 * case adds the same two employees to the shared list, one with an account and one without, opens
 * the page with records for some of them and searches its text for both notices.
 */
import { expect, test } from 'vitest'
import type { Assessment } from '../../../api/hr/assessments'
import type { Employee } from '../../../api/org/people'
import { EMPLOYEES } from '../../org/people/employees'
import { show } from '../../shell/routing/routing'
import { enter, openPage } from '../../testing/page'
import { screens } from '../screens'

/**
 * The missing userId is what makes the second person unreachable.
 */
const people = [
  { no: 'E001', name: '沈海棠', userId: 1 },
  { no: 'E002', name: '何小川' },
] as Employee[]

// The mixed case matters most: both notices must then appear together.
test.each([
  [['E001'], true, false],
  [['E001', 'E002'], true, true],
  [['E002'], false, true],
])('the assessment of %j says truly who was told', async (numbers, isPushed, isWarned) => {
  enter()
  openPage(screens)
  EMPLOYEES.push(...people)
  const assessed = people.filter(({ no }) => numbers.includes(no))
  await show(
    'showAssessSaved',
    assessed.map(({ no, name }) => ({ emp: no, name, score: 2 }) as Assessment),
  )
  const text = document.body.textContent
  expect(text.includes('已推送消息通知被考核人')).toBe(isPushed)
  expect(text.includes('⚠ 何小川 还没有开通账号')).toBe(isWarned)
})
