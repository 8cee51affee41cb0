/** Electricity: what shifts and the line's segments have reported, and what was read from meters. */
import {
  type BoardsApi,
  type EnergyBoard,
  type MeterReading,
  NewReading,
} from '../../../api/equipment/boards'
import { ById } from '../../../api/schemas'
import { groupBy } from '../../../api/groups'
import { yuan, round, sum } from '../../../api/money'
import { daysBetween, daysFrom, dayText, instantOf, monthBefore, thisMonth } from '../../../api/times'
import type { Figure } from '../../../api/workbench/workbench'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import { type InCompany, list } from '../../base/lists'
import { reckonedFrom } from '../../base/reports'
import type { Teller } from '../../base/subsystem'
import { dayOf } from '../../base/same-event'
import { dailyElectricity, electricityOfShifts } from '../../production/floor/shifts'
import { countedElectricity, countedHours, finishedSince } from '../../production/work-done/daily-output'
import { kwhPricesOf } from '../../production/structure/factories'
import { askIfToldBy, byDay, edit, isSameName, periodOf, read, since } from './period'
import { mannedSince } from './work'

export const READINGS = list('meterReadings', { read, at: ({ date }) => date, demo: demoReadings })

export const energy: Endpoints<Pick<BoardsApi, `${string} /energy/${string}` & keyof BoardsApi>> = {
  'GET /energy/board': { right: read, run: (reading) => boardOf(reading, periodOf(reading.query)) },

  'POST /energy/save': {
    right: edit,
    body: NewReading,
    again: true,
    async run(change, body) {
      const { kwh, cost, note } = body
      const area = await meterMeant(change, body.area.trim() || refuse('请填区域'))
      await askIfToldBy(change, READINGS, {
        isIt: (each) => isSameName(each.area, area),
        what: (each) => `「${each.area}」${each.kwh} kWh`,
        same: '同一次抄表',
      })
      await READINGS.put(change, {
        id: newId(),
        date: dayOf(change),
        area,
        kwh,
        cost,
        note: note.trim(),
        filedBy: change.session.user,
      })
      await audit(change, '抄表录入', `${area} ${kwh} kWh`)
    },
  },

  'POST /energy/undo': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { id, area, kwh, date, filedBy } =
        (await READINGS.get(change, body.id)) ?? refuse('抄表记录不存在')
      if (filedBy !== change.session.user && !change.session.owner) refuse('只能撤回自己录入的抄表记录', 403)
      await READINGS.remove(change, id)
      await audit(change, '撤回抄表', `${date} ${area} ${kwh} kWh`, { day: date, named: [area, kwh] })
    },
  },
}

export const energyOfMonth: Teller<Figure> = {
  right: read,
  async tell(reading) {
    const from = `${thisMonth()}-01`
    const stretches = stretchesOf(await priced(reading, await meteredForMonth(reading)), from)
    const begin = beginOf(stretches, from)
    const [ofShifts, ofSegments] = await Promise.all([
      dailyElectricity(reading, begin),
      countedElectricity(reading, begin),
    ])
    const priceOn = await kwhPricesOf(reading)
    const ofLine = ofSegments.map(({ day: date, kwh }) => ({ date, kwh, cost: kwh * priceOn(date) }))
    const { kwh, cost } = totalOf(usedSince(from, [...ofShifts, ...ofLine], stretches))
    return kwh ? { label: '本月能耗', value: kwh, unit: 'kWh', note: `电费 ${yuan(cost)}` } : undefined
  },
}

/** The known meter that is typed again, or the new one. */
async function meterMeant(reading: InCompany, typed: string) {
  const readings = await meteredFor(reading, dayText())
  return readings.find(({ area }) => isSameName(area, typed))?.area ?? typed
}

interface Use {
  date: string
  kwh: number
  cost: number
}

/** A meter that is read less often than this counts as one that is read for the first time. */
const LONGEST_GAP = 92

/** What production has reported since that day, by operation and day, and all that the plant has used since. */
async function electricitySince(reading: InCompany, from: string) {
  const metered = await priced(reading, await meteredFor(reading, from))
  const meters = [...new Set(metered.map(({ area }) => area))]
  const stretches = stretchesOf(metered, from)
  const begin = beginOf(stretches, from)
  const reported = [...(await electricityOfShifts(reading, begin)), ...(await segmentsSince(reading, begin))]
  return {
    meters,
    reported: reported.filter(({ date }) => date >= from),
    metered: metered.filter(({ date }) => date >= from),
    used: usedSince(from, reported, stretches),
  }
}

/** What the line's segments have reported since that day, by operation and day. */
async function segmentsSince(reading: InCompany, from: string) {
  const runs = await countedHours(reading, from)
  const priceOn = await kwhPricesOf(reading)
  return runs.map(({ day: date, op, hours, kwh }) => ({ date, op, hours, kwh, cost: kwh * priceOn(date) }))
}

const usedSince = (from: string, reported: Use[], stretches: readonly Stretch[]) =>
  [...reported, ...stretches.flatMap((each) => restOf(each, reported))].filter(({ date }) => date >= from)

/** The readings from which the use since that day follows. */
const meteredFor = (reading: InCompany, from: string) =>
  since(READINGS, reading, dayText(-LONGEST_GAP, instantOf(from)))

interface Stretch {
  begin: string
  end: string
  kwh: number
  cost: number
  /** Nobody had read a meter before, so nobody knows from when it counts. */
  isFirst: boolean
}

/** A reading may reach back beyond the first day that is asked for. */
const beginOf = (stretches: readonly Stretch[], from: string) =>
  stretches.reduce((earliest, { begin }) => (begin < earliest ? begin : earliest), from)

