/*
 * Checks that one batch of steel sheets, entered both by the storekeeper as an outbound paper and
 * by the foreman as a pick, is taken off the stock once. Two work orders are prepared through the
 * API, for 100 and 60 racks of one sheet each. The storekeeper names the order for the first batch
 * but not for the second, so only the second leads to a question when the foreman enters it. After
 * each batch the test reads the stock and the order's `matDone` together, since either could be
 * right while the other is wrong.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { agree, fill, openHouse, press, sees, tap } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('sheets that the storekeeper has handed out leave the stock once, also when the foreman enters them', async () => {
  const owner = await newCompany(house)
  const keeper = await owner.hire('顾明', '中层')
  const seen = { newest: 0 }
  const blank = { spec: '', vendor: '', min: 0, shelf: 0, std: '', use: '', loc: '' }
  const sheet = { ...blank, name: '钢板', cat: '其他', unit: '张', price: 8 }
  const { sku } = await owner.send('POST /mat/save', sheet)
  const booking = { kind: '入库', sku, qty: 1000, wh: 'WH-01', loc: '', rel: '', by: '' } as const
  await owner.send('POST /wms/doc/book', booking)
  const bill = { product_code: 'G1', product_name: '货架', mat_name: '', sku, qty: 1, loss_pct: 0 }
  await owner.send('POST /cost/bom/save', bill)
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
  const { id } = await owner.send('POST /bizdata/customer/save', { ...untyped, n: '远山', credit: 50_000 })
  const work = async (qty: number) => {
    const items = [{ product_code: 'G1', product_name: '货架', unit: '件', qty, price: 20 }]
    const head = { customer_name: '', order_date: '', deliver_date: dayText(9), items, seen }
    // The customer's id comes back with two characters before its number, and the order wants the
    // number alone.
    const sold = await owner.send('POST /so/save', { ...head, customer_id: Number(id.slice(2)) })
    const plan = { qty, unit: '件', machine: '', team: '', plan: '', due: '', seen }
    return (
      await owner.send('POST /prod/wo/save', { ...plan, order: (sold as { order_no: string }).order_no })
    ).no
  }
  const [named, other] = [await work(100), await work(60)]
  // The test saves a single material, so the first row is the sheets.
  const held = async () => (await owner.send('GET /stock/list')).list[0]!.qty

  // Stops at the question whom the goods are for and hands back the page, because the two callers
  // answer it differently.
  async function handOut(qty: string) {
    const page = await keeper.open('go=wms')
    await tap(page, '出入库管理')
    await tap(page, '📤 出库单')
    await page.getByLabel('物料').first().selectOption({ index: 1 })
    await fill(page, { 数量: qty })
    await tap(page, '提交单据')
    await sees(page, '这批货是给哪张单的？')
    return page
  }
  // The storekeeper says for which order the first sheets are: they are its pick.
  const store = await handOut('100')
  await press(store, `工单 ${named} 货架，还差 100 张`)
  await agree(store, '已出库')
  expect([await held(), (await owner.send(`GET /prod/wo?no=${named}` as 'GET /prod/wo'))!.matDone]).toEqual([
    900,
    true,
  ])

  // Of the next ones they don't know it. So the foreman is asked.
  const again = await handOut('60')
  await press(again, '另外的用途')
  await agree(again, '已出库')
  const foreman = await owner.open('go=mes')
  await tap(foreman, '生产工单管理')
  await foreman.getByRole('row', { name: other }).getByRole('button', { name: '领料', exact: true }).click()
  await foreman.getByLabel('领用物料').selectOption({ index: 1 })
  await fill(foreman, { 领用数量: '60' })
  await tap(foreman, '确认领料')
  // The time of the storekeeper's entry differs from run to run, so the pattern leaves it open.
  await sees(foreman, /顾明 已登记过 钢板 60 张（领料出库，不再回来，\d\d:\d\d）。是同一批吗？/)
  await press(foreman, '是同一批')
  await agree(foreman, '领料成功')
  // 900 − 60 = 840. Had the pick been booked as well, 780 would be left; yet the order must count
  // as supplied.
  expect([await held(), (await owner.send(`GET /prod/wo?no=${other}` as 'GET /prod/wo'))!.matDone]).toEqual([
    840,
    true,
  ])
})
