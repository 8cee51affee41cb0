/*
 * Checks when a repeated POST keeps its idempotency key: `backEnd` replaces `fetch` with scripted
 * replies and records the keys that `post` sends, which the tests then compare.
 */
import { expect, test, vi } from 'vitest'
import { request, settled } from './rest'

const done = () => Response.json({ ok: true, data: null })

/** A back end that gives these replies in turn, and the keys that it was sent. */
function backEnd(...replies: (() => Response)[]) {
  const keys: (string | null)[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
    keys.push(new Headers(init!.headers).get('idempotency-key'))
    return (replies.shift() ?? done)()
  })
  return keys
}

const post = (name: string) => settled(request('POST', '/anything', { name }))

test.each<[string, () => Response]>([
  ['a time-out', () => (AbortSignal.abort().throwIfAborted(), done())],
  ['a broken reply', () => new Response('{"ok":tr')],
  ['a proxy’s page', () => new Response('<h1>Bad Gateway</h1>', { status: 502 })],
  ['"try again"', () => Response.json({ ok: false, msg: '请稍后重试' }, { status: 503 })],
])('after %s the same request keeps its key, until it is answered', async (name, lost) => {
  const keys = backEnd(lost)
  expect(await post(name)).toMatchObject({ ok: false, offline: true })
  await post('another')
  await post(name)
  await post(name)
  // Each key becomes the index of its first use: the third request repeats key 0 because the first
  // got no answer, and the fourth has a key of its own because the third was answered.
  expect(keys.map((key) => keys.indexOf(key))).toEqual([0, 1, 0, 3])
})

test('a refusal is an answer, and a request sent much later is a new one', async () => {
  const keys = backEnd(
    () => Response.json({ ok: false, msg: '库存不足' }),
    () => new Response(''),
  )
  await post('a')
  await post('a')
  // An hour is past the ten minutes of `RETRY_TIME`, so the key that the empty reply left
  // unanswered is dropped.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000)
  await post('a')
  later.mockRestore()
  expect(new Set(keys).size).toBe(3)
})
