/**
 * Random weeks of a factory beside a page that is kept by hand. Whatever happens, material that was paid for lies in the stores or in
 * production, or has been sold, and each piece that was sold has cost what it has taken.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { sum } from '../api/money'
import { OUTSIDE } from '../api/warehouse/wanted'
import { shareTestApp } from './testing/app'
import { on, openBooks } from './testing/hand-kept'
import { material } from './testing/materials'

/**
 * Sends random steps to the app, keeps the same quantities in `works`, and compares both after
 * each step. A step that moves goods posts first and changes its counters afterwards, or returns
 * early when it isn't possible now. `costOf` derives costs from the counters, and `expectAlike`
 * holds them against accounts 6401, 1403 and 5001. A step that left out a counter would make the
 * comparisons fail from then on.
 */
const app = await shareTestApp()
afterAll(() => void vi.useRealTimers())

const SEEDS = Number(process.env.SEEDS ?? 6)
const PAPER = { loc: '', rel: '', by: '' }

/** One product, and the order for it. Each piece takes so many `kg`, of the material or of the part before it. */
interface Work {
  sku: string
  kg: number
  plan: number
  /**
   * 0 for a work that was dispatched directly, which `make` reports and receives. Otherwise `make`
   * finishes the work by this id.
   */
  id: number
  no: string
  order: { id: number; no: string }
  /**
   * The work whose pieces serve as material. Without it, steel is drawn.
   */
  from?: Work
  /**
   * Net of what was given back.
   */
  drawn: number
  made: number
  /** Also what was taken back from the store. */
  done: number
  /**
   * Returns don't lower this, as they are counted in `back`; undoing a delivery does.
   */
  sent: number
  back: number
  /**
   * Away for processing but still owned, so its cost counts as stored.
   */
  out: number
  /**
   * Set when the whole plan has come in. From then on material is spread over the pieces made and
   * no longer over the plan.
   */
  ended?: boolean
}

