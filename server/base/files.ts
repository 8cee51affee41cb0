/** Pictures, attachments and recordings. They count against the quota of their company. */
import type { StoredFile } from '../../api/shell/files'
import { type Caller, newToken } from './caller'
import type { Sql } from './database'
import { refuse } from './endpoints'
import type { Acting } from './lists'
import { PIECE, type ReadPiece } from './replies'
import { countSpace } from './space'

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

/** The pieces that were read last. Many open the same video at once, such as one that an announcement shows. */
const pieces = new Map<string, Promise<Uint8Array>>()
const MOST_PIECES = 48

export const pieceReader =
  (sql: Sql, file: string): ReadPiece =>
  (from) => {
    const key = `${file} ${from}`
    const piece =
      pieces.get(key) ??
      sql<{ bytes: Uint8Array }>`
        select bytes from file_pieces where file = ${file} and place = ${from / PIECE}`.then(
        ([found]) => found?.bytes ?? refuse('文件不存在或已删除', 404),
      )
    pieces.delete(key)
    pieces.set(key, piece)
    piece.catch(() => pieces.delete(key))
    if (pieces.size > MOST_PIECES) pieces.delete(pieces.keys().next().value!)
    return piece
  }

export async function keepPieces(sql: Sql, file: string, bytes: Uint8Array) {
  for (let from = 0; from < bytes.length; from += PIECE)
    await sql`insert into file_pieces (file, place, bytes)
      values (${file}, ${from / PIECE}, ${bytes.subarray(from, from + PIECE)})`
}

export const dropPieces = (sql: Sql, file: string) => sql`delete from file_pieces where file = ${file}`

export interface RawFile {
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
