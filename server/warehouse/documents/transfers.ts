/** Goods on their way between two warehouses: sent by one side, received by the other. */
import { round } from '../../../api/money'
import { dayText, timeText } from '../../../api/times'
import { mayTravel, UNPLACED } from '../../../api/warehouse/rules'
import { TRANSFER_STATES } from '../../../api/warehouse/states'
import { TransferArrival, TransferFields, type TransfersApi } from '../../../api/warehouse/transfers'
import { declared } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { monthly } from '../../base/numbers'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify, settleNoticesOf } from '../../messaging/notices'
import { STOCK_TRANSFERS } from '../stock/in-transit'
import { goodsFollow } from '../stock/batches-follow'
import { isLacking } from '../stock/counted'
import { keepAgain, keptIn, keptLeave, keptOf } from '../stock/kept'
import { bookStock } from '../stock/stock'
import { stockAt } from '../stock/rows'
import { KEEPING, keepersOf, warehouseNames, warehouseOf } from '../masters/warehouses'

/**
 * Sending books the goods out of one warehouse and receiving books them into the other. In between
 * they are in the stock of neither, and only the transfer tells how many there are.
 */
export const transfers: Endpoints<TransfersApi> = {
  'POST /wms/move/send': {
    right: { module: 'wms', edit: true },
    body: TransferFields,
    again: true,
    async run(change, body) {
      const asked = declared(TransferFields, body)
      const { sku, fromWh, toWh, qty } = asked
      const row = (await stockAt(change, sku, fromWh)) ?? refuse('请选择物料')
      const { name, unit, loc, qty: held } = row
      // Used for the check below and also handed to bookStock, so both refuse in the same words.
      const short = (left: number) => `调拨数量超出现有库存\n当前仅 ${left} ${unit}`
      if (await isLacking(change, row, qty)) refuse(short(held))
      if (toWh === fromWh) refuse('目标仓库与当前仓库相同')
      const [from, to] = [await warehouseOf(change, fromWh), await warehouseOf(change, toWh)]
      if (!mayTravel(from, to)) refuse('跨仓调拨仅限成品仓之间，或原料仓之间')
      const bad = await keptOf(change, sku)
      const kept = keptIn(bad, fromWh)
      // Goods that are kept back may only go to a warehouse for bad ones. Of 100 with 30 kept, at
      // most 70 may go elsewhere.
      if (!to.bad && kept && qty > round(held - kept, 6))
        refuse(`有 ${kept} ${unit} 待检或不合格，只能调到不良品仓、退货仓或隔离仓`)

      const toLoc = asked.toLoc.trim() || UNPLACED
      // This comes before the booking, which names the transfer by its number. What was asked is
      // spread first, so the trimmed place and note replace what was typed.
      const transfer = await STOCK_TRANSFERS.put(change, {
        ...asked,
        no: await STOCK_TRANSFERS.newKey(change, monthly('TR')),
        name,
        unit,
        fromLoc: loc,
        toLoc,
        date: dayText(),
        by: change.session.name,
        carrier: '厂内转运',
        st: '运输中',
        note: asked.note.trim(),
        eta: dayText(1),
      })
      const { lines } = await bookStock(change, [{ sku, wh: fromWh, qty: -qty, unit, short }], {
        as: 'transit',
        rel: `调拨发出 ${transfer.no}`,
        serves: { kind: 'transfer' },
      })
      // Others may be recalled while these wait.
      const leaving = { wh: fromWh, qty, left: lines[0]!.row!.qty, areThese: qty === kept || undefined }
      // To any other warehouse only free goods can go, by the check above, so what is kept stays
      // with the row they leave.
      if (to.bad) await keptLeave(change, bad, row, leaving, transfer.no)
      await goodsFollow(change, sku, transfer.no)
      const goods = `${name} ${qty} ${unit}`
      await audit(change, '跨仓调拨发出', `${goods} ${from.name} ${loc}→${to.name} ${toLoc}`)
      await notify(
        change,
        await keepersOf(change, to),
        '🚛 调拨在途提醒',
        `${goods} 正在转运至 ${to.name}`,
        '调拨',
        transfer.no,
      )
      return transfer
    },
  },

  // Whoever sees the goods arrive may confirm it.
  'POST /wms/move/receive': {
    right: { module: 'wms' },
    body: TransferArrival,
    async stands(change, { no }) {
      // After a part has been received, this is only the rest that is still on its way.
      const transfer = await STOCK_TRANSFERS.get(change, no)
      return transfer && { qty: transfer.qty }
    },
    async run(change, { no, back, ...body }) {
      const transfer = (await STOCK_TRANSFERS.get(change, no)) ?? refuse('调拨单不存在')
      // Without this, a second confirmation would book the same goods in twice.
      if (!TRANSFER_STATES[transfer.st].moving) refuse('该调拨单已入库')
      // Only transfers to firms outside have `sent`; their return may also use up or lose goods,
      // which this can't record.
      if (transfer.sent) refuse('在外加工的货，请用入库单登记回库')
      const { sku, name, unit } = transfer
      // Where no quantity is given, all that is on its way has come.
      const qty = round(body.qty ?? transfer.qty, 6)
      const left = round(transfer.qty - qty, 6)
      if (left < 0) refuse(`在途只有 ${transfer.qty} ${unit}，实收不能更多`)
      // Goods that are called back go to the warehouse and place they left.
      const [toWh, toLoc] = back ? [transfer.fromWh, transfer.fromLoc] : [transfer.toWh, transfer.toLoc]
      const fresh = { name, unit, cat: '调拨入库' }
      const loc = toLoc === UNPLACED ? undefined : toLoc
      await bookStock(change, [{ sku, wh: toWh, qty, unit, loc, fresh }], {
        as: 'transit',
        rel: `调拨${back ? '撤回' : '入库'} ${no}`,
        serves: { kind: 'transfer', no },
      })
      const [recvAt, recvBy] = [timeText().slice(0, 16), change.session.name]
      const arrived = { ...transfer, qty, toWh, toLoc, st: '已入库', recvAt, recvBy } as const
      if (left) {
        // The rest keeps the old number and stays on its way, while what came gets a new one. Of
        // 10 with 4 received, the old transfer goes on with 6 and a new one is closed with 4.
        await STOCK_TRANSFERS.put(change, { ...transfer, qty: left })
        await STOCK_TRANSFERS.put(change, {
          ...arrived,
          no: await STOCK_TRANSFERS.newKey(change, monthly('TR')),
        })
      } else await STOCK_TRANSFERS.put(change, arrived)
      await goodsFollow(change, sku, toWh)
      // Goods called back may have been kept when they were sent, so that is restored for as many
      // as return.
      if (back) await keepAgain(change, sku, no, qty)
      // After a part the notice stays, as the rest is still to be received under the same number.
      if (!left) await settleNoticesOf(change, '调拨', no)
    },
  },
}

export const movingGoods: Waiting<'transit'> = {
  type: 'transit',
  icon: '🚛',
  name: '调拨待收货',
  title: '正在转运、还没有确认入库的货',
  sub: '有调拨等待收货',
  right: KEEPING,
  async find(reading, most) {
    const nameOf = await warehouseNames(reading)
    // Goods with firms outside are on open transfers too, but come back by another paper, so
    // nobody is asked to confirm them here.
    const sent = (await STOCK_TRANSFERS.open(reading)).filter(({ st }) => !TRANSFER_STATES[st].outside)
    return firstOf(sent, most, ({ no, name, qty, unit, toWh }) => {
      return { no, name, qty, unit, to: nameOf(toWh) }
    })
  },
}
