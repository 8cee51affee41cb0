/**
 * A screen that seems to hang makes people enter a record anew: after a reload, or on another device. Whoever adds a record
 * by the very same request as minutes before, and has done nothing else since, is asked whether it is meant.
 */
import { hash } from 'node:crypto'
import { isEdit } from '../../api/edits'
import { isQuestion } from '../../api/question'
import { MINUTE, shortTime, timeText } from '../../api/times'
import type { Caller } from './caller'
import { type Change, firstIdAt, newId, timeOfId } from './database'
import { madeIn } from './made-in'
import { type Entry, isSame } from './same-event'

export const hungPagesTables = madeIn(
  2,
  // What each user has added last. `before` is when they had added the very same, if that was just before it.
  `create table just_entered (
    company bigint not null, user_id bigint not null, at bigint not null, said text not null, before bigint not null,
    primary key (company, user_id))`,
)

/** As long as somebody who waits for an answer would take it for lost. */
const RECENT = 10 * MINUTE

/** The fields by which an answer names its record. */
const KEYS = ['id', 'no', 'code', 'sku']

/** An answer that names a record of which its request didn't know tells of a new one. */
export function namesNew(answer: unknown, body: unknown) {
  const [made, known] = [answer, body].map((each) => (each ?? {}) as Record<string, unknown>)
  const named = KEYS.filter((name) => made![name])
  return named.length > 0 && !named.some((name) => made![name] === known![name])
}

/** Whether the user has done anything else since: deleted the record, say, and now enters it again. */
async function hasActed(
  { sql, session, entry }: { sql: Change['sql']; session: Caller; entry: Entry },
  since: number,
) {
  const [act] =
    await sql`select 1 as one from audit_log where company = ${session.company} and user_id = ${session.user}
    and id >= ${firstIdAt(since + 1)} and id < ${firstIdAt(entry.at)} and device_at is null limit 1`
  return act !== undefined
}

/** Comes after the action's own refusals and questions, and undoes what it has added. */
export async function askIfAgain(
  change: Pick<Change, 'sql'> & { session?: Caller; entry?: Entry; body: unknown },
  answer: unknown,
) {
  const { sql, session, entry } = change
  const body = (change.body ?? {}) as { twins?: unknown; confirmed?: unknown }
  const { twins: _, confirmed: __, ...entered } = body
  if (!session || !entry || isEdit(entered) || isQuestion(answer)) return
  const said = hash('sha256', JSON.stringify([entry.road, entered]))
  // What this request has written into the log bears a lower id, though sometimes one of the next millisecond.
  const now = timeOfId(newId())
  const [last] = await sql<{ before: number }>`
    insert into just_entered (company, user_id, at, said, before) values (${session.company}, ${session.user}, ${now}, ${said}, 0)
    on conflict (company, user_id) do update set
      before = case when just_entered.said = excluded.said then just_entered.at else 0 end,
      said = excluded.said, at = excluded.at returning before`
  const { before } = last!
  if (before <= now - RECENT || (await hasActed({ sql, session, entry }, before))) return
  const question = `你在 ${shortTime(timeText(before))} 刚提交过一模一样的内容，已经成功。这次是重复提交吗？`
  await isSame(
    { sql, session, entry },
    { id: `again ${said} ${before}`, question, same: '重复提交', drops: true },
  )
}