const meteredForMonth = reckonedFrom(['meterReadings'], (reading) => meteredFor(reading, `${thisMonth()}-01`))

/** A meter shows no cost, so a reading without one is priced like the shifts, by its own day. */
async function priced(reading: InCompany, readings: readonly MeterReading[]) {
  const priceOn = await kwhPricesOf(reading)
  return readings.map((each) => ({ ...each, cost: each.cost || round(each.kwh * priceOn(each.date)) }))
}

/**
 * A reading stands for the days since that meter's last one, or since any was read. Where those of several meters overlap,
 * they are one stretch. Answers those that reach beyond `from`.
 */
function stretchesOf(readings: MeterReading[], from: string) {
  const lastOf = new Map<string, string>()
  const each = readings.map(({ area, date: end, kwh, cost }): Stretch => {
    const last =
      lastOf.get(area) ??
      [...lastOf.values()]
        .filter((day) => day < end)
        .toSorted()
        .at(-1)
    lastOf.set(area, end)
    const begin = !last
      ? dayText(-LONGEST_GAP, instantOf(end))
      : last < end
        ? dayText(1, instantOf(last))
        : end
    return { begin, end, kwh, cost, isFirst: !last }
  })
  const stretches: Stretch[] = []
  for (const next of each.toSorted((a, b) => a.begin.localeCompare(b.begin))) {
    const before = stretches.at(-1)
    if (!before || before.end < next.begin) stretches.push(next)
    else {
      if (next.end > before.end) before.end = next.end
      before.kwh += next.kwh
      before.cost += next.cost
    }
  }
  return stretches.filter(({ end }) => end >= from)
}

/**
 * What the meters have counted beyond production's reports, day by day. A main meter has counted those too, so where
 * they add up to more than it says, there is no rest.
 */
function restOf(stretch: Stretch, reported: Use[]): Use[] {
  const { end, kwh, cost } = stretch
  const begin = stretch.isFirst ? firstDayOf(stretch, reported) : stretch.begin
  const worked = totalOf(reported.filter(({ date }) => date >= begin && date <= end))
  if (kwh <= worked.kwh) return []
  const days = daysBetween(begin, end) + 1
  const rest = { kwh: (kwh - worked.kwh) / days, cost: (cost - worked.cost) / days }
  return daysFrom(begin, days).map((date) => ({ date, ...rest }))
}

/** A first reading covers as many of the days before it as have used no more than it says. */
function firstDayOf({ begin, end, kwh }: Stretch, reported: Use[]) {
  const ofDays = groupBy(
    reported.filter(({ date, kwh }) => kwh && date >= begin && date <= end),
    ({ date }) => date,
  )
  let [first, left] = [end, kwh]
  for (const [date, uses] of [...ofDays].toSorted(([a], [b]) => b.localeCompare(a))) {
    left -= sum(uses, (use) => use.kwh)
    if (left < 0) break
    first = date
  }
  return first
}

function totalOf(uses: Use[]) {
  return {
    kwh: round(
      sum(uses, ({ kwh }) => kwh),
      1,
    ),
    cost: round(sum(uses, ({ cost }) => cost)),
  }
}

export async function boardOf(
  reading: InCompany & { session: { user?: number; owner?: boolean } },
  { days, from }: ReturnType<typeof periodOf>,
): Promise<EnergyBoard> {
  const today = dayText()
  const month = today.slice(0, 7)
  const lastMonth = monthBefore(month)
  const earliest = [from, `${lastMonth}-01`].sort()[0]!

  const all = await electricitySince(reading, earliest)
  const usedOn = (counts: (date: string) => boolean) => totalOf(all.used.filter(({ date }) => counts(date)))
  const covered = usedOn((date) => date >= from)
  const ofMonth = usedOn((date) => date.startsWith(month))
  // A month that has just begun is compared with as many days of the one before.
  const before = usedOn((date) => date.startsWith(lastMonth) && date.slice(8) <= today.slice(8)).cost
  const run = all.reported.filter(({ date }) => date >= from)
  const output = await finishedSince(reading, from)
  const [made, others] = output
  const [ofShifts, ofSegments] = [await mannedSince(reading, from), await countedHours(reading, from)]
  return {
    days,
    price: (await kwhPricesOf(reading))(),
    total: {
      month_kwh: ofMonth.kwh,
      month_cost: ofMonth.cost,
      mom: before && round(((ofMonth.cost - before) / before) * 100, 1),
      kwh: covered.kwh,
      cost: covered.cost,
      // Nobody can tell which of the electricity went into the cups, and which into the milk.
      per_pcs: made && !others ? round(covered.kwh / made.qty, 3) : 0,
      run_h: round(ofShifts + sum(ofSegments, ({ hours }) => hours), 1),
      output,
    },
    by_op: [...groupBy(run, ({ op }) => op)]
      .map(([op, rows]) => ({ op, ...totalOf(rows) }))
      .filter(({ kwh }) => kwh)
      .sort((a, b) => b.kwh - a.kwh),
    trend: byDay(all.used.filter(({ date }) => date >= from)).map(({ d, ofDay }) => {
      return { d, kwh: totalOf(ofDay).kwh }
    }),
    meters: all.meters,
    manual: all.metered
      .slice(-20)
      .toReversed()
      .map(({ id, date, area, kwh, cost, filedBy }) => {
        const { owner, user } = reading.session
        return { id, date, area, kwh, cost, mayUndo: Boolean(owner || (filedBy && filedBy === user)) }
      }),
  }
}

function demoReadings(): MeterReading[] {
  return [1260, 1340, 1180, 1410, 1295].map((kwh, at) => ({
    id: at + 1,
    date: dayText(at - 5),
    area: '印刷车间总表',
    kwh,
    cost: round(kwh * 0.85),
    note: '',
  }))
}
