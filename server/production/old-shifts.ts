/** Completes the shifts that were closed before their electricity was priced, or their equipment's hours were kept. */
import type { Shift } from '../../api/production/floor/shifts'
import { dayText } from '../../api/times'
import type { Upgrade } from '../base/upgrades'
import { keepShift } from './floor/shifts'

/** The shifts of the months that the energy board compares get the cost of their electricity. */
export const priceShifts: Upgrade = async (change) => {
  const rows = await change.sql<{ data: string }>`select data from shifts
    where company = ${change.session.company} and is_open = 0 and kwh > 0 and day >= ${dayText(-62)}`
  for (const { data } of rows) await keepShift(change, JSON.parse(data))
}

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
