/** What door gateways and time clocks send by themselves. docs/gateways.md describes it for installers. */
import { type Static, Type } from '@sinclair/typebox'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { HOUR, instantOf, timeText } from '../../../api/times'
import type { Database, Sql } from '../../base/database'
import { refuse } from '../../base/endpoints'
import { Items, itemsOf } from '../gateway-items'
import { gatewayCompany } from '../gateway-key'
import { type DoorAt, doorHeard, recordPassage } from './passages'

const Code = Type.String({ maxLength: 60 })

const Report = Type.Object({
  items: Items,
  /** Doors that are online, though nobody has passed them. */
  doors: Type.Optional(Type.Array(Code, { title: 'doors', maxItems: 1000 })),
})

const eachPassage = itemsOf(
  Type.Object({
    door_code: Code,
    card_no: Type.Optional(Code),
    direction: Type.Optional(Type.Union([Type.Literal('in'), Type.Literal('out')])),
    result: Type.Optional(Type.Union([Type.Literal('pass'), Type.Literal('deny')])),
    at: Type.Optional(Code),
    event_id: Type.Optional(Code),
  }),
)

export function serveDoorReports(app: FastifyInstance, { sql, change }: Database) {
  app.post<{ Body: Static<typeof Report> }>(
    '/api/park/access/report',
    { schema: { body: Report } },
    async (request) => {
      const company = await gatewayCompany(sql, request)
      return { ok: true, data: await change(({ sql }) => takeReport(sql, company, request.body)) }
    },
  )
}

async function takeReport(sql: Sql, company: number, report: Static<typeof Report>) {
  const companysDoors = await sql<DoorAt & { code: string }>`
    select company, id, name, demo, code from access_doors where company = ${company} and demo = 0 and code <> ''`
  const doors = new Map(companysDoors.map((door) => [door.code, door]))
  const heard = new Set(report.doors)
  const outcome = await eachPassage(report.items, async (item) => {
    const { door_code, card_no, direction = 'in', result = 'pass', event_id } = item
    const door = doors.get(door_code)
    if (!door) return `没有编号为 ${door_code} 的门禁点`
    heard.add(door_code)
    const at = item.at ? pastTime(item.at) : timeText()
    if (!at) return 'at 格式不正确，或晚于现在'
    const event = event_id ? `gateway ${event_id}` : undefined
    return void (await recordPassage(sql, door, { event, at, card_no, direction, result }))
  })
  for (const door of companysDoors) if (heard.has(door.code)) await doorHeard(sql, door)
  return outcome
}

/** The states with which a clock marks leaving: end of work, of the time before a break, of overtime. */
const LEAVING = ['1', '2', '5']

/** A clock may send years of punches in one request. They are stored in portions, so that other changes get their turn. */
const PUNCHES_AT_ONCE = 500

/** ZKTeco's push protocol. A clock names itself by its serial number alone, and understands plain text. */
export function serveTimeClocks(app: FastifyInstance, { sql, change }: Database) {
  type Asked = FastifyRequest<{ Querystring: { SN?: string; table?: string }; Body?: string }>

  async function hear({ query }: Asked) {
    const [door] = await sql<DoorAt & { code: string }>`select company, id, name, demo, code from access_doors
      where code = ${String(query.SN ?? '')} and code <> '' and brand = 'zkteco' and demo = 0`
    if (!door) refuse('序列号未登记', 401)
    await change(({ sql }) => doorHeard(sql, door))
    return door
  }

  app.register(async (clocks) => {
    // Clocks label their lines with all sorts of content types.
    clocks.removeAllContentTypeParsers()
    clocks.addContentTypeParser('*', { parseAs: 'string' }, (_, text, done) => done(null, text))

    clocks.get('/iclock/cdata', async (request: Asked) => {
      const { code } = await hear(request)
      const options =
        'ATTLOGStamp=None ErrorDelay=60 Delay=60 TransInterval=1 TransFlag=1000000000 TimeZone=8 Realtime=1 Encrypt=0'
      return [`GET OPTION FROM: ${code}`, ...options.split(' ')].join('\n')
    })

    clocks.get('/iclock/getrequest', async (request: Asked) => {
      await hear(request)
      return 'OK'
    })

    clocks.post('/iclock/cdata', async (request: Asked) => {
      const door = await hear(request)
      if (request.query.table !== 'ATTLOG') return 'OK'
      const lines = (request.body ?? '').split(/\r?\n/).filter(Boolean)
      for (let from = 0; from < lines.length; from += PUNCHES_AT_ONCE)
        await change(({ sql }) => takePunches(sql, door, lines.slice(from, from + PUNCHES_AT_ONCE)))
      return `OK: ${lines.length}`
    })
  })
}

/** Each line holds a user number, a time and a state. A punch that is sent again counts once. */
async function takePunches(sql: Sql, door: DoorAt, lines: string[]) {
  for (const line of lines) {
    const [number = '', time = '', state = ''] = line.split('\t')
    const at = pastTime(time)
    if (!at || !number || number.length > 60) continue
    const direction = LEAVING.includes(state) ? 'out' : 'in'
    const who = { job_no: number, card_no: number }
    await recordPassage(sql, door, { ...who, event: `clock ${number} ${at}`, at, direction, result: 'pass' })
  }
}

/** A device's time as a time text. Its clock may be an hour fast; any later time, or no time at all, gives nothing. */
function pastTime(text: string) {
  const at = instantOf(text)
  return at < Date.now() + HOUR ? timeText(at) : undefined
}
