import { expect, test } from 'vitest'
import type { Session } from '../api/shell/session'
import { type Database, openDatabase } from './base/database'
import { sources } from './base/lists'
import { moveDemoOn } from './demo-days'
import { COMPANY, openTestApp, PASSWORD } from './testing/app'
import { JSON_COLUMNS } from './testing/json-columns'
import { OLDER, olderData, upgradedData } from './testing/older-data'
import { misfits, storedJson } from './testing/stored-json'

/** What is stored is the same on both engines. */
const onSqlite = test.runIf(process.env.ENGINE !== 'postgres')

/** The owner's phone in that data. */
const OWNER = '13700000001'

test('the data of an older version keeps its figures, and what was half done is finished', async () => {
  const app = await openTestApp(await olderData())
  const device = { device_type: 'pc', device_id: 'pc', device_name: '' }
  const login = await app.call('POST /auth/login', {
    body: { loginType: 'password', account: OWNER, password: PASSWORD, ...device },
  })
  const { token } = login.data as Session
  async function get(path: string): Promise<any> {
    const { ok, msg, data } = await app.call(`GET ${path}`, { token })
    expect({ ok, msg }, path).toMatchObject({ ok: true })
    return data
  }
  const post = async (path: string, body: object) =>
    expect(await app.call(`POST ${path}`, { token, body }), path).toMatchObject({ ok: true })
  const stock = async () =>
    Object.fromEntries(
      (await get('/stock/list')).list.map(({ name, qty }: { name: string; qty: number }) => [name, qty]),
    )
  const rows = async (list: string) =>
    (await get(`/lists?${list}=`))[list].rows.map(([, row]: [number, object]) => row)

  // What the older version showed on the day before.
  expect(await stock()).toEqual({ 钢板: 217, 喷塑粉: 58, 纸箱: 100, 防锈油: 0, '成品·铰链': 0 })
  expect(await get('/sales/account-totals')).toMatchObject({ amt: 31_640, back: 8000, due: 1492 })
  expect(await get('/pur/accounts')).toMatchObject([{ amt: 25_440, recv: 16_000, payable: 16_000 }])
  const { list: accounts, balanced } = await get('/fin/trial?period=2025-12')
  expect([balanced, accounts.map(({ code, end }: any) => `${code} ${end}`).join()]).toEqual([
    true,
    '1002 205000,1122 1492,1403 11696,2202 19016,4001 200000,5001 5304,6001 9492,6401 2016,6602 3000',
  ])
  const { slips } = await get('/hr/pay/sheet?month=2025-11')
  expect(slips.map(({ name, base, perf }: any) => `${name} ${base} ${perf}`)).toEqual([
    '沈海棠 13050 1305',
    '方立 8700 870',
    '顾明 6525 653',
    '林岚 8700 870',
    '何小川 388 0',
    '石青 150 0',
  ])

  expect(await get('/archive/detail?id=C-001')).toMatchObject({ party: { name: '北岸家具', level: 'B 级' } })

  // The rest of a purchase arrives; the rest of an order is made, received and delivered.
  const [powder] = (await rows('purchases')).filter(({ mat }: any) => mat === '喷塑粉')
  const goods = { total: 50, good: 50, why: '外观破损', wh: 'WH-01', loc: '' }
  await post('/pur/receipt/create', { iid: powder.iid, ...goods })
  const by = { id: '', name: '何小川' }
  await post('/proc/report', { rt: 'RT-01', step: 2, qty: 7100, wo: 'WO-2204', by })
  const place = { wh: 'WH-02', loc: '', quality: '合格' }
  await post('/prod/wo/receive', { no: 'WO-2204', qty: 8000, ...place })
  expect(await stock()).toMatchObject({ 喷塑粉: 108, '成品·铰链': 8000 })
  await post('/so/deliver', { order_id: 2 })
  expect(await stock()).toMatchObject({ '成品·铰链': 0 })
  expect(await get('/sales/account-totals')).toMatchObject({ due: 1492 + 18_080 })
  await app.close()
})

test('the older demonstration moves on by a day, also where an upgrade has given its rows another form', async () => {
  const app = await openTestApp(await olderData())
  const nextOf = async () => {
    const [row] = await app.database.sql<{ data: string }>`
      select data from list_rows where company = ${COMPANY} and list = 'customers' and key = 'C-002'`
    return JSON.parse(row!.data).nextFollow
  }
  const before = await nextOf()
  await app.database.change((change) => moveDemoOn.run(change, Date.now(), app.database))
  expect(await nextOf()).not.toBe(before)
  await app.close()
})

onSqlite(
  'what older versions have stored fits the types of today, in each list and each column of JSON',
  async () => {
    const places = await Promise.all(OLDER.map(upgradedData))
    const stored = places.flatMap(({ folder }) => [...storedJson(folder)])
    for (const { drop } of places) await drop()
    const advice =
      'Older rows don’t fit. Bring them into today’s form by an entry in their subsystem’s `upgrades`, or make the field optional ' +
      '(docs/add-a-field.md, "Rows that are stored already")'
    expect(misfits(stored), advice).toEqual([])

    const listed = [...sources].flatMap(([name, { begin }]) => (begin ? name : [])) // the others are tables
    const filled = new Set(stored.map(({ place }) => place))
    const empty = [...listed, ...Object.keys(JSON_COLUMNS)].filter((place) => !filled.has(place))
    const command = 'No older rows. Add some of today’s: `npm run older-rows -- <the test that stores them>`'
    expect(empty, command).toEqual([])
  },
)

test('upgrades change only what they are there for', async () => {
  const place = await olderData()
  /** The fields of the factory's own rows, by list, key and name. */
  async function fieldsOf({ sql }: Pick<Database, 'sql'>) {
    const rows = await sql<{ list: string; key: string; data: string }>`
      select list, key, data from list_rows where company = 417 and data is not null`
    return new Map(
      rows.flatMap(({ list, key, data }) =>
        Object.entries(JSON.parse(data)).map(([name, value]) => [
          `${list} ${key} ${name}`,
          { field: `${list}.${name}`, value: JSON.stringify(value) },
        ]),
      ),
    )
  }
  const older = await openDatabase(place)
  const before = await fieldsOf(older)
  await older.close()
  const app = await openTestApp(place)
  const after = await fieldsOf(app.database)
  const held = [...before].filter(([, { field }]) => sources.has(field.split('.')[0]!))
  const changed = held.filter(([at, { value }]) => after.get(at)?.value !== value)
  const fields = new Set(changed.map(([, { field }]) => field).filter((field) => !field.endsWith('.rev')))
  // Enter here what your upgrade renames or reckons anew. Whatever else is named is lost or overwritten.
  const renewed: string[] = []
  expect([...fields].sort()).toEqual(renewed)
  await app.close()
})

onSqlite('an older database gets the columns and indexes of a new one', async () => {
  async function layoutOf({ sql }: Database) {
    const columns = await sql<{ found: string }>`
      select t.name || ' ' || c.name as found from sqlite_master t join pragma_table_info(t.name) c
      where t.type = 'table'`
    const indexes = await sql<{
      found: string
    }>`select sql as found from sqlite_master where type = 'index' and sql <> ''`
    return [...columns, ...indexes].map(({ found }) => found.replace(/\s+/g, ' ').toLowerCase()).sort()
  }
  const [older, made] = [await openTestApp(await olderData()), await openTestApp()]
  expect(await layoutOf(older.database)).toEqual(await layoutOf(made.database))
})
