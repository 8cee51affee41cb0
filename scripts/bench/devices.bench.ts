/** Equipment with 500 devices, 5,000 repair orders and 300 shifts a day. */
import { fillDevices } from './fillers/devices'
import { bench, row } from './harness'

await bench(fillDevices, async ({ time, visit, tap }) => {
  row('Energy board', await time('GET /energy/board'), 'under 300 ms')
  row('OEE board', await time('GET /oee/board'), 'under 300 ms')
  await visit('fn=vEquipHome')
  row('From a tap to the drawn labels', await tap('设备二维码', '.coded'), 'under 300 ms')
})
