/** What an endpoint is, and the way of a request: session, right, input, one transaction, reply. */
import type { InCompany } from './list-rows'
import { newId, type Change, type Database, Json, type Sql } from './database'
import { timeText } from '../../api/times'
import type { TSchema } from '@sinclair/typebox'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Api, BesideOf, BodyOf, DataOf, Method } from '../../api/contract'
import { SIGNED_OUT } from '../../api/refusals'
import { mayDecideOn, mayUse, type Right, whatItTakes } from '../../api/rights'
import { askIfAgain, namesNew } from './hung-pages'
import { type Caller, findCaller } from './caller'
import { refuseUnseen, type Stood } from './edits'
import { withMemory, withMemoryOfChange } from './held-rows'
import { checkingNumbers, checkInput } from './input'
import { askIfCorrection, followCorrection, type Mistake, subjectText } from './corrections'
import { changeOnce, keyedOf, stepsOnce } from './request-keys'
import { Refusal, refuse } from './refusal'
import { envelopeOf, File, LongEnvelope, LongFile, type Outcome, sendOutcome } from './replies'
import { type Entry, entryOf, hasLooked } from './same-event'

export type { Right } from '../../api/rights'
export { Refusal, refuse, refuseFor } from './refusal'
export { File, LiveFile, LongEnvelope, LongFile } from './replies'

type Open<Key extends string> = Key extends keyof Api
  ? Api[Key] extends { open: true }
    ? true
    : false
  : false

interface Request<Key extends string> {
  /** The caller; undefined where the contract says `open`. */
  session: Open<Key> extends true ? undefined : Caller
  body: BodyOf<Key>
  params: Record<Params<Key>, string>
  query: Record<string, string | undefined>
  /** The key that the client gave this POST or PUT, if any. */
  requestKey?: string
  /** How a POST or PUT enters something, for the doors that notice what was entered already. */
  entry?: Entry
  /** The token as it was sent, for an `open` endpoint that checks a token of its own. */
  bearer: string
}

/** What a request says, given beside it: its body, or the query of a GET. */
type Said<Key extends string> = Key extends `GET ${string}` ? Record<string, string | undefined> : BodyOf<Key>

type Reading = Pick<Database, 'sql' | 'json'>

interface Stepping extends Pick<Database, 'sql' | 'change'> {
  /** The caller's network address, for limits on attempts. */
  address: string
}

type Params<Key extends string> = Key extends `${string}:${infer Name}/${infer Rest}`
  ? Name | Params<`/${Rest}`>
  : Key extends `${string}:${infer Name}`
    ? Name
    : never

/** Where the contract allows `null`, an action may end without an answer. */
type Answer<Key extends string> =
  | (DataOf<Key> extends Blob ? File | LongFile : DataOf<Key> | Json<DataOf<Key>> | LongEnvelope)
  | (null extends DataOf<Key> ? void : never)

interface Rules<Key extends string> {
  right: Open<Key> extends true ? 'everyone' : Exclude<Right, 'everyone'>
  /** The largest body in bytes; one million when it isn't given. */
  limit?: number
}

/** A GET only reads. A POST or PUT runs in one transaction, as if it were alone: all of it happens, or nothing. */
interface Plain<Key extends string> {
  /**
   * Whoever adds the same record again within minutes is asked whether it is meant. An answer that names the new record tells
   * that one was added; without a key in it, say `true`. Say `false` for what people do say twice, such as a message.
   */
  again?: boolean
  /** Of a decision: whose entry it lets pass. Nobody but the owner does that with their own. */
  passes?(request: Request<Key> & Change, said: Said<Key>): Promise<EnteredBy>
  run(
    request: Request<Key> & (Key extends `GET ${string}` ? Reading : Change),
    said: Said<Key>,
  ): Promise<Answer<Key>>
}

/** Users; nobody where the decision lets nothing pass. */
type EnteredBy = number | (number | undefined)[] | undefined

/** For work that must not hold the database, such as checking a password: it makes its changes itself. */
interface Stepwise<Key extends string> {
  steps(request: Request<Key> & Stepping, said: Said<Key>): Promise<Answer<Key> | Beside<Key>>
}

/** For an `Adding` body: what the action adds to, as it stands now; nothing where the record is gone. */
type Standing<Key extends string> =
  BodyOf<Key> extends { seen: infer Seen extends object }
    ? {
        stands(change: Request<Key> & Change, said: Said<Key>): Promise<Stood<Seen> | undefined>
        steps?: never
      }
    : unknown

