/*
 * Pins which fault `invoiceFault` reports first, against a fixed day instead of the clock.
 */
import { expect, test } from 'vitest'
import { invoiceFault } from './invoices'

// `\s` also strips the full-width space, while `\d` refuses full-width digits. An amount of 0
// shows only once number and date pass.
test.each([
  ['2533 7000 1234　5678 9012', 1, '2026-03-05', undefined],
  ['12345678', 0.01, '2020-01-01', undefined],
  ['123456789', 0, '', '发票号码格式错误'],
  ['１２３４５６７８', 1, '2026-03-05', '发票号码格式错误'],
  ['12345678', 0, '', '缺少开票日期'],
  ['12345678', 1, '2026-02-30', '缺少开票日期'],
  ['12345678', 0, '2026-03-06', '开票日期异常'],
  ['12345678', 0, '2026-03-05', '发票金额无效'],
])('the invoice %s of %d from %s', (no, amt, date, title) => {
  expect(invoiceFault({ no, amt, date }, '2026-03-05')?.title).toBe(title)
})