test.each(Array.from({ length: SEEDS }, (_, at) => at + 1))(
  'what goods have cost, by hand: week %i',
  async (week) => {
    let seed = week * 7919
    // The number of the week alone sets the sequence, so a week that fails can be run again with
    // the same draws.
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    vi.useRealTimers()
    const books = await openBooks(app, 20_000 + week)
    const { post, get } = books
    const supplier = await books.supplier('林场')
    const party = await books.customer('远帆')
    const { sku: steel } = await post('/mat/save', material({ name: '钢材', unit: 'kg', price: 10 }))
    const BOUGHT = 4000
    await books.buy(supplier, steel, BOUGHT, 10, 'WH-01')
    let price = 10

    const works: Work[] = []
    /** A paste of which the drums are filled, and a product of its own. */
    for (const [name, kg, plan, part] of [
      ['漆浆', 1, 400],
      ['油漆', 20, 20, 0],
      ['货架', 5, 40],
    ] as const) {
      const { sku } = await post('/mat/save', material({ name, unit: '件', price: 0 }))
      // Compared with undefined because 0 is a real index: 油漆 is made of the first work. Its 20
      // pieces take 20 each, which is the whole plan of 400.
      const from = part === undefined ? undefined : works[part]
      const bill = {
        product_code: sku,
        product_name: name,
        sku: from?.sku ?? steel,
        mat_name: '',
        qty: kg,
        loss_pct: 0,
      }
      await post('/cost/bom/save', bill)
      // 漆浆 is made for the factory itself, without customer or price. `deliver` and `plate` pass
      // it over, so it leaves the store as material for 油漆.
      const isOwn = name === '漆浆'
      const items = [{ product_code: sku, product_name: name, unit: '件', qty: plan, price: isOwn ? 0 : 500 }]
      const head = {
        customer_id: isOwn ? 0 : Number(party.slice(2)),
        customer_name: '',
        own: isOwn || undefined,
      }
      const { id, order_no } = await post('/so/save', { ...head, order_date: '', deliver_date: '', items })
      const order = { id, no: order_no }
      let work: { id: number; no: string }
      // Chance decides between the two ways to a production order, so both are tried across the
      // weeks.
      if (random(2)) {
        const dispatch = {
          order: order_no,
          rt: '',
          qty: plan,
          unit: '件',
          machine: '',
          team: '',
          plan: '',
          due: '',
        }
        work = { id: 0, no: (await post('/prod/wo/save', dispatch)).no }
      } else {
        await post('/so/to-wo', { order_id: id })
        const { wos } = await get(`/so/detail?id=${id}`)
        work = { id: wos.at(-1).id, no: wos.at(-1).wo_no }
      }
      works.push({
        sku,
        kg,
        plan,
        ...work,
        order,
        from,
        drawn: 0,
        made: 0,
        done: 0,
        sent: 0,
        back: 0,
        out: 0,
      })
    }

    /** What one piece has taken, as far as anybody knows. */
    function costOf({ kg, plan, drawn, made, ended, from }: Work): number {
      // Before the end, material counts for as many pieces as it suffices for. For 货架, 100 kg
      // drawn of 200 suffice for 20 pieces, so with 10 made each costs 10 × 100 / 20 = 50. Drawing
      // 240 kg still means 40 pieces, at 60 each. Once ended, 200 kg over 37 pieces give 54.05.
      // With nothing drawn or made the cost is 0.
      const pieces = ended ? made : Math.max(made, plan * Math.min(1, drawn / (kg * plan)))
      return pieces && ((from ? costOf(from) : price) * drawn) / pieces
    }
    // Leaves out what customers sent back, so `deliver` and `plate` don't count on returned
    // pieces.
    const left = (work: Work) => work.made - work.sent - work.out
    // What lies in the store: returned pieces are added, and what another work has drawn as its
    // material is taken off.
    const heldOf = (work: Work) =>
      left(work) + work.back - sum(works, (other) => (other.from === work ? other.drawn : 0))

    async function expectAlike(step: string) {
      const lines = await books.inside(
        ({ sql }) => sql<{
          code: string
          yuan: number
        }>`select code, sum(debit - credit) / 100.0 as yuan from fin_lines
        where company = ${20_000 + week} group by code`,
      )
      const ends = new Map(lines.map(({ code, yuan }) => [code, Number(yuan)]))
      const sold = sum(works, (work) => costOf(work) * (work.sent - work.back))
      // Counts just the works that draw steel. What 油漆 draws is 漆浆, whose steel has been taken off
      // already.
      const raw = BOUGHT - sum(works, ({ from, drawn }) => (from ? 0 : drawn))
      const stored = price * raw + sum(works, (work) => costOf(work) * (heldOf(work) + work.out))
      const found = {
        sold: ends.get('6401') ?? 0,
        stored: ends.get('1403') ?? 0,
        gap: (await get('/fin/stock/gap')).gap,
      }
      const told = `${step}\n${JSON.stringify(works)}`
      // The message carries the steps so far and all counters, so a failure can be followed by
      // hand.
      expect(Math.abs(found.sold - sold), `sold ${found.sold}, by hand ${sold} after ${told}`).toBeLessThan(
        0.2,
      )
      expect(
        Math.abs(found.stored - stored),
        `stored ${found.stored}, by hand ${stored} after ${told}`,
      ).toBeLessThan(0.2)
      expect(found.gap).toBe(0)
      // Whatever is neither stored nor sold must be in production. The three accounts together
      // stay at 40,000, and `toBeCloseTo` allows less than half a cent.
      expect((ends.get('5001') ?? 0) + found.stored + found.sold).toBeCloseTo(price * BOUGHT)
    }

    const newest = async (sku: string) => (await get(`/wms/docs?sku=${sku}`)).list[0]
    const steps: Record<string, (work: Work) => Promise<unknown>> = {
      async draw(work) {
        // Up to a fifth more than planned may be drawn, so 240 kg for 货架, but of another work's
        // pieces no more than the store holds.
        const most = Math.min(work.kg * work.plan * 1.2 - work.drawn, work.from ? heldOf(work.from) : 1000)
        const qty = Math.min(Math.floor(most), (1 + random(work.plan)) * work.kg)
        if (qty <= 0 || work.ended) return
        const wh = work.from ? 'WH-02' : 'WH-01'
        await post('/wms/doc/book', {
          ...PAPER,
          kind: '出库',
          sku: work.from?.sku ?? steel,
          wh,
          qty,
          order: work.no,
        })
        work.drawn += qty
      },
      async giveBack(work) {
        // What the finished pieces have taken stays: with 100 kg drawn and 10 pieces done at 5 kg,
        // at most 50 kg come back. `done` counts here, since undoing a receipt doesn't turn pieces
        // into material again.
        const qty = Math.min(work.drawn - work.done * work.kg, 1 + random(50))
        if (qty <= 0) return
        const wh = work.from ? 'WH-02' : 'WH-01'
        await post('/wms/doc/book', {
          ...PAPER,
          kind: '入库',
          sku: work.from?.sku ?? steel,
          wh,
          qty,
          order: work.no,
        })
        work.drawn -= qty
      },
      async make(work) {
        // Limited by the plan and by the material: 100 kg at 5 kg suffice for 20 pieces, so with
        // 10 made, 10 more can follow.
        const qty = Math.min(work.plan, Math.floor(work.drawn / work.kg)) - work.made
        const some = Math.min(qty, 1 + random(work.plan))
        if (some <= 0 || work.ended) return
        if (work.id) await post('/wo/finish', { wo_id: work.id, good_qty: some, bad_qty: 0 })
        else {
          // What was taken back from the store has been made all the same.
          const { done, receipt } = await get(`/prod/wo?no=${work.no}`)
          // Pieces reported but not in the store at present. With 10 done and 7 received, 3 wait;
          // to receive 5, only 2 more are reported.
          const waiting = done - (receipt?.qty ?? 0)
          if (waiting < some) await post('/prod/wo/report', { no: work.no, qty: some - waiting })
          await post('/prod/wo/receive', { no: work.no, qty: some, wh: 'WH-02', loc: '', quality: '合格' })
        }
        work.made += some
        work.done = Math.max(work.done, work.made)
        work.ended = work.made === work.plan
      },
      async unmake(work) {
        const paper = await newest(work.sku)
        // Undoes a receipt only while it is the newest paper and its pieces are still there,
        // returned ones not counted. `done` stays as it is.
        if (!paper?.undoable || !/完工/.test(paper.rel) || paper.qty > heldOf(work) - work.back) return
        await post('/wms/doc/undo', { id: paper.id })
        work.made -= paper.qty
        work.ended = false
      },
      /** Fewer had come, as when 2,500 kg were typed for 2,000. */
      async putRight(work) {
        const paper = await newest(work.sku)
        // At least one piece of the receipt must remain. Without a paper this is NaN, and the next
        // line returns before it is used.
        const most = Math.min(paper?.qty - 1, heldOf(work) - work.back)
        if (!paper?.undoable || !/完工/.test(paper.rel) || most < 1) return
        const less = 1 + random(most)
        // `qty` is what really came: for a receipt of 10 with 3 too many, 7 is sent and `made`
        // falls by 3.
        await post('/wms/doc/undo', { id: paper.id, qty: paper.qty - less })
        work.made -= less
        // No more of a kettle come once all that was dispatched had come in.
        work.ended &&= !work.id
      },
      async deliver(work) {
        const qty = Math.min(left(work), 1 + random(work.plan))
        // A delivery that would complete the order is skipped: with 15 of 20 sent, 5 more don't go
        // out.
        if (works[0] === work || qty <= 0 || work.sent + qty === work.plan) return
        await post('/so/deliver', { order_id: work.order.id, goods: [qty] })
        work.sent += qty
      },
      async undeliver(work) {
        const paper = await newest(work.sku)
        if (!paper?.undoable || !/销售发货/.test(paper.rel)) return
        await post('/wms/doc/undo', { id: paper.id })
        work.sent -= paper.qty
      },
      async sendBack(work) {
        const sent = (await get(`/wms/sent?sku=${work.sku}`)).find(
          ({ way }: { way: string }) => way === '退货',
        )
        if (!sent) return
        const qty = Math.min(sent.qty, 1 + random(5))
        await post('/wms/doc/book', {
          ...PAPER,
          kind: '入库',
          sku: work.sku,
          wh: 'WH-02',
          qty,
          order: sent.no,
        })
        work.back += qty
      },
      async plate(work) {
        const qty = Math.min(left(work), 1 + random(10))
        // One batch is out at a time, and none goes once a customer has returned something.
        if (works[0] === work || qty <= 0 || work.out || work.back) return
        await post('/wms/doc/book', {
          ...PAPER,
          kind: '出库',
          sku: work.sku,
          wh: 'WH-02',
          qty,
          order: OUTSIDE,
        })
        work.out = qty
      },
      async plated(work) {
        const out = (await get(`/wms/sent?sku=${work.sku}`)).find(
          ({ way }: { way: string }) => way === '加工',
        )
        // The batch comes back whole, so `out` can be set to 0.
        if (!out) return
        await post('/wms/doc/book', {
          ...PAPER,
          kind: '入库',
          sku: work.sku,
          wh: 'WH-02',
          qty: out.qty,
          order: out.no,
        })
        work.out = 0
      },
      async invoice() {
        if (price === 10 || random(3)) return
        await books.invoice('20000001', '林场', BOUGHT * 10, BOUGHT * 1.3)
        price = 10
      },
      nextMonth: async () => on(`${books.months[1]}-01`),
    }
    const names = Object.keys(steps)
    const log: string[] = []
    for (let count = 0; count < 40; count++) {
      // The first six steps draw and make for each work in turn, so 漆浆 is in the store before 油漆
      // needs it. Chance decides after that.
      const name = count < 6 ? ['draw', 'make'][count % 2]! : names[random(names.length)]!
      const at = count < 6 ? Math.floor(count / 2) : random(works.length)
      const before = JSON.stringify(works[at])
      await steps[name]!(works[at]!)
      if (JSON.stringify(works[at]) !== before || name === 'invoice') log.push(`${name} ${at}`)
      await expectAlike(log.join(', '))
    }
  },
)
