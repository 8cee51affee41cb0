/*
 * Builds request bodies that purchasing endpoints can be called with. Most builders first post,
 * through the given `call`, whatever the body has to refer to: a supplier, a material or an order.
 * They then return the body without posting it to the endpoint that it is for. They build on each
 * other, so one body can take several requests in a row: a refund needs a prepayment, which needs
 * an order, which needs a supplier. The one state they share is a counter that keeps the names of
 * materials apart.
 */
import { dayText } from '../../api/times'
import type { AccessSamples, Call } from '../testing/access'
import { material, newSupplier } from '../testing/materials'

const PICTURE = 'data:image/png;base64,AAAA'
const supplier = async (call: Call) => {
  const texts = { name: '众人纸业', contact: '', tel: '', addr: '', tag: '' }
  return (await call('POST /archive/add', { kind: 'supplier', ...texts })).data.id
}

async function hubOrder(call: Call) {
  const texts = { unit: '个', contractNo: '', payTerm: '', terms: '' }
  return { supId: await supplier(call), name: '灰板', qty: 100, price: 2, expectDate: dayText(), ...texts }
}
const raised = async (call: Call) =>
  (await call('POST /pur/po/save', { ...(await hubOrder(call)), seen: { orders: 1e6 } })).data.no as string

/**
 * Counts across all samples, so that each material gets a name of its own: 铜版纸1, then 铜版纸2.
 */
let made = 0
async function purchase(call: Call) {
  const { sku } = (await call('POST /mat/save', material({ name: `铜版纸${++made}` }))).data
  return { supplier_id: '', expect_date: '', wh: 'WH-01', items: [{ sku, qty: 100, price: 2 }] }
}

async function prepayment(call: Call) {
  // `raised` answers just the order's number, so the supplier's id is read back from the order.
  // The prepayment itself leaves `po` empty.
  const { order } = (await call(`GET /pur/po/detail?no=${await raised(call)}`)).data
  const paid = { date: '', way: '银行转账', budgetItem: '', serial: '', memo: '', proof: [PICTURE] }
  return { supId: order.supId, po: '', amt: 55, ...paid }
}

export const samples: AccessSamples = {
  open: ['POST /market'],
  edits: {
    async 'POST /pur/order/price'(call) {
      const { id } = (await call('POST /pur/order/save', { ...(await purchase(call)), seen: { newest: 0 } }))
        .data
      // Saving answers the order's id, but a price belongs to a line. The order has one item, so
      // its line is the first row.
      return { iid: (await call(`GET /lists/window?list=purchases&of=${id}`)).data.rows[0].iid }
    },
    async 'POST /pur/vendor/edit'(call) {
      return { id: (await call('POST /pur/vendor/save', newSupplier({ name: '远山纸业' }))).data.id }
    },
  },
  adding: {
    'POST /pur/order/save': purchase,
    async 'POST /pur/receipt/create'(call) {
      const { id } = (await call('POST /pur/order/save', { ...(await purchase(call)), seen: { newest: 0 } }))
        .data
      const { rows } = (await call(`GET /lists/window?list=purchases&of=${id}`)).data
      return { iid: rows[0].iid, total: 1, good: 1, why: '—', wh: 'WH-01', loc: '' }
    },
    'POST /pur/po/save': hubOrder,
    async 'POST /pur/po/ship'(call) {
      const texts = { date: '', eta: '', carrier: '', tracking: '' }
      // One quantity for the order's one line, and well below the 100 ordered.
      return { po: await raised(call), ...texts, quantities: [1] }
    },
    async 'POST /pur/po/receive'(call) {
      const signed = { name: '王', img: PICTURE }
      const signs = { delivery: signed, receiver: signed, reviewer: signed }
      const photos = { delivery: [PICTURE], receipt: [PICTURE] }
      const place = { date: '', whId: 'WH-01', bin: 'A-02' }
      return { po: await raised(call), ...place, counts: [{ ok: 1, bad: 0 }], photos, signs }
    },
    'POST /pur/prepay/save': prepayment,
    async 'POST /pur/prepay/refund'(call) {
      const paid = { ...(await prepayment(call)), seen: { prepayments: 0 } }
      // 1 of the 55 that were just prepaid, so the refund stays within its prepayment.
      return { no: (await call('POST /pur/prepay/save', paid)).data.no, amt: 1, way: '现金' }
    },
    // Each invoice pays once, and a payment order is settled once.
    'POST /pur/pay/request': false,
    'POST /pur/pay/offset': false,
    'POST /pur/pay/confirm': false,
  },
}
