/**
 * Carries messages to a user's open pages, whichever back end holds their sockets. Each socket is a line in the
 * database. A message for a line of this back end is sent at once. One for another back end waits in a table, and
 * `publish` wakes that back end: a session description is too long to travel in the notification itself.
 */
import type { WebSocket } from 'ws'
import { type News, SIGNED_OUT, type UrgentNews } from '../../../api/meetings/calls'
import { gravestOf, URGENT } from '../../../api/messaging/notice-kinds'
import { groupBy } from '../../../api/groups'
import { DAY } from '../../../api/times'
import { type Caller, newToken } from '../../base/caller'
import { type Change, type Database, firstIdAt, newId } from '../../base/database'

export const callsTables = [
  `create table call_lines (
    id text primary key, backend text not null, company bigint not null, user_id bigint not null, page text not null,
    token text not null, seen_at bigint not null);
  create index call_lines_by_user on call_lines (company, user_id);
  create table call_mail (
    backend text not null, line text not null, id bigint not null, news text not null, sent_at bigint not null);
  create index call_mail_by_backend on call_mail (backend);
  create table call_sides (
    company bigint not null, user_id bigint not null, call_id text not null, page text not null,
    begun_at bigint not null, primary key (company, user_id, call_id));
  create table call_seats (
    company bigint not null, user_id bigint not null, room text not null, page text not null, name text not null,
    seen_at bigint not null, primary key (company, user_id));
  create index call_seats_by_room on call_seats (company, room)`,
]

/** How often a back end confirms its lines, in milliseconds. */
export const BEAT = 10_000
/** A line or a seat that nobody has confirmed for so long is gone. */
export const SILENCE = 25_000

/** Every open page of a user, only one `page`, or all `except` one. */
export interface Address {
  company: number
  user: number
  page?: string
  except?: string
}

export type Sender = Caller & { page: string }

/** A change in which messages are sent. They go out when the change stands. */
export interface Relay extends Change {
  /** When this back end started. The pages of one that was restarted need a moment to connect again. */
  startedAt: number
  /** False when no page at that address is connected. */
  tell(to: Address, news: News): Promise<boolean>
}

export class Switchboard {
  private readonly backend = newToken()
  private readonly startedAt = Date.now()
  readonly sockets = new Map<string, WebSocket>()
  private fetching: Promise<void> = Promise.resolve()

  constructor(private readonly database: Database) {
    database.subscribe((topic, about) => {
      if (topic === 'call mail' && about === this.backend) this.fetchMail()
      if (topic === 'urgent notice')
        this.ring(Number(about)).catch((error) => console.error('urgent notice', error))
    })
  }

  async connect(line: string, socket: WebSocket, { company, user, page, token }: Sender) {
    await this.database.change(async ({ sql, after }) => {
      await sql`insert into call_lines (id, backend, company, user_id, page, token, seen_at)
        values (${line}, ${this.backend}, ${company}, ${user}, ${page}, ${token}, ${Date.now()})`
      after(() => this.sockets.set(line, socket))
    })
  }

  /**
   * Tells the company's pages at this back end, or only one, of their user's gravest urgent notice that is unread, and
   * how many others are. A page that was out of reach hears of it once it connects again, for a day.
   */
  async ring(company: number, line = '') {
    const rows = await this.database.sql<Omit<UrgentNews, 't' | 'others' | 'newest'> & { line: string }>`
      select l.id as line, n.id, n.title, n.content, n.record from call_lines l
      join notices n on n.company = l.company and n.user_id = l.user_id and n.id > ${firstIdAt(Date.now() - DAY)}
      where l.backend = ${this.backend} and l.company = ${company} and ${line} in ('', l.id)
        and n.kind = ${URGENT} and n.record is not null and n.is_read = 0 order by n.id desc`
    for (const [to, unread] of groupBy(rows, ({ line }) => line)) {
      const { id, title, content, record } = gravestOf(unread)!
      const others = unread.length - 1
      const news: UrgentNews = { t: 'urgent', id, title, content, record, others, newest: unread[0]!.id }
      this.sockets.get(to)?.send(JSON.stringify(news))
    }
  }

  async disconnect(line: string) {
    this.sockets.delete(line)
    await this.database.change(({ sql }) => sql`delete from call_lines where id = ${line}`)
  }

  relay<T>(work: (relay: Relay) => Promise<T>) {
    return this.database.change((change) =>
      work({ ...change, startedAt: this.startedAt, tell: (to, news) => this.tell(change, to, news) }),
    )
  }

  /**
   * Confirms this back end's lines and their seats, closes the lines of sessions that have ended, and forgets what a
   * stopped back end left behind.
   */
  async beat(now: number) {
    const { backend } = this
    const openLines = [...this.sockets.keys()]
    const lines = await this.database.change(async ({ sql }) => {
      await sql`update call_seats set seen_at = ${now} where exists (
        select 1 from call_lines l where l.company = call_seats.company and l.user_id = call_seats.user_id
          and l.page = call_seats.page and l.backend = ${backend})`
      const lines = await sql<{ id: string; members: number }>`
        update call_lines set seen_at = ${now} where backend = ${backend} returning id, (
          select count(*) from sessions s
          join members m on m.company = s.company and m.user_id = s.user_id and m.status = 1
          where s.token = call_lines.token) as members`
      await sql`delete from call_lines where seen_at < ${now - SILENCE}`
      await sql`delete from call_mail where sent_at < ${now - SILENCE}`
      return new Map(lines.map(({ id, members }) => [id, members > 0]))
    })
    for (const line of openLines) {
      // Another back end deletes the lines of one that has stalled. Their pages have to connect again.
      if (!lines.get(line)) this.sockets.get(line)?.close(lines.has(line) ? SIGNED_OUT : undefined)
    }
  }

  private async tell({ sql, after }: Change, { company, user, page = '', except = '' }: Address, news: News) {
    const now = Date.now()
    const lines = await sql<{ id: string; backend: string }>`
      select l.id, l.backend from call_lines l join sessions s on s.token = l.token
      where l.company = ${company} and l.user_id = ${user} and (l.page = ${page} or ${page} = '')
        and l.page <> ${except} and l.seen_at >= ${now - SILENCE}`
    const text = JSON.stringify(news)
    for (const { id, backend } of lines) {
      if (backend === this.backend) {
        after(() => this.sockets.get(id)?.send(text))
        continue
      }
      await sql`insert into call_mail (backend, line, id, news, sent_at)
        values (${backend}, ${id}, ${newId()}, ${text}, ${now})`
      after(() => this.database.publish('call mail', backend))
    }
    return lines.length > 0
  }

  /** One fetch follows the other, so messages keep their order even when the notifications don't. */
  private fetchMail() {
    const fetch = async () => {
      const mail = await this.database.change(
        ({ sql }) => sql<{ id: number; line: string; news: string }>`
          delete from call_mail where backend = ${this.backend} returning id, line, news`,
      )
      for (const { line, news } of mail.toSorted((a, b) => a.id - b.id)) this.sockets.get(line)?.send(news)
    }
    this.fetching = this.fetching.then(fetch).catch((error) => console.error('call mail', error))
  }
}
