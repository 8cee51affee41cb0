/**
 * A month of a new company, in which each recommended role is held by one person. Work passes from one to the next, and
 * each step names who hears of it.
 */
import { expect } from 'vitest'
import { dayText } from '../../api/times'
import { FAN } from './devices'
import { OWNER } from './factory'
import { material, newStore, newSupplier } from './materials'

/**
 * What a caller has to provide for the chapters to run. They name people by role and requests by
 * method and path, and leave it to `step` to compare who heard.
 */
interface Scene {
  /** Takes a step that is taken so many times a month. `hears` is each person with the group of to-dos, or the notice. */
  step(times: number, who: string, key: string, body: object, hears: string[]): Promise<any>
  /** Sends what nobody needs to hear of. */
  by(who: string, key: string, body?: object): Promise<any>
  idOf(who: string): number
  /** The oldest goods of a warehouse. */
  stocked(wh: string): Promise<{ sku: string; qty: number; loc: string }>
}

/**
 * For the fields that a request must carry although nobody has filled them in.
 */
export const blank = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '']))
/**
 * Stands in for every photo, signature and proof of payment in the chapters.
 */
export const PHOTO = 'data:image/jpeg;base64,/9j/4AAQ'

/**
 * The party's id loses its first two characters to become the customer's number. By default this
 * is 100 pieces at 10, due in nine days.
 */
export const orderOf = (party: string, qty = 100) => ({
  customer_id: Number(party.slice(2)),
  customer_name: '',
  order_date: '',
  deliver_date: dayText(9),
  items: [{ product_code: 'G1', product_name: '支架', unit: '件', qty, price: 10 }],
})

