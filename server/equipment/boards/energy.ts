/** Electricity: what shifts and the line's segments have reported, and what was read from meters. */
import {
  type BoardsApi,
  type EnergyBoard,
  type MeterReading,
  NewReading,
} from '../../../api/equipment/boards'
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { dayText, monthBefore, thisMonth } from '../../../api/times'
import type { Figure } from '../../../api/workbench/workbench'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { type InCompany, list } from '../../base/lists'
import type { Teller } from '../../base/subsystem'
import { audit } from '../../base/audit'
import { electricityOfShifts } from '../../production/floor/shifts'
import { countedHours, finishedSince } from '../../production/output'
import { kwhPriceOf } from '../../production/structure/factories'
import { byDay, edit, periodOf, read, since } from './period'

const READINGS = list('meterReadings', { key: 'id', read, at: ({ date }) => date, demo: demoReadings })

export const energy: Endpoints<Pick<BoardsApi, 'GET /energy/board' | 'POST /energy/save'>> = {
  'GET /energy/board': { right: read, run: (reading) => boardOf(reading, periodOf(reading.query)) },

  'POST /energy/save': {
    right: edit,
    body: NewReading,
    async run(change) {
      const { kwh, cost, note } = change.body
      const area = change.body.area.trim() || refuse('请填区域')
      await READINGS.put(change, {
        id: newId(),
        date: dayText(),
        area,
        kwh,
        // A meter shows no cost, so a reading without one is priced like the shifts.
        cost: cost || round(kwh * (await kwhPriceOf(change))),
        note: note.trim(),
      })
      await audit(change, '抄表录入', `${area} ${kwh} kWh`)
      return null
    },
  },
}

export const energyOfMonth: Teller<Figure> = {
  right: read,
  async tell(sql, session) {
    // A worker's own workbench shows no figures, and opens too often to reckon this one for nothing.
    if (session.role === 'staff') return undefined
    const { kwh, cost } = usedIn(await electricitySince({ sql, session }, `${thisMonth()}-01`))
    return kwh ? { label: '本月能耗', value: kwh, unit: 'kWh', note: `电费 ¥${cost}` } : undefined
  },
}

interface Use {
  date: string
  kwh: number
  cost: number
}

/** What production has reported since that day, by operation and day, and what was read from meters. */
async function electricitySince(reading: InCompany, from: string) {
  const price = await kwhPriceOf(reading)
  const ofShifts = await electricityOfShifts(reading, from)
  const ofSegments = (await countedHours(reading, from)).map((run) => ({ ...run, cost: run.kwh * price }))
  const reported = [...ofShifts, ...ofSegments].map(({ day: date, ...run }) => ({ ...run, date }))
  return { reported, metered: await since(READINGS, reading, from) }
}
type Electricity = Awaited<ReturnType<typeof electricitySince>>

/**
 * The electricity of the days that `counts` picks. A main meter has also counted what production reports, so of the two
 * sums the larger holds.
 */
function usedIn({ reported, metered }: Electricity, counts: (date: string) => boolean = () => true) {
  const [worked, read] = [reported, metered].map((uses) => totalOf(uses.filter(({ date }) => counts(date))))
  return read!.kwh > worked!.kwh ? read! : worked!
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

async function boardOf(
  reading: InCompany,
  { days, from }: ReturnType<typeof periodOf>,
): Promise<EnergyBoard> {
  const today = dayText()
  const month = today.slice(0, 7)
  const lastMonth = monthBefore(month)
  const earliest = [from, `${lastMonth}-01`].sort()[0]!

  const all = await electricitySince(reading, earliest)
  const covered = usedIn(all, (date) => date >= from)
  const ofMonth = usedIn(all, (date) => date.startsWith(month))
  // A month that has just begun is compared with as many days of the one before.
  const before = usedIn(all, (date) => date.startsWith(lastMonth) && date.slice(8) <= today.slice(8)).cost
  const run = all.reported.filter(({ date }) => date >= from)
  const output = await finishedSince(reading, from)
  return {
    days,
    price: await kwhPriceOf(reading),
    total: {
      month_kwh: ofMonth.kwh,
      month_cost: ofMonth.cost,
      mom: before && round(((ofMonth.cost - before) / before) * 100, 1),
      kwh: covered.kwh,
      cost: covered.cost,
      per_pcs: output && round(covered.kwh / output, 3),
      run_h: round(
        sum(run, ({ hours }) => hours),
        1,
      ),
      output,
    },
    by_op: [...groupBy(run, ({ op }) => op)]
      .map(([op, rows]) => ({ op, ...totalOf(rows), demo: rows[0]!.demo ? ['op'] : undefined }))
      .filter(({ kwh }) => kwh)
      .sort((a, b) => b.kwh - a.kwh),
    trend: byDay([...run, ...all.metered.filter(({ date }) => date >= from)]).map(({ d, ofDay }) => {
      return { d, kwh: usedIn(all, (date) => date === ofDay[0]!.date).kwh }
    }),
    manual: all.metered
      .slice(-20)
      .toReversed()
      .map(({ date, area, kwh, cost, demo }) => ({ date, area, kwh, cost, demo })),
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
