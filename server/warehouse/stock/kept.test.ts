/** What is bad is never counted on, used or sold, wherever it lies. */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { openPlant } from '../../testing/plant'
import { stockShelf } from '../../testing/shelf'
import { keep } from './kept'
import { bookStock } from './stock'
import { usableRowsOf } from './usable'

const app = await shareTestApp()

test('what was carried to a store for bad goods is missing, and leaves that only by hand', async () => {
  const { inside, post, get } = await openCompany(app, 7901)
  const { sku } = await post('/mat/save', material({ name: '电容', min: 100 }))
  // Ten times the safety line of 100, so nothing is low until the goods are sent away.
  await inside((change) => stockShelf(change, [{ sku, wh: 'WH-01', qty: 1000 }]))
  const { id: wh } = await post('/wms/warehouse/save', newStore('不良品仓', '其他'))
  const low = async () => (await get('/stock/summary')).lowList.length
  expect(await low()).toBe(0)
  const { no } = await post('/wms/move/send', {
    sku,
    fromWh: 'WH-01',
    toWh: wh,
    toLoc: '',
    qty: 1000,
    note: '',
  })
  // They are missing as soon as they are sent, before the other store has received them.
  expect(await low()).toBe(1)
  await post('/wms/move/receive', { no })
  expect(await low()).toBe(1)
  // An issue for production finds 0 to use, though the message still tells of the 1000 that lie
  // there.
  await expect(
    inside((change) => bookStock(change, [{ sku, wh, qty: -5 }], { as: 'issue', rel: '领料' })),
  ).rejects.toThrow('库存不足：电容 仅 0 个（另有 1000 个 已过期、不合格或待检，不能用）')
  // A paper that somebody books by hand may take them: 1000 less 5 leaves 995.
  const paper = { kind: '出库', sku, wh, qty: 5, loc: '', rel: '报废', by: '' }
  expect(await post('/wms/doc/book', paper)).toMatchObject({ qty: 995 })
})

