/** Patrols of 200 points with a month's log, and a year of inspection orders. */
import { dayText } from '../../api/times'
import type { Acting } from '../../server/base/lists'
import { demoLog, demoPoints } from '../../server/equipment/patrols/demo'
import { ILOG, IPLAN } from '../../server/equipment/patrols/records'
import { raiseInspection } from '../../server/equipment/quality/door'
import { bench, milliseconds, row } from './harness'

async function fill(change: Acting) {
  const [point, line] = [demoPoints()[0]!, demoLog().at(-1)!]
  for (let id = 100; id < 300; id++) await IPLAN.put(change, { ...point, id, point: `巡检点 ${id}` })
  for (let id = 100; id < 6100; id++) await ILOG.put(change, { ...line, id })
  for (let count = 0; count < 20_000; count++) {
    await raiseInspection(
      change,
      { source_type: 'finish', source_no: `WO-${count}`, mat_name: '画册', qty: 100 },
      { ok_qty: 100 - (count % 3), ng_qty: count % 3, defect_type: `缺陷 ${count % 7}`, inspector: '检验员' },
      `${dayText(-(count % 365))} 10:00:00`,
    )
  }
}

await bench(fill, async ({ ask }) => {
  for (const [name, key] of [
    ['Today’s 400 patrols', 'GET /patrol/today'],
    ['The month’s figures of 6,000 patrols', 'GET /patrol/figures'],
    ['The newest of 20,000 inspection orders', 'GET /qc/insp/list'],
    ['Their figures', 'GET /qc/insp/stats'],
    ['The quality board', 'GET /aiqc/board'],
  ] as const) {
    const times = []
    for (let run = 0; run < 5; run++) times.push((await ask(key)).time)
    row(name, milliseconds(times.sort((a, b) => a - b)[2]!), 'under 300 ms')
  }
})
