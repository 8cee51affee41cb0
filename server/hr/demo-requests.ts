/** What the demonstration's people have asked for waits in its approval centre, as everybody's requests do. */
import { stateOf } from '../../api/approval/documents/record'
import { DEMO_COMPANY, DEMO_PEOPLE } from '../../api/demo'
import type { Personal } from '../../api/hr/requests'
import { demoWho } from '../../api/org/demo-employees'
import { HOUR, timeText } from '../../api/times'
import { findDocument } from '../approval/documents/store'
import type { Caller } from '../base/caller'
import type { Change } from '../base/database'
import type { List } from '../base/lists'
import { departmentId } from '../org/department-ids'
import { fileLeave, fileOvertime, fileTransfer } from './applications/request-documents'
import { LEAVES, OVERTIME, TRANSFERS } from './applications/request-records'

export async function demoRequests({ sql }: Change) {
  const company = { sql, session: { company: DEMO_COMPANY } }

  // Takes the rows that still wait and have no document yet, so a second run doesn't file the same
  // request again.
  async function waiting<Row extends Personal & { no: string; st: Parameters<typeof stateOf>[0] }>(
    rows: List<Row>,
  ) {
    const found: Row[] = []
    for (const row of await rows.all(company))
      if (stateOf(row.st).waits && !(await findDocument(company, row.no))) found.push(row)
    return found
  }
  /** The requests came in one by one over the last hours. */
  let hours = 6
  // The hour is lowered after use: four requests get times 6, 5, 4 and 3 hours ago. An eighth call
  // would give a time in the future.
  const earlier = () => timeText(Date.now() - hours-- * HOUR)
  // Acts as the person named in the row, so that the document is filed under whoever asked. Only
  // the session fields set here exist; the cast hides that from the type check.
  async function by({ name, dept }: { name: string; dept: string }) {
    const deptId = await departmentId(sql, DEMO_COMPANY, dept)
    return { sql, session: { company: DEMO_COMPANY, user: demoWho(name).id, name, dept, deptId } as Caller }
  }

  // The three loops share one counter and wait for each filing, so leaves get the earliest times
  // and transfers the latest.
  for (const row of await waiting(LEAVES)) await fileLeave(await by(row), row, undefined, earlier())
  for (const row of await waiting(OVERTIME)) await fileOvertime(await by(row), row, undefined, earlier())
  // A transfer is filed by the second of the demonstration's people, not by the employee it moves,
  // who is passed separately.
  for (const row of await waiting(TRANSFERS))
    await fileTransfer(await by(DEMO_PEOPLE[1]!), row, demoWho(row.name), earlier())
}
