/*
 * The first test works the screen as a user would and looks at the codes given to new contracts.
 * The second skips the screen and checks how days without a year are read, with a fixed today in
 * place of the clock.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../../shell/routing/routing'
import { enter, openPage } from '../../../testing/page'
import { screens } from '../screens'
import { CONTRACTS, daysToEnd } from './register-rows'

/**
 * Just the name is filled in. `exact` is needed because the button that opened the form has 新增 in
 * its name too.
 */
async function add(name: string) {
  await page.getByRole('button', { name: '＋ 新增合同' }).click()
  await page.getByLabelText('合同名称').fill(name)
  await page.getByRole('button', { name: '新增', exact: true }).click()
}

test('a contract that is added after a deletion gets a code of its own', async () => {
  enter()
  openPage(screens)
  await show('vContractHome')
  await add('厂房租赁')
  await add('设备租赁')
  // New contracts stand first, so this removes the oldest, 001. Counting the list would then give
  // 002 a second time.
  CONTRACTS.pop()
  await add('保洁服务')
  expect(CONTRACTS.map(({ code }) => code.slice(-3))).toEqual(['003', '002'])
})

// In the first case 01-20 follows a signing on 12-27 and so means 2027: 4 days to the end of
// December and 20 more make 24. An end typed with its year stays even before the signing, hence
// -27.
test.each([
  ['20261227', '12-27', '01-20', '2026-12-27', 24],
  ['20261227', '12-27', '01-20', '2027-01-03', 17],
  ['20261227', '12-27', '06-30', '2026-12-27', 185],
  ['20261201', '12-01', '12-20', '2027-01-03', -14],
  ['20270103', '12-28', '12-27', '2027-01-03', 358],
  ['2026', '12-31', '01-19', '2027-01-03', 16],
  ['20261227', '12-27', '2026-11-30', '2026-12-27', -27],
  ['20261227', '12-27', '暂无', '2027-01-03', NaN],
])(
  'a contract entered in %s, signed %s and due %s, has on %s %s days left',
  (entered, sign, due, today, left) => {
    const rest = {
      no: 4,
      cus: '-',
      name: '厂房租赁',
      amt: 0,
      type: '租赁合同',
      st: '执行中',
      note: '',
    } as const
    expect(daysToEnd({ ...rest, code: `HT-${entered}-004`, sign, due }, today)).toBe(left)
  },
)
