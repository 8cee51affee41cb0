/** Urging approvers, and the readers' confirmations with their reminders. */
import { mayUse } from '../../base/caller'
import type { RemindersApi } from '../../../api/approval/documents/decisions'
import { type ApprovalDocument, awaited, READ_LIMIT, stateOf } from '../../../api/approval/documents/record'
import { namesOf } from '../../../api/approval/flows'
import { ByNumber } from '../../../api/schemas'
import { dayText, timeText } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { Acting } from '../../base/lists'
import { notify, readNoticesOf } from '../../messaging/notices'
import { findDocument, saveDocument } from './store'
import { seenDocument } from './who-sees'
import { idsOf } from '../../../api/org/who'

export const reminders: Endpoints<RemindersApi> = {
  'POST /approval/urge': {
    right: 'member',
    body: ByNumber,
    async run(change, { no }) {
      const { user, name } = change.session
      const doc = await seenDocument(change, no)
      if (doc.byId !== user && !mayUse(change.session, { role: 'manager', module: 'appr' }))
        refuse('只能催办自己提交的单据')
      if (!stateOf(doc.st).waits) refuse(`该单据${doc.st}，无需催办`)
      const count = doc.urges.push({ by: name, at: timeText() })
      await saveDocument(change, doc)
      const title = `📣 催办：请尽快审批《${doc.type}》${doc.no}`
      const people = `催办人 ${name} · 提交人 ${doc.by}`
      await notify(change, idsOf(awaited(doc)), title, people, '审批', doc.no)
      return { count }
    },
  },

  'POST /approval/read': {
    right: 'member',
    body: ByNumber,
    async run(change, { no }) {
      const doc = await seenDocument(change, no)
      const reader =
        doc.readers.find(({ id }) => id === change.session.user) ?? refuse('你不是本单传阅人，无需确认')
      reader.readAt = timeText()
      await saveDocument(change, doc)
      for (const kind of ['传阅', '催阅'] as const) await readNoticesOf(change, kind, doc.no)
      await audit(change, '确认已阅', `${doc.no} · ${change.session.name}`)
    },
  },

  'POST /approval/read/urge': {
    right: 'member',
    body: ByNumber,
    async run(change, { no }) {
      const doc = await seenDocument(change, no)
      const body = `${stateOf(doc.st).passed ? '审批已完成，' : ''}等待您点「我已阅」`
      const unread = await urgeReaders(change, doc, `⏰ 催办：请您确认阅知《${doc.type}》${doc.no}`, body)
      if (!unread.length) refuse('传阅人均已确认已阅，无需催办')
      await audit(change, '催办传阅', `${doc.no} → ${namesOf(unread)}`)
      return unread.map(({ name }) => name)
    },
  },

  'POST /approval/read/remind': {
    right: 'member',
    async run(change) {
      // A long backlog is worked off over several openings of the centre.
      const due = await change.sql<{ no: string }>`select no from approval_documents
        where company = ${change.session.company} and remind_at < ${Date.now()} order by remind_at limit 100`
      for (const { no } of due) {
        const doc = { ...(await findDocument(change, no))!, autoUrgeAt: dayText() }
        const title = `⏰ 传阅超时提醒：请尽快确认《${doc.type}》${no}`
        await urgeReaders(change, doc, title, `已超过 ${READ_LIMIT} 小时未确认阅知`)
      }
      if (due.length) await audit(change, '传阅超时自动提醒', `${due.length} 张单据`)
      return { count: due.length }
    },
  },
}

async function urgeReaders(change: Acting, doc: ApprovalDocument, title: string, body: string) {
  const unread = doc.readers.filter(({ readAt }) => !readAt)
  await saveDocument(change, { ...doc, urgeReadCount: doc.urgeReadCount + 1 })
  await notify(change, idsOf(unread), title, body, '催阅', doc.no)
  return unread
}
