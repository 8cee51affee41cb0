/** A notice that can't wait, such as a fire alarm, stands over whatever the user looks at until they touch it. */
import { type NoticeKind, URGENT } from '../../../api/messaging/notice-kinds'
import type { UrgentNews } from '../../../api/meetings/calls'
import { HOUR } from '../../../api/times'
import { alertBar } from '../../kit/alert-bar'
import { pause } from '../../kit/pause'
import { apiPost, sessionToken, settled } from '../../shell/rest'
import { countNotices } from './badges'
import { subjectOf } from './notice-kinds'
import { SERVER_NOTICES } from './notices'

const OUTCOME: NoticeKind = '告警结果'
const LOOK_EVERY = 15_000

let last = 0

/** A page that connects again is told again. */
export function showUrgent({ id, title, content, record }: Omit<UrgentNews, 't'>) {
  if (id === last) return
  last = id
  void countNotices()
  const bar = alertBar(`${title} · ${content.split('\n', 1)[0]}`, '去看 ›', () => {
    read(id)
    return subjectOf(URGENT, record)?.()
  })
  void followUp(id, record, bar)
}

const read = (id: number) => void settled(apiPost('/notice/read', { id })).then(countNotices)

/** Whoever went outside, or has the alarm still before them, learns there how it ended. */
async function followUp(alarm: number, record: string | undefined | null, bar: HTMLElement) {
  for (const until = Date.now() + HOUR; Date.now() < until;) {
    await pause(LOOK_EVERY)
    if (last !== alarm || !sessionToken()) return
    await countNotices()
    // Somebody has read it on another device, or has settled it on this one.
    if (SERVER_NOTICES.find(({ id }) => id === alarm)?.is_read) bar.remove()
    const outcome = SERVER_NOTICES.find((each) => each.kind === OUTCOME && each.record === record)
    if (!outcome) continue
    const other = SERVER_NOTICES.find((each) => each.kind === URGENT && each.record && !each.is_read)
    if (other) showUrgent(other)
    else if (!outcome.is_read) alertBar(outcome.title, '知道了', () => read(outcome.id), { calm: true })
    return
  }
}
