/*
 * Runs the store against the browser's real IndexedDB, first with many rows, then with a failing
 * one, and last after its database was deleted.
 */
import { expect, test } from 'vitest'
import { indexedStore } from './indexed-store'

test('keeps many rows at once, or none when one of them can’t be kept, also over a page that clears the store', async () => {
  const store = indexedStore<unknown>('test_store', 'rows')
  const rows = Array.from({ length: 5000 }, (_, i): [string, unknown] => [`m${10_000 + i}`, { i }])
  expect(await store.put(...rows)).toBe(true)
  expect([...(await store.all())].slice(-1)).toEqual([['m14999', { i: 4999 }]])
  // A function can't be stored, so the whole transaction is undone and `m10000` keeps `{ i: 0 }`.
  expect(await store.put(['m10000', 'changed'], ['bad', () => 'no record'])).toBe(false)
  expect(await store.get('m10000')).toEqual({ i: 0 })
  expect(await store.remove('m10000', 'm10001')).toBe(true)
  expect((await store.all()).size).toBe(4998)
  await new Promise((done) => (indexedDB.deleteDatabase('test_store').onsuccess = done))
  expect(await store.get('m10002')).toBe(undefined)
})
