/** What both workbenches begin with: what waits for the user. */
import type { Reminder } from '../../api/workbench/workbench'
import { html, type View } from '../kit/page'
import { row, rows } from '../kit/records'
import { show } from '../shell/routing/routing'

/**
 * With nothing waiting the result is `false` and no empty box. A reminder without `end` reads 去查看,
 * and one without `tone` gets an amber edge.
 */
export function reminders(list: readonly Reminder[]): View {
  if (!list.length) return false
  return html`<div class="briefing">
    ${rows(
      list.map(({ icon, title, lines, view, tone, end = '去查看' }) =>
        row({
          icon,
          title,
          text: lines.join(' · '),
          end,
          edge: tone ?? 'amber',
          open: () => show(view),
        }),
      ),
    )}
  </div>`
}
