/** What the demonstration plant has put out, assembled and reported at its line-side store in the last days. */
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../../api/demo'
import { DAY, dayText, timeText } from '../../../api/times'
import { GOODS_STORE } from '../../../api/warehouse/rules'
import type { Change } from '../../base/database'
import { monthly } from '../../base/numbers'
import { logReport } from './assembly/routings'
import { demoGoods } from './assembly/demo'
import { logAssembly, SEMI_OUTPUTS } from './records'

/**
 * Fills the demonstration company with a few days of work: two outputs of semi-finished goods, one
 * assembly that uses some of them, and two wage reports. It writes through the same lists as real
 * work, under a session that holds only the company, so the name and id of the person come from
 * the stamps. All dates count back from today.
 */
export async function workForTheDemo({ sql }: Change) {
  const change = { sql, session: { company: DEMO_COMPANY } }
  const { name: by, id: filedBy } = DEMO_PEOPLE[2]!
  const stamps = { by, filedBy }

  const outputs = [
    { ...demoGoods('S-001'), qty: 1200, wo: 'WO-2201', note: '印刷工序产出' },
    { ...demoGoods('S-002'), qty: 1300, wo: 'WO-2202', note: '烫金工序产出' },
  ]
  // The first output is dated three days ago and the second two days ago, both before the assembly
  // of yesterday.
  for (const [at, output] of outputs.entries())
    await SEMI_OUTPUTS.put(change, { ...output, ...stamps, no: monthly('SP')(at + 1), date: dayText(at - 3) })

  const goods = { semi: { ...demoGoods('S-002'), qty: 500 }, fg: { ...demoGoods('F-002'), qty: 500 } }
  await logAssembly(
    change,
    { ...goods, no: monthly('ASM')(1), wo: 'WO-2202', toWh: GOODS_STORE, by, st: '已入库' },
    timeText(Date.now() - DAY),
  )

  // The wages are written out and have to match quantity times rate: 2400 at 0.25 is 600, and 420
  // at 0.8 is 336.
  const reports = [
    { art: 'AR-F001', fg: 'F-001', qty: 2400, rate: 0.25, wage: 600, hours: 4 },
    { art: 'AR-F004', fg: 'F-004', qty: 420, rate: 0.8, wage: 336, hours: 2 },
  ]
  for (const [at, report] of reports.entries()) {
    const date = dayText(at - 2)
    const { name, unit } = demoGoods(report.fg)
    const fixed = { mode: '计件', labor: 5, st: '已审核', date, at: `${date} 17:30:00` } as const
    await logReport(change, { ...report, ...stamps, ...fixed, name, unit, no: monthly('ARJ')(at + 1) })
  }
}
