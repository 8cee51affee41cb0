/** Whoever is asked too often stops reading. So a month of honest work is asked hardly ever whether it was entered already. */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DAY, dayText, instantOf } from '../../../api/times'
import { PASSWORD, shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material, newStore } from '../../testing/materials'
import { stockShelf } from '../../testing/shelf'
import { MATERIALS } from '../masters/materials'

const app = await shareTestApp()
const COMPANY = 7400
const PEOPLE = ['顾明', '何小川', '沈海棠', '陆远', '方圆', '秦岭', '白露', '江帆'] as const
type Who = (typeof PEOPLE)[number]

/**
 * The seed is fixed, so each run draws the same numbers in the same order. The first draw makes 11
 * × 48,271 = 530,981, which below 5 is 1, so the month begins with an order for G1. One more draw
 * anywhere shifts all that follow it.
 */
let seed = 11
const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
const oneOf = <Each>(all: readonly Each[]) => all[random(all.length)]!

test('eight people who enter different things all month are asked seldom, and read who, what and when', async () => {
  const { inside } = await openCompany(app, COMPANY)
  const tokens = {} as Record<Who, string>
  for (const [at, name] of PEOPLE.entries()) {
    const [id, phone] = [500 + at, `1390000050${at}`]
    await inside(async ({ sql }) => {
      // The new user takes over the stored password of user 1, which is why PASSWORD signs each of
      // the eight in.
      await sql`insert into users (id, phone, password, created_at) select cast(${id} as bigint), ${phone}, password, 0 from users where id = 1`
      await sql`insert into members (company, user_id, name, role, dept, pos) values (${COMPANY}, ${id}, ${name}, 'admin', '', '')`
    })
    const device = { device_type: 'pc', device_id: phone, device_name: '' }
    const body = { loginType: 'password', account: phone, password: PASSWORD, ...device }
    // Who has only one company is in at once.
    const { data } = await app.call('POST /auth/login', { body })
    tokens[name] = (data as { token: string }).token
  }
  const questions: string[] = []
  // Posts as this person until the reply asks nothing. A reply with a `twin` is a question: it is
  // noted, answered with 'other', and the same body goes out again with all answers so far, as one
  // paper may raise several. The answers start empty with each call, so none carries over to a
  // later paper.
  async function post(who: Who, path: string, body: object = {}): Promise<any> {
    const twins: Record<string, string> = {}
    for (;;) {
      const reply = await app.call(`POST ${path}`, { token: tokens[who], body: { ...body, twins } })
      if (!reply.twin && !reply.ok) throw new Error(`${path}: ${reply.msg}`)
      if (!reply.twin) return reply.data
      questions.push(reply.msg!)
      twins[reply.twin.id] = 'other'
    }
  }
  const get = async (path: string): Promise<any> =>
    (await app.call(`GET ${path}`, { token: tokens.顾明 })).data

  // Ten materials, and five products of two or three of them.
  const materials = Array.from({ length: 10 }, (_, at) => ({ sku: `M-${at}`, name: `材料${at}` }))
  await inside(async (change) => {
    for (const { sku, name } of materials) {
      await MATERIALS.put(change, material({ sku, name, unit: '件', price: 8 }))
      // Orders can need at most 4 × 300 × 3 pieces of one material a day, 79,200 in 22 days, and
      // the small issues at most 12 × 50 a day, another 13,200. So 100,000 covers both.
      await stockShelf(change, [{ sku, wh: 'WH-01', qty: 100_000, fresh: { name, unit: '件' } }])
    }
  })
  const products = Array.from({ length: 5 }, (_, at) => ({ code: `G${at}`, name: `产品${at}` }))
  // Products with an even number get three materials, the others two. G1 takes M-3 and M-4, and G2
  // takes M-4, M-5 and M-6, so different products ask for the same material on one day.
  for (const [at, { code, name }] of products.entries())
    for (const each of [0, 1, 2].slice(at % 2))
      await post('顾明', '/cost/bom/save', {
        product_code: code,
        product_name: name,
        mat_name: '',
        sku: `M-${(at * 2 + each) % 10}`,
        qty: 1 + each,
        loss_pct: 0,
      })
  const untyped = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const customers: string[] = []
  for (const n of ['远山', '近水', '长河'])
    customers.push((await post('顾明', '/bizdata/customer/save', { ...untyped, n })).id)
  const { id: second } = await post('顾明', '/wms/warehouse/save', newStore('成品二仓', '成品'))

  // Only the date is faked, so real timers still run while requests are awaited. It stands still
  // between two calls of `next`.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const begin = instantOf(dayText()) + 8 * 3_600_000
  const paper = { loc: '', by: '', wh: 'WH-01' }
  const lots = [20, 30, 50, 60, 80, 100, 120, 150, 200, 300]
  let toDeliver: { order_id: number; who: Who }[] = []
  for (let day = 0; day < 22; day++) {
    let minute = 0
    // Each step is six minutes after the one before, counted from eight o'clock. The fullest day
    // has 42 steps, or 252 minutes, and ends at 12:12, so no day runs into the next.
    const next = () => vi.setSystemTime(begin + day * DAY + (minute += 6) * 60_000)
    for (const { order_id, who } of toDeliver) {
      next()
      await post(who, '/so/deliver', { order_id })
    }
    // Yesterday's orders have all been delivered by now. The list starts anew for those of today,
    // and what the last day adds is never delivered.
    toDeliver = []
    for (let count = 0; count < 4; count++) {
      next()
      const { code, name } = oneOf(products)
      const items = [{ product_code: code, product_name: name, unit: '件', qty: oneOf(lots), price: 20 }]
      // The saved id has two characters before its number, and the order wants the number alone.
      const head = {
        customer_id: Number(oneOf(customers).slice(2)),
        customer_name: '',
        order_date: '',
        deliver_date: '',
      }
      const { id: order_id, order_no } = await post(oneOf(['顾明', '何小川']), '/so/save', {
        ...head,
        items,
        confirmed: true,
      })
      const { qty } = items[0]!
      const foreman = oneOf(['沈海棠', '陆远'] as const)
      // Two of the four orders a day become work orders straight from the order, and two by a plan
      // that names the order's number.
      if (count % 2) {
        await post(foreman, '/so/to-wo', { order_id })
        const [{ id: wo_id }] = (await get(`/so/detail?id=${order_id}`)).wos
        next()
        await post(foreman, '/wo/issue', { wo_id })
        next()
        await post(foreman, '/wo/finish', { wo_id, good_qty: qty, bad_qty: 0 })
      } else {
        const plan = { order: order_no, qty, unit: '件', machine: '', team: '', plan: '', due: '' }
        const { no } = await post(foreman, '/prod/wo/save', plan)
        next()
        // The storekeeper hands the first material out, and the foreman takes the rest.
        const [{ sku, need }] = (await get(`/bom/match?no=${no}`)).needs
        if (random(2))
          await post('方圆', '/wms/doc/book', { ...paper, kind: '出库', sku, qty: need, rel: '', order: no })
        next()
        await post(foreman, '/bom/pick', { no })
        await post(foreman, '/prod/wo/report', { no, qty })
        next()
        const half = qty / 2
        // One time in three the goods come in as two equal halves without a step between them, the
        // honest case that looks most like a paper entered twice. All lots are even, so 50 makes
        // 25 and 25.
        for (const part of random(3) ? [qty] : [half, half])
          await post(oneOf(['方圆', '秦岭']), '/prod/wo/receive', {
            no,
            qty: part,
            wh: 'WH-02',
            loc: '',
            quality: '合格',
          })
      }
      toDeliver.push({ order_id, who: oneOf(['顾明', '何小川']) })
    }
    // Small things for the workshop, by two storekeepers and whoever asks the foremen.
    for (let count = 0; count < 12; count++) {
      next()
      const qty = oneOf([1, 2, 3, 4, 5, 6, 8, 10, 12, 15, 20, 25, 30, 40, 50])
      const { sku, name } = oneOf(materials)
      const way = random(6)
      // Half of these are plain issues, a sixth are returns, and a third are requests that a
      // foreman passes.
      if (way < 3)
        await post(oneOf(['方圆', '秦岭']), '/wms/doc/book', {
          ...paper,
          kind: '出库',
          sku,
          qty,
          rel: '车间领用',
        })
      else if (way < 4)
        await post(oneOf(['方圆', '秦岭']), '/wms/doc/book', {
          ...paper,
          kind: '入库',
          sku,
          qty,
          rel: '退料',
        })
      else {
        await post(oneOf(['白露', '江帆']), '/ops/save', {
          kind: 'pick',
          mat_name: name,
          sku,
          qty,
          unit: '件',
          wh: 'WH-01',
        })
        // Each request is passed before the next is made, so the first one pending is the one just
        // saved.
        const [{ id }] = (await get('/ops/list?pending=1')).list
        await post(oneOf(['沈海棠', '陆远']), '/ops/handle', { id, action: 'pass' })
      }
    }
    // What was bought arrives whole, or in two parts.
    for (let count = 0; count < 4; count++) {
      next()
      const qty = oneOf([100, 200, 300, 400, 500, 600, 800, 1000])
      const items = [{ sku: oneOf(materials).sku, qty, price: 8 }]
      const { id } = await post('白露', '/pur/order/save', {
        supplier_id: '',
        expect_date: '',
        wh: 'WH-01',
        items,
      })
      const [{ iid }] = (await get(`/lists/window?list=purchases&of=${id}`)).rows
      next()
      // One purchase in four arrives as two equal receipts at the same minute, such as 50 and 50
      // of 100.
      const parts = random(4) ? [qty] : [qty / 2, qty / 2]
      for (const total of parts)
        await post(oneOf(['方圆', '秦岭']), '/pur/receipt/create', {
          iid,
          total,
          good: total,
          why: '—',
          wh: 'WH-01',
          loc: '',
        })
    }
    // Some finished goods move to the second store.
    const rows = (await get('/stock/list?kw=产品')).list.filter(
      ({ wh, qty }: any) => wh === '成品仓' && qty > 40,
    )
    // Only rows above 40 were taken and at most 30 pieces leave, so the move can't run short.
    for (const { sku } of rows.slice(0, 2)) {
      next()
      const move = { sku, fromWh: 'WH-02', toWh: second, qty: 1 + random(30), toLoc: '', note: '' }
      const { no } = await post('方圆', '/wms/move/send', move)
      next()
      await post('秦岭', '/wms/move/receive', { no })
    }
  }
  const [all] = await inside(
    ({ sql }) => sql<{ moves: number }>`select count(*) as moves from stock_docs where company = ${COMPANY}`,
  )
  // A share of questions tells nothing if hardly anything was booked, so the month has to be a
  // full one first.
  expect(all!.moves).toBeGreaterThan(700)
  for (const question of questions)
    expect(question).toMatch(/^\S+ 已登记过 \S+ \d+ 件（.*\d\d:\d\d）。是同一批吗？$/)
  // Each question counts, also a second one about the same paper. With 701 moves, 21 questions
  // pass and 22 don't.
  expect(questions.length / all!.moves).toBeLessThan(0.03)
}, 300_000)
