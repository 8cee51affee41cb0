/*
 * Checks the hub's arithmetic and its fault messages on small tables of cases. A partial order
 * built by `file` goes through `orderFigures`, or through `orderLines` into the shipment and
 * receipt checks, while the invoice, offset and drawing cases build their own input. Expected
 * messages are compared as exact text, so rewording one breaks its case here.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../times'
import { offsetFault, purchaseInvoiceFault, receiptFault, shipmentFault } from './faults'
import { drawOn, orderFigures, orderLines, offsetState } from './figures'
import type { NewReceipt } from './hub'
import type { OrderFile, PurchaseInvoice } from './records'

/** An order of 100 纸 at 1.1 and 10 墨 at 5, of whose paper so much was shipped and accepted. */
function file(shipped: number, ok: number, bad = 0) {
  const items = [
    { name: '纸', qty: 100, price: 1.1 },
    { name: '墨', qty: 10, price: 5 },
  ]
  // The cast lets the order carry just the fields that the figures read; a figure that starts to
  // read another one needs it added here.
  return {
    order: { st: '部分验收', items, shipments: [{ items: [{ name: '纸', qty: shipped }] }] },
    receipts: [{ lines: [{ name: '纸', ok, bad }] }],
    payments: [],
  } as unknown as OrderFile
}

// For 98 accepted of 100 shipped, 98 × 1.1 = 107.8 is payable and 2 remain in transit. With 30
// accepted and none shipped, 70 paper and 10 ink make 80 unshipped.
test.each([
  [
    'rejected goods stay in transit',
    file(100, 98, 2),
    { payable: 107.8, transitQty: 2, transitAmt: 2.2, unshipped: 10 },
  ],
  [
    'goods that came unannounced need no shipping',
    file(0, 30),
    { payable: 33, transitQty: 0, unshipped: 80 },
  ],
  ['one full line is not a full order', file(100, 100), { amount: 160, isFull: false }],
])('%s', (_, given, figures) => {
  expect(orderFigures(given)).toMatchObject(figures)
})

test.each([
  [[0, 0], '请填写本次发货数量'],
  [[-1, 11], '墨 发货数超过待发数量（待发 10）'],
  [[61, -1], '数量不能为负'],
  [[60.5, 1], '纸 发货数超过待发数量（待发 60）'],
  [[12.5, 0], undefined],
])('shipping %j: %s', (quantities, fault) => {
  expect(shipmentFault(orderLines(file(40, 0)), quantities)).toBe(fault)
})

const signed = { name: '王', img: 'x' }
const counts = (ok: number, bad: number) => ({ counts: [{ ok, bad }] })
// 30 of 100 were accepted before, so 70 are awaited: the 5 rejected ones don't lower that.
test.each([
  [counts(71, 0), '纸 合格数超过待收数量（待收 70）'],
  [counts(69, 2), '纸 合格+不良合计超过待收数量（待收 70）'],
  [counts(70.9, 0), '纸 合格数超过待收数量（待收 70）'],
  [counts(0.9, 0), undefined],
  [{ photos: { delivery: ['x'], receipt: [] } }, '请上传收货现场照片'],
  [
    { signs: { delivery: signed, receiver: { name: '王', img: '' }, reviewer: { name: ' ', img: '' } } },
    '请验收人签名',
  ],
  [{ bin: '' }, '请选择入库仓位'],
])('receiving %j: %s', (changed, fault) => {
  const photos = { delivery: ['x'], receipt: ['x'] }
  const signs = { delivery: signed, receiver: signed, reviewer: signed }
  // `changed` is spread last, so each case replaces just the fields it names in an otherwise
  // acceptable receipt.
  const receipt = { ...counts(1, 0), photos, signs, whId: 'WH-01', bin: 'A-01', ...changed } as NewReceipt
  expect(receiptFault(orderLines(file(0, 30, 5)), receipt)).toBe(fault)
})

test.each([
  [{ no: '1234 5678' }, undefined],
  [{ img: [], no: '' }, '发票照片未上传'],
  [{ no: '1'.repeat(19) }, '发票号码格式错误'],
  [{ date: dayText(1) }, '开票日期异常'],
  [{ amt: 999.99 }, undefined],
  [{ amt: 999.98 }, '发票金额不足'],
])('an invoice with %j for 1,000: %s', (changed, title) => {
  const invoice = {
    no: '1'.repeat(20),
    date: dayText(),
    amt: 1000,
    img: ['x'],
    ...changed,
  } as PurchaseInvoice
  expect(purchaseInvoiceFault(invoice, 1000)?.title).toBe(title)
})

// 1000 less 700 leaves 300, and one cent above that still passes. An empty balance gets no such
// cent.
test.each([
  [5000, 300.01, undefined],
  [5000, 300.02, '冲抵金额超过付款单金额'],
  [100, 100.02, '冲抵金额超过预付款余额 ¥100'],
  [0, 0.01, '冲抵金额超过预付款余额 ¥0'],
  [100, 0, '请输入冲抵金额'],
])('with a balance of %d, an offset of %d on the 300 that are left: %s', (balance, amount, fault) => {
  expect(offsetFault({ amt: 1000, offset: 700 }, balance, amount)).toBe(fault)
})

test('an offset uses one prepayment up before it touches the next', () => {
  // The first prepayment starts used up, so it is skipped. 600 then takes 500 and 100, and the
  // last, untouched, isn't in the answer.
  const prepayments = [90, 500, 1000, 70].map((amt, at) => ({ amt, used: at ? 0 : amt }))
  expect(drawOn(prepayments, 600).map((each) => [each.used, offsetState(each)])).toEqual([
    [500, '已冲抵完'],
    [100, '部分冲抵'],
  ])
})
