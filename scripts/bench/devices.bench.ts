/** Equipment with 500 devices, 5,000 repair orders and 300 shifts a day. */
import { fillDevices } from './fillers/devices'
import { bench, milliseconds, row } from './harness'

await bench(fillDevices, async ({ time, visit, page, tap }) => {
  for (const [name, key] of [
    ['Energy board', 'GET /energy/board'],
    ['OEE board', 'GET /oee/board'],
  ] as const)
    row(name, milliseconds(await time(key)), 'under 300 ms')
  await visit('fn=vEquipHome')
  await page.waitForSelector('.dev-tiles')
  row('From a tap to the drawn labels', milliseconds(await tap('设备二维码', '.dev-labels')), 'under 300 ms')
})
