/** The inspection of arriving goods, and the closing of a return. */
import { round } from '../../../api/money'
import { rest } from '../../../api/purchasing/amounts'
import type { Purchase } from '../../../api/purchasing/orders/orders'
import type { Arrival, ReturnWay } from '../../../api/purchasing/orders/arrivals'
import { arrivalFault, REASONS, rejectRate, RETURN_WAYS } from '../../../api/purchasing/orders/rules'
import { RETURN_STATES } from '../../../api/purchasing/orders/states'
import { LINE_STORE, RAW_STORE } from '../../../api/warehouse/rules'
import { panel, facts, notes } from '../../kit/page'
import { ask, isMeant, say } from '../../kit/dialogs'
import { fmt, toned } from '../../kit/records'
import { field, form } from '../../kit/form'
import { asStored } from '../../shell/words/demo-words'
import { worded } from '../../shell/words/industry-words'
import { rowOf } from '../../shell/requests/mirrors'
import { ready, saved } from '../../shell/requests/service'
import { apiPost } from '../../shell/requests/rest'
import { backTo, drawGone, drawPage, here, show } from '../../shell/routing/routing'
import { amount } from '../../warehouse/stock/goods-and-papers'
import { keyOf, stockByKey, WAREHOUSES, WSTOCK, usableStores } from '../../warehouse/stock/records'
import { RETURNS } from '../records'

const back = () => backTo('返回采购订单', 'vPurchases')

/**
 * Records what arrived for one purchase. The stores and the stock are loaded along with the order,
 * because the form offers the stores and looks up the shelf.
 */
export async function vPoQC(iid: number) {
  const [found] = await ready([WAREHOUSES, WSTOCK], rowOf('purchases', iid))
  if (!found) return drawGone('采购单')
  // Replaced by `refresh` after a refusal, which is why the figures below are read from it at each
  // use.
  let line = found
  const awaited = () => rest(line.qty, line.got)
  // Proposes the shelf where this item already lies in the chosen store, or "A-05" if it has none
  // there.
  const placeIn = (wh: string) => stockByKey(keyOf({ sku: line.sku, wh }))?.loc ?? 'A-05'
  let { wh: chosen } = line
  // Both quantities start at what is still awaited, the case of a complete delivery without
  // rejects.
  const entry = form(
    {
      total: field.number('本次到货总数', { value: awaited() }),
      good: field.number('合格数量', { value: awaited() }),
      why: field.select('不合格原因', REASONS.map(asStored), { value: '—', none: false }),
      wh: field.select('入库仓库', usableStores(), { value: line.wh, required: true }),
      loc: field.text('库位', { value: placeIn(chosen), max: 40 }),
    },
    ({ wh = '' }) => {
      // The form calls this for its other fields too. Only a change of store may replace the
      // shelf, or one typed by hand would be lost.
      if (wh === chosen) return
      chosen = wh
      entry.set({ loc: placeIn(wh) })
    },
  )
  // Loads the order again after the server refuses. The next attempt then sends the new `got` as
  // `seen`, and the old order stays if no data come back.
  async function refresh() {
    const { data } = await here(rowOf('purchases', iid))
    line = data ?? line
  }

  // Drawn from the current draft, so the rejected quantity follows the typing: 100 arrived and 95
  // good show 5.
  drawPage(() => {
    const { no, mat, vendor, qty, got, unit } = line
    const { total = 0, good = 0 } = entry.draft
    const ordered = `${fmt(qty)} / ${fmt(got)} ${unit}（待收 ${fmt(awaited())}）`
    return [
      { back: back(), title: '🔍 到货质检', sub: `${no} · ${mat}` },
      entry.panel(
        '提交质检 · 合格入库',
        ({ total = 0, good = 0, why = '—', wh, loc }) =>
          saveInspection(line, { iid, seen: { got: line.got }, total, good, why, wh, loc }, refresh),
        {
          laidOut: () => [
            facts(['供应商', vendor], ['订购 / 已到', ordered]),
            entry.fields('total', 'good'),
            facts(['不合格数量', fmt(rest(total, good))]),
            entry.fields('why', 'wh', 'loc'),
          ],
        },
      ),
      notes('合格数量入库，不合格数量生成退货单', '不合格率 > 10% 自动通知采购与质检主管'),
    ]
  })
}

