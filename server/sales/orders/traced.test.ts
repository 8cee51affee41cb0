/*
 * Follows goods from a purchase, a batch or a work order to the customers who got them, and from a
 * customer or shipment back to the work orders. Stock comes in through purchases or is booked
 * straight into the database, then leaves through the API, and a search must name the right
 * customers. The expected names rest on older stock leaving first, so the order of bookings and
 * shipments matters. The first test opens a factory of its own; the others share one company and
 * keep apart by using different goods.
 */
import { expect, test } from 'vitest'
import { demoWorkOrders } from '../../production/orders/demo'
import { WORKORDERS } from '../../production/orders/records'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { openFactory, OWNER } from '../../testing/factory'
import { material, newSupplier } from '../../testing/materials'
import { bookStock } from '../../warehouse/stock/stock'
import { addCustomer } from '../customers/parties'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
/**
 * Written by hand for bookings that go past the API. Its company must be the one that the token
 * signs in to, or the calls wouldn't find the stock.
 */
const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }

test('a bad delivery of material is followed to every customer who got something of it', async () => {
  const { by } = await openFactory(app, 493)
  const { sku } = await by('仓管员', 'POST /mat/save', material({ name: '杏仁碎', unit: 'kg', price: 40 }))
  const bill = { product_code: 'XR', product_name: '杏仁酥', sku, mat_name: '', qty: 1, loss_pct: 0 }
  await by(OWNER, 'POST /cost/bom/save', bill)
  const supplier_id = (await by('采购员', 'POST /pur/vendor/save', newSupplier({ name: '南坡坚果' }))).id
  const buy = async (qty: number) => {
    const order = { supplier_id, expect_date: '', wh: 'WH-01', items: [{ sku, qty, price: 40 }] }
    const { no } = await by('采购员', 'POST /pur/order/save', order)
    const { rows } = await by('仓管员', 'GET /lists/window?list=purchases')
    // The receipt is booked against a purchase line, whose iid is looked up here by the number of
    // the order.
    const { iid } = rows.find((each: { no: string }) => each.no === no)
    const arrival = { iid, total: qty, good: qty, why: '—', wh: 'WH-01', loc: '' }
    await by('仓管员', 'POST /pur/receipt/create', arrival)
    return no as string
  }
  const bad = await buy(15)
  const good = await buy(15)
  // A box takes 1 kg, so each order uses 10 kg of the two lots of 15 kg. The first takes 10 of the
  // bad lot, the second its last 5 and 5 of the good one, and the third 10 of the good one. These
  // orders must run one after another, or the shares would change.
  for (const customer_name of ['晨光超市', '学府食堂', '湖滨酒店']) {
    const items = [{ product_code: 'XR', product_name: '杏仁酥', unit: '盒', qty: 10, price: 15 }]
    const head = { customer_id: 0, customer_name, order_date: '', deliver_date: '' }
    const { id: order_id } = await by('业务员', 'POST /so/save', { ...head, items })
    await by('业务员', 'POST /so/to-wo', { order_id })
    const [{ id: wo_id }] = (await by('业务员', `GET /so/detail?id=${order_id}`)).wos
    await by('车间主任', 'POST /wo/issue', { wo_id })
    await by('车间主任', 'POST /wo/finish', { wo_id, good_qty: 10, bad_qty: 0 })
    await by('业务员', 'POST /so/deliver', { order_id })
  }
  const reached = async (lot: string) => {
    const { sent, count } = await by('质检员', `GET /prod/wo/names?kw=${lot}`)
    // The default sort goes by character code, not by pronunciation, and the expected lists are
    // written in that order.
    return [count, ...sent.map(({ cus }: { cus: string }) => cus).sort()]
  }
  expect(await reached(bad)).toEqual([2, '学府食堂', '晨光超市'])
  // The lower-case number must find the same purchase, as the search ignores case.
  expect(await reached(good.toLowerCase())).toEqual([2, '学府食堂', '湖滨酒店'])
})

