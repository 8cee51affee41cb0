/** A machine that no longer works stops its line. */
import type { Device } from '../../../api/equipment/devices/records'
import { isStopped } from '../../../api/equipment/devices/rules'
import { LINE_STATES } from '../../../api/production/states'
import type { InCompany } from '../../base/lists'
import { byOwnName } from '../../base/references'
import { settleNoticesOf } from '../../messaging/notices'
import { tellLeader } from '../../production/structure/lines'
import { LINES } from '../../production/structure/records'
import { DEVICES } from './records'

/** A device may name its line in words, from before that line was set up. */
const lineOf = async (reading: InCompany, { line }: Device) =>
  (await LINES.get(reading, line)) ?? byOwnName(await LINES.all(reading)).get(line)

/** The device's line, where that still stands although all its machines work. */
export async function lineToStart(reading: InCompany, device: Device) {
  const line = await lineOf(reading, device)
  const isBroken = (await DEVICES.all(reading)).some((each) => each.line === device.line && isStopped(each))
  return line && LINE_STATES[line.st].stopped && !isBroken ? line : undefined
}

/** Where the device's line is running, it stops, and its leader is told why. Answers the line as it ran. */
export async function stopLineOf(change: InCompany, device: Device, why: string) {
  const line = await lineOf(change, device)
  if (!line || !LINE_STATES[line.st].runs) return undefined
  await LINES.put(change, { ...line, st: '停机维护', util: 0 })
  await tellLeader(change, line, '⛔ 产线已停机', `${line.name}：${device.name} ${why}`, '派工', line.id)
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
