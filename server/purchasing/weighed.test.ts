/*
 * Plays one purchase of paper through three sets of books that differ only in the sheet weight
 * typed at first: the right 0.1, half of it and four times it. Each round orders and receives two
 * tons, books 4,000 sheets out and, in the second case, counts the stock, before the weight is put
 * right. The first round never needs a correction and so is the measure for the stock value, the
 * gap's causes and the trial balance of the others.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { dayText } from '../../api/times'
import { shareTestApp } from '../testing/app'
import { openBooks } from '../testing/hand-kept'
import { material } from '../testing/materials'
import { valueOf } from '../warehouse/costs/values'

const PICTURE = 'data:image/png;base64,AAAA'
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

test.each(['', ', also where they were counted since'])(
  'two tons of paper are as many sheets as their right weight says, and have cost the same%s',
  async (counted) => {
    const ends = []
    for (const [at, typed] of [0.1, 0.05, 0.4].entries()) {
      vi.useRealTimers()
      // The number differs for each round and case: 8470 to 8472 without a count, and 36 higher
      // with one, by the length of the title's ending.
      const { post, get, inside, months } = await openBooks(app, 8470 + at + counted.length)
      const { sku } = await post('/mat/save', {
        ...material({ name: '铜版纸', unit: '张', price: 1 }),
        kg: typed,
      })
      const texts = { contact: '', tel: '', addr: '', tag: '' }
      const { id: supId } = await post('/archive/add', { kind: 'supplier', name: '宝山', ...texts })
      const terms = { contractNo: '', payTerm: '', terms: '', expectDate: dayText(), name: '铜版纸', sku }
      const { no: po } = await post('/pur/po/save', { ...terms, supId, unit: '吨', qty: 2, price: 6000 })
      const signed = { name: '王', img: PICTURE }
      const signs = { delivery: signed, receiver: signed, reviewer: signed }
      const photos = { delivery: [PICTURE], receipt: [PICTURE] }
      const counts = [{ ok: 2, bad: 0 }]
      await post('/pur/po/receive', { po, date: '', whId: 'WH-01', bin: 'A', counts, photos, signs })
      const paper = { kind: '出库', sku, wh: 'WH-01', loc: '', rel: '', by: '' }
      await post('/wms/doc/book', { ...paper, qty: 4000 })
      if (counted) {
        // The mistyped weights make the books claim 36,000 or 1,000 sheets here instead of 16,000,
        // yet 15,900 are counted each time. The later correction must not count that difference
        // twice.
        const [{ qty: sys }] = (await get('/stock/list')).list
        const lines = [{ sku, sys, real: 15_900 }]
        const { count } = await post('/wms/count/submit', { wh: 'WH-01', by: '', lines })
        await post('/wms/count/approve', { no: count.no })
      }
      const twins = { 'price 铜版纸': 'same' }
      if (typed !== 0.1) await post('/mat/edit', { sku, kg: 0.1, was: {}, now: {}, twins })
      const { list } = await get(`/fin/trial?period=${months[0]}`)
      const { causes } = await get('/fin/stock/gap')
      const { qty, cents } = await inside((change) => valueOf(change, sku))
      ends.push([{ qty, cents }, causes, list])
    }
    // 2,000 kg at 0.1 kg are 20,000 sheets for ¥12,000, or 60 cents each. After 4,000 went out,
    // 16,000 are worth 960,000 cents; the count takes off another 100 sheets and 6,000 cents.
    expect(ends[0]![0]).toMatchObject(
      counted ? { qty: 15_900, cents: 954_000 } : { qty: 16_000, cents: 960_000 },
    )
    expect(ends[1]).toEqual(ends[0])
    expect(ends[2]).toEqual(ends[0])
  },
)
