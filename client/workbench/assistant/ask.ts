/** The way of one sentence: a form command if it is one, and otherwise its reply, its log entry and its operation. */
import type { Vocabulary } from '../../../api/workbench/assistant'
import { worded } from '../../shell/industry-words'
import { apiGet, apiPost, settled } from '../../shell/rest'
import { state } from '../../shell/state'
import { aiAggAns, aiDashAns, aiStockAns, LOOKUPS } from './answers'
import { afterReading, aiPush, leaveFor, tell } from './conversation'
import { aboutDevices } from './devices'
import { aiAct } from './filing'
import { aiGuide } from './guides'
import type { Answer, Opening } from './replies'
import { aiResolve, isUnderstood } from './resolve'

let vocabulary: Vocabulary = { list: [], terms: {} }
let loading: Promise<unknown> | undefined

/** The panel asks at each opening, so a phrase that was taught a moment ago works on every device. */
export function aiAliasLoad() {
  const loaded = settled(apiGet('/ai/alias/list')).then((reply) => reply.ok && (vocabulary = reply.data))
  // On a bad line the assistant goes on with the phrases that it has.
  loading = Promise.race([loaded, new Promise((go) => setTimeout(go, 3000))])
}

export async function aiAsk(said: string) {
  const text = said.trim()
  if (!text) return
  aiPush('me', text)
  if (await aiAct(text)) return
  await loading
  const reply = aiResolve(text, state.role, vocabulary)
  const { say, fn, guide, device, lookup } = reply
  if (say) tell(worded(say))
  const q = Array.from(text).slice(0, 120).join('')
  void settled(apiPost('/ai/learn', { q, intent: fn?.[0] ?? '', ok: isUnderstood(reply) }))
  if (fn) afterReading(450, () => run(fn, text))
  if (guide) aiGuide(guide)
  if (device) await aboutDevices(device, text)
  if (lookup) await LOOKUPS[lookup]()
}

function run(fn: Opening | Answer, text: string) {
  if (fn[0] === 'aiDashAns') return aiDashAns(fn[1])
  if (fn[0] === 'aiAggAns') return aiAggAns(fn[1])
  if (fn[0] === 'aiStockAns') return aiStockAns(text)
  return leaveFor(fn)
}
