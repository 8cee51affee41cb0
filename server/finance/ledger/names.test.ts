/** A firm is the same one by each name that its papers bear. */
import { afterAll, expect, test, vi } from 'vitest'
import { thisMonth } from '../../../api/times'
import { shareTestApp } from '../../testing/app'
import { on, openBooks } from '../../testing/hand-kept'
import { material } from '../../testing/materials'
import { sellersOfInvoices } from '../../warehouse/upgrades'

const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

let company = 8950
/** The old books name the firm as `who`, who owes ¥500, or is owed as much. */
async function opened(code: '1122' | '2202', who: string) {
  const books = await openBooks(app, ++company)
  const sides = code === '1122' ? ['500\t0', '0\t500'] : ['0\t500', '500\t0']
  const text = `${code}\t${who}\t${sides[0]}\n1002\t银行存款\t${sides[1]}`
  await books.post('/fin/opening/import', { text, replace: true })
  on(`${books.months[1]}-05`)
  const owed = async () => {
    const { parts } = await books.get(`/fin/ledger?period=${thisMonth()}&code=${code}`)
    return Object.fromEntries(parts.flatMap(({ name, end }: any) => (end ? [[name, end]] : [])))
  }
  return { ...books, owed }
}

test.each(['老王五金', '永康市老王五金制品厂', '永康市鸿达经营部'])(
  'the supplier 老王五金 is paid once, where old books, invoices and vouchers say %s',
  async (who) => {
    const { supplier, post, get, buy, voucher, invoice, owed, inside } = await opened('2202', who)
    const { sku } = await post('/mat/save', material({ name: '铰链', price: 9 }))
    const vid = await supplier('老王五金')
    await buy(vid, sku, 100, 9)
    // Nobody has told yet who that is. The first invoice does, also for what was paid before it.
    await voucher('2202', '1002', 1400, `付${who}货款`)
    const doc = (await get('/wms/docs')).list[0].id
    expect(await invoice('20000001', who, 796.46, 103.54, () => `goods ${doc}`)).toMatchObject({ pays: 0 })
    expect(await owed()).toEqual({})
    // Older versions have kept that name in the register alone.
    await inside(({ sql }) => sql`update stock_invoiced set seller = '' where company = ${company}`)
    await app.database.change((change) => sellersOfInvoices({ ...change, session: { company } }))

    await buy(vid, sku, 200, 9)
    expect(await owed()).toEqual({ 老王五金: 1800 })
    await voucher('2202', '1002', 1800, `付${who}上月货款`)
    expect(await invoice('20000002', who, 1592.92, 207.08)).toMatchObject({ created: 1, pays: 0 })
    expect([await owed(), await get('/pur/receipt/owed')]).toEqual([{}, 0])
  },
)

test.each(['永兴家具', '浙江永兴家具有限公司', '金华顺达商行'])(
  'the customer 永兴家具 owes what is left, where old books, invoices and vouchers say %s',
  async (who) => {
    const { customer, post, get, voucher, owed } = await opened('1122', who)
    const party = await customer('永兴家具')
    await post('/sales/invoice/save', { party, order: '', amt: 100, taxRate: 13, title: who })
    expect(await post('/fin/opening/bill')).toEqual({ billed: 1 })
    expect((await get('/crm/customer/list')).list).toMatchObject([{ name: '永兴家具', ar_balance: 500 }])
    await voucher('1002', '1122', 200, `收${who}货款`)
    expect(await owed()).toEqual({ 永兴家具: 300 })
  },
)
