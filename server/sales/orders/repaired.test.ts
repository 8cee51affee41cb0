import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'

const app = await shareTestApp()

test.each([
  ['goes on', 7981, 60],
  ['has ended', 7982, 100],
])(
  'what was repaired goes back to its customer without a bill, where the order %s',
  async (_, company, first) => {
    const { post, get } = await openCompany(app, company)
    const { sku } = await post('/mat/save', material({ name: '水泵', unit: '台' }))
    const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }
    const { id: party } = await post('/bizdata/customer/save', { ...untyped, n: '泵站', credit: 0 })
    const paper = (kind: string, qty: number, order = '') =>
      post('/wms/doc/book', { kind, sku, wh: 'WH-02', qty, loc: '', rel: '', by: '', order })
    await paper('入库', 200)
    const items = [{ product_code: sku, product_name: '水泵', unit: '台', qty: 100, price: 10 }]
    const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
    const { id: order_id, order_no } = await post('/so/save', { ...head, items })
    const goods = {
      sku,
      whId: 'WH-02',
      loc: '',
      qtyN: first,
      qty: `${first} 台`,
      amount: 0,
      carrier: '',
      st: '已发货',
    }
    const { no } = await post('/sales/shipment/save', { party, order: order_no, ...goods })
    await post('/so/deliver', { order_id, goods: [] })
    const bills = async () => (await get('/ar/list')).sum.amt
    const wanted = async () =>
      (await get(`/wms/wanted?sku=${sku}`)).filter(({ way }: { way: string }) => way === '返修')
    const line = async () => (await get(`/so/detail?id=${order_id}`)).items[0]
    const before = [await line(), await bills()]

    await paper('入库', 20, no)
    expect(await wanted()).toMatchObject([{ no, whose: '泵站', qty: 20 }])
    const [{ id }] = (await get('/qc/insp/list')).list
    await post('/qc/insp/submit', { id, ok_qty: '20', ng_qty: '0', defect_type: '', note: '' })
    await expect(paper('出库', 21, no)).rejects.toThrow('退回的只有 20 台')
    await paper('出库', 15, no)
    expect(await wanted()).toMatchObject([{ qty: 5 }])
    await paper('出库', 5, no)
    expect([await wanted(), [await line(), await bills()]]).toEqual([[], before])
  },
)
