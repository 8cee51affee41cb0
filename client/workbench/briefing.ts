/** What both workbenches begin with: what waits for the user. */
import { html, nothing } from 'lit-html'
import type { Reminder } from '../../api/workbench/workbench'
import type { View } from '../kit/page'
import { row, rows } from '../kit/records'
import { type PlainScreen, show } from '../shell/routing/routing'

/** The screen that settles what a reminder tells of. */
const SCREENS: Record<Reminder['view'], PlainScreen> = {
  ann: 'vAnnList',
  cost: 'vCost',
  ctrdue: 'vContractsDue',
  dev: 'vDevices',
  home: 'vHome',
  hr: 'vHr',
  inspect: 'vInspect',
  invite: 'vInvitePage',
  leave: 'vLeave',
  logi: 'vLogiHome',
  maint: 'vMaintPlans',
  meet: 'vMeet',
  msg: 'vChatList',
  oem: 'vOEM',
  officeassets: 'vOfficeAssets',
  store: 'vStore',
  todo: 'vTodo',
}

export function reminders(list: readonly Reminder[]): View {
  if (!list.length) return nothing
  return html`<div class="briefing">
    ${rows(
      list.map(({ icon, title, lines, view, tone, end = '去查看' }) =>
        row({
          icon,
          title,
          text: lines.join(' · '),
          end,
          edge: tone ?? 'amber',
          open: () => show(SCREENS[view]),
        }),
      ),
    )}
  </div>`
}
