/** A recommended role works on its first day, or the owner reads what it still takes. */
import { test } from 'vitest'
import { agree, openHouse, press, sees, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('a buyer on a worker account finds the orders, once the owner has agreed to show prices', async () => {
  const owner = await newCompany(house)
  const buyer = await owner.hire('王伟', '员工')
  const office = await owner.open('fn=vPerm', { size: 'desktop' })
  await tap(office, '⚡ 推荐岗位角色')
  await office.locator('dialog .row:has-text("采购员")').getByRole('button', { name: '添加' }).click()
  await sees(office, '已创建 采购员')
  await press(office, '关闭')
  await tap(office, /^成员/)
  await office.getByLabel('王伟 的角色').selectOption({ label: '采购员' })
  // The role is not all that is needed: a separate dialog opens the permission for amounts to this
  // person, and the test agrees to it before the orders are looked for.
  await agree(office, '为 王伟 开通「金额权限」')
  await sees(office, '王伟 已能看到金额')

  // The buyer's page is opened now, so it starts with role and permission both granted.
  const phone = await buyer.open()
  await tap(phone, '采购订单')
  await sees(phone, '＋ 新建采购单')
})
