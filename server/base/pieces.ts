/** The bytes of long files, piece by piece. */
import type { Sql } from './database'
import { refuse } from './endpoints'
import { PIECE, type ReadPiece } from './replies'

/** The pieces that were read last. Many open the same video at once, such as one that an announcement shows. */
const pieces = new Map<string, Promise<Uint8Array>>()
const MOST_PIECES = 48

export const pieceReader =
  (sql: Sql, file: string): ReadPiece =>
  (from) => {
    const key = `${file} ${from}`
    const piece =
      pieces.get(key) ??
      sql<{
        bytes: Uint8Array
      }>`select bytes from file_pieces where file = ${file} and place = ${from / PIECE}`.then(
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
