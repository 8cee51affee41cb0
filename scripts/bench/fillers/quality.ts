/** Patrols of 200 points with a month's log, and a year of inspection orders. */
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { demoLog, demoPoints } from '../../../server/equipment/patrols/demo'
import { PATROL_LOG, PATROL_POINTS } from '../../../server/equipment/patrols/records'
import { raiseInspection } from '../../../server/equipment/quality/door'

export async function fillQuality(change: Acting) {
  const [point, line] = [demoPoints()[0]!, demoLog().at(-1)!]
  for (let id = 100; id < 300; id++) await PATROL_POINTS.put(change, { ...point, id, point: `巡检点 ${id}` })
  for (let id = 100; id < 6100; id++) await PATROL_LOG.put(change, { ...line, id })
  for (let count = 0; count < 20_000; count++) {
    await raiseInspection(
      change,
      { source_type: 'finish', source_no: `WO-${count}`, mat_name: '画册', qty: 100 },
      { ok_qty: 100 - (count % 3), ng_qty: count % 3, defect_type: `缺陷 ${count % 7}`, inspector: '检验员' },
      `${dayText(-(count % 365))} 10:00:00`,
    )
  }
}
