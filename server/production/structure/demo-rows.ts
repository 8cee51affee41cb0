/** Books the demonstration company's first rows as a user's actions would. */
import { DEMO_COMPANY, DEMO_PEOPLE, DEMO_STAFF } from '../../../api/demo'
import { dayText } from '../../../api/times'
import type { Change } from '../../base/database'
import { demoWorker } from './demo-lines'
import { demoRoutings } from './demo-routings'
import { bookWork } from '../work-done/book-work'

/** The first three steps of one batch of couplets. */
export async function reportForTheDemo({ sql }: Change) {
  const { id: user, name } = DEMO_PEOPLE[1]!
  const change = { sql, session: { company: DEMO_COMPANY, user, name } }
  const routing = demoRoutings()[0]!
  const reports = [
    { qty: 10_000, by: demoWorker(DEMO_STAFF.printer) },
    { qty: 9800, by: demoWorker(DEMO_PEOPLE[2]!.name) },
    { qty: 9702, by: demoWorker(DEMO_STAFF.workshopTwo) },
  ]
  for (const [at, report] of reports.entries()) {
    const record = { no: 'WO-2201', finished: 0 }
    const step = { routing, step: routing.steps[at]! }
    await bookWork(change, { at: step, ...report, record, day: dayText(at - 3) })
  }
}
