/** Nobody explains the system: each person opens what waits for them, and does it there. */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { openHouse, openTab } from '../browser'
import { newCompany } from '../company'
import { press, sees, tap } from '../whole/month/hands'

const house = await openHouse()
const owner = await newCompany(house)

/**
 * Saves the role, then looks its id up by name in the owner's list to assign it. Each call
 * therefore needs a role name of its own, since `find` takes the first that matches.
 */
async function hire(name: string, role: string, perms: string[], leads = false) {
  const colleague = await owner.hire(name, leads ? '中层' : '员工')
  await owner.send('POST /perm/role/save', { id: 0, name: role, note: '', perms } as never)
  const roles = await owner.send('GET /perm/roles')
  await owner.send('POST /perm/assign', {
    uid: colleague.id,
    roleId: roles.find((each) => each.name === role)!.id,
  })
  return colleague
}
const recommended = (role: string) => ROLE_TEMPLATES.find(({ n }) => n === role)!
/**
 * The seller's permissions are written out here, while the other four roles take theirs from the
 * templates.
 */
const seller = await hire('顾采薇', '业务员', [
  'chat.edit',
  'appr.edit',
  'crm.edit',
  'chain.edit',
  'erp.edit',
])
const foreman = await hire('罗小川', '车间主任', recommended('车间主任').p, true)
const keeper = await hire('林岚', '仓管员', recommended('仓管员').p)
const inspector = await hire('何小川', '质检员', recommended('质检员').p)
const bookkeeper = await hire('方立', '会计', recommended('会计').p, true)
await owner.send('POST /stock/perm/set', { user_id: bookkeeper.id, see_price: 1 })

/** Opens the to-do board, and there the first item of a group. */
async function takeUp(person: typeof seller, group: string) {
  const page = await person.open('')
  await openTab(page, '待办')
  const card = page.locator('.todos', { hasText: group })
  await card.getByRole('button', { name: '处理', exact: true }).first().click()
  return page
}

// Each step makes what the next person finds waiting, so the order can't change: order, work
// order, finished goods, shipment, receivable, payment.
test('an order reaches everybody by what waits for them, and the owner is asked nothing', async () => {
  const { id } = await seller.send('POST /archive/add', {
    kind: 'customer',
    name: '北岸家具',
    contact: '',
    tel: '',
    addr: '',
    tag: '',
  })
  // The archive's id has two characters before its number, and the order takes the number alone.
  // The customer's name stays empty, so only this id ties the order to the customer.
  await seller.send('POST /so/save', {
    customer_id: Number(id.slice(2)),
    customer_name: '',
    order_date: '',
    deliver_date: '',
    items: [{ product_code: '', product_name: '铰链', unit: '件', qty: 100, price: 5 }],
    seen: { newest: 0 },
  })

  const desk = await takeUp(seller, '待安排生产')
  await tap(desk, '转生产')
  await press(desk, '确定')
  await sees(desk, '已生成 1 个工单')

  const workshop = await takeUp(foreman, '生产工单')
  await tap(workshop, '完工')
  // The full 100 of the order are reported, and the same number is expected in the message about
  // the goods' receipt.
  await workshop.getByLabel('完工数量').fill('100')
  await press(workshop, '确定')
  await sees(workshop, /完工入库 100/)

  // The inspector only looks at the item. It stays undone, and the shipment below goes ahead all
  // the same.
  const lab = await takeUp(inspector, '待质检')
  await sees(lab, '铰链')

  // The storekeeper learns of the goods from a message, not from the to-do board.
  const store = await keeper.open('')
  await openTab(store, '消息')
  await sees(store, /有货入库/)

  const shipping = await takeUp(seller, '待发货结算')
  await tap(shipping, '发货')
  await press(shipping, '确认发货')
  await sees(shipping, /应收已生成/)

  const office = await bookkeeper.open('')
  await openTab(office, '消息')
  await tap(office, '查看全部')
  await office.locator('.notice', { hasText: '新增应收账款' }).click()
  await tap(office, '收款')
  await press(office, '确认')
  await sees(office, '已结清')
  // Read at the very end, so that it covers every step above. Comparing titles makes a failure say
  // which notice reached the owner.
  expect((await owner.send('GET /notice/list')).list.map(({ title }) => title)).toEqual([])
})