/** The month's chapters, in their order. */
export function handOvers({ step, by, idOf, stocked }: Scene): Record<string, () => Promise<void>> {
  // The first chapter sets this and later ones pick, buy and count the material by it. The
  // chapters therefore have to run in their order, on the same company.
  let steel = ''
  return {
    'the company sets itself up': async () => {
      const { sku } = await by(OWNER, 'POST /mat/save', material({ name: '钢板', unit: '张', price: 2 }))
      const stockIn = { kind: '入库', sku, wh: 'WH-01', qty: 1000, loc: 'A-01', rel: '', by: '' }
      await by(OWNER, 'POST /wms/doc/book', stockIn)
      // One sheet goes into each piece and nothing is lost, so an order for 100 pieces needs 100
      // of the 1000 sheets booked above.
      const bill = { product_code: 'G1', product_name: '支架', sku, mat_name: '', qty: 1, loss_pct: 0 }
      await by(OWNER, 'POST /cost/bom/save', bill)
      await by(OWNER, 'POST /wms/warehouse/save', newStore('二号成品仓', '成品'))
      await by(OWNER, 'POST /bizdata/device/save', FAN)
      steel = sku
    },

    'an order goes from the salesperson to the bill': async () => {
      const customer = { ...blank('contact', 'tel', 'addr', 'tag'), kind: 'customer', name: '远帆机械' }
      const { id: party } = await step(5, '业务员', 'POST /archive/add', customer, [])
      const { id: order_id, order_no } = await step(20, '业务员', 'POST /so/save', orderOf(party), [
        '业务员：待安排生产',
      ])
      await step(20, '业务员', 'POST /so/to-wo', { order_id }, ['车间主任：生产工单', '生产计划员：生产工单'])
      // The first in the list is taken for the work order just made.
      const [{ id: wo_id }] = (await by('车间主任', 'GET /wo/list')).list
      await step(20, '车间主任', 'POST /wo/issue', { wo_id }, ['仓管员 📤 有货出库'])
      // The 100 pieces are finished in two parts. The first 60 already give the salesperson
      // something to deliver; the other 40 complete the order, which brings the notice that its
      // goods are in.
      await step(20, '车间主任', 'POST /wo/finish', { wo_id, good_qty: 60, bad_qty: 0 }, [
        '质检员：待质检',
        '业务员：待发货结算',
        '仓管员 📥 有货入库',
      ])
      await step(5, '车间主任', 'POST /wo/finish', { wo_id, good_qty: 40, bad_qty: 0 }, [
        '质检员：待质检',
        '仓管员 📥 有货入库',
        '业务员 📦 订单的货已入库',
      ])
      const found = { defect_type: '', note: '' }
      // The list has the newest inspection first, so `late` is the one of the 40 pieces and
      // `early` the one of the 60.
      const [late, early] = (await by('质检员', 'GET /qc/insp/list')).list
      await step(
        20,
        '质检员',
        'POST /qc/insp/submit',
        { ...found, id: early.id, ok_qty: '60', ng_qty: '' },
        [],
      )
      // All 60 of the first part passed and nobody heard of it. Here 30 pass and 10 fail, and the
      // rejection reaches everyone who has to act on it.
      await step(2, '质检员', 'POST /qc/insp/submit', { ...found, id: late.id, ok_qty: '30', ng_qty: '10' }, [
        '仓管员 ⛔ 成品检验不合格',
        '业务员 ⛔ 成品检验不合格',
        '车间主任 ⛔ 成品检验不合格',
        '生产计划员 ⛔ 成品检验不合格',
      ])
      // The rejected ones stay, and others are to be made for them.
      await step(20, '业务员', 'POST /so/deliver', { order_id }, [
        '业务员：待安排生产',
        '仓管员 📤 有货出库',
        '财务总监 💰 新增应收账款',
        '会计 💰 新增应收账款',
        '出纳 💰 新增应收账款',
      ])
      // An invoice may cover a part: this one is for 100, while the goods delivered come to more.
      const invoice = { party, order: order_no, amt: 100, taxRate: 13, title: '' }
      const { id } = await step(10, '业务员', 'POST /sales/invoice/save', invoice, [
        '财务总监：待开票',
        '会计：待开票',
        '出纳：待开票',
        '财务总监 🧾 开票待处理',
        '会计 🧾 开票待处理',
        '出纳 🧾 开票待处理',
      ])
      await step(10, '会计', 'POST /sales/invoice/issue', { id }, ['业务员 🧾 发票已开具'])
      const [bill] = (await by('出纳', 'GET /ar/list')).list
      // 60 and 30 pieces passed, and 90 at 10 each make the 900 that is received.
      await step(20, '出纳', 'POST /ar/receive', { id: bill.id, amount: '900' }, [])
      // The accountant's notice of the new receivable has to be read by now, although it was the
      // cashier who took the money.
      const { list }: { list: { title: string; is_read: boolean }[] } = await by('会计', 'GET /notice/list')
      expect(list.find(({ title }) => title === '💰 新增应收账款')?.is_read).toBe(true)
      // A receivable entered by hand, billed 40 days ago and due 10 days ago, so it is overdue
      // from the moment it is saved.
      const owed = { id: 0, customer: '远帆机械', amount: '500', received: '', order_no: '', invoice_no: '' }
      await step(1, '会计', 'POST /ar/save', { ...owed, bill_date: dayText(-40), due_date: dayText(-10) }, [
        '财务总监：应收逾期',
        '会计：应收逾期',
        '出纳：应收逾期',
        '业务员：应收逾期',
      ])
      // The request carries the old team beside the new one. The buyer, who takes over, hears of
      // it; the salesperson, who hands over, doesn't.
      await step(
        1,
        '会计',
        'POST /archive/assign',
        {
          id: party,
          was: { team: { owner: idOf('业务员'), collabs: [] } },
          now: { team: { owner: idOf('采购员'), collabs: [] } },
        },
        ['采购员 👤 新的客户由你负责'],
      )
    },

    'goods that leave by the sales desk wait for who bills them': async () => {
      // Chapters share nothing but `steel`, so each one looks up the customer again.
      const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
      // A step with 0 times is still taken and its hearers are still named. It only adds nothing
      // to the month's count.
      const { id: order_id, order_no } = await step(0, '业务员', 'POST /so/save', orderOf(party, 10), [
        '业务员：待安排生产',
      ])
      await step(0, '业务员', 'POST /so/to-wo', { order_id }, ['车间主任：生产工单', '生产计划员：生产工单'])
      const [{ id: wo_id }] = (await by('车间主任', 'GET /wo/list')).list
      // Sent with `by`, so the storekeeper's notice of goods going out isn't named here. It turns
      // up among those of the next step, which is why that list is longer than in the first
      // chapter.
      await by('车间主任', 'POST /wo/issue', { wo_id })
      await step(0, '车间主任', 'POST /wo/finish', { wo_id, good_qty: 10, bad_qty: 0 }, [
        '质检员：待质检',
        '业务员：待发货结算',
        '仓管员 📤 有货出库',
        '仓管员 📥 有货入库',
        '业务员 📦 订单的货已入库',
      ])
      // The shipment has to name goods that really lie in the store, so their number and place are
      // read from the stock.
      const goods = await stocked('WH-02')
      const shipment = {
        party,
        order: order_no,
        sku: goods.sku,
        qtyN: 10,
        qty: '10 件',
        amount: 100,
        whId: 'WH-02',
        loc: goods.loc,
        carrier: '',
        st: '已发货',
      }
      // The buyer ships the goods, but the bill is the salesperson's to make. The reply says so in
      // `billers`.
      const sent = await step(5, '采购员', 'POST /sales/shipment/save', shipment, ['仓管员 📤 有货出库'])
      expect(sent.billers).toEqual(['业务员'])
      // The goods have left with the shipment, so delivering now brings the receivable alone and
      // no second notice for the storekeeper.
      await step(0, '业务员', 'POST /so/deliver', { order_id }, [
        '财务总监 💰 新增应收账款',
        '会计 💰 新增应收账款',
        '出纳 💰 新增应收账款',
      ])
      const told: { title: string; is_read: boolean }[] = (await by('业务员', 'GET /notice/list')).list
      // The first chapter gave the salesperson a notice with the same title, so it is enough that
      // one of them is read.
      expect(told.filter(({ title }) => title === '📦 订单的货已入库').some(({ is_read }) => is_read)).toBe(
        true,
      )
    },

    'the workshop makes what was dispatched': async () => {
      const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
      const { order_no } = await step(0, '业务员', 'POST /so/save', orderOf(party, 50), [
        '业务员：待安排生产',
      ])
      const plan = { order: order_no, qty: 50, unit: '件', ...blank('machine', 'team', 'plan', 'due') }
      const { no } = await step(5, OWNER, 'POST /prod/wo/save', plan, [
        '车间主任：生产工单',
        '生产计划员：生产工单',
      ])
      // The owner is given both by role and by user id. The people who hear of the operation
      // follow from it.
      const operation = (name: string, owner: string) => ({
        no,
        name,
        machine: '',
        owner,
        ownerId: idOf(owner),
        qty: 50,
      })
      // The worker's to-do from this operation is named with the next step, since `by` checks no
      // hearers.
      await by('车间主任', 'POST /prod/op/add', operation('冲压', '操作工'))
      await step(5, '车间主任', 'POST /prod/op/add', operation('包装', '车间主任'), [
        '车间主任：待我报工',
        '操作工：待我报工',
      ])
      // Takes the 50 sheets that 50 pieces need, at one each.
      await step(5, '车间主任', 'POST /prod/wo/pick', { no, sku: steel, wh: 'WH-01', qty: 50, by: '' }, [
        '仓管员 📤 有货出库',
      ])
      const [first] = (await by('车间主任', `GET /prod/wo?no=${no}`)).ops
      // The workshop's head starts and reports an operation that belongs to the worker, so the
      // worker hears of both.
      await step(5, '车间主任', 'POST /prod/op/start', { no, id: first.id }, ['操作工 ⚙ 工序开工'])
      // With all 50 reported, the turn passes to the second operation. Its owner is the workshop's
      // head, who is told so even after making the report in person.
      await step(5, '车间主任', 'POST /prod/op/report', { no, id: first.id, qty: 50 }, [
        '车间主任 ▶ 轮到你的工序',
        '操作工 ✅ 工序完工',
      ])
      await step(5, '车间主任', 'POST /prod/wo/report', { no, qty: 50 }, [
        '车间主任：完工待入库',
        '生产计划员：完工待入库',
      ])
      await step(
        5,
        '车间主任',
        'POST /prod/wo/receive',
        { no, qty: 50, wh: 'WH-02', loc: '', quality: '合格' },
        ['质检员：待质检', '业务员：待发货结算', '业务员 📦 订单的货已入库', '仓管员 📥 成品已入库'],
      )
      const goods = await stocked('WH-02')
      const move = { sku: goods.sku, fromWh: 'WH-02', qty: 5, toWh: 'WH-04', toLoc: '', note: '' }
      // Goods on their way stay a to-do until the other store takes them in, which the next step
      // does by the transfer's number.
      const transfer = await step(4, '仓管员', 'POST /wms/move/send', move, [
        '仓管员：调拨待收货',
        '仓管员 🚛 调拨在途提醒',
      ])
      await step(4, '仓管员', 'POST /wms/move/receive', { no: transfer?.no }, [])
    },

    'what runs short is bought, checked and paid': async () => {
      const sku = steel
      const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
      // 5000 pieces need 5000 sheets and only 1000 were ever booked in, so a shortage is certain.
      const { id: order_id } = await step(0, '业务员', 'POST /so/save', orderOf(party, 5000), [
        '业务员：待安排生产',
      ])
      await step(4, '业务员', 'POST /so/to-wo', { order_id }, [
        '车间主任：生产工单',
        '生产计划员：生产工单',
        '采购员 🛒 订单缺料，请采购',
      ])
      // The material plan finds the same shortage by another way and tells the buyer with a notice
      // of its own.
      const items = [{ product_code: 'G1', qty: 5000, due_date: null }]
      await step(4, '生产计划员', 'POST /mrp/save', { title: '本周', items, include_safe: true }, [
        '采购员 🛒 物料计划有缺料，请采购',
      ])
      const vendor = newSupplier({ name: '宏达钢材', mats: ['钢板'] })
      const { id: vid } = await by('采购员', 'POST /pur/vendor/save', vendor)
      await step(
        4,
        '采购员',
        'POST /pur/quotation/save',
        { vid, sku, price: 2, taxRate: 13, valid: dayText(30) },
        ['主管理员 📄 新报价单'],
      )
      const purchase = (qty: number) => ({
        supplier_id: vid,
        expect_date: dayText(3),
        wh: 'WH-01',
        items: [{ sku, qty, price: 2 }],
      })
      // 100 sheets at 2 come to 200, and nobody has to approve that. The next order, 90,000 sheets
      // for 180,000, waits for the main administrator.
      await step(30, '采购员', 'POST /pur/order/save', purchase(100), [])
      const { id } = await step(2, '采购员', 'POST /pur/order/save', purchase(90_000), [
        '主管理员 📑 采购单待审批',
      ])
      const told: { title: string; is_read: boolean }[] = (await by('采购员', 'GET /notice/list')).list
      // Once the buyer has ordered the material, the notice that asked for it must be read.
      expect(told.find(({ title }) => title === '🛒 订单缺料，请采购')?.is_read).toBe(true)
      await step(2, OWNER, 'POST /pur/order/status', { id, status: 1 }, ['采购员 ✅ 采购单已审批'])
      // Both arrivals below are booked on this one line.
      const [{ iid }] = (await by('仓管员', 'GET /lists/window?list=purchases')).rows
      const arrival = { iid, why: '', wh: 'WH-01', loc: '' }
      await step(28, '仓管员', 'POST /pur/receipt/create', { ...arrival, total: 50, good: 50, why: '—' }, [
        '财务总监 📦 采购到货，请核对付款',
        '会计 📦 采购到货，请核对付款',
        '出纳 📦 采购到货，请核对付款',
      ])
      // 20 of these 50 are rejected. They become a return, which the storekeeper and the buyer
      // have to see to, and the share is high enough for a warning about quality.
      await step(2, '仓管员', 'POST /pur/receipt/create', { ...arrival, total: 50, good: 30, why: '受潮' }, [
        '仓管员：来料退货',
        '采购员：来料退货',
        '财务总监 📦 采购到货，请核对付款',
        '会计 📦 采购到货，请核对付款',
        '出纳 📦 采购到货，请核对付款',
        '主管理员 ⚠ 来料不合格率偏高',
        '质检员 ⚠ 来料不合格率偏高',
      ])
      const [{ no: back }] = (await by('仓管员', 'GET /lists/window?list=purchaseReturns')).rows
      await step(2, '采购员', 'POST /pur/return/close', { no: back, way: '退款' }, [])

      // A second way to buy, with a supplier from the archive and an order that goes through
      // signed acceptance, a request for payment and the payment itself.
      const supplier = { ...blank('contact', 'tel', 'addr', 'tag'), kind: 'supplier', name: '远山五金' }
      const { id: supId } = await by('采购员', 'POST /archive/add', supplier)
      const order = {
        supId,
        name: '螺丝',
        qty: 10,
        price: 20,
        expectDate: dayText(),
        unit: '个',
        ...blank('contractNo', 'payTerm', 'terms'),
      }
      const { no: po } = await step(10, '采购员', 'POST /pur/po/save', order, [])
      const signed = { name: '王强', img: PHOTO }
      // The counts have to add up to the 10 ordered. With 9 accepted at 20 each, 180 is owed, and
      // the invoice, the request and the payment below all use that sum.
      await step(
        10,
        '仓管员',
        'POST /pur/po/receive',
        {
          po,
          date: dayText(),
          whId: 'WH-01',
          bin: 'A-02',
          counts: [{ ok: 9, bad: 1 }],
          photos: { delivery: [PHOTO], receipt: [PHOTO] },
          signs: { delivery: signed, receiver: signed, reviewer: signed },
        },
        [
          '采购员：待申请付款',
          '财务总监：待申请付款',
          '会计：待申请付款',
          '出纳：待申请付款',
          '采购员 ↩ 验收有不合格',
          '财务总监 ↩ 验收有不合格',
          '会计 ↩ 验收有不合格',
          '出纳 ↩ 验收有不合格',
        ],
      )
      const invoice = { type: '电子发票', code: '', no: '10000001', date: dayText(), amt: 180, img: [PHOTO] }
      // `seen` carries the open sum that the buyer had in view when asking for the money.
      const { no: pay } = await step(
        10,
        '采购员',
        'POST /pur/pay/request',
        { po, seen: { open: 180 }, planDate: '', budgetItem: '', memo: '', invoice },
        ['财务总监：采购付款', '会计：采购付款', '出纳：采购付款'],
      )
      await step(
        10,
        '出纳',
        'POST /pur/pay/confirm',
        { no: pay, cash: 180, date: '', way: '银行转账', serial: '', proof: [PHOTO] },
        ['采购员 💳 供应商已付款'],
      )
    },

    'the workshop asks for what the stores have never had': async () => {
      // The details are a single line of text with the price left open and a total of 0: the
      // workshop says what it needs, and the buyer finds the price later.
      const vals = {
        采购类别: '辅料',
        采购明细: '切削液  2  ¥ ｜ 合计 ¥0.00',
        采购总金额: '0',
        采购事由: '换液',
      }
      // The buyer hears at once that the request has passed, since no approval is needed in
      // between.
      const { no } = await step(4, '车间主任', 'POST /approval/docs', { template: 'purchase', vals }, [
        '采购员：采购申请待下单',
        '采购员 🛒 采购申请已通过，请下单',
      ])
      expect((await by('采购员', `GET /approval/doc?no=${no}`)).vals).toMatchObject(vals)
      const [{ id: supId }] = await by('采购员', 'GET /pur/po/suppliers')
      const order = { supId, name: '切削液', qty: 2, price: 90, expectDate: dayText(), unit: '桶' }
      const unsaid = blank('contractNo', 'payTerm', 'terms')
      await step(4, '采购员', 'POST /pur/po/save', { ...order, ...unsaid }, [])
      // The order above doesn't mention the request's number, only the same goods and quantity.
      // Even so, the notice must be read and the request gone from the list of those still to be
      // ordered.
      const told: { record: string; is_read: boolean }[] = (await by('采购员', 'GET /notice/list')).list
      expect(told.find(({ record }) => record === no)?.is_read).toBe(true)
      expect(await by('采购员', 'GET /lists/window?list=requestedPurchases')).toMatchObject({ rows: [] })
    },

    'the workshop goes on once what it waits for has come': async () => {
      // A new material that has no stock yet, so each arrival below can be counted out exactly.
      const { sku } = await by(OWNER, 'POST /mat/save', material({ name: '铜管', unit: '根', price: 3 }))
      const bill = { product_code: 'G2', product_name: '铜架', sku, mat_name: '', qty: 1, loss_pct: 0 }
      await by(OWNER, 'POST /cost/bom/save', bill)
      const party = (await by(OWNER, 'GET /sales/accounts'))[0].id
      // Keeps the customer and the dates of `orderOf`, but orders the product made of the new
      // material. Answers the order's id.
      const placed = async (qty: number) => {
        const items = [{ product_code: 'G2', product_name: '铜架', unit: '件', qty, price: 20 }]
        return (await by('业务员', 'POST /so/save', { ...orderOf(party), items })).id
      }
      await step(0, '业务员', 'POST /so/to-wo', { order_id: await placed(10) }, [
        '车间主任：生产工单',
        '生产计划员：生产工单',
        '采购员 🛒 订单缺料，请采购',
      ])
      // Read before the second order is placed, so the first in the list belongs to the order for
      // 10.
      const [{ id: wo_id }] = (await by('车间主任', 'GET /wo/list')).list
      await by('业务员', 'POST /so/to-wo', { order_id: await placed(5) })
      const arrival = { kind: '入库', sku, wh: 'WH-01', loc: 'A-03', rel: '', by: '' }
      await by('仓管员', 'POST /wms/doc/book', { ...arrival, qty: 6 })
      // Six tubes are there for the ten needed. `part` lets the work order take those and leaves
      // it waiting for four.
      await by('车间主任', 'POST /wo/issue', { wo_id, part: true })
      const told = ['车间主任 📦 料已到齐，可以领料开工', '生产计划员 📦 料已到齐，可以领料开工']
      // With 3 more the older order still lacks one, so nobody is told that the material is
      // complete. The hearers named here come from the second order and the partial issue, both
      // sent with `by`.
      await step(0, '仓管员', 'POST /wms/doc/book', { ...arrival, qty: 3 }, [
        '车间主任：生产工单',
        '生产计划员：生产工单',
        '采购员 🛒 订单缺料，请采购',
        '仓管员 📤 有货出库',
      ])
      // What the older order still needs isn't there for the later one.
      await step(4, '仓管员', 'POST /wms/doc/book', { ...arrival, qty: 1 }, told)
      // The one tube before this completed the older order's ten. These 5 are for the second
      // order, so the same people are told again.
      await step(0, '仓管员', 'POST /wms/doc/book', { ...arrival, qty: 5 }, told)
      // Both orders have what they need, so a further arrival interests nobody.
      await step(0, '仓管员', 'POST /wms/doc/book', { ...arrival, qty: 5 }, [])

      // Production's own work orders wait for material, too.
      const order = await placed(20)
      const { order_no } = (await by('业务员', `GET /so/detail?id=${order}`)).order
      const plan = { order: order_no, rt: '', qty: 20, unit: '件', machine: '', team: '', plan: '', due: '' }
      await step(0, OWNER, 'POST /prod/wo/save', plan, [
        '车间主任：生产工单',
        '生产计划员：生产工单',
        '采购员 🛒 订单缺料，请采购',
      ])
      // Of these 30 tubes the work order needs 20, so it can start.
      await step(0, '仓管员', 'POST /wms/doc/book', { ...arrival, qty: 30 }, told)
      // Closes the order before any of it is made, which stops its work order.
      await step(0, '业务员', 'POST /so/deliver', { order_id: order, close: true, confirmed: true }, [
        '车间主任 ⛔ 工单停止生产',
        '生产计划员 ⛔ 工单停止生产',
      ])
    },

    'stores, devices, people and money': async () => {
      // No gloves are in stock and the minimum is 100. The storekeeper's stock warning from this
      // is named with the next step.
      await by('仓管员', 'POST /mat/save', material({ name: '手套', unit: '双', price: 1, min: 100 }))
      const held = await stocked('WH-01')
      // The sheets are counted with the quantity of the oldest goods in the store, so those have
      // to be the steel. One less than the books say is a difference that needs approval.
      const { count } = await step(
        1,
        '仓管员',
        'POST /wms/count/submit',
        { wh: 'WH-01', by: '', lines: [{ sku: steel, sys: held.qty, real: held.qty - 1 }] },
        ['仓管员：库存预警', '主管理员 📋 盘点单待审批'],
      )
      await step(1, OWNER, 'POST /wms/count/approve', { no: count.no }, ['仓管员 ✅ 盘点单已通过'])

      const [{ id: dev }] = (await by('设备管理员', 'GET /lists/window?list=devices')).rows
      const { fid } = await step(
        4,
        '操作工',
        'POST /device/repair/report',
        { id: dev, by: '', fault: '漏油', level: '中' },
        ['车间主任：设备报修', '设备管理员：设备报修', '车间主任 🛠 设备报修', '设备管理员 🛠 设备报修'],
      )
      await step(
        4,
        '设备管理员',
        'POST /device/repair/assign',
        { id: fid, assignee: '操作工', assigneeId: idOf('操作工'), estH: 1, sku: '', qty: 0 },
        ['操作工：待我维修', '操作工 🧑‍🔧 维修任务指派'],
      )
      await step(4, '操作工', 'POST /device/repair/done', { id: fid }, [
        '操作工 ✅ 设备已修复',
        '车间主任 ✅ 设备已修复',
        '生产计划员 ✅ 设备已修复',
      ])

      await by(OWNER, 'POST /dept/save', { name: '生产部' })
      // The claim below is for the same department and item, so this budget has to exist first: 90
      // out of 9000.
      await by(OWNER, 'POST /expense/budget/add', { dept: '生产部', item: '办公费用', amt: 9000 })
      const { no } = await step(
        10,
        '财务总监',
        'POST /expense/claim',
        { dept: '生产部', item: '办公费用', amt: 90, memo: '' },
        ['会计：费用报销', '出纳：费用报销'],
      )
      await step(10, '会计', 'POST /expense/claim/decide', { no, act: 'pass' }, [
        '财务总监 ✅ 费用报销已通过',
        '出纳 💵 报销已通过，请付款',
      ])
      const leave = { type: '事假', from: dayText(2), to: dayText(2), reason: '' }
      const asked = await step(6, '操作工', 'POST /hr/leave/submit', leave, [])
      await step(6, OWNER, 'POST /hr/leave/decide', { no: asked?.no, ok: true }, ['操作工 ✅ 请假申请已通过'])

      const people: { no: string; userId?: number; deptId?: number }[] = await by(OWNER, 'GET /hr/emps')
      // Finds the employees' numbers by user id, as departments and transfers use those and not
      // the accounts. Somebody without an employee record makes this throw.
      const [worker, ...leaders] = ['操作工', '车间主任', '质检员'].map(
        (who) => people.find(({ userId }) => userId === idOf(who))!.no,
      )
      const places = await by(OWNER, 'GET /dept/list')
      const [workshop] = places.filter(({ name }: { name: string }) => name === '生产部')
      const [checks] = (await by(OWNER, 'POST /dept/save', { name: '质检部' })).filter(
        ({ name }: { name: string }) => name === '质检部',
      )
      // Goes by position: the first department gets the workshop's head, the second the inspector.
      // Both must be heads before the transfer is decided, as they are among those who hear of it.
      for (const [at, { id }] of [workshop, checks].entries())
        await by(OWNER, 'POST /dept/save', { id, was: { heads: [] }, now: { heads: [leaders[at]] } })
      // The worker has to be in the workshop first, so that the transfer has a department to
      // leave.
      await by(OWNER, 'POST /hr/emp/save', {
        no: worker,
        was: { deptId: people.find(({ no }) => no === worker)!.deptId ?? 0 },
        now: { deptId: workshop.id },
      })
      const move = {
        emp: worker,
        dept: '质检部',
        pos: '检验员',
        date: dayText(3),
        kind: '平级调动',
        reason: '',
      }
      const { no: moved } = await by('人事专员', 'POST /hr/transfer/submit', move)
      await step(1, OWNER, 'POST /hr/transfer/decide', { no: moved, ok: true }, [
        '操作工 🔄 调岗已批准',
        '车间主任 🔄 调岗已批准',
        '质检员 🔄 调岗已批准',
        '人事专员 ✅ 调岗申请已通过',
      ])
      // Whether the administrator's board still has a transfer to carry out.
      const waits = async () =>
        (await by(OWNER, 'GET /todo/board')).groups.some(({ type }: any) => type === 'move')
      expect(await waits()).toBe(true)
      // Approving the transfer doesn't move the worker. Its to-do stays until the employee's
      // record names the new department, and then it must be gone.
      await by(OWNER, 'POST /hr/emp/save', {
        no: worker,
        was: { deptId: workshop.id },
        now: { deptId: checks.id },
      })
      expect(await waits()).toBe(false)

      const blanks = {
        customer: '远帆机械',
        material: '毛坯',
        in_qty: 10,
        price: 5,
        in_date: null,
        due_date: null,
      }
      await by(OWNER, 'POST /oem/orders', blanks)
      const [{ id }] = await by(OWNER, 'GET /oem/orders')
      // All 10 blanks that came in go out finished, and that tells the finance people to enter
      // what is owed.
      const made = { was: { out_qty: 0, status: '待加工' }, now: { out_qty: 10, status: '已完成' } }
      await step(2, OWNER, 'POST /oem/orders/update', { id, ...made }, [
        '财务总监 🏭 来料加工完成，请登记应收',
        '会计 🏭 来料加工完成，请登记应收',
        '出纳 🏭 来料加工完成，请登记应收',
      ])
    },
  }
}
