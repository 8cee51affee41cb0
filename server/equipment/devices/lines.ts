/** A machine that no longer works stops its line. */
import type { Device } from '../../../api/equipment/devices/records'
import { LINE_STATES } from '../../../api/production/states'
import type { InCompany } from '../../base/lists'
import { byOwnName } from '../../base/references'
import { settleNoticesOf } from '../../messaging/notices'
import { tellLeader } from '../../production/structure/lines'
import { LINES } from '../../production/structure/records'

/** Where the device's line is running, it stops, and its leader is told why. Answers the line as it ran. */
export async function stopLineOf(change: InCompany, { name, line: named }: Device, why: string) {
  // A device may name its line in words, from before that line was set up.
  const line = (await LINES.get(change, named)) ?? byOwnName(await LINES.all(change)).get(named)
  if (!line || !LINE_STATES[line.st].runs) return undefined
  await LINES.put(change, { ...line, st: '停机维护', util: 0 })
  await tellLeader(change, line, '⛔ 产线已停机', `${line.name}：${name} ${why}`, '派工', line.id)
  return { id: line.id, util: line.util }
}

/** The line was stopped by mistake. */
export async function startAgain(change: InCompany, { id, util }: { id: string; util: number }) {
  const line = await LINES.get(change, id)
  if (!line || LINE_STATES[line.st].runs) return
  await LINES.put(change, { ...line, st: '运行', util })
  await settleNoticesOf(change, '派工', id)
  await tellLeader(change, line, '✅ 产线恢复运行', `${line.name}：停机的报修是误报，已撤回`, '派工', id)
}
