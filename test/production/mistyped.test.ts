/*
 * Follows one mistyped figure from the worker's phone to the office. Everything up to the check-in
 * is sent straight to the server, in this order because later records need codes and numbers that
 * earlier ones return. After that the phone turns 400 into 40 and the office turns 40 into 0, and
 * both times GET /prod/wo tells whether the work order followed.
 */
import { expect, test } from 'vitest'
import { openHouse, sees, tap, tapInSheet } from '../browser'
import { newCompany } from '../company'

const house = await openHouse()

test('a worker who has typed 400 for 40 corrects it on the phone, and a planner takes back what was never made', async () => {
  const owner = await newCompany(house)
  const worker = await owner.hire('何小川', '员工')
  // One piece out of a base of one at a yield of 100 makes reported and finished quantities equal,
  // so that done can be compared with the typed number.
  const output = { outKind: 'finished', outName: '外壳', outSku: '', outQty: 1, outUnit: '件', yield: 100 }
  const pay = {
    mode: '计件',
    rate: 0.5,
    stdH: 0,
    speed: 0,
    speedUnit: '件/小时',
    workMode: '人工',
    maxWorkers: 9,
  }
  const ins = [{ sku: '', kind: '原料', name: '色母', qty: 1, unit: 'g', basis: 'batch' }]
  const steps = [{ name: '注塑', ...output, ...pay, ins }]
  const { code: rt } = await owner.send('POST /route/save', {
    prod: '外壳',
    base: 1,
    unit: '件',
    steps,
  } as never)
  const contact = { type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }
  const { id: party } = await owner.send('POST /bizdata/customer/save', { ...contact, n: '远山' } as never)
  const items = [{ product_code: 'G1', product_name: '外壳', unit: '件', qty: 1000, price: 20 }]
  // The customer's id comes back with two characters in front of the number that the order wants.
  const head = { customer_id: Number(party.slice(2)), customer_name: '', order_date: '', deliver_date: '' }
  const { order_no: order } = await owner.send('POST /so/save', {
    ...head,
    items,
    confirmed: true,
    seen: { newest: 0 },
  } as never)
  const plan = {
    seen: { newest: 0 },
    order,
    rt,
    qty: 1000,
    unit: '件',
    machine: '',
    team: '',
    plan: '',
    due: '',
  }
  const { no } = await owner.send('POST /prod/wo/save', plan as never)
  const station = { code: `RTS-${rt}-1`, worker: `u${worker.id}` }
  const duty = { ...station, mode: '兼管', env: Array(5).fill(true), dev: 'D' } as const
  await worker.send('POST /floor/check-in', duty)

  const phone = await worker.open('go=mes')
  await tap(phone, '工艺路线')
  await tap(phone, '外壳')
  await tap(phone, '🔍 扫码报工')
  await phone.getByLabel('完成数量').fill('400')
  await tap(phone, '提交报工并领料')
  // 400 pieces at 0.5 each.
  await sees(phone, '工资 ¥200')
  await tapInSheet(phone, '数量有误')
  await sees(phone, '正确的数量是多少')
  // The field takes the right total, not the difference: done has to be 40 afterwards, neither 360
  // nor 440.
  await phone.getByLabel('正确的数量是多少').fill('40')
  await tapInSheet(phone, '确定')
  await sees(phone, '已更正')
  expect(await owner.send(`GET /prod/wo?no=${no}` as never)).toMatchObject({ done: 40 })
  await phone.goto(`${house.address}local.html?go=mes`)
  await tap(phone, '工艺路线')
  await sees(phone, '工序报工记录')
  await phone.getByText('工序报工记录').scrollIntoViewIfNeeded()

  const office = await owner.open('go=mes', { size: 'desktop' })
  await tap(office, '工艺路线')
  await office.getByText('工序报工记录').scrollIntoViewIfNeeded()
  await office
    .getByRole('row', { name: /何小川|注塑.*40 件/ })
    .getByRole('button', { name: '撤回' })
    .click()
  await sees(office, '正确的数量是多少')
  // Left empty, the same field withdraws the report altogether, which brings done back to 0.
  await office.getByLabel('正确的数量是多少').fill('')
  await tapInSheet(office, '确定')
  await sees(office, '已撤回')
  expect(await owner.send(`GET /prod/wo?no=${no}` as never)).toMatchObject({ done: 0 })
  for (const each of [office, phone]) await each.context().close()
})
