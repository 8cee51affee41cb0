/**
 * What each report of work has moved beside its row in the log, so that it can be moved back. It tells what material has
 * cost, which no device needs, and goes after a year.
 */
import { DAY } from '../../../api/times'
import type { PickLine } from '../../../api/production/floor/picks'
import type { ProcessLog } from '../../../api/production/structure/process-logs'
import type { StepInput } from '../../../api/production/structure/routings'
import type { Amount } from '../../../api/warehouse/units'
import { firstIdAt, newId } from '../../base/database'
import { pruning } from '../../base/jobs'
import type { InCompany } from '../../base/lists'

export const workMovesTables = [
  `create table work_moves (
    company bigint not null, id bigint not null, report text not null, step text not null, worker text not null,
    data text not null, primary key (company, id));
  create unique index work_moves_of_report on work_moves (company, report);
  create index work_moves_at_step on work_moves (company, step, worker, id)`,
]

export interface WorkMoves {
  /** Where it counts in the sums of its day, and whose row that is. */
  step: string
  machine: string
  worker: string
  /** What it added there before it was set against the end of shifts, and how much of the product one of its pieces is. */
  pieces: number
  finished: number
  product: Amount
  /** The hours that it put on its work order, and the operation there; 0 for the order as a whole. */
  hours: number
  op: number
  /** That operation was being worked on. */
  isRunning?: boolean
  /** How much of it counted on which dispatch. */
  dispatches: Record<string, number>
  /**
   * What left the line-side store. With `wo`, it lay there for that work order, which bears its cost. What the store `lacked` was
   * used all the same.
   */
  line: { sku: string; qty: number; lacked?: number; cost?: number; work?: number; wo?: string }[]
  /** What was asked of the line-side store, and the hours that were typed. */
  inputs?: StepInput[]
  worked?: number
  /** All that a worker has said to have used, wherever it came from. */
  used?: StepInput[]
  /** What its worker had in hand and used up. */
  held?: Omit<PickLine, 'wh'>[]
}

/** As it is stored. The ids tell the order of the reports. */
export type KeptMoves = WorkMoves & { id: number; report: string }

export const pruneWorkMoves = pruning(
  (sql, now) => sql`delete from work_moves where id < ${firstIdAt(now - 366 * DAY)}`,
)

export async function keepWorkMoves({ sql, session }: InCompany, report: string, moves: WorkMoves) {
  await sql`insert into work_moves (company, id, report, step, worker, data)
    values (${session.company}, ${newId()}, ${report}, ${moves.step}, ${moves.worker}, ${JSON.stringify(moves)})
    on conflict (company, report) do update set data = excluded.data`
}

interface Row {
  id: number
  report: string
  data: string
}
const movesIn = ({ data, ...kept }: Row): KeptMoves => ({ ...JSON.parse(data), ...kept })

export async function workMovesOf({ sql, session }: InCompany, report: string) {
  const [row] = await sql<Row>`
    select id, report, data from work_moves where company = ${session.company} and report = ${report}`
  return row && movesIn(row)
}

/** What was reported for the same worker at the same step since, in its order. */
export async function workMovesSince(
  { sql, session }: InCompany,
  { id, step, worker }: Pick<KeptMoves, 'id' | 'step' | 'worker'>,
) {
  const rows = await sql<Row>`select id, report, data from work_moves
    where company = ${session.company} and step = ${step} and worker = ${worker} and id > ${id} order by id`
  return rows.map(movesIn)
}

/** How many pieces each of the newest reports at the step has told of, but for this one: those of one worker, or of all. */
export async function toldLately(
  { sql, session }: InCompany,
  { step, worker, but = '' }: { step: string; worker?: string; but?: string },
) {
  // Every worker's id lies between these two.
  const [first, last] = worker ? [worker, worker] : ['', 'zz']
  const rows =
    await sql<Row>`select id, report, data from work_moves where company = ${session.company} and id in (
    select id from work_moves where company = ${session.company} and step = ${step} and report <> ${but}
      and worker >= ${first} and worker <= ${last} order by id desc limit 12)`
  return rows.map((row) => movesIn(row).pieces).filter((pieces) => pieces > 0)
}

/** What was reported since as it stands in the log. */
export async function reportsSince(
  { sql, session }: InCompany,
  { id, step, worker }: Pick<KeptMoves, 'id' | 'step' | 'worker'>,
) {
  // A cross join has SQLite begin with the few moves, and not with the whole log.
  const rows = await sql<{ data: string }>`select l.data from work_moves m cross join list_rows l
    where m.company = ${session.company} and m.step = ${step} and m.worker = ${worker} and m.id > ${id}
      and l.company = m.company and l.list = 'procLogs' and l.key = m.report and l.data is not null order by m.id`
  return rows.map(({ data }): ProcessLog => JSON.parse(data))
}

/** The later reports that found too little in the line-side store of what this one had taken there, in their order. */
export async function lackingSince({ sql, session }: InCompany, { id, line }: KeptMoves) {
  const taken = new Set(line.flatMap(({ sku, qty, wo }) => (qty && !wo ? [sku] : [])))
  const rows = await sql<Row>`select id, report, data from work_moves
    where company = ${session.company} and id > ${id} and data like '%"lacked":%' order by id`
  const lacking = rows
    .map(movesIn)
    .filter((each) => each.line.some(({ sku, lacked }) => lacked && taken.has(sku)))
  return lacking.map(({ report }) => report)
}

export const dropWorkMoves = ({ sql, session }: InCompany, report: string) =>
  sql`delete from work_moves where company = ${session.company} and report = ${report}`
