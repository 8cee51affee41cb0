import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { show } from '../../../shell/routing'
import { enter, openPage } from '../../../testing/page'
import { screens } from '../screens'
import { CONTRACTS } from './register-rows'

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
  CONTRACTS.pop()
  await add('保洁服务')
  expect(CONTRACTS.map(({ code }) => code.slice(-3))).toEqual(['003', '002'])
})
