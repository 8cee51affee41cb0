/*
 * Pins the floor's arithmetic through plain calls on literal tables: step codes, places, hours,
 * energy and material needs. Rows hold exact results, so a change in rounding shows here. Where a
 * motor case names no price, its cost also rests on the default price of electricity.
 */
import { expect, test } from 'vitest'
import type { StepInput } from '../structure/routings'
import { hoursBetween, mostWorkers } from './crews'
import { neededOf } from './needs'
import { parseStepCode } from './step-codes'
import { estimatedEnergy, hoursOfEnergy } from './energy'

// Only the last number is the id, so dashes within the routing's code survive: RT-07-12 gives
// RT-07 and 12.
test.each([
  ['RTS-RT-CL28-4', { rt: 'RT-CL28', id: 4 }],
  ['RTS-RT-07-12', { rt: 'RT-07', id: 12 }],
  ['RTS-7', undefined],
  ['RTS-RT-07-x', undefined],
  ['rts-RT-07-1', undefined],
])('the code %s', (text, step) => expect(parseStepCode(text)).toEqual(step))

// A limit of 0 counts as unset: labor's 3 steps in, and without that, 1.
test.each([
  [{ maxWorkers: 2, labor: { n: 3 } }, 2],
  [{ maxWorkers: 0, labor: { n: 3 } }, 3],
  [{ maxWorkers: 0 }, 1],
])('%j has %i places', (step, limit) => expect(mostWorkers(step)).toBe(limit))

test.each([
  ['2026-12-25 22:30:00', '2026-12-26 06:15:00', 7.75],
  ['2026-12-25 08:00:00', '2026-12-26 09:00:00', 25],
  ['2026-12-26 08:00:00', '2026-12-26 08:00:00', 0],
])('from %s to %s are %d hours', (from, to, hours) => expect(hoursBetween(from, to)).toBe(hours))

const steam = { type: '蒸汽', rate: 50, unit: 'kg/小时', price: 0.18 }

// A motor displaces the configured hourly rate but keeps its price: 10 × 1 × 0.85 × 2 = 17 kWh at
// 1. A motor count of 0 means one, and air without a price costs 0.
test.each([
  [
    { motor: { kw: 22, n: 2 }, fan: { flow: 2400 } },
    4,
    ['电 22kW×2台×85% 149.6kWh 122.67', '风 2400 m³/h 9600m³ 0'],
    122.67,
  ],
  [{ energy: { type: '电', rate: 45, price: 0.82 } }, 2.5, ['电 45kWh/h（配置值） 112.5kWh 92.25'], 92.25],
  [
    { motor: { kw: 10, n: 0 }, energy: { type: '电', rate: 45, price: 1 } },
    2,
    ['电 10kW×1台×85% 17kWh 17'],
    17,
  ],
  [
    { motor: { kw: 10, n: 1 }, energy: steam },
    2,
    ['电 10kW×1台×85% 17kWh 13.94', '蒸汽 50kg/小时 100kg 18'],
    31.94,
  ],
  [{ fan: { flow: 0 } }, 8, undefined, undefined],
])('the energy of %j in %d hours', (step, hours, rows, cost) => {
  // Equipment without any energy row yields undefined, not an empty list.
  const energy = estimatedEnergy(step, hours)
  expect(energy?.rows.map((row) => `${row.item} ${row.spec} ${row.qty}${row.unit} ${row.cost}`)).toEqual(rows)
  expect(energy?.cost).toBe(cost)
})

// In the second case 10:00–12:00 and 13:30–16:00 remain, 2 + 2.5 = 4.5, though the colleagues are
// listed out of order.
test.each([
  ['nobody else', [], 8],
  ['one who came first, and one in the middle', ['12:00 13:30', '06:00 10:00'], 4.5],
  ['one for longer', ['06:00 20:00'], 0],
  ['two at once, and one on the day before', ['14:00 17:00', '15:00 16:00', '01:00 02:00'], 6],
])('a shift from 8 to 16 beside %s', (_, others, hours) => {
  const span = (text: string) => {
    const [begun, out] = text.split(' ').map((time) => `2026-12-26 ${time}:00`)
    return { in: begun!, out: out! }
  }
  expect(hoursOfEnergy(span('08:00 16:00'), others.map(span))).toBe(hours)
})

// One piece of a batch of 10,000 needs 12 / 10,000 = 0.0012, which rounding to two places would
// lose.
test.each([
  ['batch', { qty: 600 }, 0.72],
  ['batch', { qty: 1 }, 0.0012],
  ['batch', { hours: 3 }, undefined],
  ['hour', { qty: 600, hours: 2.5 }, 30],
  ['hour', { qty: 600 }, undefined],
])('12 for each %s, with %j', (basis, work, needed) =>
  expect(neededOf({ qty: 12, basis } as StepInput, 10_000, work)).toBe(needed),
)
