/** A notice that can't wait, such as a fire alarm, stands over whatever the user looks at until they touch it. */
import { URGENT } from '../../../api/messaging/notice-kinds'
import type { UrgentNews } from '../../../api/meetings/calls'
import { alertBar } from '../../kit/alert-bar'
import { apiPost, settled } from '../../shell/rest'
import { countNotices } from './badges'
import { subjectOf } from './notice-kinds'

let last = 0

/** A page that connects again is told again. */
export function showUrgent({ id, title, content, record }: UrgentNews) {
  if (id === last) return
  last = id
  void countNotices()
  alertBar(`${title} · ${content.split('\n', 1)[0]}`, '去看 ›', () => {
    void settled(apiPost('/notice/read', { id })).then(countNotices)
    return subjectOf(URGENT, record)?.()
  })
}
