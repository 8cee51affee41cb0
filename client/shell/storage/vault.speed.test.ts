/*
 * Times the unlock of a vault whose four lists each hold 8800 rows, over three rounds that each
 * begin without a cipher.
 */
import { expect, test } from 'vitest'
import { device, useCipher } from './device'
import { keep } from './lists'
import { vaultTurnOn, vaultUnlock } from './vault'

test('five megabytes of lists open within a second', async () => {
  // As JSON a row takes about 105 bytes, so four lists make 3.7 MB, or 4.9 MB in Base64.
  const rows = Array.from({ length: 8800 }, (_, i) => ({
    no: `KH-${i}`,
    name: '海纳纸业集团',
    note: 'x'.repeat(50),
  }))
  const keys = ['ly_cust_v2', 'ly_supp_v1', 'ly_ctr_v1', 'ly_mat_v1']
  for (const key of keys) device.write(key, rows)
  expect(await vaultTurnOn('old')).toBe('kept')
  const times = []
  for (let round = 0; round < 3; round++) {
    // What a new page knows: what the device has stored, and no key.
    useCipher(undefined)
    dispatchEvent(new StorageEvent('storage', { key: 'ly_sec_v1' }))
    const lists = keys.map((key) => keep<(typeof rows)[number]>(key, { key: 'no' }))
    const begun = performance.now()
    await vaultUnlock('old')
    times.push(performance.now() - begun)
    expect(lists.map((list) => list.length)).toEqual([8800, 8800, 8800, 8800])
  }
  // The fastest round counts, so one slowed by other work can't fail the test.
  expect(Math.min(...times)).toBeLessThan(1000)
})
