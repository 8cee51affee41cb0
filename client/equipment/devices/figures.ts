/** Figures that are worked out from the ledger and the repair orders alone. */
import { mean, meanHours } from '../../../api/equipment/devices/costs'
import type { Device, Repair } from '../../../api/equipment/devices/records'
import { isStopped } from '../../../api/equipment/devices/rules'
import { DEVICE_STATES, REPAIR_STATES } from '../../../api/equipment/states'
import { round, sum } from '../../../api/money'

/** Yuan in whole ten thousands. */
export const wan = (amount: number) => round(amount / 10_000, 0)
export const powerOf = (devices: readonly Device[]) => sum(devices, ({ kw }) => kw)
export const valueOf = (devices: readonly Device[]) => sum(devices, ({ val = 0 }) => val)

export const meanUtilisation = (devices: readonly Device[]) =>
  mean(
    devices.filter((device) => !isStopped(device)).map(({ util }) => util),
    0,
  )

/** The mean hours between failures, and the share of time in which the device is in order. */
export function healthOf({ runH }: Pick<Device, 'runH'>, repairs: Pick<Repair, 'st' | 'durH'>[]) {
  const mttr = meanHours(repairs.filter(({ st }) => REPAIR_STATES[st].mended)) || 4
  const mtbf = Math.max(1, round(runH / (repairs.length || 1), 0))
  return { mtbf, inOrder: round((mtbf / (mtbf + mttr)) * 100, 0) }
}

/** A made-up week around the device's utilisation, for the demonstration company. */
export function utilisationOfWeek({ id, util }: Pick<Device, 'id' | 'util'>) {
  const phase = id.charCodeAt(3) || 5
  return Array.from({ length: 7 }, (_, day) =>
    Math.min(100, Math.max(0, Math.round((util || 50) + 7 * Math.sin((day + phase) * 1.3)))),
  )
}

export const KWH_PRICE = 0.82

/** A working day has 18 hours, and a device draws 60% of its installed power. */
export function dayOfEnergy({ kw, util }: Pick<Device, 'kw' | 'util'>) {
  const hours = round((util / 100) * 18, 0)
  const kwh = round(kw * hours * 0.6, 0)
  return { hours, kwh, cost: round(kwh * KWH_PRICE, 0) }
}

export const SHIFT_MINUTES = 480

/** A made-up shift that fits the device's status, for the demonstration company. */
export function shiftOf({ st, runH }: Pick<Device, 'st' | 'runH'>) {
  const [down, perf, qual] =
    st === '故障'
      ? [180, 58, 92]
      : st === '维修中'
        ? [120, 65, 94]
        : [DEVICE_STATES[st].unchecked ? 20 : 25, 88 + (runH % 7), 97 + (runH % 3)]
  const avail = round(((SHIFT_MINUTES - down) / SHIFT_MINUTES) * 100, 1)
  return { down, avail, perf, qual, oee: round((avail * perf * qual) / 10_000, 1) }
}

/** `best` is the word for the highest grade. */
export function gradeOf(oee: number, best: string) {
  if (oee >= 85) return { grade: best, colour: 'green' } as const
  if (oee >= 70) return { grade: '良好', colour: 'blue' } as const
  return oee >= 60
    ? ({ grade: '一般', colour: 'amber' } as const)
    : ({ grade: '待改善', colour: 'red' } as const)
}
