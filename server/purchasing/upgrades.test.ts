import { expect, test } from 'vitest'
import { orderFigures } from '../../api/purchasing/hub/figures'
import type { ListName } from '../../api/lists'
import { nextVersion } from '../base/lists'
import { SUPPLIERS } from './suppliers'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { demoMaterials } from '../warehouse/demo'
import { MATERIALS } from '../warehouse/materials'
import { stockShelf } from '../testing/shelf'
import { addDocument } from '../warehouse/stock'
import { WEIGHTS, weightOf } from '../warehouse/weights'
import { demoFiles, demoPayments, demoPrepayments } from './hub/demo'
import { fileOf, SUPPLIER_PAYMENTS, orderByNumber, PREPAYMENTS, saveOrder } from './hub/records'
import { linkHub, linkPurchases, nameOrdersThatAreOver } from './upgrades'
import { VENDORS } from '../warehouse/vendors'

const app = await shareTestApp()
const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }

test('records that named their materials and suppliers are linked, unless two have the name', async () => {
  await app.database.change(async (given) => {
    const change = { ...given, session }
    /** As the versions before stored a row: without ids, and under its name where that was the key. */
    async function store(list: ListName, key: string, row: object) {
      const version = await nextVersion(change, list)
      await change.sql`insert into list_rows (company, list, key, place, version, ref, at, data)
        values (${OTHER_COMPANY}, ${list}, ${key}, ${version}, ${version}, '', '', ${JSON.stringify(row)})`
    }
    const goods = { W: '白卡', G1: '灰卡', G2: '灰卡' }
    for (const [sku, name] of Object.entries(goods))
      await stockShelf(change, [{ sku, wh: 'WH-01', qty: 9, fresh: { name, unit: '张' } }])
    await store('weights', '灰卡', { name: '灰卡', kg: 2, desc: '2 kg/张' })
    const vendor = { id: 'S-001', name: '金桥', mats: ['白卡', '灰卡', '红卡'], wsku: ['W', 'G2'] }
    await store('vendors', vendor.id, vendor)
    const { vid: _, ...material } = { ...demoMaterials()[0]!, sku: 'W', vendor: '金桥' }
    await store('materials', 'W', material)
    const receipt = {
      kind: '入库',
      mat: '白卡',
      sku: 'W',
      qty: 1,
      unit: '张',
      loc: '',
      st: '已入库',
    } as const
    await addDocument(change, { ...receipt, no: 'W-1', rel: '金桥 采购入库' })

    // The supplier has another name by now, and a namesake of the old one.
    const [supplier] = await SUPPLIERS.all({ ...change, session: { company: 8 } })
    await SUPPLIERS.put(change, { ...supplier!, id: 'S001', name: '远山（新）' })
    await SUPPLIERS.put(change, { ...supplier!, id: 'S002', name: '远山' })
    const [sample, payment, prepayment] = [demoFiles()[0]!.order, demoPayments()[0]!, demoPrepayments()[0]!]
    const line = (name: string, unit: string) => ({ name, unit, qty: 5, price: 1 }) as never
    const items = [line('白卡', '万张'), line('灰卡', '张')]
    const order = { ...sample, no: 'PO-1', supId: 'S001', sup: '远山', items, shipments: [], pays: [] }
    for (const each of [order, { ...order, no: 'PO-2', items: [line('白卡', '令')] }])
      await saveOrder(change, { order: each, receipts: [], payments: [] })
    const old = { supId: undefined, sup: '远山', demo: undefined }
    await store('supplierPayments', 'PAY-1', { ...payment, ...old, no: 'PAY-1', po: 'PO-1' })
    await store('prepayments', 'PRE-1', { ...prepayment, ...old, no: 'PRE-1', po: '' })
    await store('prepayments', 'PRE-2', { ...prepayment, ...old, sup: '青山', no: 'PRE-2', po: '' })

    await linkPurchases(change)
    await linkHub(change)
    expect(await VENDORS.get(change, 'S-001')).toMatchObject({ mats: ['W', 'G2', '红卡'], wsku: [] })
    expect(await MATERIALS.get(change, 'W')).toMatchObject({ vid: 'S-001' })
    expect([await weightOf(change, 'G1'), await weightOf(change, 'G2')]).toEqual([2, 2])
    expect(await WEIGHTS.count(change)).toBe(2)
    const codes = async (no: string) => (await orderByNumber(change, no))!.items.map(({ sku }) => sku)
    expect([await codes('PO-1'), await codes('PO-2')]).toEqual([['W', ''], ['']])
    expect(await SUPPLIER_PAYMENTS.all(change, { of: 'S001' })).toMatchObject([{ no: 'PAY-1' }])
    expect(await PREPAYMENTS.all(change, { of: 'S001' })).toMatchObject([{ no: 'PRE-1' }])
    expect(await PREPAYMENTS.all(change, { of: '青山' })).toMatchObject([{ no: 'PRE-2' }])
  })
  const token = await app.signIn('admin', OTHER_COMPANY)
  expect((await app.call('GET /wms/docs?vid=S-001', { token })).data!.list).toMatchObject([{ no: 'W-1' }])
})

test('an order that was over before it had a state of its own still awaits nothing', async () => {
  await app.database.change(async (given) => {
    const change = { ...given, session }
    const order = { ...demoFiles()[0]!.order, pays: [], st: '已验收' as const }
    const ended = { date: '2026-01-05', by: '王海' }
    for (const each of [
      { ...order, no: 'PO-8', ended },
      { ...order, no: 'PO-9' },
    ])
      await saveOrder(change, { order: each, receipts: [], payments: [] })
    await nameOrdersThatAreOver(change)
    expect(orderFigures(await fileOf(change, 'PO-8'))).toMatchObject({ isFull: true, transitQty: 0 })
    expect((await orderByNumber(change, 'PO-9'))!.st).toBe('已验收')
  })
})
