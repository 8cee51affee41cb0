/*
 * The tests drive loadLists and copiedWindow through a `fetch` whose replies wait in `asked`, in
 * the order of the requests. A test can thus answer a later request first, change the user while
 * one is pending, or let one fail as if offline. All loadLists tests share the one STOCK mirror,
 * so `enter` begins each of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { enter } from '../../testing/page'
import { copiedWindow, loadLists, mirror } from './mirrors'

const STOCK = mirror('stock', { copy: 'ly_copy_v1' })
const codes = () => STOCK.map(({ sku }) => sku)

/** The requests that wait for their reply. */
let asked: { address: string; reply(stock: unknown): void }[]
beforeEach(() => {
  enter()
  asked = []
  vi.spyOn(window, 'fetch').mockImplementation(
    (address) =>
      new Promise((done) =>
        asked.push({
          address: String(address),
          // A string as `stock` is a refusal of that list. `undefined` vanishes from the JSON,
          // which means that nothing has changed.
          reply: (stock) => done(Response.json({ ok: true, data: { stock } })),
        }),
      ),
  )
})
afterEach(() => void vi.restoreAllMocks())

async function request(at: number) {
  await expect.poll(() => asked[at]).toBeTruthy()
  return asked[at]!
}
/**
 * A row of null tells the mirror to delete that place.
 */
const changes = (cursor: string, rows: [number, string | null][], more = false) => ({
  cursor,
  more,
  afresh: false,
  rows: rows.map(([place, sku]) => [place, sku && { sku }]),
})

test('a list shows whole and in the order of creation, and an overtaken reply undoes nothing', async () => {
  // Both loads ask from the empty cursor: `slow` is request 0 and `quick` is request 1.
  const [slow, quick] = [loadLists(STOCK), loadLists(STOCK)]
  ;(await request(1)).reply(
    changes(
      '5',
      [
        [2, 'B'],
        [3, 'C'],
      ],
      true,
    ),
  )
  expect((await request(2)).address).toContain('stock=5')
  // B and C have arrived, but `more` was true, so the list stays empty until the last part is in.
  expect(codes()).toEqual([])
  asked[2]!.reply(
    changes('7', [
      [1, 'A'],
      [3, null],
    ]),
  )
  await quick
  expect([codes(), STOCK.by('sku').has('A')]).toEqual([['A', 'B'], true])

  // It was asked from the empty cursor, but the mirror now stands at 7. The reply is dropped, so C
  // doesn't return, and the list is asked for again as request 3.
  asked[0]!.reply(changes('4', [[3, 'C']]))
  ;(await request(3)).reply(undefined)
  await slow
  expect(codes()).toEqual(['A', 'B'])
})

test('a reply to the previous user’s load is not taken for the next one’s', async () => {
  const loading = loadLists(STOCK)
  // The cursor is empty before and after the change of user, so only the count of sessions shows
  // that the first reply is too old.
  enter({ user: 3 })
  ;(await request(0)).reply(changes('1', [[1, 'A']]))
  ;(await request(1)).reply(changes('1', [[2, 'B']]))
  await loading
  expect(codes()).toEqual(['B'])
})

test('the copy on the device serves its own user without a network, until the right is gone', async () => {
  const load = async (stock: unknown) => {
    // loadLists reaches `fetch` before it returns, so the last entry is the request of this load.
    const [loading, at] = [loadLists(STOCK), asked.length - 1]
    ;(await request(at)).reply(stock)
    return loading
  }
  const offline = (user: number) => {
    enter({ user })
    vi.mocked(fetch).mockRejectedValueOnce(new TypeError('offline'))
    return loadLists(STOCK)
  }
  await load(changes('1', [[1, 'A']]))
  // A page that goes at once has stored it all the same.
  dispatchEvent(new Event('pagehide'))
  // The copy's key belongs to one user, so user 2 finds none and gets the network error.
  expect(await offline(2)).toMatchObject({ ok: false, msg: '网络错误' })
  expect([await offline(1), codes()]).toEqual([{ ok: true, data: { stale: true } }, ['A']])
  // The refusal empties the mirror and removes the copy as well, so user 1 has nothing to fall
  // back on in the next step.
  expect([await load('没有权限'), codes()]).toMatchObject([{ ok: false, msg: '没有权限' }, []])
  expect(await offline(1)).toMatchObject({ ok: false })
})

test('without a network, the newest rows come from the copy on the device', async () => {
  const load = () => copiedWindow('stock', 'ly_window_v1')
  const rows = [{ sku: 'B' }, { sku: 'A' }]
  const answered = (reply: object) => vi.mocked(fetch).mockResolvedValueOnce(Response.json(reply))
  const offline = () => vi.mocked(fetch).mockRejectedValueOnce(new TypeError('offline'))
  answered({ ok: true, data: { rows, more: true } })
  await load()
  offline()
  // `more` turns false, because the copy can't bring older rows. They are stored oldest first and
  // turned round again on reading.
  expect(await load()).toEqual({ ok: true, data: { rows, more: false } })
  answered({ ok: false, msg: '没有权限' })
  await load()
  offline()
  expect(await load()).toMatchObject({ ok: false, offline: true })
})
