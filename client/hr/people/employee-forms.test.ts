/*
 * Opens the editing form in a browser with canned server answers, raises a salary, and checks that
 * the starting day appears only then and is sent beside the changed salary.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { thisMonth } from '../../../api/times'
import type { Permission } from '../../../api/modules'
import { show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from '../screens'

test('a new salary asks from which day it holds, the first of this month unless told otherwise', async () => {
  openPage(screens)
  enter()
  state.role = 'admin'
  // The wildcard isn't assignable to the permission type directly, hence the double cast.
  state.perms = ['*'] as unknown as Permission[]
  // With no entry date and no `enrolled` mark, the form may ask for the day, and it has no entry
  // date to propose instead of the month's first.
  const employee = {
    no: 'E002',
    name: '何小川',
    dept: '',
    deptId: 0,
    pos: '',
    salary: 8000,
    ph: '13800000002',
  }
  const sent = answer({
    'GET /hr/emps': [employee],
    'GET /company/employees': [],
    'GET /dept/list': [],
    'POST /hr/emp/save': { id: 1, dept: '' },
  })
  await show('vEmpEdit', 'E002')
  await expect.element(page.getByLabelText('月薪（元）')).toBeVisible()
  await expect.element(page.getByLabelText('从哪天起')).not.toBeInTheDocument()
  await page.getByLabelText('月薪（元）').fill('9000')
  await expect.element(page.getByLabelText('从哪天起')).toBeVisible()
  await page.getByRole('button', { name: '保存档案' }).click()
  // A function, so that polling looks again at the recorded requests until the save has gone out.
  const saved = () => sent.find(([key]) => key === 'POST /hr/emp/save')?.[1]
  await expect.poll(saved).toMatchObject({ now: { salary: 9000 }, from: `${thisMonth()}-01` })
})
