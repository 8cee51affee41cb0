/** Two months of a maker of fittings, against a book that is kept by hand. */
import { afterAll, expect, test, vi } from 'vitest'
import { offersFrom } from '../../../../api/sales/orders/goods'
import { shareTestApp } from '../../../testing/app'
import { on, openBooks } from '../../../testing/hand-kept'
import { material } from '../../../testing/materials'

const app = await shareTestApp()
// The tests run on dates set through on, so the real clock has to come back once both are done.
afterAll(() => void vi.useRealTimers())

test('goods that were made for one order and leave for an urgent one take their cost along', async () => {
  const books = await openBooks(app, 780)
  const { post, get, keep, voucher } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  // A positive amount is a debit and a negative one a credit, so each entry adds up to zero.
  keep(first, { 1002: 50_000, 4001: -50_000 })
  const { sku } = await post('/mat/save', material({ name: '钢带', unit: 'kg', price: 10 }))
  await books.buy(await books.supplier('兴隆钢材'), sku, 1000, 10, 'WH-01')
  keep(first, { 1403: 10_000, 2202: -10_000 })
  const hinge = { product_code: 'HY-1', product_name: '合页' }
  // A hinge takes 2 kg of strip at 10 yuan, so every piece below carries a cost of 20 against a
  // price of 50.
  await post('/cost/bom/save', { ...hinge, sku, mat_name: '', qty: 2, loss_pct: 0 })
  const order = async (name: string, qty: number) => {
    const party = await books.customer(name)
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id, order_no } = await post('/so/save', {
      ...head,
      items: [{ ...hinge, unit: '件', qty, price: 50 }],
    })
    return { id, order_no, party }
  }
  // An order that is made twice has an older, finished work order as well, so the new one is
  // picked by its status 0. The material is issued in full here, while the function that comes
  // back reports finished pieces later, in as many parts as the test wants.
  const make = async (order_id: number) => {
    await post('/so/to-wo', { order_id })
    const { wos } = await get(`/so/detail?id=${order_id}`)
    const { id: wo_id } = wos.find(({ status }: { status: number }) => status === 0)
    await post('/wo/issue', { wo_id })
    return (good_qty: number) => post('/wo/finish', { wo_id, good_qty, bad_qty: 0 })
  }

  const usual = await order('木语橱柜', 100)
  const finish = await make(usual.id)
  // The strip for all 100 pieces is charged at once, 100 × 2 × 10 = 2000, although only 40 are
  // finished next.
  keep(first, { 5001: 2000, 1403: -2000 })
  await finish(40)
  const urgent = await order('海外贸易行', 50)
  expect(offersFrom(await get(`/so/detail?id=${urgent.id}`))).toMatchObject([
    { qty: 40, amount: 2000, of: usual.order_no },
  ])
  // These 30 must leave before the urgent order is put to work: its work order then covers only
  // the 20 still lacking, which is 400 of material.
  const goods = { sku: 'HY-1', whId: 'WH-02', loc: '', carrier: '', qtyN: 30, qty: '30 件', amount: 1500 }
  await post('/sales/shipment/save', { party: urgent.party, order: urgent.order_no, ...goods, st: '已发货' })
  // The rest of the urgent order is under way when these are billed.
  const finishUrgent = await make(urgent.id)
  keep(first, { 5001: 400, 1403: -400 })
  await post('/so/deliver', { order_id: urgent.id })
  keep(first, { 1122: 1500, 6001: -1500 })
  keep(first, { 6401: 600, 5001: -600 })
  // The ten others lie in the store.
  keep(first, { 1403: 200, 5001: -200 })
  // By now 5001 holds 2000 + 400 - 600 - 200 = 1600: 1200 for the 60 usual pieces still to finish
  // and 400 for the urgent 20.
  await books.expectAlike()

  // What is left of the usual order leaves in two parts, and what it has lost is made anew.
  on(`${second}-02`)
  await finishUrgent(20)
  await post('/so/deliver', { order_id: urgent.id })
  keep(second, { 1122: 1000, 6001: -1000 })
  keep(second, { 6401: 400, 5001: -400 })
  await finish(60)
  await post('/so/deliver', { order_id: usual.id })
  keep(second, { 1122: 3500, 6001: -3500 })
  // Seventy pieces are billed. The 60 finished this month take 1200 out of 5001, and the ten that
  // lay in the store over the month's end take 200 out of 1403.
  keep(second, { 6401: 1400, 5001: -1200, 1403: -200 })
  const again = await make(usual.id)
  keep(second, { 5001: 600, 1403: -600 })
  await again(30)
  // Ten of them are dropped.
  await post('/wms/doc/book', {
    kind: '出库',
    sku: 'HY-1',
    qty: 10,
    wh: 'WH-02',
    loc: '',
    rel: '摔坏',
    by: '',
  })
  keep(second, { 6602: 200, 5001: -200 })
  await post('/fin/stock/settle', { rest: '6602' })
  // Of the 30 made anew 20 are left, so the order ends at 90 of 100 pieces and has to be closed
  // short. Their cost of 400 brings 5001 back to zero.
  await post('/so/deliver', { order_id: usual.id, close: true })
  keep(second, { 1122: 1000, 6001: -1000 })
  keep(second, { 6401: 400, 5001: -400 })
  await books.expectAlike()
  expect(await books.faults()).not.toContain('库存成本')
})

