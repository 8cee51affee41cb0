/** What fire gateways send and fetch: readings, commands and receipts. docs/gateways.md describes it for installers. */
import { type Static, Type } from '@sinclair/typebox'
import type { FastifyInstance } from 'fastify'
import { isDetector } from '../../../api/park/fire/labels'
import { timeText } from '../../../api/times'
import type { Change, Database } from '../../base/database'
import { Items, itemsOf } from '../gateway-items'
import { gatewayCompany } from '../gateway-key'
import { callRoll, raiseAlarm, type Watched } from './alarms'
import { announce, type Raised } from './channels'
import { pullCommands, Receipt, takeReceipt } from './commands'
import { type Presence, presenceOf } from './presence'
import { CALL_POINT, isBroken, rulesOf } from './rules'

const Report = Type.Object({ items: Items })
const Pull = Type.Object({ gateway: Type.Optional(Type.String({ maxLength: 60 })) })

/**
 * Each route first finds the company from the request and uses it in every query that follows, so
 * a gateway can't reach another company's devices or commands by naming their codes or ids.
 * Reading and writing then happen inside one change.
 */
export function serveFireGateways(app: FastifyInstance, { sql, change, publish }: Database) {
  app.post<{ Body: Static<typeof Report> }>(
    '/api/park/fire/report',
    { schema: { body: Report } },
    async (request) => {
      const company = await gatewayCompany(sql, request)
      // Handed on rather than called, because only takeReadings knows whether the report raised an
      // alarm.
      const ring = () => publish('urgent notice', company)
      return {
        ok: true,
        data: await change((change) => takeReadings(change, company, request.body.items, ring)),
      }
    },
  )

  // A HEAD request would take the commands without showing them.
  const pulling = { schema: { querystring: Pull }, exposeHeadRoute: false }
  // Without a gateway parameter the name is empty, and pullCommands then hands out the waiting
  // commands of all the company's devices.
  app.get<{ Querystring: Static<typeof Pull> }>('/api/park/fire/cmd/pull', pulling, async (request) => {
    const company = await gatewayCompany(sql, request)
    return {
      ok: true,
      data: await change(({ sql }) => pullCommands(sql, company, request.query.gateway ?? '')),
    }
  })

  // Repeating a receipt for a finished command is answered with ok again, so a gateway that missed
  // the answer can resend it.
  app.post<{ Body: Static<typeof Receipt> }>(
    '/api/park/fire/cmd/ack',
    { schema: { body: Receipt } },
    async (request) => {
      const company = await gatewayCompany(sql, request)
      await change(({ sql }) => takeReceipt(sql, company, request.body))
      return { ok: true, data: null }
    },
  )
}

/** Gateways write numbers as numbers or as texts, and yes as 1 or true. */
const Figure = Type.Optional(
  Type.Union([
    Type.Number(),
    Type.String({ pattern: '^(-?\\d{1,15}(\\.\\d+)?)?$' }),
    Type.Boolean(),
    Type.Null(),
  ]),
)
/**
 * Items are checked one by one, so a malformed one is skipped with its index and the rest still
 * count.
 */
const eachReading = itemsOf(
  Type.Object({
    code: Type.String({ minLength: 1, maxLength: 60 }),
    val1: Figure,
    battery: Figure,
    online: Figure,
    fault: Figure,
  }),
)

/**
 * The empty text has to be caught before Number, which would turn it into 0 and could raise a
 * false alarm. Number(true) gives 1.
 */
const numberOf = (value: unknown) =>
  value === undefined || value === null || value === '' ? null : Number(value)

/** A reading or a battery level that a report leaves out stays as it was. `ring` wakes the pages of who hears of an alarm. */
async function takeReadings(change: Change, company: number, items: unknown[], ring: () => void) {
  const { sql } = change
  // The call point rule is added in code, so it applies even in a company that has stored no
  // rules.
  const [rules, now] = [[CALL_POINT, ...(await rulesOf(sql, company))], timeText()]
  const raised: Raised[] = []
  /** Who is on the premises is found out once for all alarms of a report. */
  let presence: Promise<Presence> | undefined
  const outcome = await eachReading(items, async ({ code, val1, battery, online, fault }) => {
    const reading = numberOf(val1)
    // Must run before the update, which overwrites the reading that wasBroken is judged by.
    const [before] = await sql<{ val1: number | null }>`
      select val1 from fire_devices where company = ${company} and code = ${code} and demo = 0`
    // Leaving out online means online, since null is not 0. Leaving out fault means no fault, so
    // such a report ends an earlier one.
    const [device] = await sql<Watched>`
      update fire_devices set val1 = coalesce(${reading}, val1), battery = coalesce(${numberOf(battery)}, battery),
        online = ${numberOf(online) !== 0}, fault = ${Boolean(numberOf(fault))}, last_report = ${now}
      where company = ${company} and code = ${code} and demo = 0 returning id, name, type, location, unit, demo`
    if (!device) return `没有编号为 ${code} 的消防设备`
    // A report without a reading still renews last_report and keeps the device online, but no rule
    // is tested against the old value.
    if (reading === null) return undefined
    const last = before?.val1 ?? null
    for (const rule of rules) {
      if (!isBroken(rule, device.type, reading)) continue
      // With a limit of less than 1.8, a reading of 1.6 after 1.75 was broken before; after 1.9 or
      // no reading at all it was not.
      const wasBroken = last !== null && isBroken(rule, device.type, last)
      const alarm = await raiseAlarm(sql, company, device, rule, reading, wasBroken)
      if (!alarm) continue
      if (isDetector(device.type)) {
        // The promise is kept, not its result, and it is made only when a detector first raises an
        // alarm.
        presence ??= presenceOf({ sql, session: { company } })
        raised.push(await callRoll(sql, company, alarm, await presence))
      } else raised.push(alarm)
    }
    return undefined
  })
  if (raised.length) {
    // All alarms of a report are announced together, after the last item.
    await announce(change, company, raised)
    change.after(ring)
  }
  return outcome
}
