import { type FilesApi, StoredFile } from '../../api/shell/files'
import { type Endpoints, File, LongFile, refuse } from '../base/endpoints'
import { findFile, keepFile, pieceReader, type RawFile } from '../base/files'
import { PIECE } from '../base/replies'
import { madeIn } from '../base/made-in'

/** The table of files was first made together with two others, which nothing uses any more. */
export const firstTables = madeIn(
  2,
  `create table files (
    id text primary key, company bigint not null, user_id bigint not null, type text not null, name text not null,
    bytes blob not null, created_at bigint not null, of_chat bigint not null default 0)`,
)

export const filesTables = madeIn(
  3,
  `create table used_space (company bigint primary key, bytes bigint not null)`,
  // To read any part of a blob, SQLite reads all of it. So the bytes of a long file stand here, a million in each row.
  `create table file_pieces (file text not null, place bigint not null, bytes blob not null, primary key (file, place))`,
)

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
