/** Patrols of 200 points, and for each year 6,000 entries of their log and 20,000 inspection orders. */
import type { Acting } from '../../../server/base/lists'
import { demoLog, demoPoints } from '../../../server/equipment/patrols/demo'
import { PATROL_LOG, PATROL_POINTS } from '../../../server/equipment/patrols/records'
import { raiseInspection } from '../../../server/equipment/quality/door'
import { overYears } from './years'

export async function fillQuality(change: Acting, years = 1) {
  const [point, line] = [demoPoints()[0]!, demoLog().at(-1)!]
  // The ids 100 to 299 make the 200 points.
  for (let id = 100; id < 300; id++) await PATROL_POINTS.put(change, { ...point, id, point: `巡检点 ${id}` })
  // `i` runs on through the years without repeating, so the ids stay distinct however many years
  // are filled.
  for (const { i, at } of overYears(years, 6000))
    await PATROL_LOG.put(change, { ...line, id: 100 + i, time: at })
  // Good and bad pieces add up to 100: order 5 has 98 good and 2 bad, order 6 has 100 and none.
  // The defect names repeat after seven orders.
  for (const { i: count, at } of overYears(years, 20_000)) {
    await raiseInspection(
      change,
      { source_type: 'finish', source_no: `WO-${count}`, mat_name: '画册', qty: 100 },
      { ok_qty: 100 - (count % 3), ng_qty: count % 3, defect_type: `缺陷 ${count % 7}`, inspector: '检验员' },
      at,
    )
  }
}
