import { expect, test } from 'vitest'
import type { ListName } from '../../api/lists'
import { nextVersion } from '../base/lists'
import { linkHolders } from '../finance/ledger/assets'
import { COMPANY, OTHER_COMPANY, shareTestApp } from '../testing/app'
import { CUSTOMERS } from './customers/parties'
import { CONTRACTS, NODES } from './customers/records'
import { linkNodes } from './customers/upgrades'
import { ORDERS } from './orders/orders'
import { CHAIN_ORDERS } from './orders/records'
import { linkOrders } from './orders/upgrades'

const app = await shareTestApp()

test('records that named customers, contracts and people are linked, unless two have the name', async () => {
  await app.database.change(async (given) => {
    const change = { ...given, session: { company: OTHER_COMPANY } }
    const demonstration = { ...given, session: { company: COMPANY } }
    /** As the versions before stored a row. */
    async function store(list: ListName, key: string | number, row: object, { session } = change) {
      const version = await nextVersion({ ...given, session }, list)
      await change.sql`insert into list_rows (company, list, key, place, version, ref, at, data)
        values (${session.company}, ${list}, ${String(key)}, ${version}, ${version}, '', '', ${JSON.stringify(row)})`
    }
    const [customer] = await CUSTOMERS.all(demonstration)
    for (const [id, name] of Object.entries({ 'C-001': '远山', 'C-002': '近水', 'C-003': '近水' }))
      await CUSTOMERS.put(change, { ...customer!, id, name })
    for (const cus of ['远山', '近水', '过客'])
      await store('orders', cus, { id: cus, cus, st: '待排产', tl: [] })
    await store('chainOrders', 1, { id: 1, party: '', customer_name: '远山', status: 0, items: [] })
    await linkOrders(change)
    expect(await CHAIN_ORDERS.get(change, 1)).toMatchObject({ party: 'C-001' })
    expect((await ORDERS.all(change)).map(({ party }) => party)).toEqual(['C-001', undefined, undefined])

    const [contract] = await CONTRACTS.all(demonstration)
    await CONTRACTS.put(change, { ...contract!, id: 7, party: 'C-002', no: 'HT-1' })
    await store('contractNodes', 1, { id: 1, party: 'C-002', cno: 'HT-1', name: '交付', status: '待完成' })
    await linkNodes(change)
    expect(await NODES.get(change, 1)).toMatchObject({ contract: 7, name: '交付' })

    const asset = { code: 'FA-0001', use_dept: '仓储部', keeper: '李小满' }
    await store('fixedAssets', 101, { id: 101, ...asset }, demonstration)
    await store('fixedAssets', 102, { id: 102, ...asset, keeper: '过客' }, demonstration)
    await linkHolders(demonstration)
    const kept = await change.sql<{ data: string }>`select data from list_rows
      where company = ${COMPANY} and list = 'fixedAssets' and key > '100' and key < '103' order by key`
    expect(kept.map(({ data }) => JSON.parse(data).keeperIs)).toMatchObject([{ id: 3 }, undefined])
  })
})
