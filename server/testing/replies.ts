/** What the back end answers to everything that can be read, beside the types of the contract. */
import type { Api } from '../../api/contract'
import { dayText } from '../../api/times'
import type { Typed } from './typed-json'

type Ask = (key: string) => Promise<{ ok: boolean; data?: unknown }>

/** These answer with a file. */
const FILES: string[] = [
  'GET /qrlogin/qr',
  'GET /park/cam/snapshot',
  'GET /shop/export/platform',
] satisfies (keyof Api)[]

/**
 * Each successful reply to `reads`. Whatever asks for a record, such as `?no=`, gets one that another reply has shown
 * under that name, or else by its key.
 */
export async function repliesTo(ask: Ask, reads: Map<string, Set<string>>) {
  const replies: Typed[] = []
  const shown = new Map<string, Set<string>>()
  async function read(key: string, query = '') {
    const { ok, data = null } = await ask(key + query)
    if (!ok) return false
    note(data, shown)
    replies.push({ place: key, type: `Api['${key}']['data']`, json: JSON.stringify(data) })
    return true
  }
  const refused: string[] = []
  for (const key of reads.keys()) if (!FILES.includes(key) && !(await read(key))) refused.push(key)

  const keys = ['id', 'no', 'code', 'key'].flatMap((name) => [...(shown.get(name) ?? [])])
  for (const key of refused)
    search: for (const name of reads.get(key)!)
      for (const value of new Set([...(shown.get(name) ?? []), ...keys, dayText().slice(0, 7)]))
        if (await read(key, `?${name}=${encodeURIComponent(value)}`)) break search
  return replies
}

/** Keeps each short value under its field's name. */
function note(data: unknown, shown: Map<string, Set<string>>) {
  if (typeof data !== 'object' || !data) return
  for (const [name, value] of Object.entries(data)) {
    if (typeof value === 'object') note(value, shown)
    else if (value && String(value).length < 60)
      shown.set(name, (shown.get(name) ?? new Set()).add(String(value)))
  }
}
