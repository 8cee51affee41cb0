/** The quality board: completed inspection orders and manual samplings, beside what production reported. */
import {
  type InspectionOrder,
  NewSampling,
  type QualityBoard,
  type QualityBoardApi,
} from '../../../api/equipment/quality'
import { goodRate, measureOf, piecesIn, together, type Tried } from '../../../api/warehouse/units'
import { ById } from '../../../api/schemas'
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { dayText, monthBefore, monthDay, shortDay } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { limitOf } from '../../base/input'
import type { InCompany } from '../../base/lists'
import { dayOf } from '../../base/same-event'
import { madeSince, qualityOf } from '../../production/work-done/daily-output'

/**
 * The days are text in the form 2024-05-31, so comparing them as text puts them in order; the
 * index by company and day serves the board's ranges. The checks on the amounts repeat what `POST
 * /aiqc/save` refuses in words.
 */
export const samplingTables = [
  `create table samplings (
    company bigint not null, id bigint not null, day text not null, batch text not null, product text not null,
    checked double precision not null check (checked > 0),
    defects double precision not null check (defects >= 0 and defects <= checked),
    defect_type text not null, note text not null, user_id bigint not null, primary key (company, id));
  create index samplings_by_day on samplings (company, day)`,
]

/**
 * Limits only the two lists of single entries. The totals, the defects and the trend cover the
 * whole period.
 */
const LISTED = 20

export const board: Endpoints<QualityBoardApi> = {
  'GET /aiqc/board': {
    right: { module: 'qc' },
    async run(reading, query) {
      const { sql, session } = reading
      const days = limitOf(query.days, 366, 30)
      // Text of another form than 2024-05 is ignored, and the number of days decides.
      const month = /^\d{4}-\d\d$/.test(query.month ?? '') ? query.month! : ''
      // `until` is the first day that no longer counts. The month 2024-05 runs from 2024-05-01 to
      // before 2024-06-01; 30 days run from 29 days ago to before tomorrow, so today is included.
      const [since, until] = month
        ? [`${month}-01`, `${monthBefore(month, -1)}-01`]
        : [dayText(1 - days), dayText(1)]
      const found = await findings(reading, since, until)
      // `hat` is a day with its time, and 2024-05-31 10:30:00 still sorts before 2024-06-01. It is
      // empty while an order waits, which sorts before any day and so leaves the order out.
      const orders = await sql<InspectionOrder>`select * from inspection_orders
        where company = ${session.company} and hat >= ${since} and hat < ${until} order by hat desc, id desc limit ${LISTED}`
      // `user_id` is read only to work out `mayUndo`, and is taken out again before the answer.
      const manual = await sql<Omit<QualityBoard['manual'][number], 'mayUndo'> & { user_id: number }>`
        select id, user_id, day as date, batch, product, checked, defects from samplings
        where company = ${session.company} and day >= ${since} and day < ${until} order by id desc limit ${LISTED}`
      return {
        days,
        total: {
          ...totalOf(found),
          batches: sum(found, ({ batches }) => batches),
          checkedOf: amountsOf(found, ({ checked }) => checked),
          okOf: amountsOf(found, ({ checked, ng }) => checked - ng),
          ngOf: amountsOf(found, ({ ng }) => ng),
        },
        prod: { rate: qualityOf((await madeSince(reading, since)).filter(({ day }) => day < until)) },
        defects: defectsOf(found),
        trend: trendOf(found),
        recent: orders.map(recentOf),
        manual: manual.map(({ user_id, ...each }) => ({
          ...each,
          mayUndo: session.owner || user_id === session.user,
        })),
      }
    },
  },

  'POST /aiqc/save': {
    right: { module: 'qc', edit: true },
    body: NewSampling,
    again: true,
    async run(change, body) {
      const { sql, session } = change
      if (body.checked <= 0) refuse('抽检数要大于 0')
      if (body.defects > body.checked) refuse('不良数不能大于抽检数')
      await sql`insert into samplings (company, id, day, batch, product, checked, defects, defect_type, note, user_id)
        values (${session.company}, ${newId()}, ${dayOf(change)}, ${body.batch.trim()}, ${body.product.trim()},
          ${body.checked}, ${body.defects}, ${body.defect_type.trim()}, ${body.note.trim()}, ${session.user})`
      await audit(change, '录入抽检', toldOf(body))
    },
  },

  'POST /aiqc/undo': {
    right: { module: 'qc', edit: true },
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      // One statement both checks the right and deletes. An id that doesn't exist, one of another
      // company and one that somebody else entered all return no row, and get the same refusal.
      const [gone] = await sql<NewSampling & { day: string }>`
        delete from samplings where company = ${session.company} and id = ${body.id}
          and (user_id = ${session.user} or ${session.owner} = 1)
        returning day, batch, product, checked, defects`
      const { day, batch, product } = gone ?? refuse('只能撤回自己录入的抽检记录')
      await audit(change, '撤回抽检', toldOf(gone!), { day, named: [batch, product] })
    },
  },
}

/**
 * Used for entering and for undoing, so both read alike in the log. 50 checked with 2 defects in
 * batch B7 give `B7 抽50 不良2`; without a batch the product stands in its place.
 */
const toldOf = ({ batch, product, checked, defects }: NewSampling) =>
  `${batch || product} 抽${checked} 不良${defects}`