test('goods left over from a work order are found in the trace of the customer who got them', async () => {
  const [first, second] = await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const [work] = demoWorkOrders()
    // Both work orders make the same article for no sales order, so their goods lie together on
    // one shelf, 30 older and 20 newer.
    for (const [no, qty] of [
      ['WO-甲', 30],
      ['WO-乙', 20],
    ] as const) {
      // prettier-ignore
      await WORKORDERS.put(change, { ...work!, no, order: '', cus: '李老板' })
      const line = { sku: 'FG-1', wh: 'WH-02', qty, unit: '盒', fresh: { name: '礼盒' }, paid: 0 }
      await bookStock(change, [line], { as: 'other', rel: '完工入库', serves: { kind: 'work', no } })
    }
    return [await addCustomer(change, { name: '李老板' }), await addCustomer(change, { name: '周公司' })]
  })
  const ship = async (party: string, qtyN: number) => {
    const goods = { sku: 'FG-1', whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 盒`, amount: 0 }
    const body = { party, order: '', ...goods, carrier: '', st: '已发货', confirmed: true }
    return (await app.call('POST /sales/shipment/save', { token, body })).data as { no: string }
  }
  // The 25 come out of the first 30. The next 10 are made up of the 5 left from WO-甲 and 5 from
  // WO-乙, so one shipment has two origins.
  await ship(first!.id, 25)
  const { no } = await ship(second!.id, 10)

  const shipped = async (wo: string) =>
    (await app.call(`GET /sales/shipped?order=&wo=${encodeURIComponent(wo)}`, { token })).data
  // The newest shipment comes first, and toMatchObject also checks how many there are.
  expect(await shipped('WO-甲')).toMatchObject([{ no, cus: '周公司' }, { cus: '李老板' }])
  expect(await shipped('WO-乙')).toMatchObject([{ no }])
  // Both work orders carry 李老板 as their customer, so 周公司 can lead to them only through the
  // shipment that took their goods.
  for (const kw of ['周公司', no]) {
    const { rows } = (await app.call(`GET /prod/wo/names?kw=${encodeURIComponent(kw)}`, { token })).data!
    expect(rows.map((row: { no: string }) => row.no).sort()).toEqual(['WO-乙', 'WO-甲'])
  }
})

test('goods that are sold as they were bought are followed by their batch, too', async () => {
  const buyer = await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    // Both batches come with the same purchase number, so nothing but batch_no tells them apart.
    // The shipment of 10 uses up HK-01 exactly and leaves HK-02 untouched.
    for (const batch_no of ['HK-01', 'HK-02']) {
      const line = {
        sku: 'T-1',
        wh: 'WH-02',
        qty: 10,
        unit: '罐',
        fresh: { name: '海苔' },
        batch: { batch_no },
      }
      const serves = { kind: 'purchase', no: 'PO-1' } as const
      await bookStock(change, [{ ...line, paid: 100 }], { as: 'purchase', rel: '到货', serves })
    }
    return addCustomer(change, { name: '渔港小卖部' })
  })
  const goods = { sku: 'T-1', whId: 'WH-02', loc: '', qtyN: 10, qty: '10 罐', amount: 0 }
  const body = { party: buyer!.id, order: '', ...goods, carrier: '', st: '已发货', confirmed: true }
  await app.call('POST /sales/shipment/save', { token, body })
  const reached = async (lot: string) =>
    (await app.call(`GET /prod/wo/names?kw=${lot}`, { token })).data!.sent!.map(
      ({ cus }: { cus: string }) => cus,
    )
  expect(await reached('HK-01')).toEqual(['渔港小卖部'])
  expect(await reached('HK-02')).toEqual([])
})

test('a recall names every customer who got some of a batch, also before anybody had typed it', async () => {
  const buyers = await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const fresh = { name: '成品·虾片' }
    for (const no of ['PO-7', 'PO-8']) {
      const line = { sku: 'T-2', wh: 'WH-02', qty: 10, unit: '罐', fresh, paid: 100 }
      await bookStock(change, [line], { as: 'purchase', rel: '到货', serves: { kind: 'purchase', no } })
    }
    return Promise.all(['早市', '午市', '晚市'].map((name) => addCustomer(change, { name })))
  })
  const ship = async (at: number, qtyN: number) => {
    const goods = { sku: 'T-2', whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 罐`, amount: 0 }
    const body = { party: buyers[at]!.id, order: '', ...goods, carrier: '', st: '已发货', confirmed: true }
    await app.call('POST /sales/shipment/save', { token, body })
  }
  await ship(0, 10)
  // The first shipment emptied PO-7, so these 4 come from PO-8 and leave 6 of its 10 on the shelf.
  await ship(1, 4)
  // The batch number is entered for the 6 that are left, by a short name instead of the code T-2.
  // The 4 that left before belong to the same purchase, so their buyer must be named as well,
  // while the buyer from PO-7 must not.
  const body = { sku: '虾片', qty: 6, batch_no: 'XP-8' }
  await app.call('POST /inv/batch/in', { token, body })
  await ship(2, 2)
  const { sent } = (await app.call('GET /prod/wo/names?kw=XP-8', { token })).data!
  expect(sent!.map(({ cus }: { cus: string }) => cus).sort()).toEqual(['午市', '晚市'])
})

test('of a purchase that brought two parts, only the customers of the bad one are called back', async () => {
  const buyers = await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const lines = ['螺丝', '垫片'].map((name) => ({
      sku: name,
      wh: 'WH-02',
      qty: 10,
      unit: '盒',
      fresh: { name },
      paid: 1,
    }))
    await bookStock(change, lines, { as: 'purchase', rel: '到货', serves: { kind: 'purchase', no: 'PO-90' } })
    return Promise.all(['甲厂', '乙厂'].map((name) => addCustomer(change, { name })))
  })
  // The first buyer gets 螺丝 and the second 垫片, so the two parts of PO-90 lead to different
  // customers.
  for (const [at, sku] of ['螺丝', '垫片'].entries()) {
    const goods = { sku, whId: 'WH-02', loc: '', qtyN: 4, qty: '4 盒', amount: 0, carrier: '', st: '已发货' }
    await app.call('POST /sales/shipment/save', {
      token,
      body: { party: buyers[at]!.id, order: '', ...goods },
    })
  }
  const reached = async (sku = '') => {
    const query = new URLSearchParams({ kw: 'PO-90', sku })
    const { sent, parts } = (await app.call(`GET /prod/wo/names?${query}`, { token })).data!
    // Both parts are listed even when the search is narrowed to one of them, because the list is
    // drawn up before the choice is applied.
    expect(parts).toHaveLength(2)
    return sent!.map(({ cus }: { cus: string }) => cus).sort()
  }
  expect(await reached()).toEqual(['乙厂', '甲厂'])
  expect(await reached('垫片')).toEqual(['乙厂'])
})
