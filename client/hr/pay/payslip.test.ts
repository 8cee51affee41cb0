/*
 * Opens the payroll screen with a prepared own-pay reply, once as a manager and once as staff, and
 * checks that only the manager is told who sees everybody's pay. The poll waits until the page is
 * drawn; without it the second check could read an empty page.
 */
import { expect, test } from 'vitest'
import type { Permission } from '../../../api/modules'
import { show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from '../screens'

test.each([
  ['manager', ['fin.edit'], true],
  ['staff', ['appr.edit'], false],
] as const)(
  '%s with %j, who sees only their own pay, is told who sees the rest: %s',
  async (role, perms, expected) => {
    openPage(screens)
    enter()
    state.role = role
    state.perms = [...perms] as Permission[]
    const pay = { month: '2026-12', months: [], isWaiting: true, recent: [] }
    answer({ 'GET /hr/pay/mine': pay })
    await show('vSalary')
    await expect.poll(() => document.body.textContent).toContain('本月工资尚未发放')
    expect(document.body.textContent.includes('全公司的工资由「管理层」账号查看和发放')).toBe(expected)
  },
)
