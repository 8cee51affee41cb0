/** From a sentence to its reply: industry terms, taught phrases, patterns and keywords are tried in this order. */
import type { Vocabulary } from '../../../../api/workbench/assistant'
import { stripped } from '../../../../api/workbench/assistant/intents'
import type { Role } from '../../../shell/session/user'
import { commandKind } from './commands'
import { DESTINATIONS } from './keywords'
import { ONLY_TODAY, PATTERNS } from './patterns'
import { ACTIONS, type Guarded, noRight, type Reply } from './replies'

const FALLBACK =
  '我暂时没听懂。你可以说：「打开库存」「检查一下考勤」「合同审查」「今天有多少待审批」「看看驾驶舱」。'

/** Where the company has given the user a role of its own, that says what they may open, and not their level. */
export function replyTo(text: string, role: Role, vocabulary: Vocabulary, hasOwnRole = false): Reply {
  const { refusal, ...reply }: Guarded = byPhrase(text, vocabulary) ??
    byPattern(text) ??
    byKeyword(text, hasOwnRole ? 'admin' : role) ??
    byForm(text) ?? { say: FALLBACK }
  if (refusal && role === 'staff') return { say: refusal }
  return isOfToday(reply) && OTHER_DAYS.test(text) && !/今[天日]/.test(text) ? { say: ONLY_TODAY } : reply
}

/** Figures of the day would pass for those of the one that was asked about. */
const isOfToday = ({ opens, lookup }: Reply) =>
  opens?.[0] === 'aiDashAns' || opens?.[0] === 'aiAggAns' || lookup === 'prodOrders'
const OTHER_DAYS =
  /昨[天日晚]|前天|明[天日]|后天|[上下]个?(周|星期|礼拜|月)|[去明]年|(周|星期|礼拜)[一二三四五六日天末]/

function byPhrase(text: string, { terms, list }: Vocabulary) {
  const bare = stripped(text)
  const term = Object.entries(terms).find(([words]) => bare.includes(words))
  // An ignored sentence silences only itself: "库存" must not take "库存还有多少" with it.
  const taught = list.find(({ q, intent }) => {
    const phrase = stripped(q)
    return intent === 'none' ? bare === phrase : phrase && bare.includes(phrase)
  })
  const intent = term?.[1] ?? taught?.intent
  return intent && ACTIONS[intent]
}

function byPattern(text: string) {
  for (const [pattern, reply] of PATTERNS) {
    const found = pattern.exec(text)
    if (found) return typeof reply === 'function' ? reply(found) : reply
  }
  return undefined
}

function byKeyword(text: string, role: Role): Reply | undefined {
  const hits = DESTINATIONS.flatMap((row) =>
    row.keywords.filter((word) => text.includes(word)).map((word) => ({ word, row })),
  )
  const best = hits.sort((a, b) => b.word.length - a.word.length)[0]?.row
  if (!best) return undefined
  const { screen, title, say, roles } = best
  return roles && !roles.includes(role)
    ? { say: noRight(role, title, roles.includes('manager')) }
    : { say, opens: screen }
}

/** "领5卷铜版纸", said by somebody for whom no request is filed at once: they get the form. */
function byForm(text: string) {
  const kind = commandKind(text)
  return kind && kind !== 'report' ? ACTIONS[kind] : undefined
}

/** A refusal counts as not understood too, so that the learning centre shows what people miss. */
export const isUnderstood = ({ say = '' }: Reply) => !/没听懂|需管理层权限/.test(say)