/** The totals of everything that was ever inspected or sampled. An order that still waits has no day, and isn't among it. */
export async function inspectedEver({ sql, session: { company } }: InCompany) {
  // `union all` matters: a plain `union` would merge samplings with equal figures into one. Each
  // sampling counts as one batch with an empty unit.
  const found = await sql<Amounts>`
    select unit, cast(sum(batches) as bigint) as batches, sum(checked) as checked, sum(ng) as ng from (
      select unit, count(*) as batches, sum(qty) as checked, sum(ng_qty) as ng from inspection_orders
        where company = ${company} and hat <> '' group by unit
      union all
      select '', 1, checked, defects from samplings where company = ${company}
    ) as inspected group by unit`
  return found.map(asTried)
}

/** The totals since that day, as the board has them: of completed inspections and of samplings. */
export const inspectedSince = async (reading: InCompany, since: string) =>
  totalOf(await findings(reading, since))

/**
 * Keeps each figure with its unit, since amounts in different units can't be added into one
 * number.
 */
const amountsOf = <Row extends Amounts>(found: readonly Row[], figure: (row: Row) => number) =>
  together(found.map((row) => ({ qty: figure(row), unit: row.unit })))

/** The finding with its quantities in the smallest unit, so that tons and kilograms add up. */
const inPieces = <Row extends Amounts>(row: Row): Row => {
  // With 1000 to the unit, 2 checked become 2000. `batches` stays as it is, because it counts
  // inspections and not goods.
  const each = piecesIn(row.unit)
  return { ...row, unit: measureOf(row.unit), checked: row.checked * each, ng: row.ng * each }
}

interface Amounts {
  unit: string
  /** How many inspections there were. */
  batches: number
  /**
   * In `unit`, as is `ng`, which is a part of it.
   */
  checked: number
  ng: number
}

const asTried = ({ unit, batches: reports, checked: all, ng }: Amounts): Tried => {
  // Rounding removes what floating point leaves behind: 0.3 - 0.1 gives 0.19999999999999998, and
  // 0.2 after it.
  return { unit, reports, all, good: round(all - ng, 6) }
}

/** What was inspected on one day with one type of defect. `faulty` counts the batches that had defective pieces. */
interface Finding extends Amounts {
  day: string
  /**
   * Empty where no defect was named; `defectsOf` lists those as 未分类.
   */
  type: string
  faulty: number
}

/**
 * Without `until` the period ends with today, as the default is tomorrow and is itself excluded.
 */
async function findings({ sql, session: { company } }: InCompany, since: string, until = dayText(1)) {
  // `nullif` turns 0 into null, which `count` skips: batches with 0, 4 and 0 bad pieces give
  // `batches` 3 and `faulty` 1. Units are grouped apart because their quantities can't be summed
  // before `inPieces` has converted them.
  const found = await sql<Finding>`
    select day, type, unit, count(*) as batches, count(nullif(ng, 0)) as faulty, sum(checked) as checked, sum(ng) as ng
    from (
      select substr(hat, 1, 10) as day, defect_type as type, unit, qty as checked, ng_qty as ng
      from inspection_orders where company = ${company} and hat >= ${since} and hat < ${until}
      union all
      select day, defect_type, '', checked, defects from samplings where company = ${company} and day >= ${since} and day < ${until}
    ) as inspected
    group by day, type, unit order by day`
  return found.map(inPieces)
}

function totalOf(found: Amounts[]) {
  const [checked, ng] = [sum(found, (each) => each.checked), sum(found, (each) => each.ng)]
  const tried = found.map(asTried)
  // Swaps good and bad, so that `goodRate` gives the share of defects too: of 100 with 3 bad,
  // `good` is 97 in `tried` and 3 here.
  const faulty = tried.map((each) => ({ ...each, good: each.all - each.good }))
  return { rate: goodRate(tried), checked, ok: round(checked - ng, 6), ng, ng_rate: goodRate(faulty) }
}

function defectsOf(found: Finding[]) {
  // Rows without bad pieces go first, or sound goods would appear as a defect with quantity 0.
  const defective = found.filter(({ ng }) => ng)
  return [...groupBy(defective, ({ type }) => type || '未分类')]
    .map(([type, ofType]) => ({
      type,
      qty: sum(ofType, ({ ng }) => ng),
      amounts: amountsOf(ofType, ({ ng }) => ng),
      cnt: sum(ofType, ({ faulty }) => faulty),
    }))
    .sort((a, b) => b.qty - a.qty)
}

function trendOf(found: Finding[]) {
  // Nothing is sorted here: the days follow one another because `findings` orders its rows by day.
  return [...groupBy(found, ({ day }) => day)].map(([day, ofDay]) => {
    return {
      d: monthDay(day),
      checked: amountsOf(ofDay, ({ checked }) => checked),
      rate: totalOf(ofDay).rate,
    }
  })
}

/**
 * Expects a completed order, whose `hat` holds a day to shorten; the board's query returns no
 * others.
 */
function recentOf(row: InspectionOrder): QualityBoard['recent'][number] {
  const { mat_name, sku, hat, batch_no, defect_type, inspector, ok_qty, qty, ng_qty, result } = row
  const goods = { mat: mat_name, sku, batch: batch_no, qty }
  return { ...goods, d: shortDay(hat), defect: defect_type, by: inspector, ok: ok_qty, ng: ng_qty, result }
}
