/** Where an administrator sees what people ask the assistant, and teaches it what it didn't understand. */
import { round } from '../../../api/money'
import type { Learning } from '../../../api/workbench/assistant'
import { INTENT_NAMES, type Intent, INTENTS } from '../../../api/workbench/assistant/intents'
import { html, button, empty } from '../../kit/page'
import { tabs } from '../../kit/choices'
import { menu } from '../../kit/dialogs'
import { kpi, kpisInLine, row, rows } from '../../kit/records'
import { worded } from '../../shell/words/industry-words'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { chosenHere, show } from '../../shell/routing/routing'
import { saved, service } from '../../shell/requests/service'
import { roleName } from '../../shell/session/user'

/**
 * Shows administrators the questions put to the assistant and lets them tie a phrase to an action.
 * One request brings the data for the totals and all three tabs, and the chosen tab picks the
 * function that draws its list. Only the tab of phrases not understood can change anything:
 * teaching and ignoring both end in the same save.
 */
const TABS = [
  ['un', '没听懂的话'],
  ['hot', '常问的话'],
  ['role', '按岗位'],
] as const

export function vAiLearn(): Promise<void> {
  // The keys must match those of the table of drawing functions below, which is indexed by this
  // value.
  const view = chosenHere<{ tab: (typeof TABS)[number][0] }>({ tab: 'un' })
  return service({
    head: {
      back: ['返回', () => show('vMine')],
      title: '🧠 AI 学习中心',
      sub: '看员工问了什么、教它认新说法',
    },
    load: () => apiGet('/ai/learn/list'),
    // The inner function reads `view.tab` whenever it runs, so another tab can be drawn from the
    // learning already loaded.
    content: (learning) => () => [
      figures(learning),
      tabs(TABS, view.tab, (key) => (view.tab = key)),
      { un: notUnderstood, hot: frequent, role: byRole }[view.tab](learning),
    ],
  })
}

function figures({ total, bad }: Learning) {
  // With no questions yet the rate is 0, which avoids dividing by zero. Of 40 questions with 6 not
  // understood, 34 remain, which gives 85.
  const rate = total ? round(((total - bad) / total) * 100, 0) : 0
  return kpisInLine(kpi('总提问', total), kpi('没听懂', bad), kpi('识别率', rate, '%'))
}

function notUnderstood({ unmatched }: Learning) {
  if (!unmatched.length) return empty('暂时没有没听懂的话 👍')
  return [
    html`<p class="note">点「教它」，选这条话该干什么，以后自动识别</p>`,
    rows(unmatched, ({ q, n }) =>
      row({
        title: q,
        end: `${n} 次`,
        buttons: [
          button('教它', () => teach(q), 'small main'),
          button('不用管', () => save(q, 'none', '已忽略'), 'small'),
        ],
      }),
    ),
  ]
}

function frequent({ hot }: Learning) {
  return hot.length ? rows(hot, ({ q, n }) => row({ title: q, end: `${n} 次` })) : empty('还没有提问记录')
}

function byRole(learning: Learning) {
  if (!learning.byRole.length) return empty('还没有提问记录')
  // A missing role name or department is left out together with its separator.
  return rows(learning.byRole, ({ role, dept, n }) =>
    row({ title: [roleName(role), dept].filter(Boolean).join(' · '), end: `${n} 次提问` }),
  )
}

function teach(q: string) {
  menu(
    html`这句话应该做什么？<br /><b>「${q}」</b>`,
    INTENTS.map((intent) => {
      // Worded once, so the menu entry and the message after saving name the action alike.
      const label = worded(INTENT_NAMES[intent])
      return [label, () => save(q, intent, `已学会：${q} → ${label}`)]
    }),
  )
}

/**
 * Ignoring a phrase deletes nothing; it is stored like a taught one, with the intent `none`.
 */
const save = (q: string, intent: Intent, done: string) =>
  saved(apiPost('/ai/alias/save', { q, intent }), { done })
