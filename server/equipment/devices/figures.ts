import { isStopped } from '../../../api/equipment/devices/rules'
import { DEVICE_STATES } from '../../../api/equipment/states'
import type { Figure } from '../../../api/workbench/workbench'
import type { Teller } from '../../base/subsystem'
import { DEVICES } from './records'

/** No machine reports whether it is online, so the workbench shows the states that the ledger holds. */
export const runningDevices: Teller<Figure> = {
  right: { module: 'device' },
  async tell(reading) {
    const all = await DEVICES.all(reading)
    if (!all.length) return undefined
    const [value, stopped] = [
      all.filter(({ st }) => DEVICE_STATES[st].runs).length,
      all.filter(isStopped).length,
    ]
    const note = `共 ${all.length} 台 · 故障或维修 ${stopped} 台`
    return { label: '设备运行', value, unit: '台', note, warns: stopped > 0 }
  },
}
