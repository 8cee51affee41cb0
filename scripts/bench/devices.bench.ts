/** Equipment with 500 devices, 5,000 repair orders and 300 shifts a day. */
import { fillDevices } from './fillers/devices'
import { bench, milliseconds, row } from './harness'

await bench(fillDevices, async ({ ask, visit, page, tap }) => {
  for (const [name, key] of [
    ['Energy board', 'GET /energy/board'],
    ['OEE board', 'GET /oee/board'],
  ] as const) {
    const times = []
    for (let run = 0; run < 5; run++) times.push((await ask(key)).time)
    row(name, milliseconds(times.sort((a, b) => a - b)[2]!), 'under 300 ms')
  }
  await visit('fn=vEquipHome')
  await page.waitForSelector('.dev-tiles')
  row('From a tap to the drawn labels', milliseconds(await tap('设备二维码', '.dev-labels')), 'under 300 ms')
})
