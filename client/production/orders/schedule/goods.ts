/** What the schedule's orders have made: finished goods, and semi-finished ones that wait to be assembled. */
import { sum } from '../../../../api/money'
import { GOODS_STORE } from '../../../../api/warehouse/rules'
import { html, button, card, empty, notes, type View, toast } from '../../../kit/page'
import { askText } from '../../../kit/dialogs'
import { fmt, kpi, kpis, row, rows } from '../../../kit/records'
import { worded } from '../../../shell/words/industry-words'
import { backTo, to } from '../../../shell/routing/routing'
import type { KeptList } from '../../../shell/storage/lists'
import { companysOwn } from '../../../shell/storage/only-here'
import { withWeekday } from '../../../kit/dates'
import { askQuantity, drawUnlocked, toastIfKept, TOO_MANY } from './on-this-device'
import { addFinished, FINISHED_GOODS, SEMI_FINISHED, takeOut } from './records'
import type { Goods } from './types'

/**
 * The list is read inside the callback, so each draw shows the goods as they are then.
 */
export function vFinHome() {
  drawUnlocked(() => [
    { back: backTo('返回', 'vMes'), title: '📦 成品库存', sub: '成品入库 · 出库 · 来源工单' },
    companysOwn('🏢 公司成品仓', to('vWhDetail', GOODS_STORE)),
    kpis(kpi('成品品种', FINISHED_GOODS.length), kpi('成品总量', totalOf(FINISHED_GOODS))),
    card(
      `成品清单（${FINISHED_GOODS.length}）`,
      goodsList(FINISHED_GOODS, '出库', issueGoods, '暂无成品，生产工单报工完成后自动入库'),
    ),
    notes(
      '生产排程工单「完成报工」后，合格成品自动入此库存',
      '关联物料的工单，报工自动从物料库存扣减对应原料',
    ),
  ])
}

export function vSemiHome() {
  const none = empty('暂无半成品', html`<p class="note">工单产出类型为「半成品」时，报工后入此线边仓</p>`)
  drawUnlocked(() => [
    { back: backTo('返回', 'vMes'), title: '🧩 半成品 / 线边仓', sub: '中间工序在制 · 待组装成品' },
    companysOwn('🏢 公司库存台账', to('vStock')),
    kpis(kpi('半成品品种', SEMI_FINISHED.length), kpi('在制总量', totalOf(SEMI_FINISHED))),
    card(`半成品清单（${SEMI_FINISHED.length}）`, goodsList(SEMI_FINISHED, '🔧 组装为成品', assemble, none)),
    notes(
      worded('多工序生产中，中间工序（印刷/烫金/模切…）产出的半成品入此线边仓'),
      '最后组装工序消耗半成品 → 生成成品入成品仓',
    ),
  ])
}

const totalOf = (store: Goods[]) => fmt(sum(store, ({ qty }) => qty))

function goodsList(store: Goods[], action: string, act: (goods: Goods) => unknown, none: View) {
  const line = (goods: Goods) =>
    row({
      title: goods.name,
      text: `${goods.code ? `来源工单 ${goods.code} · ` : ''}入库 ${withWeekday(goods.time)}`,
      end: `${fmt(goods.qty)} 件`,
      buttons: button(action, () => act(goods), 'small'),
    })
  // The list is shown from its end. `toReversed` makes a copy, which leaves the stored order
  // alone.
  return rows(store.toReversed(), line, none)
}

async function issueGoods(goods: Goods) {
  const qty = await askQuantity(`出库数量（当前 ${goods.qty}）：`, goods)
  if (!qty) return
  // `goods` is what the row showed when it was drawn, so the amount is checked again after the
  // question, and `held` is what gets reduced.
  const held = holding(FINISHED_GOODS, goods, qty, '未找到成品')
  if (held) toastIfKept(takeOut(FINISHED_GOODS, held, qty), '已出库')
}

async function assemble(goods: Goods) {
  // All of the semi-finished goods are proposed, whereas issuing finished goods proposes no
  // amount.
  const qty = await askQuantity(`消耗半成品数量（当前 ${goods.qty}）：`, goods, String(goods.qty))
  // The name is asked for only once there is a quantity. Giving up or leaving it blank ends the
  // assembly before anything is changed.
  const name = qty && (await askText('组装成品名称：', goods.name))?.trim()
  if (!qty || !name) return
  const held = holding(SEMI_FINISHED, goods, qty, '未找到半成品')
  if (!held) return
  // One semi-finished piece makes one finished piece: using 50 takes 50 from the one store and
  // adds 50 to the other. Both calls run before the results are looked at, and success is reported
  // only if both were kept.
  const kept = [takeOut(SEMI_FINISHED, held, qty), addFinished(name, '组装', qty)]
  toastIfKept(kept.every(Boolean), `已组装成品 ${qty} 件`)
}

/** The goods as they stand now. While the user was asked, another window may have taken some or all of them. */
function holding(store: KeptList<Goods>, goods: Goods, qty: number, none: string) {
  const held = store.now(goods)
  // Taking everything is allowed. If 80 were asked for and only 60 are left, the user reads that
  // it is too many; if the entry is gone, the caller's own text is shown.
  if (held && qty <= held.qty) return held
  toast(held ? TOO_MANY : none, false)
  return undefined
}
