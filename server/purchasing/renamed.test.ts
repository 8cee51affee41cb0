/** Purchases that go on while every material and supplier is renamed, and two of each share a name in the end. */
import { beforeAll, expect, test } from 'vitest'
import { dayText } from '../../api/times'
import type { ListChanges } from '../../api/lists'
import { findCaller } from '../base/caller'
import { SUPPLIERS } from './suppliers'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { material, newSupplier } from '../testing/materials'
import { goodsToCome } from './goods-to-come'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const PICTURE = 'data:image/png;base64,AAAA'
/**
 * Returns the whole reply, also a refused one, so that tests can read its `msg`. Steps that have
 * to succeed go through `post`, which checks `ok` and hands on the data only.
 */
const send = (path: string, body: object): Promise<any> => app.call(`POST ${path}`, { token, body })
const get = async (path: string): Promise<any> => (await app.call(`GET ${path}`, { token })).data

async function post(path: string, body: object) {
  const reply = await send(path, body)
  expect(reply, `${path}: ${reply.msg}`).toMatchObject({ ok: true })
  return reply.data
}

async function rowsOf(list: string) {
  const { rows } = (await get(`/lists?${list}=`))[list] as ListChanges<any>
  // Rows come as pairs of a key and a row. A pair without a row is dropped by the flattening.
  return rows.flatMap(([, row]) => row ?? [])
}

/** A material, a supplier of each list, and both books' orders between them. */
async function trade(name: string, price: number) {
  const { sku } = await post('/mat/save', material({ name, unit: '张', price, min: 1 }))
  const { id: vid } = await post(
    '/pur/vendor/save',
    newSupplier({ name: `${name}厂`, cat: '纸张', mats: [sku] }),
  )
  const head = { contact: '', tel: '', addr: '', tag: '' }
  const { id: supId } = await post('/archive/add', { ...head, kind: 'supplier', name: `${name}行` })
  await post('/mat/edit', { sku, was: {}, now: { vid } })
  await post('/pur/quotation/save', { vid, sku, price, taxRate: 13, valid: '' })

  const items = [{ sku, qty: 100, price }]
  const { id: oid } = await post('/pur/order/save', { supplier_id: vid, expect_date: '', wh: 'WH-01', items })
  // Saving an order answers with the order's id, but goods arrive for a line, so the line's `iid`
  // is looked up in the list.
  const { iid } = (await rowsOf('purchases')).find((line) => line.oid === oid)
  // Ten pieces arrive and six are good. The other four go onto the return paper `returnNo`, which
  // a later test closes by keeping them.
  const arrival = { iid, seen: { got: 0 }, total: 10, good: 6, why: '规格不符', wh: 'WH-01', loc: '' }
  const { returnNo } = await post('/pur/receipt/create', arrival)

  // This order names its material by name alone, which works only while the name is unique, so it
  // has to be made before the renaming.
  const po: string = (await post('/pur/po/save', await hubOrder(supId, name, price))).no
  await post('/pur/po/receive', receipt(po, 0, 'WH-01'))
  // The price ends the invoice number, which keeps the numbers of the two trades apart.
  const invoice = { type: '电子发票', code: '', no: `1000000${price}`, date: dayText(), img: [PICTURE] }
  // The value of the 30 pieces just received: 150 for the first trade and 210 for the second. The
  // prepayment below is ten times the price, 50 and 70, and the offset test relies on these
  // amounts.
  const amt = 30 * price
  const plan = { planDate: '', budgetItem: '', memo: '', invoice: { ...invoice, amt } }
  const { no: payment } = await post('/pur/pay/request', { po, amt, ...plan })
  const paid = { date: '', way: '银行转账', budgetItem: '', serial: '', memo: '', proof: [PICTURE] }
  await post('/pur/prepay/save', { ...paid, supId, po: '', amt: 10 * price })
  return { name, sku, vid, supId, returnNo, po, payment }
}

async function hubOrder(supId: string, name: string, price: number) {
  const contract = { unit: '张', contractNo: '', payTerm: '', terms: '', expectDate: dayText() }
  return { ...contract, supId, name, qty: 100, price }
}

/**
 * `receipts` is how many deliveries of the order the sender has already seen: 0 for the first, 1
 * for the next. Each delivery brings 30 good pieces.
 */
function receipt(po: string, receipts: number, whId: string) {
  const signed = { name: '王', img: PICTURE }
  const signs = { delivery: signed, receiver: signed, reviewer: signed }
  const photos = { delivery: [PICTURE], receipt: [PICTURE] }
  return { po, seen: { receipts }, date: '', whId, bin: 'A-02', counts: [{ ok: 30, bad: 0 }], photos, signs }
}

