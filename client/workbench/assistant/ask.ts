/** The way of one sentence: a form command if it is one, and otherwise its reply, its log entry and its operation. */
import { mayOpen, rightFor } from '../../shell/routing/screen-rights'
import { may, whyNot, state } from '../../shell/session/user'
import type { Vocabulary } from '../../../api/workbench/assistant'
import { worded } from '../../shell/words/industry-words'
import { apiGet, apiPost, settled } from '../../shell/requests/rest'
import type { ScreenName } from '../../shell/routing/routing'
import { tellRanking, tellDay, tellStock, LOOKUPS } from './answers/figures'
import { afterReading, enter, leaveFor, tell, wayTo } from './conversation'
import { aboutDevices } from './answers/devices'
import { answerCommand } from './answers/filing'
import { tellGuide } from './answers/guides'
import { ACTIONS, type Answer, type Opening, type Reply } from './understanding/replies'
import { replyTo, isUnderstood } from './understanding/resolve'

let vocabulary: Vocabulary = { list: [], terms: {} }
let loading: Promise<unknown> | undefined

/** The panel asks at each opening, so a phrase that was taught a moment ago works on every device. */
export function loadVocabulary() {
  const loaded = settled(apiGet('/ai/alias/list')).then((reply) => reply.ok && (vocabulary = reply.data))
  // On a bad line the assistant goes on with the phrases that it has.
  loading = Promise.race([loaded, new Promise((go) => setTimeout(go, 3000))])
}

/** What somebody dictates may be longer than a sentence, and takes ever longer to be understood. */
export const MOST_SAID = 500

export async function ask(said: string) {
  const text = said.trim().slice(0, MOST_SAID)
  if (!text) return
  enter('me', text)
  if (await answerCommand(text)) return
  await loading
  const reply = permitted(ofOthers(replyTo(text, state.role, vocabulary, !!state.permRoleName)))
  const { say, offers, opens, guide, device, lookup } = reply
  if (say) tell(worded(say), offers && [wayTo(...offers)])
  const q = Array.from(text).slice(0, 120).join('')
  void settled(apiPost('/ai/learn', { q, intent: opens?.[0] ?? '', ok: isUnderstood(reply) }))
  if (opens) afterReading(450, () => run(opens, text))
  if (guide) tellGuide(guide)
  if (device) await aboutDevices(device, text)
  if (lookup) await LOOKUPS[lookup]()
}

/**
 * Who has no part in production writes the log that everybody keeps, a storekeeper books goods by the warehouse's own
 * form, and an accountant without the sales finds what customers owe among the receivables.
 */
function ofOthers(reply: Reply): Reply {
  if (reply.offers?.[1][0] === 'vAging' && !mayOpen('vAging') && mayOpen('vAR'))
    return {
      say: '客户欠款和回款都在「费控中心 → 应收账款」里，我可以帮你打开。',
      offers: ['打开应收账款', ['vAR']],
    }
  const [screen, kind] = reply.opens ?? []
  if (screen !== 'vFieldOps' || may('mes.edit')) return reply
  if (kind === 'log') return { ...reply, opens: ['vWorklog'] }
  if (!may('wms.edit')) return reply
  return kind === 'in'
    ? { ...ACTIONS.in, opens: ['vWNewDoc', '入库'] }
    : { ...ACTIONS.out, opens: ['vWNewDoc', '出库'] }
}

/** Who may not open a screen hears what it takes. */
function permitted(reply: Reply): Reply {
  const [name] = reply.opens ?? reply.offers?.[1] ?? []
  const screen = name as ScreenName
  return mayOpen(screen) ? reply : { say: whyNot(rightFor(screen)) }
}

function run(target: Opening | Answer, text: string) {
  if (target[0] === 'aiDashAns') return tellDay(target[1])
  if (target[0] === 'aiAggAns') return tellRanking(target[1])
  if (target[0] === 'aiStockAns') return tellStock(text)
  return leaveFor(target)
}
