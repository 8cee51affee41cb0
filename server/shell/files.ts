import { type FilesApi, StoredFile } from '../../api/shell/files'
import { type Endpoints, File, LongFile, refuse } from '../base/endpoints'
import { findFile, keepFile, pieceReader, type RawFile } from '../base/files'
import { PIECE } from '../base/replies'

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