test('the first days of a month close the one before: its cost sheet, its wages, what was bought and given up', async () => {
  const books = await openBooks(app, 781)
  const { post, get, keep, voucher } = books
  const [first, second] = books.months
  await voucher('1002', '4001', 50_000, '股东投入')
  keep(first, { 1002: 50_000, 4001: -50_000 })
  const { sku } = await post('/mat/save', material({ name: '钢带', unit: 'kg', price: 10 }))
  await books.buy(await books.supplier('兴隆钢材'), sku, 100, 10, 'WH-01')
  keep(first, { 1403: 1000, 2202: -1000 })
  const hinge = { product_code: 'HY-1', product_name: '合页' }
  await post('/cost/bom/save', { ...hinge, sku, mat_name: '', qty: 2, loss_pct: 0 })
  const customer_id = Number((await books.customer('木语橱柜')).slice(2))
  const head = { customer_id, customer_name: '', order_date: '', deliver_date: '' }
  const { id: order_id } = await post('/so/save', {
    ...head,
    items: [{ ...hinge, unit: '件', qty: 40, price: 50 }],
  })
  await post('/so/to-wo', { order_id })
  const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
  await post('/wo/issue', { wo_id })
  await post('/wo/finish', { wo_id, good_qty: 40, bad_qty: 0 })
  const found = async (name: string) =>
    (await get('/fin/health')).items.find((item: { name: string }) => item.name === name)
  const texts = {
    cat: 'tool',
    spec: '',
    use_dept: '',
    location: '',
    keeper: '',
    dep_years: '1',
    salvage_rate: '0',
  }
  const mould = { id: 0, name: '模具', origin_value: '1200', buy_date: `${first}-10`, ...texts }
  const { id: asset } = await post('/fin/asset/save', mould)
  // The proposal exists only while register and books differ, so this has to follow a change to
  // the register. The period is taken from the voucher's own date, as the spread brings none.
  const saveProposed = async () => {
    const { voucher: proposed } = await found('台账与总账一致')
    await post('/fin/voucher', { period: proposed.vdate.slice(0, 7), attach: 0, ...proposed })
  }
  // The register has 1200 and the books nothing. With no other voucher found to bear the cost, the
  // proposal credits the bank.
  await saveProposed()
  keep(first, { 1601: 1200, 1002: -1200 })
  await post('/hr/emp/enrol')
  const [{ no }] = await get('/hr/emps')
  await post('/hr/emp/save', { no, was: { salary: 0 }, now: { salary: 6000 } })

  on(`${second}-03`)
  // The costs are calculated before they go to the sheet. It runs twice, and toMatchObject also
  // compares the length of an array, so the second run must renew the single row and not add
  // another.
  const sumUp = async () => {
    await post('/cost/wo/calc')
    await post('/cost/wo/to-sheet')
    return (await get(`/cost/list?period=${first}`)).list
  }
  expect(await sumUp()).toMatchObject([{ product_code: 'HY-1', qty: 40, mat_cost: 800, oh_cost: 0 }])
  expect(await found('本期成本单')).toMatchObject({ state: 'na' })
  // A bill for the closed month comes later.
  await post('/fin/voucher', {
    id: 0,
    period: first,
    vdate: `${first}-28`,
    attach: 0,
    summary: '车间电费',
    items: [
      { code: '5101', debit: 100, credit: 0 },
      { code: '1002', debit: 0, credit: 100 },
    ],
  })
  keep(first, { 5101: 100, 1002: -100 })
  expect(await sumUp()).toMatchObject([{ oh_cost: 100 }])

  // The mould breaks after a month's depreciation.
  await post('/fin/asset/depreciate', { period: second })
  // Bought in the first month, the mould is charged from the second: 1200 over 12 months without
  // salvage is 100.
  keep(second, { 5101: 100, 1602: -100 })
  await post('/fin/asset/del', { id: asset })
  await saveProposed()
  // The deleted mould still counts as given up, so the 1200 too much in the books leads to its
  // clearing voucher: 100 already depreciated, 1100 of net value lost.
  keep(second, { 1602: 100, 6711: 1100, 1601: -1200 })
  // With no cost left in the register and both balances at zero, there is nothing to compare,
  // which is na and not ok.
  expect(await found('台账与总账一致')).toMatchObject({ state: 'na' })
  await books.expectAlike()

  // Wages are booked when they are paid, or by hand.
  expect(await found('工资')).toMatchObject({ state: 'missing', hint: expect.stringContaining(first) })
  const accrual = [
    { code: '6602', debit: 6000, credit: 0 },
    { code: '2211', debit: 0, credit: 6000 },
  ]
  // This needs no entry in the hand-kept book, as the last comparison with it has already been
  // made.
  await post('/fin/voucher', {
    period: first,
    vdate: `${first}-28`,
    attach: 0,
    summary: '计提工资',
    items: accrual,
  })
  expect(await found('工资')).toMatchObject({ state: 'ok' })
})
