/*
 * Books purchases and issues straight into the stock, then asks `originsFor` which purchases a
 * work order's material came from. The cases share one stock, so each expectation depends on what
 * the earlier work orders have left.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../api/times'
import { COMPANY, shareTestApp } from '../testing/app'
import { originsFor } from './origins'
import { bookStock } from './stock'

const app = await shareTestApp()
const session = { company: COMPANY, user: 1, name: '' }
const goods = { sku: 'X-1', wh: 'WH-01', unit: '张', fresh: { name: '试样纸' } }

const buy = (no: string, qty: number) =>
  app.database.change(({ sql }) =>
    bookStock({ sql, session }, [{ ...goods, qty, paid: 0 }], {
      as: 'purchase',
      rel: `${no} 质检合格入库`,
      serves: { kind: 'purchase', no },
    }),
  )
/** From which purchases a work order got what it took. */
async function usedBy(wo: string, qty: number) {
  await app.database.change(({ sql }) =>
    bookStock({ sql, session }, [{ ...goods, qty: -qty }], {
      as: 'issue',
      no: `PL-${wo}`,
      rel: `${wo} 生产领料`,
      serves: { kind: 'work', no: wo },
    }),
  )
  return originsFor({ sql: app.database.sql, session }, { usedBy: wo, sku: goods.sku, paper: `PL-${wo}` })
}

test('a work order knows the purchases that its material came with, also by the batch that was used', async () => {
  await buy('PO-A', 100)
  await buy('PO-B', 40)
  expect(await usedBy('WO-A', 60)).toEqual(['PO-A'])
  // 40 of PO-A are left after the first 60, so the other 10 come from PO-B, which keeps 30.
  expect(await usedBy('WO-B', 50)).toEqual(['PO-A', 'PO-B'])

  await buy('PO-C', 20)
  const batch = { sku: goods.sku, qty: 20, batch_no: 'L-C', exp_date: dayText(9) }
  expect((await app.call('POST /inv/batch/in', { token: app.admin, body: batch })).ok).toBe(true)
  // The batch covers the 20 of PO-C and is used before the older PO-B.
  expect(await usedBy('WO-C', 15)).toEqual(['PO-C'])
  // The batch has 5 left; the other 5 come from PO-B, the oldest with any remaining.
  expect(await usedBy('WO-D', 10)).toEqual(['PO-C', 'PO-B'])
})
