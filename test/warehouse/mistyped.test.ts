/*
 * Checks how wrong quantities are put right after other bookings already rest on them. Each test
 * founds a company with an owner, who prepares records and approves counts through the back end,
 * and a keeper, who works on the screens. A receipt and a first count are corrected in place in
 * the first test. In the second, papers that were taken back wait for their replacement, and each
 * new paper for the same goods raises the question whether it is the one.
 */
import { expect, test } from 'vitest'
import { agree, fill, openHouse, press, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('1,000 typed for 900, of which 800 are used, and a first count of 500 for 50 are put right where they stand', async () => {
  const owner = await newCompany(house, '沈海棠', 'electron')
  const keeper = await owner.hire('周小满', '中层')
  const seen = { newest: 0 }
  const goods = { cat: '辅料', unit: '个', min: 0, vid: '', loc: '', spec: '', std: '', use: '', shelf: 0 }
  const { sku } = await owner.send('POST /mat/save', { ...goods, name: '端子', price: 0.32 } as never)
  const { sku: counted } = await owner.send('POST /mat/save', { ...goods, name: '外壳', price: 10 } as never)
  const items = [{ sku, qty: 1000, price: 0.32 }]
  const order = { supplier_id: '', expect_date: '', wh: 'WH-01', items, seen }
  const { id } = await owner.send('POST /pur/order/save', order)
  // The arrival refers to a line of the order by its own id, which saving the order doesn't give
  // here, so it is looked up.
  const { rows } = (await owner.send(`GET /lists/window?list=purchases&of=${id}` as never)) as any
  const arrival = { iid: rows[0].iid, total: 1000, good: 1000, why: '其他', wh: 'WH-01', loc: '' }
  await owner.send('POST /pur/receipt/create', { ...arrival, seen: { got: 0 } } as never)
  const paper = { wh: 'WH-01', loc: '', rel: '', by: '', seen }
  // 200 of the 1,000 are left, which limits how far the receipt can be corrected.
  await owner.send('POST /wms/doc/book', { ...paper, kind: '出库', sku, qty: 800 })
  const held = async (of: string) =>
    (await owner.send('GET /stock/list')).list.find((row) => row.sku === of)?.qty

  const phone = await keeper.open('go=wms')
  await tap(phone, '出入库管理')
  // Opens the sheet anew for each attempt. The receipt is the older of the two papers and stands
  // below the issue, so its button is the last one.
  const correct = async (typed: string) => {
    await phone.getByRole('button', { name: '撤回' }).last().click()
    await sees(phone, '实际是多少个')
    await phone.getByLabel('实际是多少').fill(typed)
    await tapInSheet(phone, '确定')
  }
  await correct('1000')
  await sees(phone, '没有变化')
  // Far above what was booked, so it has to be confirmed. Cancelling leaves the receipt at 1,000.
  await correct('9000')
  await sees(phone, '确认更正为 9,000 个')
  await tapInSheet(phone, '取消')
  // With nothing typed, the whole receipt would have to go, but 800 of it are used and only 200
  // are still there.
  await correct('')
  await sees(phone, '只剩 200')
  await correct('900')
  await sees(phone, '已更正')
  // 900 received less 800 used.
  expect(await held(sku)).toBe(100)

  // What the company has brought along was typed ten times too high.
  const first = { wh: 'WH-01', by: '', lines: [{ sku: counted, sys: 0, real: 500 }] }
  // The first count finds 500 where the books have none. The owner then approves it under the
  // number that is returned here.
  const { count } = await owner.send('POST /wms/count/submit', first)
  await owner.send('POST /wms/count/approve', { no: count.no })
  const office = await keeper.open('go=wms', { size: 'desktop', theme: 'dark' })
  await tap(office, '多仓库管理')
  await tap(office, '库存盘点')
  await office.getByRole('row', { name: /外壳/ }).getByRole('textbox').fill('50')
  await tap(office, '提交盘点单')
  await tapInSheet(office, '确定')
  // 50 after a first count of 500 may be a loss or an old mistake. The keeper is asked, and says
  // that it was wrong from the start.
  await sees(office, '是当时就错了吗')
  await press(office, '当时就错了')
  await agree(office, '盘点单已提交')
  const { rows: counts } = (await owner.send('GET /lists/window?list=counts' as never)) as any
  // The first count is in the list too, but already approved. The state picks out the new one,
  // which needs the owner's approval as well.
  const { no } = counts.find(({ st }: any) => st === '待审批')
  await owner.send('POST /wms/count/approve', { no })
  expect(await held(counted)).toBe(50)
})

test('whoever enters the same goods is asked whether they are the correction, until somebody says that nothing follows', async () => {
  const owner = await newCompany(house, '沈海棠', 'electron')
  const keeper = await owner.hire('周小满', '中层')
  const paper = { wh: 'WH-01', loc: '', rel: '', by: '', seen: { newest: 0 } }
  const goods = { cat: '辅料', unit: '个', min: 0, vid: '', loc: '', spec: '', std: '', use: '', shelf: 0 }
  const { sku } = await owner.send('POST /mat/save', { ...goods, name: '端子', price: 0.32 } as never)
  await owner.send('POST /wms/doc/book', { ...paper, kind: '入库', sku, qty: 1000 })
  // Two issues of different size, so that the questions below show which of them is meant.
  for (const qty of [80, 70]) await owner.send('POST /wms/doc/book', { ...paper, kind: '出库', sku, qty })
  // From now on, they may cost something else.
  await owner.send('POST /wms/doc/book', { ...paper, kind: '入库', sku, qty: 5 })
  const { list } = await owner.send('GET /wms/docs')
  // Takes back both issues and leaves the receipts. From here on, 80 and 70 wait for a
  // replacement.
  for (const { id, kind } of list) if (kind === '出库') await owner.send('POST /wms/doc/undo', { id })

  // Hands out goods up to the point where the app may ask about a correction, and returns the page
  // with that question still open.
  async function handOut(qty: string, looks: Parameters<typeof keeper.open>[1]) {
    const page = await keeper.open('go=wms', looks)
    await tap(page, '出入库管理')
    await tap(page, '📤 出库单')
    await page.getByLabel('物料').first().selectOption({ index: 1 })
    await fill(page, { 数量: qty })
    await tap(page, '提交单据')
    await tapInSheet(page, '另外的用途')
    return page
  }
  const phone = await handOut('60', {})
  await sees(phone, '端子 80个）。现在登记的是它的更正吗？')
  // Closes the matter of the 80 for good, so the question moves on to the 70, and the 80 isn't
  // brought up again on the desktop.
  await press(phone, '是另外的，那笔不再登记')
  await sees(phone, '端子 70个）。现在登记的是它的更正吗？')
  await press(phone, '是更正')
  await agree(phone, '已出库')
  const office = await handOut('9', { size: 'desktop', theme: 'dark' })
  // The 60 were booked as a correction of the 70, so 10 of it are still open, and the next paper
  // is asked about those.
  await sees(office, '还差 10。现在登记的是它的更正吗？')
  // Anchored at both ends, because the other answer, which also ends the matter, begins with the
  // same words.
  await press(office, /^是另外的$/)
  await agree(office, '已出库')
})
