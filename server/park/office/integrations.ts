/** The integration settings, their tests, and keeping up with what the devices say of themselves. */
import { type IntegrationsApi, IntegrationsFields, ProtocolTest } from '../../../api/park/office'
import { TUYA_CONSOLE } from '../../../api/park/office/catalogue'
import { Editing } from '../../../api/schemas'
import type { Database, Sql } from '../../base/database'
import { type Endpoints, Refusal, audit } from '../../base/endpoints'
import { DRIVERS } from '../../outside/office'
import type { Reading } from '../../outside/office/driver'
import { testHomeAssistant } from '../../outside/office/home-assistant'
import { testMqtt } from '../../outside/office/mqtt'
import { testTuya, tuyaAuthCode, type TuyaDevice, tuyaDevices } from '../../outside/office/tuya'
import { inTurns, orRefusal } from '../../outside/rounds'
import { RUNS_OFFICE } from '../rights'
import { noteState, targetOf } from './control'
import { addDevice, type DeviceRow, findDevice } from './devices'
import { saveSettings, settingsOf, storedSettings } from './settings'

/**
 * Each test takes a company's settings and resolves to the message to show, or fails with a
 * Refusal. The request's protocol is the key here.
 */
const TESTS = { tuya: testTuya, hass: testHomeAssistant, mqtt: testMqtt }

export const integrations: Endpoints<IntegrationsApi> = {
  'GET /home/config': {
    right: RUNS_OFFICE,
    // The secrets are taken out by name so that the rest can be returned as it is. A new secret
    // setting has to be named here too, or it would go out with the open ones.
    async run({ sql, session }) {
      const {
        tuya_secret,
        hass_token,
        mqtt_pass: _,
        http_token,
        ...open
      } = await storedSettings(sql, session.company)
      // Of a secret only its presence is told. The mask is a fixed text, so it gives away neither
      // characters nor length.
      return {
        ...open,
        tuya_secret_set: tuya_secret !== '',
        tuya_secret_mask: tuya_secret && '••••••••',
        tuya_console: process.env.TUYA_CONSOLE || TUYA_CONSOLE,
        hass_token_set: hass_token !== '',
        http_token_set: http_token !== '',
      }
    },
  },

  'POST /home/config/save': {
    right: { role: 'admin', module: 'office', edit: true },
    body: Editing({}, IntegrationsFields),
    async run({ sql, session }, body) {
      // Saving can refuse, for example when an address changes without its token being entered
      // again. It comes first, so a refused change never reaches the audit line.
      await saveSettings(sql, session.company, body)
      await audit({ sql, session }, '修改智能设备接入设置', '')
    },
  },

  'POST /home/proto/test': {
    right: RUNS_OFFICE,
    body: ProtocolTest,
    async steps({ sql, session }, body) {
      const settings = await settingsOf(sql, session.company)
      // A failed test is a normal answer here: the refusal becomes a value and is returned as ok:
      // false with its message, while the request itself succeeds.
      const result = await orRefusal(TESTS[body.protocol](settings))
      return result instanceof Refusal ? { ok: false, msg: result.msg } : { ok: true, msg: result }
    },
  },

  'POST /home/tuya/sync': {
    right: RUNS_OFFICE,
    async steps({ sql, change, session: { company } }) {
      // The cloud is asked before change opens, so the writes don't wait on the network.
      const found = await tuyaDevices(await settingsOf(sql, company))
      return change(async ({ sql }) => {
        const registered = await tuyaRows(sql, company)
        // Devices are matched by dev_id alone, so a repeated sync adds nothing: with two devices
        // in the cloud, the first gives total 2, added 2, and the second total 2, added 0.
        const fresh = found.filter(({ dev_id }) => !registered.some((device) => device.dev_id === dev_id))
        // A panel begins without keys: the cloud tells how many it has.
        for (const { dev_id, name, type } of fresh)
          await addDevice(sql, company, { name, type, room: '未分区', protocol: 'tuya', dev_id, state: {} })
        // The rows are read again so that the devices just added get their reading in the same
        // pass.
        for (const device of await tuyaRows(sql, company)) {
          const reading = tuyaReading(found, device)
          await noteState(sql, device, reading !== 'offline', reading === 'offline' ? {} : reading)
        }
        return { total: found.length, added: fresh.length }
      })
    },
  },

  'GET /home/tuya/authcode': {
    right: RUNS_OFFICE,
    steps: async ({ sql, session }) => tuyaAuthCode(await settingsOf(sql, session.company)),
  },
}

const tuyaRows = (sql: Sql, company: number) =>
  sql<DeviceRow>`select * from office_devices where company = ${company} and protocol = 'tuya'`

/**
 * A device that the cloud no longer lists counts as offline, just like one that it lists as not
 * online.
 */
function tuyaReading(found: TuyaDevice[], device: DeviceRow): Reading | 'offline' {
  const answer = found.find(({ dev_id }) => dev_id === device.dev_id)
  return answer?.online ? answer.reading(targetOf(device)) : 'offline'
}

/** Asks every real device how it stands: a sensor's readings, a switch pressed by hand, a device that has gone. */
export async function refreshDevices({ sql, change }: Database) {
  const devices =
    await sql<DeviceRow>`select * from office_devices where protocol <> 'demo' order by company, id`
  // Holds the promise rather than its result, so devices read at the same time share one cloud
  // listing per company. If that listing fails, the company's Tuya devices all get the same
  // refusal. The map lasts for one run only.
  const clouds = new Map<number, Promise<TuyaDevice[]>>()
  async function read(device: DeviceRow) {
    const settings = await settingsOf(sql, device.company)
    if (device.protocol !== 'tuya') return DRIVERS[device.protocol].read?.(targetOf(device), settings)
    if (!clouds.has(device.company)) clouds.set(device.company, tuyaDevices(settings))
    return tuyaReading(await clouds.get(device.company)!, device)
  }
  await inTurns(devices, async (device) => {
    // A driver without a read method gives undefined, and the device's row is then left as it was.
    const reading = await orRefusal(read(device))
    if (!reading) return
    await change(async ({ sql }) => {
      // A command that came meanwhile is newer than this reading.
      if ((await findDevice(sql, device.company, device.id))?.state !== device.state) return
      // A device deleted meanwhile has also been skipped above, as findDevice finds no state to
      // match. A failed reading passes on no new state, only that the device is offline. A
      // successful one sends unconfirmed as undefined, since the device itself has now settled
      // what an earlier command left open.
      if (reading instanceof Refusal || reading === 'offline') await noteState(sql, device, false)
      else await noteState(sql, device, true, { ...reading, unconfirmed: undefined })
    })
  })
}
