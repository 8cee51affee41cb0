/*
 * Prepares a sample for each listed production endpoint: first the rows that a request needs, then
 * the value to send or to edit. Entries under `edits` return what identifies a row that now
 * exists, some with the names of `fields` in it; entries under `adding` return a request body, or
 * `false`. Rows get there in two ways: directly through the table records and booking functions
 * inside `database.change`, or through `call`, where an endpoint's own answer supplies the id or
 * number. The helpers at the top store a routing, a line or a running work order, and hand back
 * the codes that the entries spread into their bodies.
 */
import type { WorkOrder } from '../../api/production/orders/work-orders'
import type { Database } from '../base/database'
import { demoOrders, ORDERS } from '../sales/orders/orders'
import { PRODUCT_BILLS } from '../sales/orders/materials/product-bills'
import type { AccessSamples, Call } from '../testing/access'
import { OTHER_COMPANY } from '../testing/app'
import { stockShelf } from '../testing/shelf'
import { workersOf } from './floor/workers'
import { demoAssemblyRoutings } from './materials/assembly/demo'
import { ASSEMBLY_ROUTINGS } from './materials/records'
import { demoWorkOrders } from './orders/demo'
import { WORKORDERS } from './orders/records'
import { demoLines } from './structure/demo-lines'
import { demoRoutings } from './structure/demo-routings'
import { LINES, ROUTINGS } from './structure/records'
import { bookWork } from './work-done/book-work'

/**
 * The company alone is enough for the plain table writes below. Bookings of stock and work get a
 * session with a user and a name as well.
 */
const session = { company: OTHER_COMPANY }
const keeper = { ...session, user: 1, name: '仓管' }
/**
 * Two samples use it: one sends it as it is, the other spreads it with its own name and quantity,
 * so the shared object is never changed.
 */
const OUTPUT = { sku: '', name: '机壳', unit: '件', qty: 1, wo: '', note: '', by: '' }
const nobody = { id: '', name: '' }

/**
 * Stores the first demonstration routing for the other company and returns only its code and one
 * step's id. A caller that needs the routing itself looks it up again by these two.
 */
async function newRouting(database: Database) {
  const routing = demoRoutings()[0]!
  await database.change(({ sql }) => ROUTINGS.put({ sql, session }, routing))
  // Takes the first step that isn't automatic. A routing with none but automatic steps would throw
  // here, since `find` would then return undefined.
  return { rt: routing.code, step: routing.steps.find(({ workMode }) => workMode !== '自动')!.id }
}

/**
 * The first parameter is unused. It is there so that the function fits as an `adding` entry
 * itself, while the report sample can also call it to get a dispatch body.
 */
async function toLine(_: Call, database: Database) {
  const { rt, step } = await newRouting(database)
  const line = demoLines()[0]!
  await database.change(({ sql }) => LINES.put({ sql, session }, line))
  // The members come from the line just stored, so the dispatch names people who belong to that
  // line.
  return {
    lineId: line.id,
    rt,
    qty: 5,
    steps: [step],
    members: line.members,
    shift: '白班',
    by: '',
    note: '',
  }
}

/** A work order of 100 pieces that was picked, with an operation that runs, and enough material for another pick. */
async function workOrder(database: Database, state: Partial<WorkOrder> = {}) {
  // `state` is spread last, so it overrides everything set here: with `done: 100` and a finished
  // state the order starts out complete instead of at 0 of 100.
  const order = { ...demoWorkOrders()[0]!, qty: 100, done: 0, atLine: undefined, ...state }
  // This becomes the order's only operation. With 0 of 100 pieces done, the quantity of 1 returned
  // below fits easily.
  const running = { ...order.ops[0]!, qty: 100, done: 0, st: '进行中' as const }
  await database.change(async ({ sql }) => {
    await WORKORDERS.put({ sql, session }, { ...order, ops: [running] })
    const change = { sql, session: { ...session, user: 1, name: '岚峪' } }
    // The pick sample takes 1 of these 9, from the same code and warehouse.
    await stockShelf(change, [{ sku: 'M-9', wh: 'WH-01', qty: 9, fresh: { name: '胶', unit: 'kg' } }])
  })
  return { no: order.no, id: running.id, qty: 1 }
}

