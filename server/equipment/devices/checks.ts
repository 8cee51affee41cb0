/** Point checks. What they find abnormal opens a repair order. */
import { ByKey, type ChecksApi, NewCheck } from '../../../api/equipment/devices'
import { isStopped, isUnchecked, isUsable } from '../../../api/equipment/devices/rules'
import { dayText } from '../../../api/times'
import { audit, demand, type Endpoints, refuse } from '../../base/endpoints'
import { firstOf, type Waiting } from '../../base/subsystem'
import { notify } from '../../messaging/notices'
import { DEVICE_CHECKS, deviceOf, DEVICES, edit, move, read } from './records'
import { openRepair, reporter, sameFault, supervisors } from './repairs'

/**
 * Each check's row keeps the state and dates that the device had before it, and taking the check
 * back writes them to the device again. An abnormal check either opens a repair order or names the
 * existing one that it shares, which decides how it can be undone.
 */
export const checks: Endpoints<ChecksApi> = {
  'POST /device/check': {
    right: read,
    body: NewCheck,
    again: true,
    async run(change, body) {
      const { id, results } = body
      const [who, note] = [await reporter(change, body), body.note.trim()]
      const abnormal = results.filter((result) => result === '异常').length
      const before = await deviceOf(change, id)
      const dates = { last: dayText(), next: dayText(before.cycle) }
      const device = await move(change, before, abnormal ? 'fault' : 'pass', dates)
      // Looked up before the record is written, because the record names the shared order in
      // `sharedRepair`, and undoing depends on that.
      const known = abnormal ? await sameFault(change, id) : undefined
      const { id: checkNo } = await DEVICE_CHECKS.put(change, {
        id: await DEVICE_CHECKS.newKey(change, (count) => `DC-${1108 + count}`),
        dev: id,
        ...who,
        at: dates.last,
        result: abnormal ? '异常' : '合格',
        items: results.length,
        note: note || (abnormal ? `${abnormal} 项异常` : ''),
        before: { st: before.st, last: before.last, next: before.next },
        ...(known && { sharedRepair: known.id }),
      })
      const checked = { st: device.st, next: device.next, abnormal }
      if (!abnormal) {
        await audit(change, '设备点检', `${id} 合格`)
        return checked
      }
      // The fault has its order already, so this ends before a second one is opened and the
      // supervisors are notified.
      if (known) return { ...checked, reported: { fid: known.id } }
      const fault = note || `点检异常 ${abnormal} 项`
      // Two abnormal items make the order 中, three or more make it 高.
      const level = abnormal >= 3 ? '高' : '中'
      const reported = await openRepair(change, before, device, {
        ...who,
        dev: id,
        fault,
        level,
        check: checkNo,
      })
      const message = `${id} ${device.name} ${abnormal} 项异常，已自动报修 ${reported.fid}`
      await notify(change, await supervisors(change), '🔧 设备点检异常', message, '报修', reported.fid)
      await audit(change, '设备点检异常', `${id} ${abnormal}项`)
      return { ...checked, reported }
    },
  },

  'POST /device/check/undo': {
    right: read,
    body: ByKey,
    async run(change, { id }) {
      const { dev, byId, at, result, before, sharedRepair } =
        (await DEVICE_CHECKS.get(change, id)) ?? refuse('点检记录不存在，可能已撤回')
      // Whoever made the check may take it back on the same day with the right to read. Anybody
      // else, or a later day, needs the right to edit.
      if (byId !== change.session.user || at !== dayText()) demand(change.session, edit)
      if (result === '异常' && !sharedRepair) refuse('发现异常的点检，请撤回它的报修单')
      // Just the device's last check can go: the `before` of an older one would overwrite what
      // later checks have set. A row without `before` has nothing to restore.
      const newest = (await DEVICE_CHECKS.all(change, { of: dev })).at(-1)
      if (!before || newest?.id !== id) return refuse('这台设备之后又点检过，不能撤回')
      await DEVICE_CHECKS.remove(change, id)
      const device = await deviceOf(change, dev)
      // What has stopped or sealed it since stays. One that a colleague's repair had stopped doesn't run by this.
      const isAsChecked = sharedRepair ? device.st === '故障' && isStopped(before) : isUsable(device)
      const st = isAsChecked ? before.st : device.st
      // `before` brings back `last` and `next`. It holds a state too, so `st` has to come after it
      // to win.
      await DEVICES.put(change, { ...device, ...before, st })
      await audit(change, '撤回点检', `${id} ${device.name}`)
    },
  },
}

/** Anybody may check a device; those who keep them see to it that somebody does. */
export const checksToDo: Waiting<'check'> = {
  type: 'check',
  icon: '🔍',
  name: '设备点检',
  title: '到了点检日、还没有点检的设备',
  sub: '有设备等待点检',
  right: edit,
  // Sorted by due date, so the list that `firstOf` gets begins with the device that has waited
  // longest.
  async find(reading, most) {
    const due = (await DEVICES.all(reading)).filter((device) => isUnchecked(device))
    const longestFirst = due.toSorted((a, b) => a.next.localeCompare(b.next))
    return firstOf(longestFirst, most, ({ id, name, next }) => ({ id, dev: name, next }))
  },
}
