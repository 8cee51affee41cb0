/**
 * A company in the middle of its business. Once customers, materials, suppliers, people or departments have changed
 * their names, or share one, everything that was begun goes on to the same figures.
 */
import { expect, test } from 'vitest'
import { dayText, thisMonth } from '../../api/times'
import { PHONES, shareTestApp } from '../testing/app'
import { FAN } from '../testing/devices'
import { openCompany } from '../testing/company'
import { material } from '../testing/materials'
import { MATERIALS } from '../warehouse/masters/materials'
import { followMaster } from '../warehouse/masters/material-master'
import { stockRows } from '../warehouse/stock/rows'
import { stockShelf } from '../testing/shelf'

const app = await shareTestApp()
/**
 * Notices are read once for each of these roles, so one that reaches the wrong role shows as a
 * difference.
 */
const ROLES = ['admin', 'manager', 'staff'] as const
const [BOSS, WORKER] = [1, 3]
const UNTYPED = { type: '', contact: '', ph: '', addr: '', term: '', note: '' }

/**
 * Sets up the same business in whichever company it is given, so that two of them can differ only
 * by what is renamed before `goOn` is called. Amounts and quantities differ within each pair of
 * customers, materials and suppliers: a record that ends up with the wrong one changes a figure.
 */
async function openBusiness(company: number) {
  const { inside, post, get } = await openCompany(app, company)
  await inside(async (change) => {
    for (const [sku, name, price] of [
      ['M-1', '钢板', 10],
      ['M-2', '螺丝', 3],
    ] as const) {
      // The prices, 10 and 3, are far enough apart that costs or needs taken from the wrong
      // material can't come out alike.
      await MATERIALS.put(change, material({ sku, name, unit: '张', price }))
      await stockShelf(change, [{ sku, wh: 'WH-01', qty: 1000, fresh: { name, unit: '张' } }])
    }
  })

  const [dept, office] = [await newDept('设备部'), await newDept('办公室')]
  async function newDept(name: string) {
    // Saving answers with a list of departments, not with the new one, so its id is found by the
    // name. That works because the names are still distinct at this point.
    return (await post('/dept/save', { id: 0, name })).find((each: { name: string }) => each.name === name).id
  }
  await post('/hr/emp/enrol')
  await post('/dept/save', { id: dept, was: {}, now: { heads: ['E002'] } })

  // Each customer has an order in production, a bill that somebody typed, a contract and an opportunity.
  await post('/cost/bom/save', {
    product_code: 'G1',
    product_name: '机箱',
    sku: 'M-1',
    mat_name: '',
    qty: 0.5,
    loss_pct: 0,
  })
  const customers: { id: string; order_id: number; receivable: number; work: { id: number; qty: number } }[] =
    []
  // At 0.5 of M-1 for each piece and no loss, the orders need 50 and 150 sheets, well within the
  // 1000 in store.
  for (const [n, qty] of [
    ['远山', 100],
    ['近水', 300],
  ] as const) {
    const { id } = await post('/bizdata/customer/save', { ...UNTYPED, n, credit: 50_000 })
    // The order and the opportunity take the bare number of the customer, the contract the whole
    // id: 'C-001' becomes 1.
    const rid = Number(id.slice(2))
    const items = [{ product_code: 'G1', product_name: '机箱', unit: '台', qty, price: 20 }]
    const days = { order_date: '', deliver_date: '' }
    // The order is given the customer's number and an empty name, so the number is its tie to the
    // customer.
    const { id: order_id } = await post('/so/save', { customer_id: rid, customer_name: '', ...days, items })
    await post('/so/to-wo', { order_id })
    const work = (await get(`/so/detail?id=${order_id}`)).wos[0]
    const bill = { received: '', order_no: '', invoice_no: '', bill_date: '', due_date: '' }
    // Unlike the order, this bill says whose it is by name alone. If it were matched by that name
    // later on, a swap would move 100 of debt to the customer who owes 300, and the other way
    // round.
    const { id: receivable } = await post('/ar/save', { id: 0, customer: n, amount: String(qty), ...bill })
    const term = { from: dayText(), to: dayText(9), sign: dayText(), term: '' }
    await post('/contract/add', { party: id, no: `HT-${id}`, name: '框架', amount: qty, ...term })
    const more = { amount: qty, stage: 'need', expect_date: '', remark: '' }
    await post('/crm/opp/save', { id: 0, title: '商机', customer_id: rid, ...more })
    customers.push({ id, order_id, work, receivable })
  }
  const [first] = customers
  // The worker becomes the owner of the first customer, and `seen` later lists the customers that
  // the staff role gets to see.
  await post('/archive/assign', {
    id: first!.id,
    was: { team: { owner: 0, collabs: [] } },
    now: { team: { owner: WORKER, collabs: [] } },
  })
  const suppliers = []
  for (const [name, amount] of [
    ['金桥', 10],
    ['银河', 20],
  ] as const) {
    const { id } = await post('/archive/add', {
      kind: 'supplier',
      name,
      tel: '',
      contact: '',
      addr: '',
      tag: '',
    })
    const term = { from: dayText(), to: dayText(9), sign: dayText(), term: '' }
    await post('/contract/add', { party: id, no: `CG-${id}`, name: '供货', amount, ...term })
    suppliers.push(id)
  }

  // Department and keeper are given as plain names here, with no id beside them, so this asset is
  // what a swap of departments or a worker's new name puts to the test.
  const asset = { name: '冲床', cat: 'machine', spec: '', origin_value: '12000', buy_date: '2024-01-10' }
  const holder = { use_dept: '设备部', location: '', keeper: '李小满', dep_years: '10', salvage_rate: '5' }
  await post('/fin/asset/save', { id: 0, ...asset, ...holder })
  const { id: device } = await post('/bizdata/device/save', FAN)
  // Reporter and assignee are sent as a name and an id together. After a renaming the two may
  // disagree, and the notices must still reach the same people.
  const fault = { id: device, fault: '异响', level: '中', by: '岚峪', byId: BOSS }
  const { fid } = await post('/device/repair/report', fault)
  await post('/device/repair/assign', {
    id: fid,
    assignee: '李小满',
    assigneeId: WORKER,
    estH: 1,
    sku: '',
    qty: 0,
  })
  // The patrol point holds its people by id and carries no name of theirs.
  const point = { point: '门口', area: '', freq: '每日 1 次', typeId: 1, ownerId: WORKER, users: [WORKER] }
  await post('/patrol/point/save', { id: 0, ...point })

  /** Goes on with everything that was begun, and answers the figures. */
  async function goOn() {
    // The needs are read first, while nothing has been issued or finished; afterwards stock and
    // open work have changed. The steps below then run in the order of the business: material out,
    // goods made, goods delivered, money received.
    const { rows: needs } = await post('/mrp/from-so')
    for (const { order_id, work, receivable } of customers) {
      await post('/wo/issue', { wo_id: work.id })
      await post('/wo/finish', { wo_id: work.id, good_qty: work.qty, bad_qty: 0 })
      await post('/so/deliver', { order_id })
      await post('/ar/receive', { id: receivable, amount: '10' })
    }
    const paid = { amount: 500, way: '现金', at: '', note: '' }
    await post('/sales/payment/save', { party: first!.id, ...paid })
    await post('/cost/wo/calc')
    await post('/fin/asset/depreciate', { period: thisMonth() })
    await post('/device/repair/done', { id: fid }, 'staff')
    // The fault is reported a second time once its repair is done, with the reporter's name as it
    // was before any renaming.
    await post('/device/repair/report', fault, 'staff')
    // Read after all the steps above, so that the notices they raise are included. The lists come
    // back in the order of ROLES, whichever call ends first.
    const titles = await Promise.all(
      ROLES.map(async (role) =>
        (await get('/notice/list', role)).list.map(({ title }: { title: string }) => title),
      ),
    )
    // Keeps just the listed fields of each row. Names are meant to differ after a renaming and
    // would spoil the comparison.
    const unnamed = (rows: any[], ...fields: string[]) =>
      rows.map((row) => Object.fromEntries(fields.map((field) => [field, row[field]])))
    // Ids and numbers are compared too, which relies on each new company numbering its records
    // alike. M-0 is dropped from the stock because one of the renamings brings it in, and the
    // stock lines are sorted so that the order of rows doesn't matter.
    return {
      needs: unnamed(needs, 'sku', 'gross_qty', 'stock_qty', 'amount'),
      accounts: unnamed(await get('/sales/accounts'), 'id', 'due', 'bands'),
      turnovers: unnamed(await get('/sales/turnovers'), 'ordered', 'back', 'owed'),
      orders: await Promise.all(
        customers.map(async ({ id }) => (await get(`/sales/customer-orders?id=${id}`)).length),
      ),
      crm: unnamed(
        (await get('/crm/customer/list')).list,
        'id',
        'opp_amount',
        'ar_balance',
        'received_total',
      ),
      seen: unnamed((await get('/archive/totals?kind=customer', 'staff')).first, 'id'),
      contracts: unnamed((await get('/contract/list')).list, 'no', 'party', 'amount', 'linked'),
      costs: unnamed((await get('/cost/wo/list')).list, 'wo_no', 'product_code', 'mat_cost'),
      stock: (await inside((change) => stockRows(change)))
        .filter(({ sku }) => sku !== 'M-0')
        .map(({ sku, wh, qty }) => `${sku} ${wh} ${qty}`)
        .toSorted(),
      assets: unnamed((await get('/fin/asset/list')).list, 'code', 'subject_code', 'acc_dep', 'net_value'),
      patrols: (await get('/patrol/today', 'staff')).tasks.length,
      told: titles,
    }
  }
  return { inside, post, get, customers, suppliers, dept, office, goOn }
}

