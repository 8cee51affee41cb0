/** Pictures, attachments and recordings. They count against the quota of their company. */
import { type FilesApi, StoredFile } from '../../api/shell/files'
import { type Caller, newToken } from '../base/caller'
import type { Sql } from '../base/database'
import { type Endpoints, File, LongFile, refuse } from '../base/endpoints'
import type { Acting } from '../base/lists'
import { dropPieces, keepPieces, pieceReader } from '../base/pieces'
import { PIECE } from '../base/replies'
import { countSpace } from '../base/space'

/** The table of files was first made together with two others, which nothing uses any more. */
export const firstTables = [
  `create table shared_rows (
    company bigint not null, kind text not null, id text not null, place bigint not null, user_id bigint not null,
    data text not null, primary key (company, kind, id));
  create table applied_changes (
    company bigint not null, once text not null, at bigint not null, primary key (company, once));
  create table files (
    id text primary key, company bigint not null, user_id bigint not null, type text not null, name text not null,
    bytes blob not null, created_at bigint not null)`,
  `drop table shared_rows; drop table applied_changes`,
]

export const filesTables = [
  `create table used_space (company bigint primary key, bytes bigint not null);
  insert into used_space (company, bytes) select company, sum(length(bytes)) from files group by company`,
  `alter table files add column of_chat bigint not null default 0`,
  // To read any part of a blob, SQLite reads all of it. So the bytes of a long file stand here, a million in each row.
  `create table file_pieces (file text not null, place bigint not null, bytes blob not null, primary key (file, place));
  with recursive places (file, place, size) as (
    select id, 0, length(bytes) from files where length(bytes) > 1000000
    union all select file, place + 1, size from places where (place + 1) * 1000000 < size)
  insert into file_pieces (file, place, bytes)
    select file, place, substr(bytes, place * 1000000 + 1, 1000000) from places join files on id = file;
  update files set bytes = substr(bytes, 1, 0) where length(bytes) > 1000000`,
]

export const files: Endpoints<FilesApi> = {
  'POST /files': {
    right: 'member',
    body: StoredFile,
    limit: 30_000_000,
    run: async ({ sql, session, body }) => ({ url: await keepFile(sql, session, body) }),
  },

  'GET /files/:id': {
    right: 'everyone',
    async run({ sql, params: { id } }) {
      const { type, name, size } = (await findFile(sql, id)) ?? refuse('文件不存在或已删除', 404)
      if (size > PIECE) return new LongFile(type, size, pieceReader(sql, id), name)
      const [whole] = await sql<RawFile>`select bytes from files where id = ${id}`
      return whole ? new File(type, whole.bytes, name) : refuse('文件不存在或已删除', 404)
    },
  },
}

/** What is known of a file, without reading it. */
export async function findFile(sql: Sql, id: string) {
  const [file] = await sql<{
    company: number
    user_id: number
    type: string
    name: string
    of_chat: number
    size: number
  }>`select company, user_id, type, name, of_chat,
      length(bytes) + (select coalesce(sum(length(bytes)), 0) from file_pieces where file = files.id) as size
    from files where id = ${id}`
  return file
}

interface RawFile {
  type: string
  bytes: Uint8Array
  name?: string
}

/** Stores a data address or raw bytes, unless the quota is used up. Returns the file's address, which can't be guessed. */
export async function keepFile(
  sql: Sql,
  { company, user }: Pick<Caller, 'company' | 'user'>,
  file: StoredFile | RawFile,
) {
  const { type, bytes } = 'data' in file ? decode(file.data) : file
  await countSpace(sql, company, bytes.length)
  const id = newToken()
  const none = new Uint8Array()
  const [short, long] = bytes.length > PIECE ? [none, bytes] : [bytes, none]
  await sql`insert into files (id, company, user_id, type, name, bytes, created_at, of_chat)
    values (${id}, ${company}, ${user}, ${type}, ${file.name ?? ''}, ${short}, ${Date.now()}, ${'chat' in file})`
  await keepPieces(sql, id, long)
  return `/api/files/${id}`
}

/** A message that is forwarded gets a file of its own, which stays when the first one is recalled. */
export async function copyChatFile({ sql, session }: Acting, address: string) {
  const id = address.replace('/api/files/', '')
  const [file] = await sql<Required<RawFile>>`
    select type, name, bytes from files where company = ${session.company} and id = ${id}`
  const { type, name, bytes } = file ?? refuse('文件不存在或已删除')
  const long = await sql<RawFile>`select bytes from file_pieces where file = ${id} order by place`
  const whole = Buffer.concat([bytes, ...long.map((piece) => piece.bytes)])
  return keepFile(sql, session, { type, name, bytes: whole, chat: true })
}

/** Refuses addresses under which this company has stored nothing. */
export async function checkStored({ sql, session }: Acting, addresses: readonly (string | undefined)[]) {
  for (const address of addresses) {
    if (!address) continue
    const [stored] = await sql`select id from files
      where company = ${session.company} and id = ${address.replace('/api/files/', '')}`
    if (!stored) refuse('附件没有上传成功，请重新选择文件')
  }
}

/** Deletes a file that `keepFile` stored for this company. Any other address is ignored. */
export async function dropFile(sql: Sql, company: number, address: string) {
  const id = address.replace('/api/files/', '')
  const file = await findFile(sql, id)
  if (file?.company !== company) return
  await sql`delete from files where id = ${id}`
  await dropPieces(sql, id)
  await countSpace(sql, company, -file.size)
}

/** Deletes a file that this user uploaded for a chat. A message may name any address, so no other file goes. */
export async function dropChatFile(
  sql: Sql,
  { company, user }: Pick<Caller, 'company' | 'user'>,
  address: string,
) {
  const [own] = await sql`select id from files
    where id = ${address.replace('/api/files/', '')} and user_id = ${user} and of_chat = 1`
  if (own) await dropFile(sql, company, address)
}

function decode(data: string): RawFile {
  return {
    type: data.slice('data:'.length, data.indexOf(';')),
    bytes: Buffer.from(data.slice(data.indexOf(',') + 1), 'base64'),
  }
}

/** Stores pictures that came as data addresses, and answers where they are found. */
export async function keepPictures({ sql, session }: Acting, pictures: readonly string[]) {
  const addresses = []
  for (const data of pictures) addresses.push(await keepFile(sql, session, { data }))
  return addresses
}
