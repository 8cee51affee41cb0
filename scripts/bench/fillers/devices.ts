/** 500 devices, 5,000 repair orders a year, and 300 shifts a day for the last two months. */
import type { Shift } from '../../../api/production/floor/shifts'
import { dayText } from '../../../api/times'
import type { Acting } from '../../../server/base/lists'
import { devices, repairs } from '../../../server/equipment/devices/demo'
import { DEVICES, REPAIRS } from '../../../server/equipment/devices/records'
import { keepShift } from '../../../server/production/floor/shifts'
import { overYears } from './years'

/**
 * Copies the first demo device and the first demo repair under new ids, while the shifts are
 * written out here. More years add only repairs: the shifts cover 60 days in any case.
 */
export async function fillDevices(change: Acting, years = 1) {
  const device = devices()[0]!
  const [repair] = repairs()
  for (let i = 1; i <= 500; i++)
    await DEVICES.put(change, { ...device, id: `EQ-${i}`, name: `设备${i}`, st: i % 50 ? device.st : '故障' })
  // The repairs go round EQ-10 to EQ-499, about ten a year for each.
  for (const { i, day } of overYears(years, 5000))
    await REPAIRS.put(change, { ...repair!, id: `FX-${3000 + i}`, dev: `EQ-${10 + (i % 490)}`, at: day })
  for (let id = 0; id < 60 * 300; id++) {
    const who = { code: 'RTS-RT-1-1', rt: 'RT-1', step: `工序${id % 19}`, worker: `u${id % 300}`, by: '员工' }
    // 300 ids make a day, counted back from today: id 301 is worker u1 yesterday, and the last,
    // 17,999, is u299 59 days ago.
    const begun = `${dayText(-Math.floor(id / 300))} 08:00:00`
    await keepShift(change, { ...who, id, st: '已下工', in: begun, hours: 8, outQty: 900, bad: 9 } as Shift)
  }
}