type Business = Awaited<ReturnType<typeof openBusiness>>

async function renameMaterial({ inside }: Business, sku: string, name: string) {
  // The old row has to be read before the new one is put. The put is awaited among the arguments,
  // so the new name is already stored when `followMaster` starts with both rows.
  await inside(async (change) => {
    const before = (await MATERIALS.get(change, sku))!
    await followMaster(change, sku, before, await MATERIALS.put(change, { ...before, name }))
  })
}
const renameParty = ({ post }: Business, id: string, was: string, now: string) =>
  post('/archive/save', { id, was: { name: was }, now: { name: now } })
const renameDept = ({ post }: Business, id: number, was: string, now: string) =>
  post('/dept/save', { id, was: { name: was }, now: { name: now } })

/**
 * Each key completes the title of a test, and its function runs between opening the business and
 * going on with it.
 */
const renamings: Record<string, (business: Business) => Promise<unknown>> = {
  // The swap goes by way of a third name, so that no two customers share one at any moment. Each
  // call must give as `was` the name held just then: the first customer is '新的' by the last step.
  async 'two customers swap their names'(business) {
    const [first, second] = business.customers
    await renameParty(business, first!.id, '远山', '新的')
    await renameParty(business, second!.id, '近水', '远山')
    await renameParty(business, first!.id, '新的', '近水')
  },
  'the second customer gets the first one’s name': (business) =>
    renameParty(business, business.customers[1]!.id, '近水', '远山'),
  // No third name here: between the two steps both materials are called '螺丝'.
  async 'two materials swap their names'(business) {
    await renameMaterial(business, 'M-1', '螺丝')
    await renameMaterial(business, 'M-2', '钢板')
  },
  'a new material gets the first one’s name': ({ inside }) =>
    inside((change) =>
      stockShelf(change, [{ sku: 'M-0', wh: 'WH-01', qty: 5, fresh: { name: '钢板', unit: '张' } }]),
    ),
  // Contracts are what tie these two to the figures: their party and amounts, 10 and 20, must stay
  // paired.
  async 'two suppliers swap their names'(business) {
    const [first, second] = business.suppliers
    await renameParty(business, first, '金桥', '新的')
    await renameParty(business, second, '银河', '金桥')
    await renameParty(business, first, '新的', '银河')
  },
  'the second supplier gets the first one’s name': (business) =>
    renameParty(business, business.suppliers[1], '银河', '金桥'),
  'a worker gets the manager’s name': ({ post }) => {
    // The other fields repeat what the member already has, and the new name travels in `now`.
    // Afterwards two members share the manager's name.
    const member = { name: '李小满', phone: PHONES.staff, role: 'staff', status: 1, deptId: 0 }
    return post(
      `/member/${WORKER}`,
      { ...member, was: { name: '李小满' }, now: { name: '陈国梁' } },
      'admin',
      'PUT',
    )
  },
  // The asset was saved under '设备部', a name that belongs to the other department at the end.
  async 'two departments swap their names'(business) {
    await renameDept(business, business.dept, '设备部', '新的')
    await renameDept(business, business.office, '办公室', '设备部')
    await renameDept(business, business.dept, '新的', '办公室')
  },
}

/**
 * Each business gets a company of its own, from 101 on, so that no records of one run enter the
 * figures of another.
 */
let companies = 100
/**
 * The yardstick: the same business carried on with no renaming at all. It is worked out once,
 * before the tests run.
 */
const untouched = await (await openBusiness(++companies)).goOn()

test.each(Object.entries(renamings))('no figure, right or notice changes when %s', async (_, rename) => {
  const business = await openBusiness(++companies)
  // The renaming must come after the business is opened and before it goes on. Earlier, the
  // records would be made with the new names; later, nothing would be left to go wrong.
  await rename(business)
  expect(await business.goOn()).toEqual(untouched)
})
