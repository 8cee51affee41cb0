/** What repairs and maintenance take: money and hours. */
import { groupBy } from '../../groups'
import { round, sum } from '../../money'
import { REPAIR_STATES } from '../states'
import type { Maintenance, Repair } from './records'

/** 0 for no values. */
export const mean = (values: number[], digits: number) => round(sum(values) / (values.length || 1), digits)

export const costOf = (records: readonly { cost?: number }[]) => sum(records, ({ cost = 0 }) => cost)

/** The mean hours of the orders that name theirs. */
export const meanHours = (repairs: readonly Pick<Repair, 'durH'>[]) =>
  mean(
    repairs.flatMap(({ durH }) => durH || []),
    1,
  )

/** Who has reported a repair, and who does it. */
type Repairer = Pick<Repair, 'by' | 'byId' | 'assignee' | 'assigneeId'>

export type RepairStats = ReturnType<typeof repairStats>

/** The repairs come newest first. */
export function repairStats(repairs: readonly Repair[]) {
  const repaired = repairs.filter(({ st }) => REPAIR_STATES[st].mended)
  const people = [...groupBy(repairs, repairerOf).values()].map((ofPerson) => {
    const { by, byId, assignee, assigneeId } = ofPerson[0]!
    const newest: Repairer = { by, byId, assignee, assigneeId }
    return { newest, count: ofPerson.length, hours: meanHours(ofPerson), cost: costOf(ofPerson) }
  })
  return {
    count: repairs.length,
    repaired: repaired.length,
    hours: meanHours(repaired),
    cost: costOf(repairs),
    /** Who has the most repairs comes first. */
    people: people.sort((a, b) => b.count - a.count),
    devices: costsByDevice(repairs),
  }
}

/** Until a repair is assigned, it counts for who reported it. */
const repairerOf = ({ assignee, assigneeId, by, byId }: Repairer) =>
  assignee ? assigneeId || assignee : byId || by

export type MaintenanceStats = ReturnType<typeof maintenanceStats>

/** The log comes newest first. */
export function maintenanceStats(log: readonly Maintenance[]) {
  return {
    count: log.length,
    hours: sum(log, ({ durH = 0 }) => durH),
    cost: costOf(log),
    devices: costsByDevice(log),
  }
}

/** The dearest device first. */
function costsByDevice(records: readonly { dev: string; cost?: number }[]) {
  return [...groupBy(records, ({ dev }) => dev)]
    .map(([dev, ofDevice]) => ({ dev, count: ofDevice.length, cost: costOf(ofDevice) }))
    .sort((a, b) => b.cost - a.cost)
}
