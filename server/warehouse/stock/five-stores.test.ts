/** A factory with five stores plays a month at random, beside a plain page that knows which piece is good. */
import { expect, test } from 'vitest'
import type { Fitting } from '../../../api/sales/orders/chain'
import { offersFrom } from '../../../api/sales/orders/goods'
import { dayText } from '../../../api/times'
import { tellApart } from '../../base/same-event'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { levelOf, usableLevels } from './levels'
import { rowsOf } from './rows'
import { bookStock } from './stock'
import { usableRowsOf, usableStock } from './usable'

const app = await shareTestApp()

/** What came back together. Whoever takes some `away` before the inspection takes the broken ones. */
interface Back {
  id: number
  /** The shipment by which they had left. */
  no: string
  wh: string
  /**
   * Pieces still in `wh` that aren't good: until the inspection whatever hasn't gone out,
   * afterwards those that failed. Until then `left + away` is the whole quantity that came back.
   */
  left: number
  away: number
  isJudged?: true
}

test.each([1, 2, 3, 4, 5, 6])('bad pieces stay, and good ones never do: %i', async (seed) => {
  const { inside, post, get } = await openCompany(app, 8950 + seed)
  let state = seed * 7919
  // Numbers that repeat for a seed, so a failing run can be played again. The state stays below
  // 2^31 and the product below 2^53, so it is exact. Seed 1 starts at 7919; the first draw makes
  // it 382258049, which modulo the 13 steps is 4 and picks `back`. `below(0)` is NaN, so `any` of
  // an empty list is undefined, and the steps test for that.
  const below = (most: number) => (state = (state * 48_271) % 2_147_483_647) % most
  const some = (most: number) => 1 + below(most)
  const any = <Each>(all: readonly Each[]) => all[below(all.length)]!

  const { sku } = await post('/mat/save', material({ name: '瓷罐', unit: '只' }))
  const { id: party } = await post('/bizdata/customer/save', { n: '茶庄', type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }) // prettier-ignore
  const store = async (name: string): Promise<string> =>
    (await post('/wms/warehouse/save', newStore(name, '成品'))).id
  const [shop, dealer] = [await store('分店仓'), await store('经销商仓')]
  const [recalled, broken] = [await store('召回隔离仓'), await store('不良品仓')]
  const open = ['WH-02', shop, dealer]
  const good = new Map(open.map((wh) => [wh, 0]))
  // The stores for pieces set apart. What arrives here is held but not usable, and being in this
  // map tells `move` that only bad pieces may go there.
  const apart = new Map([recalled, broken].map((wh) => [wh, 0]))
  const backs: Back[] = []
  const sent: { no: string; qty: number }[] = []
  // Transfers under way, oldest first. `road.good` counts good pieces that have left one store and
  // reached none yet; without it the totals at the end would fall short.
  const [moving, road] = [
    [] as { no: string; to: string; qty: number; of?: Back; from: string }[],
    { good: 0 },
  ]
  const add = (to: Map<string, number>, wh: string, qty: number) => void to.set(wh, to.get(wh)! + qty)
  // Pieces that leave a returned lot. A negative quantity puts them back, as when a transfer is
  // sent back to its store.
  function take(back: Back, qty: number) {
    back.left -= qty
    back.away += qty
  }
  const keptIn = (wh: string) => backs.reduce((sum, back) => sum + (back.wh === wh ? back.left : 0), 0)

  const paper = (kind: string, wh: string, qty: number, more = {}) =>
    post('/wms/doc/book', { kind, sku, wh, qty, loc: '', rel: '', by: '', order: '', ...more })
  // Sent along as the answer to the question `kept <sku> <wh>`: the pieces leaving are the ones
  // held back. Steps that take good pieces leave it out.
  const areThese = (wh: string) => ({ twins: { [`kept ${sku} ${wh}`]: 'same' } })
  const ship = (wh: string, qty: number, order = '') =>
    post('/sales/shipment/save', { party, order, sku, whId: wh, loc: '', qtyN: qty, qty: `${qty} 只`, amount: 0, carrier: '', st: '已发货' }) // prettier-ignore
  const judge = ({ id }: Back, ok: number, ng: number) =>
    post('/qc/insp/submit', { id, ok_qty: `${ok}`, ng_qty: `${ng}`, defect_type: '', note: '' })

  const steps: Record<string, () => Promise<unknown>> = {
    async make() {
      const [wh, qty] = [any(open), some(90)]
      await paper('入库', wh, qty)
      if (below(2))
        await post('/inv/batch/in', { sku, qty, batch_no: `B-${state}`, exp_date: dayText(some(60)) })
      add(good, wh, qty)
    },
    async ship() {
      const [wh, qty] = [any(open), some(60)]
      // Held-back pieces don't make up for missing good ones: with 20 good and 50 kept, a shipment
      // of 30 has to be refused, and the page stays as it is.
      if (qty > good.get(wh)!) return expect(ship(wh, qty)).rejects.toThrow(/库存不足|无此物料/)
      sent.push({ no: (await ship(wh, qty)).no, qty })
      add(good, wh, -qty)
    },
    /** An order is offered what is good, and gets it from the store that somebody chooses. */
    async order() {
      const [wh, qty] = [any(open), some(60)]
      const items = [{ product_code: sku, product_name: '瓷罐', unit: '只', qty, price: 1 }]
      const { id: order_id } = await post('/so/save', { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '', items }) // prettier-ignore
      const detail = await get(`/so/detail?id=${order_id}&wh=${wh}`)
      const offer = offersFrom(detail).find((each) => each.wh === wh)
      // Lots marked 别仓 are good but lie in another store than the chosen one, so they count too.
      // Only then does the sum match the good pieces of the three open stores together.
      const free = detail.goods.filter((lot: Fitting) => !lot.heldBack || lot.heldBack === '别仓')
      expect(free.reduce((sum: number, lot: Fitting) => sum + lot.qty, 0)).toBe([...good.values()].reduce((sum, each) => sum + each)) // prettier-ignore
      if (offer) {
        sent.push({ no: (await ship(wh, offer.qty, offer.order)).no, qty: offer.qty })
        add(good, wh, -offer.qty)
      }
      await post('/so/deliver', { order_id, close: true, confirmed: true, goods: [] })
    },
    async draw() {
      const [wh, qty] = [any([...open, recalled, broken]), some(60)]
      const draw = () => inside((change) => bookStock(change, [{ sku, wh, qty: -qty }], { as: 'issue', rel: '领料' })) // prettier-ignore
      if (qty > (good.get(wh) ?? 0)) return
      await draw()
      add(good, wh, -qty)
    },
    async back() {
      const shipment = sent.splice(below(sent.length || 1), 1)[0]
      if (!shipment) return
      const [wh, qty] = [any(open), some(shipment.qty)]
      await paper('入库', wh, qty, { order: shipment.no })
      // The paper names a shipment, which opens an inspection; the first on the list is taken for
      // it. `good` is left alone until that inspection passes some.
      const [{ id }] = (await get('/qc/insp/list')).list
      backs.push({ id, no: shipment.no, wh, left: qty, away: 0 })
    },
    async judge() {
      const back = any(backs.filter(({ isJudged }) => !isJudged))
      if (!back) return
      const ok = below(back.left + 1)
      // What went out before the inspection counts as failed. Say 10 came back and 3 were thrown
      // away: with 5 passed, 5 are reported failed, 5 become good and `left` drops from 7 to 2.
      await judge(back, ok, back.left + back.away - ok)
      add(good, back.wh, ok)
      back.left -= ok
      back.isJudged = true
    },
    /** The inspector meant another one. */
    async misjudge() {
      // Only lots with nothing away, because this passes `left` with none failed, which must be
      // the whole lot. The undo takes that back, so the page books nothing.
      const back = any(backs.filter(({ isJudged, away }) => !isJudged && !away))
      if (!back) return
      await judge(back, back.left, 0)
      await post('/qc/insp/undo', { id: back.id })
    },
    async throwAway() {
      // The lot must account for everything kept in its store; with two lots there, the answer in
      // `areThese` wouldn't tell which of them the pieces came from.
      const back = any(backs.filter(({ left, wh }) => left && keptIn(wh) === left))
      if (!back) return
      const qty = some(back.left)
      await paper('出库', back.wh, qty, areThese(back.wh))
      if (below(2)) return void take(back, qty)
      const [{ id }] = (await get('/wms/docs')).list
      await post('/wms/doc/undo', { id })
    },
    /** They are repaired, and their customer gets them back. */
    async repair() {
      const back = any(backs.filter(({ left, wh }) => left && keptIn(wh) === left))
      if (!back) return
      const qty = some(back.left)
      await paper('出库', back.wh, qty, { order: back.no, ...areThese(back.wh) })
      take(back, qty)
    },
    async giveAway() {
      const wh = any(open)
      if (!good.get(wh)) return
      const qty = some(good.get(wh)!)
      await paper('出库', wh, qty)
      add(good, wh, -qty)
    },
    async count() {
      const wh = any(open)
      const back = backs.find((each) => each.wh === wh && each.left)
      const sys = good.get(wh)! + keptIn(wh)
      const isBad = back && keptIn(wh) === back.left
      // A short count takes the pieces from the one lot kept there, or else from the good ones.
      // With 30 good and 10 kept in one lot, a shortage of 4 submits 40 and 36 and leaves 30 good
      // and 6 kept.
      const qty = isBad ? some(back.left) : below(good.get(wh)! + 1)
      if (!qty) return
      const { count } = await post('/wms/count/submit', {
        wh,
        by: '',
        lines: [{ sku, sys, real: sys - qty }],
      })
      await post('/wms/count/approve', { no: count.no, ...(isBad ? areThese(wh) : {}) })
      await inside((change) => tellApart(change, `counted ${count.no} ${sku}`))
      if (isBad) take(back, qty)
      else add(good, wh, -qty)
    },
    async move() {
      const [from, to] = [any(open), any([...open, recalled, broken])]
      const isBad = apart.has(to)
      const of = isBad
        ? backs.find((each) => each.wh === from && each.left && keptIn(from) === each.left)
        : undefined
      const qty = some(isBad ? (of?.left ?? 0) : 60)
      if (from === to || (isBad && !of)) return
      const move = { sku, fromWh: from, toWh: to, toLoc: '', qty, note: '' }
      const send = () => post('/wms/move/send', { ...move, ...(of ? areThese(from) : {}) })
      if (!isBad && qty > good.get(from)!)
        return expect(send()).rejects.toThrow(/调拨数量超出|待检或不合格|请选择物料/)
      const { no } = await send()
      if (of) take(of, qty)
      else add(good, from, -qty)
      if (!of) road.good += qty
      moving.push({ no, from, to, qty, of })
    },
    async arrive() {
      const moved = moving.shift()
      if (!moved) return
      const { no, from, to, qty, of } = moved
      // True for one draw in three: the transfer goes back. Bad pieces then rejoin their lot, or
      // else they lie in the store set apart; good ones land at either end and leave the road.
      const back = !below(3)
      await post('/wms/move/receive', { no, back: back || undefined })
      if (of && back) take(of, -qty)
      else if (of) add(apart, to, qty)
      else add(good, back ? from : to, qty)
      if (!of) road.good -= qty
    },
  }

  for (let step = 0; step < 150; step++) {
    const name = any(Object.keys(steps))
    // Nobody is asked whether a step is what another one has booked.
    await inside(({ sql }) => sql`update stock_docs set booking = 0`)
    await inside(({ sql }) => sql`delete from just_entered`)
    await steps[name]!()
    const at = `step ${step}: ${name}`
    const usable = await inside((change) => usableRowsOf(change, sku))
    const held = await inside((change) => rowsOf(change, sku))
    for (const { wh, qty } of held.filter((row) => good.has(row.wh) || apart.has(row.wh))) {
      // Compared after each step, so the label names the first one that went wrong. Stores set
      // apart are missing in `good`, so nothing in them may be usable.
      expect(usable.find((row) => row.wh === wh)!.qty, `${at}, usable in ${wh}`).toBe(good.get(wh) ?? 0)
      expect(qty, `${at}, held in ${wh}`).toBe(apart.get(wh) ?? good.get(wh)! + keptIn(wh))
    }
  }
  const all = [...good.values()].reduce((sum, qty) => sum + qty, road.good)
  expect((await inside(usableLevels)).get(sku)?.qty).toBe(all)
  const there = (await inside(usableStock)).filter((row) => row.sku === sku)
  // `usableLevels` includes what is on the road, while these rows cover stores only, so the road
  // is added before comparing with the same total.
  expect(there.reduce((sum, { qty }) => sum + qty, road.good)).toBe(all)
  expect(await inside((change) => levelOf(change, sku))).toBeDefined()
})