/**
 * Checks the entries first, then asks about the quantity, and posts last, so a fault or a "no"
 * leaves nothing recorded.
 */
async function saveInspection(line: Purchase, arrival: Arrival, refresh: () => Promise<void>) {
  const fault = arrivalFault(arrival)
  if (fault) return say(fault)
  const { total, good } = arrival
  const { unit } = line
  // Taken from the order as last loaded. With 50 arrived and 40 awaited, the question names both
  // figures.
  const awaited = rest(line.qty, line.got)
  const far = `本次到货 ${fmt(total)} ${unit}，待收只有 ${fmt(awaited)} ${unit}\n确认按实到数量登记？`
  if (!(await isMeant(total, awaited, far))) return
  // Rounding to six places removes binary remainders: 0.3 − 0.1 would otherwise read
  // 0.19999999999999998.
  const rejected = (no: string) =>
    `不合格 ${round(total - good, 6)} → 退货单 ${no}\n不合格率 ${rejectRate(arrival)}%`
  return saved(apiPost('/pur/receipt/create', arrival), {
    alert: true,
    // The number of a return in the reply decides between the lines about rejects and the note
    // that all were good.
    done: ({ st, returnNo }) =>
      `质检完成\n到货 ${total} ${unit}\n合格 ${good} 已入库\n${returnNo ? rejected(returnNo) : '全部合格'}\n\n采购单状态：${st}`,
    next: () => show('vPurchases'),
    refused: refresh,
  })
}

/**
 * Settles a return, wholly or in part. One that is no longer open gets a message and no page.
 */
export async function vReturnDeal(no: string) {
  await ready([RETURNS, WAREHOUSES])
  // Searched only after `ready`, since the returns have to be loaded before one can be found by
  // number.
  const sentBack = RETURNS.by('no').get(no)
  if (!sentBack) return drawGone('退货单')
  if (!RETURN_STATES[sentBack.st].open) return void say('该退货单已处理完成')
  const ways = Object.entries(RETURN_WAYS) as [ReturnWay, string][]
  // The store `LINE_STORE` is not offered for goods that are kept.
  const stores = usableStores().filter(({ id }) => id !== LINE_STORE)
  const entry = form({
    way: field.select('处理方式', ways, { value: '换货', required: true }),
    qty: field.number('本次处理数量', { value: sentBack.qty, required: true, above: 0, max: sentBack.qty }),
    wh: field.select('入库仓库', stores, {
      value: RAW_STORE,
      required: true,
      // The store matters only when the goods are kept, and is asked for only if there is a
      // choice. The function runs after `entry` exists; its written return type spares TypeScript
      // from inferring `entry` from itself.
      when: (): boolean => entry.draft.way === '让步接收' && stores.length > 1,
    }),
  })
  const view = entry.view('确认处理', async ({ way, qty, wh }) => {
    const isKept = way === '让步接收'
    // Describes the quantity entered now, not that of the whole return.
    const goods = amount({ ...sentBack, qty })
    // Keeping the goods adds them to the stock at a reduced price, so this way alone asks for
    // confirmation.
    if (isKept && !(await ask(`让步接收：${goods} 将按降价入库\n确认？`))) return
    await saved(apiPost('/pur/return/close', { no, way, qty, wh }), {
      alert: true,
      // `rest` is here the number of the return that takes over what was not handled, and hides
      // the imported function of that name. Lines that do not apply are false or missing and get
      // filtered out.
      done: ({ rest }) =>
        [
          `退货单已处理\n${no}\n处理方式：${way}`,
          isKept && `库存已增加 ${goods}`,
          rest && `其余的转为退货单 ${rest}，待处理`,
        ]
          .filter(Boolean)
          .join('\n'),
      next: () => show('vPurchases'),
    })
  })
  const { mat, vendor, why } = sentBack
  drawPage(
    { back: back(), title: '↩ 退货单处理', sub: `${no} · ${mat}` },
    panel(
      facts(['供应商', vendor], ['退货数量', toned(amount(sentBack), 'red')], ['不合格原因', worded(why)]),
    ),
    panel(view),
  )
}
