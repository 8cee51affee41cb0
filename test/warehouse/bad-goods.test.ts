/** A keeper makes a store for broken goods. Nobody is offered what lies there, and what came back is thrown away from among good ones. */
import { expect, test } from 'vitest'
import { material } from '../../server/testing/materials'
import { agree, fill, openHouse, press, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'metal')

test('broken goods have a store of their own, and what came back is thrown away from among the good ones', async () => {
  const seen = { newest: 0 }
  const keeper = await boss.hire('林岚', '中层', '仓储部')
  const { sku } = await boss.send('POST /mat/save', material({ name: '水泵', unit: '台' }))
  // What all papers of the keeper have in common; kind and quantity are added to each. All of them
  // concern the same store, WH-02.
  const paper = { sku, wh: 'WH-02', loc: '', rel: '', by: '', seen }
  await boss.send('POST /wms/doc/book', { ...paper, kind: '入库', qty: 100 })
  const customer = { n: '泵站', type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await boss.send('POST /bizdata/customer/save', customer)
  const goods = {
    sku,
    whId: 'WH-02',
    loc: '',
    qtyN: 30,
    qty: '30 台',
    amount: 900,
    carrier: '',
    st: '已发货',
  } as const
  // 30 of the 100 leave, so 70 good ones remain. The number of this shipment ties the return to it
  // later.
  const { no } = (await boss.send('POST /sales/shipment/save', { party, order: '', ...goods, seen })) as {
    no: string
  }

  const phone = await keeper.open('go=wms')
  await press(phone, '多仓库管理')
  await press(phone, '新增仓库')
  await fill(phone, { 仓库名称: '隔离开关仓' })
  // The switch follows the name: a store for isolating switches isn't taken for one with goods on
  // hold, although its name begins alike, while a store for defective goods turns the switch on.
  const toggle = phone.getByLabel('放不良品、退货、召回或待检的货')
  expect(await toggle.isChecked()).toBe(false)
  await fill(phone, { 仓库名称: '不良品仓', 类型: '其他' })
  expect(await toggle.isChecked()).toBe(true)
  await press(phone, '保存仓库')
  await sees(phone, '已新增仓库：不良品仓')
  await press(phone, '知道了')
  await sees(phone, '不良品、退货')

  // 20 come back.
  await press(phone, /不良品仓/)
  await sees(phone, '只能手工出库或调拨')
  // The 20 go back to the store they came from and not to the new one, so WH-02 holds 90, of which
  // 70 are good.
  await keeper.send('POST /wms/doc/book', { ...paper, kind: '入库', qty: 20, order: no })
  const desk = await boss.open('go=erp')
  await press(desk, '成品销售')
  await press(desk, '新建发货单')
  // The label must match in full, so this also checks the number: whoever sells is offered 70,
  // without the returned ones.
  await desk.getByLabel('发货物料').selectOption({ label: '水泵（成品仓 · 70 台）' })
  const page = await keeper.open('go=wms', { size: 'desktop', theme: 'dark' })
  await press(page, /出入库管理/)
  await tap(page, '📤 出库单')
  // The keeper, who has to be able to clear them out, is offered all 90.
  await page.getByLabel('物料', { exact: true }).selectOption({ label: '水泵（成品仓 · 90 台）' })
  await sees(page, '当前 90 台，其中 70 台可用')
  await fill(page, { 数量: '20' })
  await press(page, /确认|提交|保存/)
  // With 20 pieces out on return, the form first supposes that they go back to the customer
  // repaired. Only when that is denied does it ask whether the faulty ones are meant.
  await sees(page, '修好送回 泵站（退回 20 台），不另收款')
  await tapInSheet(page, '另外的用途')
  await sees(page, '水泵 有 20 台 待检或检验不合格')
  await tapInSheet(page, '是这些')
  await agree(page, '已出库')
  const ship = (qtyN: number) =>
    boss.send('POST /sales/shipment/save', { party, order: '', ...goods, qtyN, qty: `${qtyN} 台`, seen })
  // 90 less the 20 thrown away leaves 70, and all of them can be shipped. Had good ones been
  // taken, just 50 would be left for sale.
  await ship(70)
})
