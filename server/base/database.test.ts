import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { type Database, openDatabase, states } from './database'
import { freshDatabase } from '../testing/app'

let place: Awaited<ReturnType<typeof freshDatabase>>
let at: Database
beforeAll(async () => {
  place = await freshDatabase()
  at = await openDatabase(place)
  await at.migrate({
    stock: [
      `create table makers (name text primary key);
      create table stock (
        sku text primary key, qty bigint not null check (qty >= 0),
        maker text references makers (name) deferrable initially deferred)`,
    ],
  })
})
afterAll(async () => {
  await at.close()
  await place.drop()
})

const add = (sku: string, qty: number) =>
  at.change(({ sql }) => sql`insert into stock (sku, qty) values (${sku}, ${qty})`)
const qtyOf = async (sku: string) =>
  (await at.sql<{ qty: number }>`select qty from stock where sku = ${sku}`)[0]?.qty

describe('a change', () => {
  test('can be read as soon as it is acknowledged', async () => {
    for (let i = 0; i < 50; i++) {
      expect(await qtyOf(`read ${i}`)).toBeUndefined()
      await add(`read ${i}`, i)
      expect(await qtyOf(`read ${i}`)).toBe(i)
    }
  })

  test('happens as a whole or not at all, whatever its neighbours do', async () => {
    await add('steel', 5)
    const effects: string[] = []
    const take = (name: string, qty: number) =>
      at.change(async ({ sql, after }) => {
        after(() => effects.push(name))
        await sql`insert into stock (sku, qty) values (${name}, 1)`
        await sql`update stock set qty = qty - ${qty} where sku = 'steel'`
        return name
      })
    const results = await Promise.allSettled([
      take('one', 2),
      take('two', 9),
      take('three', 3),
      add('one', 7),
    ])
    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'rejected'])
    expect(await Promise.all(['steel', 'one', 'two', 'three'].map(qtyOf))).toEqual([0, 1, undefined, 1])
    expect(effects.toSorted()).toEqual(['one', 'three'])
  })

  test('doesn’t stand when a statement failed, even if its work went on', async () => {
    await add('glue', 1)
    const work = at.change(async ({ sql }) => {
      await sql`insert into stock (sku, qty) values ('paint', 1)`
      await sql`update stock set qty = -1 where sku = 'glue'`.catch(() => {})
      await sql`insert into stock (sku, qty) values ('brush', 1)`.catch(() => {})
    })
    await expect(work).rejects.toThrow(/check/i)
    expect(await Promise.all(['glue', 'paint', 'brush'].map(qtyOf))).toEqual([1, undefined, undefined])
  })

  test('lets others read while it takes long, and stays whole', async () => {
    const begun = Date.now()
    let isRead = false
    const work = at.change(async ({ sql }) => {
      // It goes on until somebody has read. Whoever isn't let in reads at last what it has written.
      while (Date.now() - begun < (isRead ? 200 : 10_000)) {
        await sql`insert into stock (sku, qty) values ('long', 0) on conflict (sku) do update set qty = stock.qty + 1`
        await Promise.all([
          sql`delete from stock where sku = 'short'`,
          sql`insert into stock (sku, qty) values ('short', 1)`,
        ])
      }
      await Promise.all([sql`delete from stock where sku = 'short'`, sql`select 1`])
    })
    await new Promise(setImmediate)
    expect(await qtyOf('long')).toBeUndefined()
    isRead = true
    await work
    expect([await qtyOf('long'), await qtyOf('short')]).toEqual([expect.any(Number), undefined])
  })

  test('succeeds at last beside others that change the same row', async () => {
    await add('ink', 0)
    for (let round = 0; round < 20; round++) {
      const unknown = Object.assign([`update stock set qty = qty + ${round} where sku = 'none'`], { raw: [] })
      const changes = Array.from({ length: 12 }, () =>
        at.change(async ({ sql }) => {
          await sql`update stock set qty = qty + 1 where sku = 'ink'`
          await sql(unknown)
          await sql(unknown)
        }),
      )
      await Promise.all(changes)
    }
    expect(await qtyOf('ink')).toBe(240)
  })

  test('stores nothing more once it was refused, though another branch of it goes on', async () => {
    const later = new Promise((go) => setTimeout(go, 20))
    const work = at.change(({ sql }) =>
      Promise.all([
        Promise.reject(new Error('refused')),
        later.then(() => sql`insert into stock (sku, qty) values ('too late', 1)`),
      ]),
    )
    await expect(work).rejects.toThrow('refused')
    await later
    await add('next', 1)
    expect(await Promise.all(['too late', 'next'].map(qtyOf))).toEqual([undefined, 1])
  })

  test('that can’t be committed is told so, and the next one works', async () => {
    const orphan = at.change(
      ({ sql }) => sql`insert into stock (sku, qty, maker) values ('orphan', 1, 'nobody')`,
    )
    await expect(orphan).rejects.toThrow(/foreign key/i)
    await add('after', 1)
    expect(await Promise.all(['orphan', 'after'].map(qtyOf))).toEqual([undefined, 1])
  })

  test('sees the row of one that took the same key first', async () => {
    const claim = () =>
      at.change(async ({ sql }) => {
        const [taken] = await sql`select sku from stock where sku = 'only one'`
        if (taken) return 'taken'
        await sql`insert into stock (sku, qty) values ('only one', 1)`
        return 'mine'
      })
    const answers = await Promise.all(Array.from({ length: 30 }, claim))
    expect(answers.filter((answer) => answer === 'mine')).toHaveLength(1)
  })
})

