/** The alarms, and what people made of them. */
import type { FireAlarm, Handling } from '../../../api/park/fire'
import { SETTLES_ALARMS } from '../../../api/park/fire/duties'
import { ALARM_STATES } from '../../../api/park/fire/labels'
import { html, button, empty, note } from '../../kit/page'
import { tag, row, rows } from '../../kit/records'
import { may } from '../../shell/session/user'
import { apiPost } from '../../shell/requests/rest'
import { saved } from '../../shell/requests/service'
import { demoMark } from '../park-screens'

/**
 * Draws the alarms as rows and lets those who may settle them answer from the row. Status and
 * level work independently: status picks the tag and decides whether there are buttons, while
 * level only picks the colour of the edge. An answer is posted with the alarm's id, and the alarm
 * object itself is left as it is.
 */
export const alarmsTab = (alarms: readonly FireAlarm[]) =>
  rows(alarms, alarmRow, empty('暂无告警记录', note('消防设备报警时会自动出现在这里'), '🔕'))

function alarmRow(alarm: FireAlarm) {
  const { id, level, status, title, detail, created_at, handler } = alarm
  const { name: standing, open } = ALARM_STATES[status]
  // Takes the action first and returns the click handler, so building the buttons posts nothing.
  const fireHandle = (action: Handling['action']) => () =>
    saved(apiPost('/park/fire/alarm/handle', { id, action }), { done: '已处理' })
  return row({
    key: id,
    title,
    mark: [tag(standing, open ? 'amber' : 'green'), demoMark(alarm)],
    edge: level === 'critical' ? 'red' : level === 'warn' ? 'amber' : 'blue',
    text: [html`<span class="lines">${detail}</span>`, handler ? `${created_at} · ${handler}` : created_at],
    buttons: open &&
      may(SETTLES_ALARMS) && [
        button('确认', fireHandle('confirm'), status ? 'small' : 'small main'),
        button('处置', fireHandle('resolve'), status ? 'small main' : 'small'),
        button('误报', fireHandle('false'), 'small'),
      ],
  })
}
