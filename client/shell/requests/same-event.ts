/** Asks whether an event is the one that a colleague, or another screen, has entered already. */
import type { Reply } from '../../../api/contract'
import type { TwinAnswers } from '../../../api/same-event'
import { askWhich } from '../../kit/dialogs'

/**
 * What comes of a reply in the end. Where the back end has found the same event, the user says whether it is that one, and
 * `again` sends the body with the answer.
 */
export async function afterTwin(
  reply: Reply,
  body: string,
  again: (body: string) => Promise<Reply>,
  /** What an answer that comes late is about. */
  about = '',
): Promise<Reply> {
  if (reply.ok || !reply.twin) return reply
  const { id, same, other, never, drops } = reply.twin
  const answer = await askWhich<TwinAnswers[string]>(about + reply.msg, [
    ['same', other ? same : `是${same}`],
    ['other', other ?? '是另外的'],
    ...(never ? [['never', never] as const] : []),
  ])
  if (!answer) return { ok: false, msg: '还没有提交', dropped: 'cancelled' }
  if (answer === 'same' && drops) return { ok: false, msg: `是${same}，没有重复登记`, dropped: 'known' }
  const given = JSON.parse(body) as { twins?: TwinAnswers }
  return again(JSON.stringify({ ...given, twins: { ...given.twins, [id]: answer } }))
}
