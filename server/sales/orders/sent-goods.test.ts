/** A part of an order leaves, and the driver's paper is made out by whoever is at the gate: the store, or who has sold it. */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openFactory } from '../../testing/factory'
import { blank, orderOf } from '../../testing/hand-overs'
import { material } from '../../testing/materials'

/**
 * Follows one part delivery from the order to the driver's paper, with each step called by the
 * role that does it. An order for 200 is made and delivered only as far as 70, and the goods are
 * then looked up by the number of their stock document. What that lookup returns is fed straight
 * into the logistics order, after which the goods must no longer be listed as lacking a paper.
 */
const app = await shareTestApp()
const { by } = await openFactory(app, 493)
const carrier = {
  ...blank('tel', 'route', 'plate', 'carLen', 'driver', 'driverId', 'licExp', 'price', 'pay', 'contractNo'),
  ...blank('contractExp', 'note', 'licType', 'insur'),
  name: '自家货车',
  type: '个人',
  coop: '长期',
  contract: '未签',
  loadT: 0,
  cars: [],
}
const way = { from: '', via: '', fromAddr: '', fromTel: '', to: '', car: '整车' }

test('the driver gets a paper of what has left, with the customer and the order', async () => {
  await by('仓管员', 'POST /mat/save', material({ name: '支架', sku: 'G1', unit: '件' }))
  const { id: party } = await by('业务员', 'POST /archive/add', {
    ...blank('contact', 'tag'),
    kind: 'customer',
    name: '远帆机械',
    tel: '13700000001',
    addr: '宁波市海曙区 8 号',
  })
  const { id: order_id, order_no } = await by('业务员', 'POST /so/save', orderOf(party, 200))
  await by('业务员', 'POST /so/to-wo', { order_id })
  const [{ id: wo_id }] = (await by('车间主任', 'GET /wo/list')).list
  // Only 70 of the 200 are made, so the delivery below leaves 130 open and the order is still
  // listed as unfinished.
  await by('车间主任', 'POST /wo/finish', { wo_id, good_qty: 70, bad_qty: 0, seen: { done_qty: 0 } })
  const seen = { delivered: 0 }
  await by('业务员', 'POST /so/deliver', { order_id, goods: [70], seen })
  const [{ no: paper }] = (await by('仓管员', 'GET /wms/docs')).list
  const [listed] = (await by('业务员', 'GET /so/list')).list
  expect(listed).toMatchObject({ sent: '已发 70/200 件', ready: false, makeable: false })

  // A function, because the list is read twice: before the paper is made out and after it.
  const unnoted = () => by('仓管员', 'GET /logi/unnoted')
  expect(await unnoted()).toMatchObject([{ no: paper, goods: expect.stringContaining('支架 70 件') }])

  // The rest, goods, has the field names that the logistics order takes, so it can be spread into
  // the save below. The number goes along as sent, which ties the two together.
  const { note, order, no: sent, ...goods } = await by('仓管员', `GET /logi/sent?no=${paper}`)
  expect({ note, order }).toEqual({ note: undefined, order: order_no })
  expect(goods).toMatchObject({
    toCo: '远帆机械',
    toAddr: '宁波市海曙区 8 号',
    toTel: '13700000001',
    whId: 'WH-02',
    items: [{ name: '支架', spec: '件', qty: 70 }],
  })
  const { id: vid } = await by('业务员', 'POST /logi/vendor/save', carrier)
  const { id } = await by('业务员', 'POST /logi/order/save', { ...way, ...goods, vid, sent })
  // The stock document's number and the order's number both lead to the same goods, and so to the
  // same paper.
  for (const no of [paper, order_no]) expect((await by('仓管员', `GET /logi/sent?no=${no}`)).note).toBe(id)
  expect(await unnoted()).toEqual([])
  const { rows } = await by('仓管员', 'GET /lists/window?list=logiOrders')
  expect(rows).toMatchObject([{ id, soNo: order_no, cargo: '支架' }])
  // The same goods can't get a second paper.
  await expect(by('仓管员', 'POST /logi/order/save', { ...way, ...goods, vid, sent })).rejects.toThrow(
    '已有发货单',
  )
  await expect(by('仓管员', 'GET /logi/sent?no=OUT-1')).rejects.toThrow('没有找到')
})