test('closing finishes the changes that wait', async () => {
  const own = await openDatabase(place)
  const waiting = Array.from({ length: 40 }, (_, i) =>
    own.change(({ sql }) => sql`insert into stock (sku, qty) values (${`late ${i}`}, ${i})`),
  )
  await own.close()
  await Promise.all(waiting)
  expect(await qtyOf('late 39')).toBe(39)
  await expect(own.change(({ sql }) => sql`select 1 as one`)).rejects.toThrow()
})

test('a question that fails disturbs none that is asked beside it', async () => {
  await add('beside', 1)
  const answers = await Promise.allSettled([qtyOf('beside'), at.sql`select * from nowhere`, qtyOf('beside')])
  expect(answers).toMatchObject([{ value: 1 }, { status: 'rejected' }, { value: 1 }])
})

test('rows come as JSON just as they come as rows', async () => {
  await add('纸 "A4" \\ <b>', 3)
  const some = (sku: string) =>
    [
      at.sql`select sku, qty, maker from stock where sku like ${sku} order by sku`,
      at.json`
    select sku, qty, maker from stock where sku like ${sku} order by sku`,
    ] as const
  for (const sku of ['纸%', 'late%', 'none']) {
    const [rows, json] = await Promise.all(some(sku))
    expect(JSON.parse(json.text)).toEqual(rows)
  }
})

test('changes that name the same turn run one after another on two back ends, so none starts over', async () => {
  const beside = place.url ? await openDatabase(place) : at
  await add('counted', 0)
  let runs = 0
  const count = (database: Database) =>
    database.change(async ({ sql }) => {
      runs++
      const [row] = await sql<{ qty: number }>`select qty from stock where sku = 'counted'`
      await sql`update stock set qty = ${row!.qty + 1} where sku = 'counted'`
    }, 'counting')
  await Promise.all(Array.from({ length: 40 }, (_, i) => count(i % 2 ? at : beside)))
  expect([await qtyOf('counted'), runs]).toEqual([40, 40])
  if (beside !== at) await beside.close()
})

test('what one back end publishes reaches every one, and a failing listener stops no other', async () => {
  const heard: unknown[] = []
  const log = vi.spyOn(console, 'error').mockReturnValue()
  at.subscribe(() => {
    throw new Error('this listener fails')
  })
  at.subscribe((topic, message) => heard.push([topic, message]))
  at.publish('chat', { room: 7 })
  await expect.poll(() => heard).toEqual([['chat', { room: 7 }]])
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})

test('a newer step runs once, an older program leaves newer tables alone', async () => {
  const steps = ['create table tools (name text)', `insert into tools (name) values ('saw')`]
  for (const known of [1, 2, 1, 2]) await at.migrate({ tools: steps.slice(0, known) })
  expect(await at.sql`select name from tools`).toEqual([{ name: 'saw' }])
})

test('names of states stand in a query’s text, beside values and other names', async () => {
  const table: Record<string, { open?: true; odd?: true }> = {
    待检: { open: true },
    "it's": { open: true, odd: true },
    合格: {},
  }
  for (const sku of Object.keys(table)) await add(sku, 7)
  const found = async (meaning: 'open' | 'odd', but: 'open' | 'odd') => {
    const rows = await at.sql<{ sku: string }>`select sku from stock
      where sku in ${states(table, meaning)} and qty = ${7}
        and sku not in ${states(table, but)} order by sku`
    return rows.map(({ sku }) => sku)
  }
  expect([await found('open', 'odd'), await found('odd', 'open'), await found('open', 'odd')]).toEqual([
    ['待检'],
    [],
    ['待检'],
  ])
})

test('values need no declared type, and a change may start several queries at once', async () => {
  await add('model', 4)
  const rows = await at.change(async ({ sql }) => {
    await Promise.all(
      [true, false].map(
        (flag) => sql`insert into stock (sku, qty)
          select ${`copy ${flag}`}, ${7} from stock where sku = 'model' and ${flag} = 1`,
      ),
    )
    return sql`select count(*) as n, sum(qty) as qty, ${'x'} as said from stock where sku like 'copy%'`
  })
  expect(rows).toEqual([{ n: 1, qty: 7, said: 'x' }])
})
