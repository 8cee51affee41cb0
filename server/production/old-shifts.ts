/** Completes the shifts that were closed before their equipment's hours, or the unit of their output, were kept. */
import { stepCode } from '../../api/production/floor/step-codes'
import type { Shift } from '../../api/production/floor/shifts'
import { stepUnit } from '../../api/production/structure/routing-rules'
import type { Upgrade } from '../base/upgrades'
import { ROUTINGS } from './structure/records'

/** The closed shifts know for how long the step's equipment ran, which colleagues share. */
export const hoursOfEquipment: Upgrade = async ({ sql, session: { company } }) => {
  await sql`update shifts set run_hours = hours where company = ${company} and has_energy = 1`
  const rows = await sql<{ id: number; data: string }>`
    select id, data from shifts where company = ${company} and has_energy = 1`
  for (const { id, data } of rows) {
    const { hours, energy }: Shift = JSON.parse(data)
    if (energy && energy.hours !== hours)
      await sql`update shifts set run_hours = ${energy.hours} where company = ${company} and id = ${id}`
  }
  const sums = await sql<{ step: string; worker: string; run: number }>`
    select step, worker, sum(run_hours) as run from shifts where company = ${company} group by step, worker`
  for (const { step, worker, run } of sums)
    await sql`update shift_sums set run_hours = ${run}
      where company = ${company} and step = ${step} and worker = ${worker}`
}

/** What shifts have made is told in the unit of their step, and added up anew. */
export const unitsOfShifts: Upgrade = async (change) => {
  const { sql, session } = change
  const units = new Map(
    (await ROUTINGS.all(change)).flatMap((routing) =>
      routing.steps.map((step) => [stepCode(routing.code, step), stepUnit(routing, step)]),
    ),
  )
  // No index finds a step's shifts, so each is changed by itself.
  const shifts = await sql<{ id: number; code: string }>`
    select id, code from shifts where company = ${session.company} and unit = ''`
  for (const { id, code } of shifts)
    if (units.get(code))
      await sql`update shifts set unit = ${units.get(code)!} where company = ${session.company} and id = ${id}`
  await sql`delete from shift_sums where company = ${session.company}`
  await sql`insert into shift_sums
      (company, step, worker, unit, name, demo, newest, closed, powered, out_qty, hours, run_hours, kwh, air, cost)
    select company, step, worker, unit, max(name), max(demo), max(id), sum(1 - is_open), sum(has_energy), sum(out_qty),
      sum(has_energy * hours), sum(run_hours), sum(kwh), sum(air), sum(cost)
    from shifts where company = ${session.company} group by company, step, worker, unit`
}
