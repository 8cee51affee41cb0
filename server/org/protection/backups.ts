/** Copies of a device's store. Each belongs to the user who made it, in the company in which it was made. */
import { pipeline, Readable } from 'node:stream'
import { promisify } from 'node:util'
import { createGunzip, gzip } from 'node:zlib'
import { type BackupsApi, NewBackup } from '../../../api/org/backups'
import { ById } from '../../../api/schemas'
import type { Caller } from '../../base/caller'
import { type Sql, newId } from '../../base/database'
import { type Endpoints, LongEnvelope, refuse } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { dropPieces, keepPieces, pieceReader } from '../../base/files'
import { piecesOf } from '../../base/replies'
import { countSpace } from '../../base/space'
import { madeIn } from '../../base/made-in'

const pack = promisify(gzip)

const KEPT = 10
/** What a user's backups in one company may unpack to. What they take counts towards the company's quota of files. */
const QUOTA_MB = 512
const MB = 1_048_576

export const backupsTables = madeIn(
  4,
  // `whole` is what the backup unpacks to. Of the oldest, only the packed size is known. The packed bytes stand with those of
  // long files.
  `create table backups (
    company bigint not null, user_id bigint not null, id bigint not null, size bigint not null, note text not null,
    created_at bigint not null, whole bigint not null default 0, primary key (company, user_id, id))`,
)

const fileOf = ({ company, user }: Owner, id: number) => `backup ${company} ${user} ${id}`
type Owner = Pick<Caller, 'company' | 'user'>

export const backups: Endpoints<BackupsApi> = {
  'GET /backup/list': {
    right: 'member',
    async run({ sql, session }) {
      const rows = await sql<{ id: number; size: number; whole: number; note: string; created_at: number }>`
        select id, size, whole, note, created_at from backups
        where company = ${session.company} and user_id = ${session.user} order by id desc`
      const list = rows.map(({ id, size, note, created_at }) => {
        return { id, size, note, created_at: new Date(created_at).toISOString() }
      })
      const used = rows.reduce((sum, { whole }) => sum + whole, 0)
      return { list, usedMb: Math.round((used / MB) * 10) / 10, quotaMb: QUOTA_MB }
    },
  },

  'POST /backup/upload': {
    right: 'member',
    body: NewBackup,
    // A full device store is 5 million letters, of up to 6 bytes each on their way.
    limit: 40_000_000,
    async steps({ change, session }, body) {
      const text = Buffer.from(body.data)
      const packed = await pack(text)
      await change(({ sql }) => keepBackup(sql, session, { packed, whole: text.length, note: body.note }))
      return { rawSize: text.length, size: packed.length }
    },
  },

  'GET /backup/download': {
    right: 'member',
    async run({ sql, session }, query) {
      const id = Number(query.id) || 0
      const [backup] = await sql<{ size: number }>`select size from backups
        where company = ${session.company} and user_id = ${session.user} and id = ${id}`
      const { size } = backup ?? refuse('备份不存在或已删除')
      return new LongEnvelope(unpacked(piecesOf(pieceReader(sql, fileOf(session, id)), 0, size - 1)))
    },
  },

  'POST /backup/delete': {
    right: 'member',
    body: ById,
    async run({ sql, session }, body) {
      const [gone] = await sql<{ size: number }>`delete from backups
        where company = ${session.company} and user_id = ${session.user} and id = ${body.id} returning size`
      if (!gone) return refuse('备份不存在或已删除')
      await dropPieces(sql, fileOf(session, body.id))
      await countSpace(sql, session.company, -gone.size)
    },
  },
}

/** The envelope with the backup's text, which may be a thousand times as long as what is stored. */
async function* unpacked(packed: AsyncIterable<Uint8Array>) {
  yield '{"ok":true,"data":{"data":"'
  const text = pipeline(Readable.from(packed, { highWaterMark: 1 }), createGunzip(), () => {})
  for await (const part of text.setEncoding('utf8')) yield JSON.stringify(part).slice(1, -1)
  yield '"}}'
}

/** Stores a backup, and deletes all but the user's newest ten. */
async function keepBackup(
  sql: Sql,
  owner: Owner,
  { packed, whole, note }: { packed: Uint8Array; whole: number; note: string },
) {
  const { company, user } = owner
  const id = newId()
  await sql`insert into backups (company, user_id, id, size, whole, note, created_at)
    values (${company}, ${user}, ${id}, ${packed.length}, ${whole}, ${note}, ${Date.now()})`
  await keepPieces(sql, fileOf(owner, id), packed)
  const dropped = await sql<{ id: number; size: number }>`
    delete from backups where company = ${company} and user_id = ${user} and id not in (
    select id from backups where company = ${company} and user_id = ${user} order by id desc limit ${KEPT})
    returning id, size`
  for (const each of dropped) await dropPieces(sql, fileOf(owner, each.id))
  const [used] = await sql<{ size: number }>`
    select sum(whole) as size from backups where company = ${company} and user_id = ${user}`
  if (used!.size > QUOTA_MB * MB) refuse('云端空间不足，请先删除旧的备份')
  await countSpace(sql, company, packed.length - dropped.reduce((sum, { size }) => sum + size, 0))
}

/** How many backups the company's people keep, and when the newest was made. */
export async function backupCount({ sql, session }: InCompany) {
  const [kept] = await sql<{ count: number; newest: number | null }>`
    select count(*) as count, max(created_at) as newest from backups where company = ${session.company}`
  return kept!
}
