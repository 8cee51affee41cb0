/** Completes the shifts that were closed before their electricity was priced, or their equipment's hours were kept. */
import type { Shift } from '../../api/production/floor/shifts'
import type { Upgrade } from '../base/upgrades'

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
