/** A keeper sends handles to be plated, sees where they are, and enters what comes back, on a phone and at the desk. */
import { expect, test } from 'vitest'
import { material, newSupplier } from '../../server/testing/materials'
import { agree, fill, openHouse, press, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'

/**
 * Both tests share this house and company. The first compares the company's whole document list,
 * so it has to run before the second books anything.
 */
const house = await openHouse()
const boss = await newCompany(house, '沈海棠', 'metal')

test('what is out to be plated stands under 跨仓调拨, and comes back from there without what was spoilt', async () => {
  const seen = { newest: 0 }
  const keeper = await boss.hire('林岚', '中层', '仓储部')
  const { sku } = await boss.send('POST /mat/save', material({ name: '拉手', unit: '件' }))
  await boss.send('POST /pur/vendor/save', newSupplier({ name: '宏光电镀' }))
  const paper = { sku, wh: 'WH-02', loc: '', rel: '', by: '', seen }
  await boss.send('POST /wms/doc/book', { ...paper, kind: '入库', qty: 900 })

  const phone = await keeper.open('go=wms')
  await press(phone, /出入库管理/)
  // `held` is the stock before each paper. The second label can be selected only once the first
  // paper has taken its 300 off: 900 − 300 = 600.
  for (const [held, qty] of [
    [900, '300'],
    [600, '100'],
  ]) {
    await tap(phone, '📤 出库单')
    await phone.getByLabel('物料', { exact: true }).selectOption({ label: `拉手（成品仓 · ${held} 件）` })
    await fill(phone, { 数量: `${qty}`, '关联订单/领料': '送宏光电镀' })
    await press(phone, /提交单据/)
    // No order wants them, and the text alone tells that somebody works on them.
    await tapInSheet(phone, '委外加工，还会回来')
    await sees(phone, '送到哪家加工？')
    await press(phone, '确定')
    await agree(phone, '已出库')
  }

  const desk = await keeper.open('go=wms', { size: 'desktop', theme: 'dark' })
  // The order matters. 300 + 100 = 400 pieces are out; the phone brings back 350, which leaves 50
  // for the desk to settle as 30 returned and 20 spoilt.
  for (const [page, name] of [
    [phone, 'phone'],
    [desk, 'desk'],
  ] as const) {
    await page.goto(`${house.address}local.html?go=wms`)
    await press(page, '多仓库管理')
    await press(page, '跨仓调拨')
    await sees(page, '在 宏光电镀')
    // One 入库单 is for what both papers have sent.
    await press(page, '登记回库')
    await fill(page, { 数量: name === 'phone' ? '350' : '30' })
    await press(page, /提交单据/)
    await sees(page, '宏光电镀 加工好的')
    await tapInSheet(page, '宏光电镀 加工好的')
    await sees(page, '不再回来的有多少')
    // The sheet's field is the last textbox on the page. The phone confirms the sheet as it
    // stands, and the list below has no 报废 for it.
    if (name === 'desk') await page.getByRole('textbox').last().fill('20')
    await press(page, '确定')
    await agree(page, '已入库')
  }
  const { list } = await keeper.send('GET /wms/docs')
  // The newest comes first. The desk's one confirmation leaves two documents, the 20 spoilt ones
  // apart from the 30 that came in.
  expect(list.map(({ kind, qty }) => [kind, qty])).toEqual([
    ['报废', 20],
    ['入库', 30],
    ['入库', 350],
    ['出库', 100],
    ['出库', 300],
    ['入库', 900],
  ])
})

test('cloth that left by papers that hardly say why comes back as shirts, with one question for all of it', async () => {
  const seen = { newest: 0 }
  const { sku } = await boss.send('POST /mat/save', material({ name: '布', unit: '米' }))
  const shirt = await boss.send('POST /mat/save', material({ name: '衬衫', unit: '件' }))
  await boss.send('POST /pur/vendor/save', newSupplier({ name: '巧手缝纫' }))
  // Two metres a shirt without loss: the use of cloth is reckoned from this bill when shirts come
  // in.
  const bill = { product_code: shirt.sku, product_name: '衬衫', sku, mat_name: '', qty: 2, loss_pct: 0 }
  await boss.send('POST /cost/bom/save', bill)
  const paper = { sku, wh: 'WH-01', loc: '', by: '', seen }
  await boss.send('POST /wms/doc/book', { ...paper, kind: '入库', qty: 100, rel: '' })
  for (const qty of [30, 40])
    await boss.send('POST /wms/doc/book', { ...paper, kind: '出库', qty, rel: '送巧手缝纫' })

  const phone = await boss.open('go=wms')
  await press(phone, /出入库管理/)
  await tap(phone, '📤 出库单')
  await phone.getByLabel('物料', { exact: true }).selectOption({ label: '布（原料仓 · 30 米）' })
  // 关联订单/领料 stays empty here, unlike on the two papers before. So the sheet has to ask whether the
  // goods come back, and the processor is chosen by hand.
  await fill(phone, { 数量: '10' })
  await press(phone, /提交单据/)
  await sees(phone, '这批货还会回来吗？')
  await tapInSheet(phone, '委外加工，还会回来')
  await phone.getByLabel('加工厂').selectOption({ label: '巧手缝纫' })
  await press(phone, '确定')
  await agree(phone, '已出库')

  await tap(phone, '📥 入库单')
  await phone.getByLabel('物料', { exact: true }).selectOption({ label: '衬衫（原料仓 · 0 件）' })
  await fill(phone, { 数量: '35' })
  await press(phone, /提交单据/)
  await tapInSheet(phone, '巧手缝纫 用 布 做的')
  // 80 is the sum of all three papers, 30 + 40 + 10, though they were entered in different ways.
  await sees(phone, '这批货用了多少 米 布？（巧手缝纫 现有 80）')
  await press(phone, '确定')
  await agree(phone, '已入库')
  const left = await boss.send(`GET /wms/sent?sku=${sku}` as 'GET /wms/sent')
  // The amount offered was confirmed unchanged: 35 shirts × 2 = 70 metres used, and 80 − 70 = 10
  // are still there.
  expect(left.map(({ whose, qty }) => [whose, qty])).toEqual([['巧手缝纫', 10]])
})
