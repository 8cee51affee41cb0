/*
 * Runs several outboxes in one document, each made by `page` to act as a separate page load, with
 * a `post` that either answers or fails as if offline. They share nothing but the device's
 * storage, so a later outbox can send an earlier one's entries only by picking up its kept parcels
 * on a reload.
 */
import { expect, test } from 'vitest'
import { device } from './device'
import { reloadLists } from './lists'
import { outbox } from './outbox'

test('what a page couldn’t send before it ended goes out with its user’s next one', async () => {
  const enter = (id: number) => {
    device.write('ly_user', { id })
    reloadLists()
  }
  const taken: string[] = []
  const page = (isOnline: boolean) =>
    outbox<string>(
      async (entries) => {
        if (!isOnline) throw new TypeError('offline')
        taken.push(...entries)
        return { ok: true, data: null }
      },
      { most: 10, key: 'ly_unsent_test' },
    )
  device.set('ly_token', 't')
  device.write('ly_company', { id: 9 })
  enter(1)
  const before = page(false)
  before.add('one')
  before.add('two')
  await before.flush()

  const colleague = page(true)
  enter(2)
  colleague.add('theirs')
  await colleague.flush()
  expect(taken).toEqual(['theirs'])

  const after = page(true)
  // Must follow `page(true)`: an outbox takes up kept parcels only when the lists reload, and puts
  // them before new entries.
  enter(1)
  after.add('three')
  await after.flush()
  expect(taken).toEqual(['theirs', 'one', 'two', 'three'])
  await expect.poll(() => Object.keys(localStorage).join()).not.toContain('ly_unsent_test')
})

test('entries whose reply was lost go again as the same request, also from the next page', async () => {
  device.set('ly_token', 't')
  device.write('ly_company', { id: 9 })
  device.write('ly_user', { id: 1 })
  const requests = new Map<string, string[]>()
  const page = (isAnswered: boolean) =>
    outbox<string>(
      async (entries, key) => {
        // A resend under the same key overwrites its own entry, while a new key would add a second
        // one.
        requests.set(`${key} ${entries}`, [...entries])
        return isAnswered ? { ok: true, data: null } : { ok: false, offline: true }
      },
      { most: 10, key: 'ly_unsent_lost' },
    )
  const before = page(false)
  before.add('same')
  await before.flush()
  // The first parcel has been tried, so it is closed; this entry opens a second one, which 'last'
  // joins.
  before.add('same')
  before.add('last')
  await before.flush()

  const after = page(true)
  reloadLists()
  await after.flush()
  expect([...requests.values()]).toEqual([['same'], ['same', 'last']])
})
