/*
 * Drives the two people pickers in a real page, from the click to the value their promise answers.
 * Both tests read the same four employees, refilled before each, and start a picker without
 * awaiting it, because its promise settles only when the sheet closes.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { EMPLOYEES } from '../../../../org/people/employees'
import { refill } from '../../../../shell/storage/lists'
import { openPeoplePicker, pickPerson } from './pickers'

// E1 and E2 share a name, E3 has no `userId`, and E4 has left.
beforeEach(() =>
  refill(EMPLOYEES, [
    { no: 'E1', name: '王伟', dept: '销售部', pos: '业务员', userId: 7 },
    { no: 'E2', name: '王伟', dept: '生产部', pos: '机长', userId: 8 },
    { no: 'E3', name: '李娜', dept: '销售部', pos: '跟单' },
    { no: 'E4', name: '周强', dept: '生产部', pos: '机长', userId: 9, st: '离职' },
  ]),
)

test('two people of one name are told apart, and clearing differs from closing', async () => {
  const chosen = pickPerson()
  // The department narrows the list to E2, so the click on the shared name hits one row.
  await page.getByRole('searchbox').fill('生产部')
  await expect.element(page.getByText('周强')).not.toBeInTheDocument()
  await page.getByText('王伟').click()
  expect(await chosen).toEqual({ id: 8, name: '王伟', dept: '生产部' })

  for (const [button, answer] of [['清空', null] as const, ['关闭', undefined] as const]) {
    const next = pickPerson()
    await page.getByText(button).click()
    expect(await next).toBe(answer)
  }
})

test('the address book answers the marked people in its own order, and asks for at least one', async () => {
  const chosen = openPeoplePicker()
  await page.getByText('确定添加').click()
  await expect.element(page.getByText('请至少选择 1 人')).toBeVisible()
  await page.getByText('知道了').click()
  // E2 is marked before E3, yet E3 is answered first because the 销售部 group comes first.
  for (const line of ['机长 ｜ E2', '跟单 ｜ E3']) await page.getByText(line).click()
  await page.getByText('确定添加').click()
  expect(await chosen).toEqual([
    { id: 0, emp: 'E3', name: '李娜' },
    { id: 8, name: '王伟' },
  ])
})
