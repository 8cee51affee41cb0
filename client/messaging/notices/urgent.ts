/** A notice that can't wait, such as a fire alarm, stands over whatever the user looks at until they touch it. */
import { gravestOf, type NoticeKind, URGENT } from '../../../api/messaging/notice-kinds'
import type { UrgentNews } from '../../../api/meetings/calls'
import { HOUR } from '../../../api/times'
import { alertBar } from '../../kit/alert-bar'
import { pause } from '../../kit/pause'
import { apiPost, sessionToken, settled } from '../../shell/requests/rest'
import { countNotices } from './badges'
import { subjectOf } from './notice-kinds'
import { SERVER_NOTICES } from './notices'

const OUTCOME: NoticeKind = '告警结果'
const LOOK_EVERY = 15_000

type Urgent = Pick<UrgentNews, 'id' | 'title' | 'content' | 'record' | 'others'>

let newestHeard = 0
/** The notice in sight. */
let shown = 0
let bar: HTMLElement | undefined

/** A page that connects again is told again. */
export function showUrgent({ newest, ...notice }: Omit<UrgentNews, 't'>) {
  if (notice.id === shown && newest <= newestHeard) return
  newestHeard = newest
  void countNotices()
  keepInSight(notice)
}

function keepInSight({ id, title, content, record, others }: Urgent) {
  bar?.remove()
  const more = others ? `（另有 ${others} 条告警）` : ''
  bar = alertBar(`${title} · ${content.split('\n', 1)[0]}${more}`, '去看 ›', () => {
    read(id)
    return subjectOf(URGENT, record)?.()
  })
  if (id === shown) return
  shown = id
  void followUp(id, record)
}

const read = (id: number) => void settled(apiPost('/notice/read', { id })).then(countNotices)

/** Whoever went outside, or has the alarm still before them, learns there how it ended. */
async function followUp(alarm: number, record: string | undefined | null) {
  for (const until = Date.now() + HOUR; Date.now() < until;) {
    await pause(LOOK_EVERY)
    if (shown !== alarm || !sessionToken()) return
    await countNotices()
    // Somebody has read it on another device, or has settled it on this one.
    if (SERVER_NOTICES.find(({ id }) => id === alarm)?.is_read) bar?.remove()
    const outcome = SERVER_NOTICES.find((each) => each.kind === OUTCOME && each.record === record)
    if (!outcome) continue
    const unread = SERVER_NOTICES.filter((each) => each.kind === URGENT && each.record && !each.is_read)
    const next = gravestOf(unread)
    if (next) keepInSight({ ...next, others: unread.length - 1 })
    else if (!outcome.is_read) alertBar(outcome.title, '知道了', () => read(outcome.id), { calm: true })
    return
  }
}
