/** What runs short is asked for once, whoever asks for it and wherever. */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newSupplier } from '../../testing/materials'

const app = await shareTestApp()
/**
 * The tests below share this one company, so the stock, requests and orders that one leaves behind
 * are still there for the next.
 */
const { post, get } = await openCompany(app, 795)

const missing = async () =>
  (await get('/wms/doc/replenish')).map(({ name, need }: { name: string; need: number }) => [name, need])
const decide = (no: string, ok: boolean) => post('/approval/decide', { no, step: 0, ok, op: '好' })

test('open requests and orders count', async () => {
  const { sku } = await post('/mat/save', material({ name: '木板', unit: '张', price: 20, min: 100 }))
  await post('/wms/doc/book', { kind: '入库', sku, qty: 80, wh: 'WH-01', loc: '', rel: '', by: '' })
  // What is needed fills the stock to one and a half times its safety line, not just to the line:
  // 1.5 × 100 − 80 = 70.
  expect(await missing()).toEqual([['木板', 70]])
  const isToDo = async () => (await get('/todo/board')).groups.some(({ type }: any) => type === 'stock')
  expect(await isToDo()).toBe(true)
  const { no } = await post('/wms/doc/replenish', {}, 'manager')
  // The request covers the 70 while it is still undecided. Otherwise the next person would ask for
  // the same goods again.
  expect(await missing()).toEqual([])
  expect(await isToDo()).toBe(false)
  await expect(post('/wms/doc/replenish', {}, 'manager')).rejects.toThrow('已申请或订货')
  await decide(no, false)
  expect(await missing()).toEqual([['木板', 70]])

  // A foreman asks for some on the general form. The buyers hear that they can order.
  const vals = {
    采购类别: '原料',
    采购明细: '木板 2米 1,0 20 ¥200 ｜ 合计 ¥200.00',
    采购总金额: '200',
    采购事由: '生产',
  }
  // No flow is drawn for it, so it is agreed to at once.
  const { no: asked } = await post('/approval/docs', { template: 'purchase', vals }, 'staff')
  const { list } = await get('/notice/list', 'admin')
  expect(list[0]).toMatchObject({
    title: '🛒 采购申请已通过，请下单',
    content: expect.stringContaining(asked),
  })
  // 80 + 10 = 90 is still below 100, so 150 − 90 = 60 are missing. In the typed text `1,0` is read
  // as 10, and neither the 2 of `2米` nor the price of 20 is taken for the quantity.
  expect(await missing()).toEqual([['木板', 60]])
  // The plans of materials reckon with the same.
  expect(await get('/pur/coming')).toEqual({ [sku]: '10 张' })

  // They order less, and that is what comes.
  const supplier_id = (await post('/pur/vendor/save', newSupplier({ name: '林场' }))).id
  const order = (qty: number) =>
    post('/pur/order/save', {
      supplier_id,
      expect_date: dayText(),
      wh: 'WH-01',
      items: [{ sku, qty, price: 20 }],
    })
  await order(5)
  // The order takes the place of the request for 10 and isn't added to it: 150 − 80 − 5 = 65,
  // where both together would leave 55.
  expect(await missing()).toEqual([['木板', 65]])
  await order(15)
  // 80 + 5 + 15 = 100 reaches the safety line, so nothing is short. The line decides whether to
  // ask, and the 150 only how much.
  expect(await missing()).toEqual([])
})

test('a request counts with nothing but the goods and their quantity', async () => {
  const { sku } = await post('/mat/save', material({ name: '胶', unit: '桶', price: 20, min: 10 }))
  const ask = (采购明细: string) =>
    post('/approval/docs', {
      template: 'purchase',
      vals: { 采购类别: '原料', 采购明细, 采购总金额: '0', 采购事由: '生产' },
    })
  await ask('胶 304 7  ¥ ; 胶  2桶  ¥ ; 胶  3 桶  ¥ ｜ 合计 ¥0.00')
  // 7 + 2 + 3 = 12, as lines for the same goods are added up. The 304 isn't taken for a quantity,
  // and the unit may be left out or stuck to its number.
  expect(await get('/pur/coming')).toMatchObject({ [sku]: '12 桶' })
  // A buyer has got them otherwise.
  const [{ no }] = (await get('/lists/window?list=requestedPurchases')).rows
  await post('/pur/request/done', { no })
  expect(await get('/pur/coming')).not.toHaveProperty(sku)
})

test('a request is for the goods that it names, not for those whose name begins alike', async () => {
  const bottle = { unit: '个', min: 100 }
  const { sku } = await post('/mat/save', material({ name: '玻璃瓶 500ml', ...bottle }))
  // This also asks again for the 胶 whose request the test before has closed, which would otherwise
  // show up as missing. It has to run before 玻璃瓶 is saved, so that no request covers that one.
  await post('/wms/doc/replenish', {}, 'manager')
  const plain = await post('/mat/save', material({ name: '玻璃瓶', ...bottle }))
  expect(await missing()).toEqual([['玻璃瓶', 150]])

  await post('/approval/docs', {
    template: 'purchase',
    vals: { 采购类别: '包装', 采购明细: '玻璃瓶 500ml 20 个', 采购总金额: '0', 采购事由: '生产' },
  })
  const supplier_id = (await post('/pur/vendor/save', newSupplier({ name: '玻璃厂' }))).id
  const items = [{ sku: plain.sku, qty: 150, price: 1 }]
  await post('/pur/order/save', { supplier_id, expect_date: dayText(), wh: 'WH-01', items })
  // 150 from the first request and 20 from the form make 170. The order for the shorter name must
  // not use up any of it.
  expect(await get('/pur/coming')).toMatchObject({ [sku]: '170 个', [plain.sku]: '150 个' })
})

test('buyers hear of a purchase that was asked for on a form of the company’s own', async () => {
  // This removes the field for the whole company, and the tests above fill it in, so this test
  // stays last.
  await post('/approval/field/delete', { id: 'purchase', label: '采购明细' })
  const vals = { 采购类别: '原料', 采购总金额: '200', 采购事由: '生产' }
  const { no } = await post('/approval/docs', { template: 'purchase', vals }, 'staff')
  expect((await get('/notice/list', 'admin')).list[0].content).toBe(no)
})
