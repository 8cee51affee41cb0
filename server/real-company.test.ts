/*
 * Registers new companies and searches the answers to their reads for names that belong to the
 * demonstration. `demoTraces` calls each address in `READS` with one token and reports where a
 * name turned up. The same search runs in the demonstration's own company first, since an empty
 * result proves something only if the search can find what it looks for.
 */
import { afterAll, expect, test, vi } from 'vitest'
import { DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_STAFF, DEMO_SUPPLIERS } from '../api/demo'
import { sources } from './base/lists'
import { devices as demoDevices } from './equipment/devices/demo'
import { demoOrders } from './sales/orders/orders'
import { endpoints } from './subsystems'
import { openTestApp } from './testing/app'
import { demoMaterials } from './warehouse/demo'

const app = await openTestApp()
afterAll(() => app.close())

const DEMO_NAMES = [
  '演示工厂',
  ...Object.values(DEMO_STAFF),
  ...DEMO_CUSTOMERS,
  ...DEMO_SUPPLIERS,
  ...DEMO_PEOPLE.flatMap(({ name, phone }) => [name, phone]),
  ...demoMaterials().map(({ name }) => name),
  ...demoOrders().map(({ prod }) => prod),
  ...demoDevices().map(({ name }) => name),
]

/** Every read that needs no record's key, and every list that a device can mirror. */
const READS = [
  ...Object.keys(endpoints).filter((key) => key.startsWith('GET ') && !key.includes(':')),
  ...[...sources.keys()].map((name) => `GET /lists?${name}=`),
]

/** The reads whose answers hold something of the demonstration, each with what it holds. */
async function demoTraces(token: string) {
  const traces = []
  for (const key of READS) {
    const reply = await app.call(key, { token })
    // A reply that failed this way would hold no names and pass for a read without traces, so it
    // fails the test at once, with the read's key as the message.
    expect(reply.status, key).not.toBeOneOf([401, 500])
    const text = JSON.stringify(reply)
    // The first name found is enough, so a read adds at most one trace however much of the
    // demonstration it holds.
    const found = DEMO_NAMES.find((name) => text.includes(name))
    if (found) traces.push(`${key}: ${found}`)
  }
  return traces
}

async function register(industry: string, phone: string) {
  // The code for registering is printed to the console, so the spy both keeps it out of the test's
  // output and lets it be picked from the last call.
  const printed = vi.spyOn(console, 'log').mockReturnValue()
  await app.call('POST /auth/sendcode', { body: { phone } })
  const code = /验证码 (\d{6})/.exec(String(printed.mock.lastCall))![1]
  printed.mockRestore()
  const company = { companyName: `海棠${industry}厂`, industry, scale: '', province: '浙江', city: '' }
  const owner = { name: '沈海棠', phone, code, password: 'abc12345', agentCode: '' }
  const { token } = (await app.call('POST /company/register', { body: { ...company, ...owner } })).data!
  // A device asks for this at once, and the demonstration's employees are made by it.
  await app.call('POST /hr/emp/enrol', { token })
  return token
}

test('the reads do find the demonstration in its own company', async () => {
  expect((await demoTraces(await app.signIn('admin'))).length).toBeGreaterThan(50)
})

// All three companies register in one app, so the place in the list ends the phone number and
// gives each owner a different one.
test.each(['print', 'general', 'shop'].map((industry, place) => [industry, `1370000000${place}`]))(
  'a new company in "%s" is told nothing of the demonstration',
  async (industry, phone) => {
    expect(await demoTraces(await register(industry, phone))).toEqual([])
  },
)
