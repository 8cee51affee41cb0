/** A machine builder's accountant keeps a deposit apart from an older debt, and gives it back where the machine isn't built. */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { fill, openHouse, press, sees, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'metal')
const accountant = await boss.hire('方立', '中层')
const { p: perms } = ROLE_TEMPLATES.find(({ n }) => n === '会计')!
await boss.send('POST /perm/role/save', { id: 0, name: '会计', note: '', perms } as never)
const [role] = (await boss.send('GET /perm/roles')).filter(({ name }) => name === '会计')
await boss.send('POST /perm/assign', { uid: accountant.id, roleId: role!.id })
await boss.send('POST /stock/perm/set', { user_id: accountant.id, see_price: 1 })

test('a deposit waits for its machine, and goes back once that is given up', async () => {
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customer = await boss.send('POST /bizdata/customer/save', { ...blank, n: '天工汽配' })
  const order = (price: number) =>
    boss.send('POST /so/save', {
      seen: { newest: 0 },
      customer_id: Number(customer.id.slice(2)),
      customer_name: '',
      order_date: '',
      deliver_date: '',
      items: [{ product_code: '', product_name: '点胶机', unit: '台', qty: 1, price }],
    })
  const older = await order(120_000)
  await boss.send('POST /so/to-wo', { order_id: older.id })
  const { wos } = await boss.send(`GET /so/detail?id=${older.id}` as 'GET /so/detail')
  await boss.send('POST /wo/finish', { seen: { done_qty: 0 }, wo_id: wos[0]!.id, good_qty: 1, bad_qty: 0 })
  await boss.send('POST /so/deliver', { order_id: older.id, seen: { delivered: 0 } })
  const { order_no } = await order(800_000)

  const phone = await accountant.open('fn=vAR', { theme: 'dark' })
  await sees(phone, /S-\d+ · 应收 ¥120,000/)
  await press(phone, '回款登记')
  await expect.poll(() => phone.locator('datalist option').count()).toBe(1)
  const offered = await phone.locator('datalist option').getAttribute('value')
  expect(offered).toBe(`订单 ${order_no}`)
  await fill(phone, { '回款金额（元）': '100000', 说明: `${offered} 首款` })
  await press(phone, '确认登记')
  await sees(phone, /当前应收 ¥120,000\s+预收款 ¥100,000/)
  await tapInSheet(phone, '知道了')

  const desk = await boss.open('fn=vChain', { size: 'desktop' })
  await desk.locator('.tab', { hasText: '销售订单' }).click()
  await press(desk, '结单')
  await tapInSheet(desk, '确定')
  await sees(desk, '付的钱还多 ¥100,000')
  await tapInSheet(desk, '退给客户')
  await sees(desk, '已结单')

  await phone.goto(`${house.address}local.html?fn=vAR`)
  await sees(phone, '待退给客户的预收款')
  await press(phone, '退款')
  await tapInSheet(phone, '确认')
  await sees(phone, '已登记退款 ¥100,000')
  expect(await boss.send('GET /ar/list')).toMatchObject({ advance: 0, refunds: [], sum: { bal: 120_000 } })
})
