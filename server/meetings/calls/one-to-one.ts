/**
 * Calls between two people. A call rings on every page that the callee has open. The page that answers first holds
 * that side of the call from then on, as the caller's page holds the other.
 */
import type { Sent } from '../../../api/meetings/calls'
import { DAY } from '../../../api/times'
import { pruning } from '../../base/jobs'
import { noteAnswer, noteCall, noteEnd } from './history'
import type { Relay, Sender } from './switchboard'

const ENDS = new Set(['reject', 'busy', 'hangup'])

export async function relayCall(relay: Relay, sender: Sender, message: Extract<Sent, { callId: string }>) {
  const { company, user, page, name } = sender
  const { to, ...signal } = message
  const { t, callId } = signal
  const holderOf = async (side: number) => {
    const [row] = await relay.sql<{ page: string }>`
      select page from call_sides where company = ${company} and user_id = ${side} and call_id = ${callId}`
    return row?.page
  }

  const holder = await holderOf(user)
  if (holder && holder !== page) return
  if (!holder) {
    await relay.sql`insert into call_sides (company, user_id, call_id, page, begun_at)
      values (${company}, ${user}, ${callId}, ${page}, ${Date.now()})`
    if (t !== 'call') await relay.tell({ company, user, except: page }, { t: 'taken', from: to, callId })
  }
  const reached =
    to !== user &&
    (await relay.tell(
      { company, user: to, page: await holderOf(to) },
      { ...signal, from: user, fromName: name },
    ))
  const change = { sql: relay.sql, session: sender }
  if (message.t === 'call') await noteCall(change, to, message)
  if (t === 'accept') await noteAnswer(change, to, user, callId)
  if (!reached && t === 'call') await relay.tell(sender, { t: 'offline', from: to, callId })
  if (ENDS.has(t) || (!reached && t === 'call')) await noteEnd(change, user, to, callId)
}

export const forgetOldCalls = pruning((sql, now) => sql`delete from call_sides where begun_at < ${now - DAY}`)
