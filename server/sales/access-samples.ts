/*
 * Prepares, for requests that edit or add something, the data needed to send them, by first
 * calling the app for whatever they refer to. Entries under `edits` answer the id of a record they
 * have just made, in several cases with two text fields of it; entries under `adding` answer a
 * body that is ready to send. The helpers build on one another: a saved customer gives a party
 * code, which payments and products then need. Nothing is kept here between calls, so each sample
 * makes its own records.
 */
import type { AccessSamples, Call } from '../testing/access'
import { OTHER_COMPANY } from '../testing/app'
import { bookStock } from '../warehouse/stock/stock'

const customer = async (call: Call) =>
  (await call('POST /crm/customer/save', { name: '远帆贸易' })).data as { id: number }
/**
 * Saves a new customer on each call and pads its number to three digits: 7 gives C-007, while 1234
 * stays whole as C-1234.
 */
const partyOf = async (call: Call) => `C-${String((await customer(call)).id).padStart(3, '0')}`

const payment = async (call: Call) => {
  return { party: await partyOf(call), amount: 10, way: '现金', at: '', note: '', confirmed: true }
}

async function product(call: Call) {
  const fields = { name: '礼盒', spec: '', unit: '', price: 3, moq: '' }
  const { data } = await call('POST /archive/product/save', { party: await partyOf(call), ...fields })
  return { ...data, fields: ['name', 'spec'] as [string, string] }
}

/** An order of a product, and its work order. */
async function work(call: Call, product_code: string) {
  const line = { product_code, product_name: '礼盒', unit: '件', qty: 100, price: 3 }
  const order = { customer_id: 0, customer_name: '散客', order_date: '', deliver_date: '', items: [line] }
  // The order must be saved before it can become a work order, and the work order's id is only
  // read afterwards, from the order's detail.
  const { id: order_id } = (await call('POST /so/save', order)).data
  await call('POST /so/to-wo', { order_id })
  const { wos } = (await call(`GET /so/detail?id=${order_id}`)).data
  return { order_id, wo_id: wos[0].id }
}

export const samples: AccessSamples = {
  edits: {
    'POST /crm/customer/save': customer,
    'POST /archive/save': async (call) => ({ id: await partyOf(call), fields: ['contact', 'addr'] }),
    'POST /archive/product/save': product,
    'POST /crm/product/save': product,
    async 'POST /contract/save'(call) {
      const party = await partyOf(call)
      const [from, to] = ['2026-01-01', '2026-12-31']
      const terms = { party, no: 'X-1', name: '供货合同', amount: 100, from, to, sign: '', term: '' }
      await call('POST /contract/add', terms)
      // The id comes from reading the contract back by party and number, the same two values it
      // was added with.
      const { data } = await call(`GET /contract/detail?party=${party}&no=X-1`)
      return { id: data.contract.id }
    },
    async 'POST /crm/opp/save'(call) {
      const fields = { title: '画册', customer_id: 0, amount: 1, stage: 'need', expect_date: '', remark: '' }
      return { ...(await call('POST /crm/opp/save', fields)).data, fields: ['title', 'remark'] }
    },
    async 'POST /ar/save'(call) {
      const texts = { order_no: '', invoice_no: '', bill_date: '', due_date: '' }
      const { data } = await call('POST /ar/save', { customer: '旧客户', amount: 10, received: 0, ...texts })
      return { ...data, fields: ['order_no', 'invoice_no'] }
    },
  },
  adding: {
    async 'POST /wo/finish'(call) {
      return { wo_id: (await work(call, 'G-9')).wo_id, good_qty: 1, bad_qty: 0 }
    },
    async 'POST /so/deliver'(call) {
      const { order_id, wo_id } = await work(call, 'G-8')
      // Finishing 9 goods first gives the order something to deliver; the sample then delivers 1.
      await call('POST /wo/finish', { wo_id, good_qty: 9, bad_qty: 0 })
      return { order_id, goods: [1] }
    },
    async 'POST /so/save'(call) {
      const item = { product_code: '', product_name: '画册', unit: '本', qty: 10, price: 2 }
      const texts = { customer_name: '', order_date: '', deliver_date: '' }
      return { customer_id: (await customer(call)).id, ...texts, items: [item] }
    },
    async 'POST /sales/shipment/save'(call, database) {
      const fresh = { name: '画册', unit: '本', cat: '成品', min: 0 }
      const goods = { sku: 'G-SHIPPED', wh: 'WH-02', qty: 100, fresh }
      // Books 100 pieces as opening stock straight in the database, under the other company's
      // session, so that the shipment of 1 below has goods to draw on.
      await database.change(({ sql }) =>
        bookStock({ sql, session: { company: OTHER_COMPANY, user: 1, name: '' } }, [goods], {
          as: 'opening',
          rel: '',
        }),
      )
      const shipped = { sku: goods.sku, whId: 'WH-02', loc: '', qtyN: 1, qty: '1 本', amount: 2 }
      return { party: await partyOf(call), order: '', ...shipped, carrier: '', st: '待发货' }
    },
    'POST /sales/invoice/save': async (call) => {
      return { party: await partyOf(call), order: '', amt: 10, taxRate: 13, title: '' }
    },
    'POST /sales/payment/save': payment,
    'POST /sales/payment/refund': async (call) => {
      // A refund needs the number of a saved payment, so 10 is paid first and 1 of it is asked
      // back.
      const paid = { ...(await payment(call)), seen: { back: 0 } }
      return { no: (await call('POST /sales/payment/save', paid)).data.no, amount: 1, way: '现金' }
    },
    async 'POST /ar/receive'(call) {
      const texts = { order_no: '', invoice_no: '', bill_date: '', due_date: '' }
      // With 2 of 10 already received, 8 are open, so receiving 1 more fits.
      const { data } = await call('POST /ar/save', { customer: '旧客户', amount: 10, received: 2, ...texts })
      return { id: data.id, amount: 1 }
    },
  },
}