type Endpoint<Key extends string> = Rules<Key> &
  (Plain<Key> | Stepwise<Key>) &
  Standing<Key> &
  ([BodyOf<Key>] extends [undefined] ? unknown : { body: TSchema })

/** One for every request of a subsystem's contract: a missing one, or one without a right, does not compile. */
export type Endpoints<Contract> = { [Key in keyof Contract & string]: Endpoint<Key> }

/** An answer with fields beside `data` in the envelope. */
export class Beside<Key extends string> {
  constructor(
    readonly fields: BesideOf<Key>,
    readonly data?: DataOf<Key>,
  ) {}
}

/** An endpoint as the server sees it, whichever request it answers. */
export interface AnyEndpoint {
  right: Right
  limit?: number
  body?: TSchema
  again?: boolean
  passes?(request: unknown, said: unknown): Promise<EnteredBy>
  run?(request: unknown, said: unknown): Promise<unknown>
  steps?(request: unknown, said: unknown): Promise<unknown>
  stands?(request: unknown, said: unknown): Promise<Stood<object> | undefined>
}

declare module 'fastify' {
  interface FastifyRequest {
    caller?: Caller
  }
}

export function serveEndpoints(app: FastifyInstance, database: Database, endpoints: Endpoints<Api>) {
  app.decorateRequest('caller')
  const serve = servingFrom(database)
  for (const [key, endpoint] of Object.entries(endpoints) as unknown as [keyof Api, AnyEndpoint][]) {
    const [method, path] = key.split(' ') as [Method, string]
    app.route({
      method,
      url: `/api${path}`,
      bodyLimit: endpoint.limit,
      schema: endpoint.body && { body: endpoint.body },
      // The session is checked before the body is read, so a stranger's body is never parsed.
      onRequest:
        endpoint.right === 'everyone'
          ? []
          : (request, reply) => admit(request, reply, database, endpoint.right),
      preValidation(request, _, next) {
        checkInput(request, endpoint.body)
        next()
      },
      handler: async (request, reply) => sendOutcome(reply, await serve(request, endpoint, method)),
    })
  }
}

/** What is the same for every request is made once. */
function servingFrom(database: Database) {
  const json = checkingNumbers(database.json)
  const checked = (change: Change): Change => ({
    sql: withMemoryOfChange(database, change),
    after: change.after,
  })
  const sql = checkingNumbers(database.sql)

  return async (request: FastifyRequest, endpoint: AnyEndpoint, method: Method) => {
    const { caller: session, body, params, query } = request
    const said = method === 'GET' ? query : body
    const keyed = keyedOf(request)
    // Colleagues' changes touch the same rows, such as the counters and the versions of the lists.
    const inTurn: Pick<Database, 'sql' | 'change'> = {
      sql: database.sql,
      change: (work) => database.change(work, session && `${session.company}`),
    }
    const bearer = request.headers.authorization?.slice('Bearer '.length) ?? ''
    const road = request.routeOptions.url?.slice('/api'.length) ?? ''
    const asked = <Means extends object>(means: Means) => ({
      session,
      body,
      params,
      query,
      requestKey: keyed?.key,
      entry: method === 'GET' ? undefined : entryOf(road, body),
      bearer,
      ...means,
    })

    if (endpoint.steps) {
      const address = networkOf(request.ip)
      const change: Stepping['change'] = (work) => inTurn.change((change) => work(checked(change)))
      const steps = async () => outcomeOf(await endpoint.steps!(asked({ address, sql, change }), said))
      return keyed ? stepsOnce(inTurn, keyed, steps) : steps()
    }
    if (method === 'GET') {
      const answer = await endpoint.run!(asked({ sql: withMemory(database), json }), said)
      return answer instanceof LongFile || answer instanceof LongEnvelope ? answer : outcomeOf(answer)
    }
    const run = async (change: Change) => {
      const acting = asked(checked(change))
      const stood = await endpoint.stands?.(acting, said)
      const enteredBy = [await endpoint.passes?.(acting, said)].flat()
      await followCorrection(acting)
      const answer = await endpoint.run!(acting, said)
      await askIfCorrection(acting, answer)
      if (session) refuseOwn(session, ...enteredBy)
      const adds = endpoint.again ?? (!endpoint.stands && namesNew(answer, body))
      if (adds) await askIfAgain(acting, answer)
      if (stood && !hasLooked(acting.entry))
        refuseUnseen(endpoint.body!.properties.seen, stood, (body as { seen: object }).seen)
      return outcomeOf(answer)
    }
    const carryOut = (work: typeof run) => (keyed ? changeOnce(inTurn, keyed, work) : inTurn.change(work))
    return carryOut(run).catch((error: unknown) => {
      const { note } = error instanceof Refusal ? error : {}
      if (!note) throw error
      return carryOut((change) => note(checked(change)).then(() => envelopeOf(error as Refusal)))
    })
  }
}