test('among good ones, just those are kept that an inspection tells of, until somebody says that they have left', async () => {
  const { inside, post } = await openCompany(app, 7902)
  const { sku } = await post('/mat/save', material({ name: '瓷罐' }))
  await inside((change) => stockShelf(change, [{ sku, wh: 'WH-02', qty: 100 }]))
  await inside((change) =>
    keep(change, { no: 'QC-1', sku, why: '不合格', qty: 40 }, [{ wh: 'WH-02', qty: 40 }]),
  )
  // One number for each row of the code. The goods lie in the second, and the first is empty
  // throughout.
  const usable = () => inside(async (change) => (await usableRowsOf(change, sku)).map(({ qty }) => qty))
  const paper = { kind: '出库', sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  // This is the id under which `keptLeave` asks whether the goods that leave are the kept ones, so
  // a paper can bring its answer along.
  const which = `kept ${sku} WH-02`
  // The 10 are said to be good ones, so 90 are left, 40 of them kept, and 50 are free.
  await post('/wms/doc/book', { ...paper, qty: 10, twins: { [which]: 'other' } })
  expect(await usable()).toEqual([0, 50])
  // These 15 come out of the 40. Of 75 left 25 are kept, so the free ones stay at 50.
  await post('/wms/doc/book', { ...paper, qty: 15, twins: { [which]: 'same' } })
  expect(await usable()).toEqual([0, 50])
  // To another store of good ones, only those can go.
  const move = { sku, fromWh: 'WH-02', toLoc: '', note: '' }
  const [{ id: branch }, { id: bad }] = [
    await post('/wms/warehouse/save', newStore('分仓', '成品')),
    await post('/wms/warehouse/save', newStore('召回隔离仓', '成品')),
  ]
  // One more than the 50 free ones is refused, though 75 lie there.
  await expect(post('/wms/move/send', { ...move, toWh: branch, qty: 51 })).rejects.toThrow('有 25 个 待检')
  // Others are recalled before these go.
  for (const qty of [10, 25]) {
    // First 10 good ones go: 65 are left, 25 of them kept. Then the 25 kept ones go: 40 are left
    // and all are free. The third row is the store they went to, where nothing is usable.
    const { no } = await post('/wms/move/send', { ...move, toWh: bad, qty })
    await post('/wms/move/receive', { no })
    expect(await usable()).toEqual([0, 40, 0])
  }
})

test('of two returns, the bad ones go, and those that are found to be good are free', async () => {
  const { inside, post, get } = await openCompany(app, 7905)
  const { sku } = await post('/mat/save', material({ name: '瓷罐' }))
  await inside((change) => stockShelf(change, [{ sku, wh: 'WH-02', qty: 100 }]))
  // Without `back`, `keep` gets no shelves and looks where goods of this inspection have been kept
  // before.
  const judge = (no: string, why: '待检' | '不合格', qty: number, back = 0) =>
    inside((change) => keep(change, { no, sku, why, qty }, back ? [{ wh: 'WH-02', qty: back }] : []))
  const usable = () => inside(async (change) => (await usableRowsOf(change, sku))[1]!.qty)
  await judge('QC-1', '待检', 20, 20)
  await judge('QC-2', '待检', 30, 30)
  // The number stays at 30, so only the reason changes. That puts them before QC-1 in the order in
  // which kept goods leave.
  await judge('QC-2', '不合格', 30)
  const paper = { kind: '出库', sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  // The 30 of QC-2 go, as what has failed leaves before what waits. Of 70 left, the 20 of QC-1 are
  // kept still.
  await post('/wms/doc/book', { ...paper, qty: 30, twins: { [`kept ${sku} WH-02`]: 'same' } })
  expect(await usable()).toBe(50)
  // The row stays in the table with 0, and so still tells of WH-02 when the inspection is changed
  // again below.
  await judge('QC-1', '不合格', 0)
  expect(await usable()).toBe(70)
  // That was wrong. By now, most have left, so no more of them can lie there than are left.
  await post('/wms/doc/book', { ...paper, qty: 60 })
  // Only 10 are left in the store, so 10 of the 20 are kept. Once 50 more arrive, 60 less 10 are
  // free. Had all 20 been kept, it would be 40.
  await judge('QC-1', '不合格', 20)
  await inside((change) => stockShelf(change, [{ sku, wh: 'WH-02', qty: 50 }]))
  expect(await usable()).toBe(50)
  // Neither can it for two inspections together.
  await judge('QC-1', '不合格', 0)
  await judge('QC-3', '待检', 50, 50)
  // QC-3 keeps 50 of the 60, so QC-1 gets only the 10 that remain. The 30 that arrive next are
  // therefore all free.
  await judge('QC-1', '不合格', 20)
  await inside((change) => stockShelf(change, [{ sku, wh: 'WH-02', qty: 30 }]))
  expect(await usable()).toBe(30)
  // Devices hear of each, also where two are alike.
  const cursor = async () => (await get('/lists?stock=')).stock.cursor
  for (const no of ['QC-4', 'QC-5']) await judge(no, '待检', 10, 10)
  const before = await cursor()
  // QC-4 keeps as many of the same code in the same store. The cursor has to move although a row
  // just like the changed one remains.
  await judge('QC-5', '待检', 0)
  expect(await cursor()).not.toBe(before)
})

test('what came back and has expired since is thrown away with its batch', async () => {
  const { inside, post, get } = await openCompany(app, 7906)
  const { sku } = await post('/mat/save', material({ name: '酸奶' }))
  const paper = { kind: '入库', sku, wh: 'WH-02', loc: '', rel: '', by: '' }
  await post('/wms/doc/book', { ...paper, qty: 50 })
  await post('/inv/batch/in', { sku, qty: 50, batch_no: '上月', exp_date: dayText(-1) })
  // No batch is named here, so when the batch is thrown away, somebody has to say whether these
  // are part of it.
  await inside((change) =>
    keep(change, { no: 'QC-1', sku, why: '不合格', qty: 50 }, [{ wh: 'WH-02', qty: 50 }]),
  )
  await post('/wms/doc/book', { ...paper, qty: 60 })
  const [{ id }] = await get('/lot/list')
  // With the answer 'same' the 50 kept ones leave with their batch, and the 60 that came later are
  // free. Were they still kept, only 10 would be.
  await post('/lot/dispose', { id, way: '报废', twins: { [`kept ${sku} WH-02`]: 'same' } })
  expect(await inside((change) => usableRowsOf(change, sku))).toMatchObject([{ qty: 0 }, { qty: 60 }])
})

test('what came back stays of its batch, while others of it are sold', async () => {
  const { inside, post } = await openCompany(app, 7911)
  const { sku } = await post('/mat/save', material({ name: '酸奶' }))
  const paper = (kind: string, qty: number) =>
    post('/wms/doc/book', { kind, sku, wh: 'WH-02', qty, loc: '', rel: '', by: '' })
  // The goods are booked in first, and then the batch is entered for the same number of them.
  async function receive(batch_no: string, qty: number, days: number) {
    await paper('入库', qty)
    await post('/inv/batch/in', { sku, qty, batch_no, exp_date: dayText(days) })
  }
  await receive('上周', 60, 10)
  await inside((change) =>
    keep(change, { no: 'QC-1', sku, why: '待检', qty: 20 }, [{ wh: 'WH-02', batch_no: '上周', qty: 20 }]),
  )
  await receive('本周', 50, 20)
  // Of last week's 60 only 40 can be sold, as 20 are kept, so the other 20 come from this week's
  // batch and leave 30 of it.
  await paper('出库', 60)
  await receive('今天', 10, 30)
  await inside(
    ({ sql }) =>
      sql`update batches set exp_date = ${dayText(-1)} where company = ${7911} and batch_no = '本周'`,
  )
  // Of the 60 that lie there, 20 are kept and 30 have expired, which leaves the 10 of today. This
  // holds only if the kept ones stayed of last week's batch.
  expect(await inside((change) => usableRowsOf(change, sku))).toMatchObject([{ qty: 0 }, { qty: 10 }])
})

// Each case has a company of its own, so no stock is carried from one to the next. The words of
// the case also choose the steps below.
test.each([
  ['stay', 7907],
  ['are thrown away by hand', 7908],
  ['are carried to a store for bad goods', 7909],
  ['are thrown away with their batch', 7910],
])(
  'good ones beside 50 that came back are free, also once their batch has expired: those %s',
  async (how, company) => {
    const { inside, post, get } = await openCompany(app, company)
    const { sku } = await post('/mat/save', material({ name: '酸奶', unit: '箱', min: 100 }))
    const { id: party } = await post('/bizdata/customer/save', { n: '超市', type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }) // prettier-ignore
    const { id: bad } = await post('/wms/warehouse/save', newStore('不良品仓', '成品'))
    const paper = (kind: string, qty: number, more = {}) =>
      post('/wms/doc/book', { kind, sku, wh: 'WH-02', qty, loc: '', rel: '', by: '', ...more })
    const areThese = { twins: { [`kept ${sku} WH-02`]: 'same' } }
    await paper('入库', 100)
    await post('/inv/batch/in', { sku, qty: 100, batch_no: '上月', exp_date: dayText(20) })
    const goods = { party, order: '', sku, whId: 'WH-02', loc: '', qtyN: 100, qty: '100 箱', amount: 0 }
    const { no } = await post('/sales/shipment/save', { ...goods, carrier: '', st: '已发货' })
    await paper('入库', 60)
    await post('/inv/batch/in', { sku, qty: 60, batch_no: '本周', exp_date: dayText(10) })
    // The paper names the shipment, so these 50 count as goods that came back from it, and of the
    // batch that was sold.
    await paper('入库', 50, { order: no })
    if (how.includes('by hand')) await paper('出库', 50, areThese)
    if (how.includes('carried'))
      await post('/wms/move/send', { sku, fromWh: 'WH-02', toWh: bad, toLoc: '', qty: 50, note: '' })
    // In all four cases 60 good ones are there, under the line of 100, whether the other 50 lie
    // beside them, have left or are on their way.
    expect((await get('/inv/alerts')).low_stock).toMatchObject([{ qty: 60 }])
    // The batch expires by a change of its date, as the goods had to be sold while it was still
    // good.
    await inside(
      ({ sql }) =>
        sql`update batches set exp_date = ${dayText(-1)} where company = ${company} and batch_no = '上月'`,
    )
    if (how.includes('with')) {
      const { id } = (await get('/lot/list')).find((lot: { no: string }) => lot.no === '上月')
      await post('/lot/dispose', { id, way: '报废' })
    }
    // Where they stay, the 50 are both kept and expired, but are taken off once: 110 less 50 is
    // 60, not 10.
    expect(await inside((change) => usableRowsOf(change, sku))).toMatchObject([{ qty: 0 }, { qty: 60 }])
    // The list gives `usable` only where it differs from what lies there: 60 of 110 if they stay.
    // In the other cases the row has 60, all good.
    expect((await get('/lists?stock=')).stock.rows.at(-1)[1].usable).toBe(how === 'stay' ? 60 : undefined)
  },
)

// Of the 100 that are left, the 30 that failed still lie there with 'other', and have gone with
// the issue of 50 with 'same'.
test.each([
  ['other', 7903, { qty: 70, spoilt: 30 }],
  ['same', 7904, { qty: 100, spoilt: 0 }],
] as const)(
  'what fails late is kept, unless the inspector says that it has left: %s',
  async (answer, company, usable) => {
    const { inside, post, get, dispatch, pick } = await openPlant(app, company)
    async function make(qty: number) {
      const no = await dispatch('货架', qty)
      await pick(no)
      await post('/prod/wo/report', { no, qty })
      return post('/prod/wo/receive', { no, qty, wh: 'WH-02', loc: '', quality: '合格' })
    }
    const { sku } = await make(50)
    await make(100)
    await post('/wms/doc/book', { kind: '出库', sku, wh: 'WH-02', qty: 50, loc: '', rel: '', by: '' })
    const { id, qc_no } = (await get('/qc/insp/list')).list.at(-1)
    // The inspection is taken back and entered again once 50 have left. Its 20 good and 30 bad
    // make up the first lot of 50.
    await post('/qc/insp/undo', { id })
    await post('/qc/insp/submit', {
      id,
      ok_qty: '20',
      ng_qty: '30',
      defect_type: '',
      note: '',
      twins: { [`failed ${qc_no}`]: answer },
    })
    expect(await inside((change) => usableRowsOf(change, sku))).toMatchObject([usable])
  },
)
