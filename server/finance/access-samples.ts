/*
 * Builds sample bodies for finance's endpoints, found by the endpoint's key. Functions under
 * `adding` return a whole body, while those under `edits` mostly pair a record, or chosen values,
 * with the names of the fields to change. Several first call other endpoints, so that what the
 * body refers to is already stored.
 */
import { dayText, thisMonth } from '../../api/times'
import type { AccessSamples } from '../testing/access'

/**
 * Counts the imports made so far, so each one differs in its amounts. It rises before it is used:
 * the first text has 1 as the debit of 1001 and 1 as the credit of 4001, which keeps the two sides
 * equal.
 */
let pasted = 0

export const samples: AccessSamples = {
  adding: {
    'POST /fin/opening/import': async () => {
      const count = ++pasted
      return { text: `1001,库存现金,${count},\n4001,实收资本,,${count}`, replace: false }
    },
    'POST /fin/invoice/to-voucher': false,
    'POST /fin/stock/settle': false,
    'POST /fin/shops/settle': false,
    async 'POST /expense/carry'(call) {
      // The department must be one that the company offers, and the item and its budget go in
      // before the body that carries 5 of it from month 12 to month 11.
      const { depts } = (await call('GET /expense/choices')).data
      await call('POST /expense/item/add', { name: '会务费', budget: 0 })
      await call('POST /expense/budget/add', { dept: depts[0], item: '会务费', amt: 120_000 })
      return { item: '会务费', fromM: 12, toM: 11, amt: 5, memo: '' }
    },
  },
  edits: {
    'POST /expense/alert': async () => ({
      fields: ['threshold', 'enabled'],
      values: { threshold: { 1: 60, 8: 95 }, enabled: { 2: false, 8: false } },
    }),
    'POST /cost/config': async () => ({ fields: ['loss_single', 'energy_price'] }),
    async 'POST /cost/bom/save'(call) {
      // No product is made of itself.
      const line = { product_code: 'CP-1', product_name: '', sku: 'YL-1', mat_name: '', qty: 1, loss_pct: 0 }
      return (await call('POST /cost/bom/save', line)).data
    },
    async 'POST /fin/voucher'(call) {
      const items = [
        { code: '6602', debit: 5, credit: 0 },
        { code: '1001', debit: 0, credit: 5 },
      ]
      // Period and date both come from today, so the voucher lies in its own period. Its lines
      // balance at 5 each.
      const voucher = { period: thisMonth(), vdate: dayText(), attach: 0, summary: '', items }
      return { ...(await call('POST /fin/voucher', voucher)).data, fields: ['summary', 'attach'] }
    },
    async 'POST /fin/asset/save'(call) {
      const texts = { name: '空压机', cat: 'machine', spec: '', use_dept: '', location: '', keeper: '' }
      const asset = { ...texts, buy_date: '', origin_value: 100, dep_years: 5, salvage_rate: 5 }
      return { ...(await call('POST /fin/asset/save', asset)).data, fields: ['name', 'spec'] }
    },
    async 'POST /fin/invoice/save'(call) {
      const texts = {
        code: '',
        idate: '',
        seller: '',
        seller_taxno: '',
        check_code: '',
        category: '',
        applicant: '',
      }
      const invoice = { ...texts, itype: 'normal', number: '76543210', amount: 100, tax: 0, total: '' }
      return { ...(await call('POST /fin/invoice/save', invoice)).data, fields: ['seller', 'category'] }
    },
  },
}
