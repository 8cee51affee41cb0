/**
 * Fire gateways report the readings of 1,000 devices under six rules. Every hundredth device is in alarm. Meanwhile the
 * fire screen is open, and its list is asked for four times a second, as by 32 more screens.
 */
import { randomBytes } from 'node:crypto'
import { Agent, request } from 'node:http'
import { json } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { DEVICES, fillFireDevices } from './fillers/fire'
import { bench, row } from './harness'

const GATEWAYS = 20
/** Longer than the screen's period of refresh. */
const SECONDS = 9
const key = randomBytes(12).toString('hex')

await bench(fillFireDevices, async ({ page, visit, tap, ask }) => {
  await ask('POST /park/access/integration/save', {
    body: { provider: 'http', was: {}, now: { push_key: key } },
  })
  await visit('go=park')
  row('Fire screen with 1,000 devices', await tap('消防管理', '.row'))
  const address = new URL('/api/park/fire/report', page.url())
  const agent = new Agent({ keepAlive: true })

  for (const size of [1, 50]) {
    const start = performance.now()
    const goesOn = () => performance.now() - start < SECONDS * 1000
    let [next, accepted, slowest] = [0, 0, 0]
    const reading = () => ({
      code: `F${++next % DEVICES}`,
      val1: next % 100 ? next % 47 : 60,
      battery: 80,
      online: 1,
    })
    async function gateway() {
      while (goesOn()) {
        const taken = await report(address, agent, Array.from({ length: size }, reading))
        accepted += taken
      }
    }
    async function screens() {
      while (goesOn()) {
        slowest = Math.max(slowest, (await ask('GET /park/fire/list')).time)
        await pause(250)
      }
    }
    await Promise.all([screens(), ...Array.from({ length: GATEWAYS }, gateway)])
    const rate = Math.round((accepted / (performance.now() - start)) * 1000)
    row(`Gateway readings a second, ${size} a request`, rate.toLocaleString('en'), 'at least 1,000')
    row('  the slowest list meanwhile', slowest)
  }
  agent.destroy()
})

/** Answers how many readings the back end has stored. */
async function report(address: URL, agent: Agent, items: object[]) {
  const headers = { 'x-gw-key': key, 'content-type': 'application/json' }
  const reply = await new Promise<unknown>((done, failed) =>
    request(address, { method: 'POST', agent, headers }, (response) => done(json(response)))
      .on('error', failed)
      .end(JSON.stringify({ items })),
  )
  return (reply as { data: { accepted: number } }).data.accepted
}