/** All that may not change with a name. */
async function figures() {
  // Drops the columns that a renaming is allowed to change, so that whatever is left can be
  // compared as a whole.
  const without = <Row extends object>(rows: Row[], ...names: string[]) =>
    rows.map((row) => Object.fromEntries(Object.entries(row).filter(([name]) => !names.includes(name))))
  // `goodsToCome` is called directly and not through an endpoint, so it needs a session made from
  // the token.
  const session = (await findCaller(app.database.sql, `Bearer ${token}`))!
  return {
    accounts: without(await get('/pur/accounts'), 'sup'),
    ledger: without((await get('/stock/list')).list, 'name'),
    summary: (await get('/stock/summary')).value,
    vendors: without(await rowsOf('vendors'), 'name', 'rev'),
    suppliersOfMaterials: (await rowsOf('materials')).map(({ sku, vid }) => [sku, vid]),
    delivered: await Promise.all(
      [one, two].map(async ({ vid }) => (await get(`/wms/docs?vid=${vid}`)).list.map(({ no }: any) => no)),
    ),
    coming: [...(await goodsToCome({ sql: app.database.sql, session }))],
  }
}

/**
 * Filled once before the tests and shared by them, and the stock they leave behind adds up. The
 * first test expects 36 pieces of the second material, the next one raises them to 40, so their
 * order matters.
 */
let one: Awaited<ReturnType<typeof trade>>
let two: typeof one

beforeAll(async () => {
  ;[one, two] = [await trade('白卡', 5), await trade('灰卡', 7)]
  const before = await figures()
  for (const { name, sku, vid, supId } of [one, two]) {
    await post('/mat/edit', { sku, was: { name }, now: { name: '新卡' } })
    await post('/pur/vendor/edit', { id: vid, was: { name: `${name}厂` }, now: { name: '新厂' } })
    // These suppliers are renamed straight in their list, without an endpoint.
    await app.database.change(async ({ sql }) => {
      const change = { sql, session: { company: OTHER_COMPANY } }
      await SUPPLIERS.put(change, { ...(await SUPPLIERS.get(change, supId))!, name: '新行' })
    })
  }
  // Equal figures would prove little if no name had changed, so the lines after this one check
  // that the new names really arrived.
  expect(await figures()).toEqual(before)
  expect((await get('/stock/list')).list.map(({ name }: any) => name)).toEqual(['新卡', '新卡'])
  expect((await get('/pur/accounts')).map(({ sup }: any) => sup)).toEqual(['新行', '新行'])
})

const held = async ({ sku }: typeof one) =>
  (await rowsOf('stock')).filter((row) => row.sku === sku).map(({ wh, qty, name }) => [wh, qty, name])

test('a delivery reaches its material, also in another warehouse', async () => {
  // The first material had 6 + 30 = 36 pieces in WH-01. The new 30 must open a row of their own in
  // WH-05 and leave its namesake at 36.
  await post('/pur/po/receive', receipt(one.po, 1, 'WH-05'))
  expect(await held(one)).toEqual([
    ['WH-01', 36, '新卡'],
    ['WH-05', 30, '新卡'],
  ])
  expect(await held(two)).toEqual([['WH-01', 36, '新卡']])
})

test('what is kept of a rejected delivery reaches its material', async () => {
  await post('/pur/return/close', { no: two.returnNo, way: '让步接收' })
  // The four rejected pieces are accepted after all: 36 + 4 = 40.
  expect(await held(two)).toEqual([['WH-01', 40, '新卡']])
})

test("a prepayment settles its own supplier's payments, and no namesake's", async () => {
  const offset = (amt: number) => ({ no: one.payment, offset: 0, amt })
  // The first supplier has prepaid 50, so 51 is refused even though both namesakes together have
  // 120. Afterwards the second one's 70 must be untouched.
  expect((await send('/pur/pay/offset', offset(51))).msg).toBe('冲抵金额超过预付款余额 ¥50')
  await post('/pur/pay/offset', offset(50))
  expect((await get(`/pur/statement?supId=${two.supId}`)).account.preBal).toBe(70)
})

test('a typed name that two materials have is asked about, and a chosen one is taken', async () => {
  // The order carries only the shared name and is refused. Adding a `sku` settles which material
  // is meant, and the last step shows that the unit is still checked against the one its stock is
  // kept in.
  const order = await hubOrder(one.supId, '新卡', 9)
  expect((await send('/pur/po/save', order)).msg).toBe('有 2 种物料叫「新卡」，请从列表中选择')
  const { no } = await post('/pur/po/save', { ...order, sku: two.sku })
  expect((await get(`/pur/po/detail?no=${no}`)).order.items).toMatchObject([{ sku: two.sku }])
  expect((await send('/pur/po/save', { ...order, sku: two.sku, unit: '箱' })).msg).toBe(
    '「新卡」的库存按「张」计量，无法按「箱」登记\n每箱有多张的，单位写明数量就能换算，如「箱(24张)」',
  )
})
