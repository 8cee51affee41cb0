/*
 * Posts one balanced draft three times within one database change, to show that its key makes
 * posting repeatable and that removal frees the key but not the number.
 */
import { expect, test } from 'vitest'
import { DEMO_COMPANY } from '../../../api/demo'
import { shareTestApp } from '../../testing/app'
import { postVoucher, removeVoucher } from './vouchers'
import type { VoucherLine } from './voucher-draft'

const app = await shareTestApp()

test('one record gives one voucher, in the month of its date, until it is taken back', () =>
  app.database.change(async ({ sql }) => {
    const change = { sql, session: { company: DEMO_COMPANY } }
    const lines: VoucherLine[] = [
      { code: '6602', debit: 1050 },
      { code: '1001', credit: 1050 },
    ]
    const post = () =>
      postVoucher(change, { source: 'expense', key: 'claim 1', date: '2020-02-29', summary: '', lines })
    const first = await post()
    expect(first.vno).toBe('记-202002-001')
    expect(await post()).toEqual(first)
    await removeVoucher(change, first.id)
    // The key went with the deleted row, so this books anew, but the month's count has moved on:
    // 002, not 001.
    expect((await post()).vno).toBe('记-202002-002')
  }))
