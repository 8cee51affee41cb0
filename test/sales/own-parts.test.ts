/** A factory that makes its own boards: the planner buys only their parts, and the foreman makes boards and devices. */
import { expect, test } from 'vitest'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { fill, openHouse, press, sees, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'electron')
const foreman = await boss.hire('方立', '中层')
const { p: perms } = ROLE_TEMPLATES.find(({ n }) => n === '车间主任')!
await boss.send('POST /perm/role/save', { id: 0, name: '车间主任', note: '', perms } as never)
const [role] = (await boss.send('GET /perm/roles')).filter(({ name }) => name === '车间主任')
await boss.send('POST /perm/assign', { uid: foreman.id, roleId: role!.id })

const plain = { cat: '其他', spec: '', min: 0, shelf: 0, std: '', use: '', loc: '' }
const newMaterial = async (name: string, unit: string, price: number, supplied = false) =>
  (await boss.send('POST /mat/save', { ...plain, name, unit, price, supplied })).sku

test('boards are made and not bought, and what is there is used first', async () => {
  const [chip, resistor, film] = [
    await newMaterial('芯片', '个', 2),
    await newMaterial('电阻', '个', 0.01),
    await newMaterial('面板', '片', 0, true),
  ]
  const former = await newMaterial('旧款面板', '片', 3)
  const board = await newMaterial('主板', '片', 0)
  const bill = (product_code: string, product_name: string, sku: string, qty: number) =>
    boss.send('POST /cost/bom/save', { product_code, product_name, sku, mat_name: '', qty, loss_pct: 0 })
  await bill(board, '主板', chip, 1)
  await bill(board, '主板', resistor, 10)
  await bill('KZQ', '控制器', board, 1)
  await bill('KZQ', '控制器', film, 1)
  const blank = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  await boss.send('POST /bizdata/customer/save', { ...blank, n: '天工汽配' })

  const desk = await boss.open('fn=vChain', { size: 'desktop' })
  await press(desk, '新建销售订单')
  await fill(desk, { 产品名称: '控制器', 数量: '100', '单位（新产品必填）': '台', 单价: '50' })
  await tapInSheet(desk, '保存')
  await press(desk, '新建销售订单')
  await desk.getByLabel('客户').selectOption('本公司自用（做好入库备用）')
  await fill(desk, { 产品名称: '主板', 数量: '20' })
  await tapInSheet(desk, '保存')
  await sees(desk, /SO-\d+-002/)
  await press(desk, /^转生产$/)
  await tapInSheet(desk, '确定')
  // 20 of the 100 boards come from the order for the own store.
  await sees(desk, '0/80 片')
  await boss.send('POST /so/to-wo', { order_id: 2 })

  const planner = await boss.open('fn=vMRP', { theme: 'dark' })
  await press(planner, '从销售订单推算')
  await sees(planner, '客户供料还缺')
  await planner.getByRole('switch', { name: '采购 电阻' }).click()
  await tapInSheet(planner, '一键生成采购单（1 项）')
  await sees(planner, '已生成采购单')

  // The chips have come, and the foreman makes the boards before the devices.
  const lines = [
    { sku: chip, qty: 100 },
    { sku: resistor, qty: 1000 },
    { sku: film, qty: 90 },
    { sku: former, qty: 30 },
  ]
  for (const { sku, qty } of lines) {
    const booking = { kind: '入库', sku, qty, wh: 'WH-01', loc: '', rel: '', by: '' } as const
    await boss.send('POST /wms/doc/book', booking)
  }
  const phone = await foreman.open('fn=vChain', { theme: 'dark' })
  for (const qty of [20, 80]) {
    const board = phone.locator('.row').filter({ hasText: `0/${qty} 片` })
    await board.getByRole('button', { name: '领料' }).click()
    await board.getByRole('button', { name: '完工' }).click()
    await fill(phone, { '完工数量（合格品）': String(qty) })
    await tapInSheet(phone, '确定')
    await sees(phone, `${qty}/${qty} 片`)
  }
  // The customer has sent 90 panels for 100 devices, and ten older ones take the place of the others.
  const devices = phone.locator('.row').filter({ hasText: '0/100 台' })
  await devices.getByRole('button', { name: '详情' }).click()
  await press(phone, '领替代料')
  await phone.getByLabel('替代料').selectOption({ label: '旧款面板（原料仓 · 30 片）' })
  await tapInSheet(phone, '确认领料 · 扣减库存')
  await sees(phone, '需 100 / 领 10 片')
  await phone.getByRole('button', { name: '关闭' }).click()
  await devices.getByRole('button', { name: '领料' }).click()
  await sees(phone, '已领料 2 项')
  await devices.getByRole('button', { name: '完工' }).click()
  await fill(phone, { '完工数量（合格品）': '100', '实际工时 h（可选）': '40' })
  await tapInSheet(phone, '确定')
  await sees(phone, '100/100 台')
  const seller = await boss.open('fn=vChain')
  await press(seller, /^发货$/)
  await tapInSheet(seller, '确认发货')
  await sees(seller, '已发货 ¥5,000')
  // 100 boards at ¥2.10 and ten older panels at ¥3, and 40 hours at ¥45.
  const { rows } = await boss.send('GET /prod/wo/margins')
  expect(rows.find(({ prod }) => prod === '控制器')).toMatchObject({ material: 240, operations: 1800 })
})
