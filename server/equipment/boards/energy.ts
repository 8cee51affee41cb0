/** Electricity: what shifts and the line's segments have reported, and what was read from meters. */
import {
  type BoardsApi,
  type EnergyBoard,
  type MeterReading,
  NewReading,
} from '../../../api/equipment/boards'
import { groupBy } from '../../../api/groups'
import { round, sum } from '../../../api/money'
import { dayText, monthBefore } from '../../../api/times'
import type { Figure } from '../../../api/workbench/workbench'
import { type Endpoints, refuse } from '../../base/endpoints'
import { newId } from '../../base/ids'
import { type InCompany, list } from '../../base/lists'
import type { Teller } from '../../base/subsystem'
import { audit } from '../../messaging/notices'
import { countedHours, madeSince } from '../../production/output'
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
    const uses = await usesOfMonth({ sql, session })
    const value = kwhOf(uses)
    return value ? { label: '本月能耗', value, unit: 'kWh', note: `电费 ¥${costOf(uses)}` } : undefined
  },
}

type Use = { date: string; kwh: number; cost: number }
const kwhOf = (uses: Use[]) =>
  round(
    sum(uses, ({ kwh }) => kwh),
    1,
  )
const costOf = (uses: Use[]) => round(sum(uses, ({ cost }) => cost))

/** The board's month without its days and operations, which the workbench doesn't show. */
async function usesOfMonth(reading: InCompany): Promise<Use[]> {
  const date = `${dayText().slice(0, 7)}-01`
  const [shifts] = await reading.sql<{ kwh: number }>`select coalesce(sum(kwh), 0) as kwh
    from shifts where company = ${reading.session.company} and day >= ${date} and is_open = 0`
  const kwh = shifts!.kwh + sum(await countedHours(reading, date), ({ kwh }) => kwh)
  return [{ date, kwh, cost: kwh * (await kwhPriceOf(reading)) }, ...(await since(READINGS, reading, date))]
}

async function boardOf(
  reading: InCompany,
  { days, from }: ReturnType<typeof periodOf>,
): Promise<EnergyBoard> {
  const today = dayText()
  const month = today.slice(0, 7)
  const lastMonth = monthBefore(month)
  const earliest = [from, `${lastMonth}-01`].sort()[0]!

  const price = await kwhPriceOf(reading)
  const ofShifts = await reading.sql<{ day: string; op: string; demo: number; kwh: number; hours: number }>`
    select day, step as op, max(demo) as demo, sum(kwh) as kwh, sum(hours) as hours
    from shifts where company = ${reading.session.company} and day >= ${earliest} and is_open = 0 group by day, step`
  const ofSegments = await countedHours(reading, earliest)
  const worked = [...ofShifts, ...ofSegments].map((row) => ({ ...row, date: row.day, cost: row.kwh * price }))
  const readings = await since(READINGS, reading, earliest)
  const all = [...worked, ...readings]

  const isCovered = ({ date }: Use) => date >= from
  const [covered, run] = [all.filter(isCovered), worked.filter(isCovered)]
  const thisMonth = all.filter(({ date }) => date.startsWith(month))
  // A month that has just begun is compared with as many days of the one before.
  const before = costOf(
    all.filter(({ date }) => date.startsWith(lastMonth) && date.slice(8) <= today.slice(8)),
  )
  const output = sum(await madeSince(reading, from), ({ good }) => good)
  return {
    days,
    price,
    total: {
      month_kwh: kwhOf(thisMonth),
      month_cost: costOf(thisMonth),
      mom: before && round(((costOf(thisMonth) - before) / before) * 100, 1),
      kwh: kwhOf(covered),
      cost: costOf(covered),
      per_pcs: output && round(kwhOf(covered) / output, 3),
      run_h: round(
        sum(run, ({ hours }) => hours),
        1,
      ),
      output,
    },
    by_op: [...groupBy(run, ({ op }) => op)]
      .map(([op, rows]) => ({
        op,
        kwh: kwhOf(rows),
        cost: costOf(rows),
        demo: rows[0]!.demo ? ['op'] : undefined,
      }))
      .filter(({ kwh }) => kwh)
      .sort((a, b) => b.kwh - a.kwh),
    trend: byDay(covered).map(({ d, ofDay }) => ({ d, kwh: kwhOf(ofDay) })),
    manual: readings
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
