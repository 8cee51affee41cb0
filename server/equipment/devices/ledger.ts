/** Entering and editing devices, and the changes that a manager makes by hand. */
import { isEdit } from '../../../api/edits'
import { ByKey, type LedgerApi, Shelving, Switch, Transfer } from '../../../api/equipment/devices'
import { DeviceForm, type LifeEvent } from '../../../api/equipment/devices/records'
import { statusAfter } from '../../../api/equipment/devices/rules'
import { round } from '../../../api/money'
import { Saving } from '../../../api/schemas'
import { dayText } from '../../../api/times'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { typedRow } from '../../base/plain-lists'
import { theOneNamed } from '../../base/references'
import { dependOn, ended } from '../../org/endings'
import { checkedName } from '../../org/people'
import { LINES } from '../../production/structure/records'
import { stopLineOf } from './lines'
import { DEVICE_EVENTS, deviceOf, DEVICES, edit, move } from './records'

export const ledger: Endpoints<LedgerApi> = {
  'POST /bizdata/device/save': {
    right: edit,
    body: Saving(ByKey.properties, DeviceForm),
    async run(change, body) {
      // The last argument supplies what the form doesn't ask for: a new device stands idle, was
      // never checked, has run no hours, and its next date is reckoned from today with the cycle
      // that was typed.
      const device = await typedRow(change, DEVICES, DeviceForm, async ({ cycle }) => ({
        id: await DEVICES.newKey(change, (count) => `EQ-${padded(count, 2)}`),
        st: '待机' as const,
        last: '',
        next: dayText(cycle),
        runH: 0,
        util: 0,
      }))
      // The trimmed and resolved fields override those of the spread, so they must stand after it.
      // A name of mere spaces trims to an empty text and is refused, while a missing value is
      // stored as 0.
      const { id, name } = await DEVICES.put(change, {
        ...device,
        name: checkedName(device.name.trim() || refuse('请填写设备名称'), '设备名称'),
        brand: device.brand.trim(),
        model: device.model.trim(),
        step: device.step.trim(),
        line: await lineMeant(change, device.line),
        y: device.y.trim(),
        val: round(device.val ?? 0, 0),
      })
      await audit(change, isEdit(body) ? '编辑设备' : '新增设备', `${id} ${name}`)
      return { id }
    },
  },

  'POST /device/switch': {
    right: edit,
    body: Switch,
    async run(change, body) {
      const device = await deviceOf(change, body.id)
      // This comes before the comparison below, so that whoever tries to switch a broken device
      // reads what to do about it, and not that somebody else was quicker.
      if (!statusAfter(device, 'switch'))
        refuse(`设备当前为 ${device.st}，无法直接切换\n请先处理维修或点检后恢复`)
      // The caller sends the status that they saw. The event itself names no target, so without
      // this a second click on an old page would switch the device on from a status that its user
      // never saw.
      if (device.st !== body.from) refuse(`设备刚被其他人切换为：${device.st}`)
      const { id, st } = await move(change, device, 'switch')
      await audit(change, '设备状态', `${id} → ${st}`)
      return { st }
    },
  },

  'POST /device/transfer': {
    right: edit,
    body: Transfer,
    async run(change, body) {
      const device = await deviceOf(change, body.id)
      // The text is resolved before it is compared. If the device stands on line L1 and someone
      // types that line's name, this yields L1 and the transfer is refused as no change.
      const line = (await lineMeant(change, body.line)) || refuse('请填写产线')
      if (line === device.line) refuse(`设备已在产线 ${line}`)
      await DEVICES.put(change, { ...device, line })
      const from = device.line || '—'
      await logEvent(change, device.id, '调拨', `${from} → ${line}`)
      await audit(change, '设备调拨', `${device.id} ${from}→${line}`)
      return { from }
    },
  },

  'POST /device/shelve': {
    right: edit,
    body: Shelving,
    async run(change, { id, as, reason }) {
      const device = await deviceOf(change, id)
      if (as === '报废') {
        const text = `${id} ${device.name} 已报废`
        // Only scrapping ends the device for what depends on it, such as its open repairs, which
        // are then cancelled. Sealing skips this, so the repairs of a sealed device stay open.
        await ended(change, 'device', device, { title: '⛔ 设备已报废', text, kind: '设备', record: id })
      }
      await move(change, device, 'shelve', { disposal: as })
      // The row read before the move will do here, since stopLineOf needs only the device's name
      // and line, and the move changes neither. Without a running line the answer is undefined.
      const stopped = await stopLineOf(change, device, `已${as}`)
      await logEvent(change, id, as, reason)
      await audit(change, as === '封存' ? '设备封存' : '设备报废', `${id} ${reason}`)
      return { stoppedLine: stopped?.id }
    },
  },

  'POST /device/reactivate': {
    right: edit,
    body: ByKey,
    async run(change, { id }) {
      // The undefined overrides the old mark when move spreads it over the device. With the mark
      // gone, the device's maintenance plans can come due again. A line that was stopped by the
      // shelving is not started here.
      await move(change, await deviceOf(change, id), 'reactivate', { disposal: undefined })
      await logEvent(change, id, '启用', '重新启用')
      await audit(change, '设备启用', id)
    },
  },
}

// Whoever deletes a line leaves its machines standing, on no line.
export const machinesOfLine = dependOn('line', {
  find: async (reading, line) =>
    (await DEVICES.all(reading))
      .filter((device) => device.line === line)
      .map((device) => ({ device, label: `设备 ${device.id} ${device.name}`, people: [] })),
  end: (change, { device }) => DEVICES.put(change, { ...device, line: '' }),
})

/** The id of the line that is typed by its id or its name, so that a fault stops it. Any other text stays as it is. */
async function lineMeant(reading: InCompany, typed: string) {
  const [text, lines] = [typed.trim(), await LINES.all(reading)]
  // An id wins over a name, so a text that is one line's id and another line's name means the
  // first. Storing the id also lets later lookups find the line directly.
  const line = lines.find(({ id }) => id === text) ?? theOneNamed(lines, text, '条产线')
  return line?.id ?? text
}

function logEvent(change: InCompany, dev: string, type: LifeEvent['type'], note: string) {
  return DEVICE_EVENTS.put(change, { id: newId(), dev, at: dayText(), type, note })
}