export const samples: AccessSamples = {
  edits: {
    'POST /workshop/save': async (call) => {
      const { data } = await call('POST /workshop/save', { name: '一车间', mgr: nobody, area: 0, note: '' })
      return { ...data, fields: ['name', 'note'] }
    },
    'POST /line/save': async (call) => {
      const line = { name: '甲线', wsId: 'WS-01', type: '', leader: nobody, members: [] }
      return { ...(await call('POST /line/save', line)).data, fields: ['name', 'type'] }
    },
    'POST /line/edit': async (call) => {
      const line = { name: '乙线', type: '', team: '', leader: nobody, machines: [], cap: 1 }
      // An edit needs a line that exists, so one is created through the other endpoint and its id
      // is used.
      return { id: (await call('POST /line/new', line)).data.id }
    },
    'POST /fac/save': async (call) => {
      const { data } = await call('POST /fac/save', { level: 'factory', name: '一厂' })
      return { ...data, fields: ['name', 'remark'] }
    },
    'POST /asm/routing/save': async (_, database) => {
      const routing = demoAssemblyRoutings()[0]!
      const good = { product_code: routing.prod, product_name: routing.name }
      // The bill carries the routing's product code, so both rows stored below speak of the same
      // product.
      const bill = { id: 1, ...good, sku: 'P-1', mat_name: '料', qty: 1, loss_pct: 0 }
      await database.change(async ({ sql }) => {
        await PRODUCT_BILLS.put({ sql, session }, bill)
        await ASSEMBLY_ROUTINGS.put({ sql, session }, routing)
      })
      return { code: routing.code, fields: ['speed', 'base'] }
    },
    'POST /prod/op/hours': async (_, database) => {
      // The demonstration order goes in unchanged here, without the quantities and the running
      // state that `workOrder` sets.
      const order = demoWorkOrders()[0]!
      await database.change(({ sql }) => WORKORDERS.put({ sql, session }, order))
      return { no: order.no, id: order.ops[0]!.id }
    },
  },
  adding: {
    // Each report is confirmed once.
    'POST /prodreport/confirm': false,
    async 'POST /prod/wo/save'(_, database) {
      // The id is replaced, and the body below must name the same one.
      const order = { ...demoOrders()[1]!, id: 'A-9' }
      await database.change(({ sql }) => ORDERS.put({ sql, session }, order))
      return { order: order.id, qty: 5, unit: '副', machine: '', team: '', plan: '', due: '' }
    },
    async 'POST /prod/wo/pick'(_, database) {
      return { ...(await workOrder(database)), sku: 'M-9', wh: 'WH-01', by: '' }
    },
    'POST /prod/wo/report': (_, database) => workOrder(database),
    async 'POST /prod/wo/receive'(_, database) {
      // All 100 pieces are done in this order, so receiving 1 stays within what was made.
      const { no } = await workOrder(database, { st: '已完工', done: 100 })
      return { no, qty: 1, wh: 'WH-02', loc: '', quality: '合格' }
    },
    async 'POST /prod/op/add'(_, database) {
      return { ...(await workOrder(database)), name: '裁切', machine: '', owner: '岚峪' }
    },
    // An order of its own: whether the pieces of a whole order's report are meant is asked once more.
    'POST /prod/op/report': (_, database) => workOrder(database, { no: 'WO-9001' }),
    async 'POST /proc/undo'(_, database) {
      const { rt, step } = await newRouting(database)
      const routing = demoRoutings().find(({ code }) => code === rt)!
      const at = { routing, step: routing.steps.find(({ id }) => id === step)! }
      const by = { id: 'u1', name: '' }
      // Books 5 pieces directly, so that there is a log whose number the sample can name. It then
      // undoes 4, fewer than were booked.
      const { log } = await database.change(({ sql }) =>
        bookWork({ sql, session: keeper }, { at, wo: '', by, qty: 5 }),
      )
      return { no: log.no, qty: 4 }
    },
    async 'POST /proc/report'(_, database) {
      return { ...(await newRouting(database)), qty: 1, wo: '', by: nobody }
    },
    async 'POST /floor/quick-report'(call, database) {
      const { rt, step } = await newRouting(database)
      const { id: worker } = (await workersOf({ sql: database.sql, session }))[0]!
      // Check-in and report must name the same step and worker: a quick report is refused unless
      // that worker is on duty at that step.
      const station = { code: `RTS-${rt}-${step}`, worker }
      // Check-in refuses when an answer to one of its start checks is missing or false, hence the
      // list of true values. The mode chosen here isn't bound by the step's limit.
      await call('POST /floor/check-in', { ...station, mode: '兼管', env: Array(5).fill(true), dev: 'DEV' })
      return { ...station, inputs: [], qty: 1, hours: 0, wo: '' }
    },
    'POST /line/dispatch': toLine,
    async 'POST /line/dispatch/report'(call, database) {
      // `toLine` dispatches a single step, so the first one in the answer is the one to report on.
      const { no, steps } = (await call('POST /line/dispatch', await toLine(call, database))).data
      return { no, seq: steps[0].seq, qty: 1, by: nobody }
    },
    async 'POST /floor/dispatch/save'(_, database) {
      const { rt, step } = await newRouting(database)
      const { id } = (await workersOf({ sql: database.sql, session }))[0]!
      return { rt, step, qty: 5, hours: 1, plan: '', members: [id] }
    },
    'POST /lineside/output': async () => OUTPUT,
    async 'POST /asm/report'(_, database) {
      const routing = demoAssemblyRoutings()[0]!
      await database.change(({ sql }) => ASSEMBLY_ROUTINGS.put({ sql, session }, routing))
      return { art: routing.code, qty: 1, hours: 1, mode: '计件', rate: 1 }
    },
    async 'POST /asm/line'(_, database) {
      const good = { product_code: 'ASM-1', product_name: '机箱', sku: 'ASM-P', mat_name: '钢板' }
      await database.change(async ({ sql }) => {
        // The bill asks for 1 plate per product without loss, so making 1 needs 1 of the 99
        // stocked next.
        await PRODUCT_BILLS.put({ sql, session }, { ...good, id: 99, qty: 1, loss_pct: 0 })
        await stockShelf({ sql, session: keeper }, [
          { sku: 'ASM-P', wh: 'WH-01', qty: 99, fresh: { name: '钢板', unit: '张' } },
        ])
      })
      return { fg: 'ASM-1', qty: 1, wh: '' }
    },
    async 'POST /asm/simple'(call, database) {
      // Puts 9 pieces out first and takes their code from the answer. The sample then uses 1 of
      // them.
      const { output } = (await call('POST /lineside/output', { ...OUTPUT, name: '机壳坯', qty: 9 })).data
      const fresh = { name: '成品·机壳', unit: '件', cat: '成品' }
      await database.change(({ sql }) =>
        stockShelf({ sql, session: keeper }, [{ sku: 'ASM-2', wh: 'WH-02', qty: 1, fresh }]),
      )
      return { semi: output.sku, used: 1, fg: 'ASM-2', made: 1, wh: '' }
    },
  },
}
