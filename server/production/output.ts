/**
 * What was made at each operation on each day, for the boards of energy, OEE and quality. Shifts and workers' reports
 * have tables of their own; every other way of reporting adds its figures here.
 */
import { dayText } from '../../api/times'
import type { InCompany } from '../base/lists'

export const outputTables = [
  `create table daily_output (
    company bigint not null, day text not null, op text not null, machine text not null, for_pay bigint not null,
    demo bigint not null, good double precision not null, bad double precision not null,
    hours double precision not null, kwh double precision not null, primary key (company, day, op, machine, for_pay))`,
]

export interface DailyOutput {
  day: string
  op: string
  machine: string
  /** The pieces were logged for their wage. A shift's closing report may name the same pieces again. */
  forPay: boolean
  demo: boolean
  good: number
  bad: number
  /** The running hours and the electricity, where the report names them. */
  hours: number
  kwh: number
}

/** Stands for the operation where a work order is reported on as a whole. */
export const WHOLE_ORDER = '整单报工'

export async function countOutput(
  { sql, session }: InCompany,
  made: Pick<DailyOutput, 'op' | 'good'> & Partial<DailyOutput>,
) {
  const { day = dayText(), op, machine = '', forPay = false, demo = false } = made
  const { good, bad = 0, hours = 0, kwh = 0 } = made
  await sql`insert into daily_output (company, day, op, machine, for_pay, demo, good, bad, hours, kwh)
    values (${session.company}, ${day}, ${op}, ${machine}, ${forPay}, ${demo}, ${good}, ${bad}, ${hours}, ${kwh})
    on conflict (company, day, op, machine, for_pay) do update set
      good = daily_output.good + excluded.good, bad = daily_output.bad + excluded.bad,
      hours = daily_output.hours + excluded.hours, kwh = daily_output.kwh + excluded.kwh`
}

export async function outputSince({ sql, session }: InCompany, from: string): Promise<DailyOutput[]> {
  const rows = await sql<Omit<DailyOutput, 'forPay' | 'demo'> & { for_pay: number; demo: number }>`
    select day, op, machine, for_pay, demo, good, bad, hours, kwh from daily_output
    where company = ${session.company} and day >= ${from} order by day, op, machine`
  return rows.map(({ for_pay, demo, ...row }) => ({ ...row, forPay: for_pay > 0, demo: demo > 0 }))
}