function outcomeOf(answer: unknown): Outcome {
  if (answer instanceof File) return answer
  if (answer instanceof Beside)
    return {
      status: 200,
      json: JSON.stringify({ ok: true, data: answer.data, ...(answer.fields as object) }),
    }
  const data = answer instanceof Json ? answer.text : JSON.stringify(answer ?? null)
  return { status: 200, json: `{"ok":true,"data":${data}}` }
}

/** An IPv6 client can choose among all addresses of its network, so limits count by the first half of the address. */
export function networkOf(address: string) {
  if (!/^[23]...:/.test(address)) return address
  const [first = '', last = ''] = address.split('::')
  const groups = first.split(':')
  const zeros = address.includes('::') ? 8 - groups.length - last.split(':').length : 0
  return [...groups, ...Array<string>(Math.max(0, zeros)).fill('0'), ...last.split(':')].slice(0, 4).join(':')
}

async function admit(
  request: FastifyRequest,
  reply: FastifyReply,
  { sql, remember }: Database,
  right: Right,
) {
  const { authorization = '' } = request.headers
  // Callers are remembered by this header. A real token is short, and long ones would only fill the memory.
  const isShort = authorization.length <= 100
  const caller = isShort && (await remember(authorization, () => findCaller(sql, authorization)))
  if (!caller) return refuse(`${SIGNED_OUT}，请重新登录`, 401)
  // This header tells an open page when its user's rights have changed.
  reply.header('x-rights', caller.rights)
  demand(caller, right)
  request.caller = caller
}

/** Refuses who decides on what they have entered themselves. */
export function refuseOwn(caller: Caller, ...enteredBy: (number | undefined)[]) {
  if (!mayDecideOn(caller, ...enteredBy)) refuse('不能审批自己提交的申请')
}

/** Refuses who lacks this right, and tells what it takes: for an endpoint whose right depends on what is asked for. */
export function demand(caller: Caller, right: Right) {
  if (!mayUse(caller, right)) refuse(whatItTakes(caller, right), 403)
}

/** Writes what the caller did into the company's log, as part of the change: also which `mistake` it takes back, for whoever enters that anew. */
export function audit(change: ByCaller, action: string, detail: string, mistake?: Mistake) {
  if (change.entry && mistake) change.entry.day ??= mistake.day
  return auditFrom(change, action, detail, null, mistake)
}

interface ByCaller {
  sql: Sql
  session: Pick<Caller, 'company' | 'user' | 'name'>
  entry?: Entry
}

/** `deviceAt` is the time that a device gave for what it reports; null for what the back end saw itself. */
export async function auditFrom(
  { sql, session, entry }: ByCaller,
  action: string,
  detail: string,
  deviceAt: string | null,
  mistake: Partial<Mistake> = {},
) {
  const { day = '', paper } = mistake
  const at = timeText(Date.now()).slice(0, 16)
  // Goods have their price of then. In its own month, little else depends on the day.
  const past = day && (paper || day < at.slice(0, 7)) ? day : null
  await sql`insert into audit_log (company, id, user_id, name, at, action, detail, device_at, day, about, paper)
    values (${session.company}, ${newId()}, ${session.user}, ${session.name}, ${at}, ${action}, ${detail}, ${deviceAt},
      ${past}, ${past ? subjectText(mistake, entry?.road) : ''}, ${paper ?? null})`
}

/** How many entries the company's audit log has, and how many of them are of that day. */
export async function auditCount({ sql, session }: InCompany, day: string) {
  const [entries] = await sql<{ count: number; ofDay: number }>`
    select count(*) as count, (
      select count(*) from audit_log where company = ${session.company} and at >= ${day} and at < ${`${day}z`}) as "ofDay"
    from audit_log where company = ${session.company}`
  return entries!
}
