/**
 * Fire gateways report the readings of 1,000 devices under six rules, while a screen asks for the device list four
 * times a second, as 32 open screens do together. Every hundredth device is in alarm.
 */
import { randomBytes } from 'node:crypto'
import { Agent, request } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'

const DEVICES = 1000
const GATEWAYS = 20
/**
 * This holds for one measurement, and there are two.
 */
const SECONDS = 3
const TYPES = ['smoke', 'temp', 'gas', 'hydrant', 'water', 'pump']

/** `token` is an administrator's. */
export async function measureGateways(port, token) {
  // The same key is saved in the settings below and sent in a header, so it must be saved before
  // the first report.
  const key = randomBytes(12).toString('hex')
  const agent = new Agent({ keepAlive: true })
  const headers = { authorization: `Bearer ${token}`, 'x-gw-key': key, 'content-type': 'application/json' }

  function call(path, body) {
    // A call with a body is a POST, and one without is a GET.
    const options = {
      host: '127.0.0.1',
      port,
      path: `/api/park${path}`,
      method: body ? 'POST' : 'GET',
      agent,
      headers,
    }
    return new Promise((done, failed) => {
      // The answer is read whole before it is parsed. One without `ok` rejects with the path and
      // the server's message, which ends the measurement.
      const sent = request(options, async (response) => {
        const reply = JSON.parse(Buffer.concat(await response.toArray()).toString())
        if (reply.ok) done(reply.data)
        else failed(new Error(`${path}: ${reply.msg}`))
      })
      sent.on('error', failed).end(JSON.stringify(body))
    })
  }

  await call('/access/integration/save', { provider: 'http', push_key: key, enabled: 1 })
  for (const dev_type of TYPES)
    await call('/fire/rule/save', {
      name: '超限',
      dev_type,
      op: 'gt',
      threshold: 50,
      level: 'warn',
      enabled: 1,
    })
  // The codes F0 to F999 are those that the readings name later. The six types take turns, so that
  // each rule has devices.
  for (let at = 0; at < DEVICES; at++) {
    const device = { name: `设备 ${at}`, type: TYPES[at % TYPES.length], code: `F${at}` }
    await call('/fire/save', { ...device, location: '车间', gateway: '', protocol: 'http', unit: '%' })
  }

  async function measure(size) {
    const start = performance.now()
    const goesOn = () => performance.now() - start < SECONDS * 1000
    let [next, accepted, slowest] = [0, 0, 0]
    // The gateways share one counter. Every hundredth reading is 60, above the threshold of 50,
    // and the others stay at 46 or less. As 100 divides 1,000, the alarms fall on the same ten
    // devices in each round: F0, F100 and so on to F900.
    const reading = () => ({
      code: `F${++next % DEVICES}`,
      val1: next % 100 ? next % 47 : 60,
      battery: 80,
      online: 1,
    })
    // A gateway waits for its answer before it sends again, so at most 20 reports are under way at
    // once.
    async function gateway() {
      while (goesOn()) {
        const outcome = await call('/fire/report', { items: Array.from({ length: size }, reading) })
        accepted += outcome.accepted
      }
    }
    async function screen() {
      while (goesOn()) {
        const asked = performance.now()
        await call('/fire/list')
        slowest = Math.max(slowest, performance.now() - asked)
        await pause(250)
      }
    }
    // The screen starts before the gateways and is awaited after the rate is taken. Otherwise its
    // last request and pause would lengthen the time by which the readings are divided.
    const polling = screen()
    await Promise.all(Array.from({ length: GATEWAYS }, gateway))
    // Divides by the time that really passed, since the last reports may end after `SECONDS`.
    const rate = Math.round((accepted / (performance.now() - start)) * 1000)
    await polling
    return { rate, slowest: Math.round(slowest) }
  }

  try {
    // The second measurement starts only when the first has ended, so they do not load the server
    // together.
    return { single: await measure(1), batched: await measure(50) }
  } finally {
    agent.destroy()
  }
}
