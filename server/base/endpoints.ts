/** What an endpoint is, and how a request becomes one: session, right, body, one transaction, reply. */
import type { TSchema } from '@sinclair/typebox'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Api, BesideOf, BodyOf, DataOf, Method } from '../../api/contract'
import type { Module } from '../../api/modules'
import type { ServerRole } from '../../api/shell/session'
import { type Change, type Database, Json } from './database'
import { type Caller, findCaller, mayUse } from './caller'

/** Who may call: everyone, every member of the company, a role or above, the owner, or who may use a module. */
export type Right =
  'everyone' | 'member' | 'owner' | { role: Exclude<ServerRole, 'staff'> } | { module: Module; edit?: true }

type Open<Key extends string> = Key extends keyof Api
  ? Api[Key] extends { open: true }
    ? true
    : false
  : false

interface Request<Key extends string> {
  /** Who asks; nobody where the contract says `open`. */
  session: Open<Key> extends true ? undefined : Caller
  body: BodyOf<Key>
  params: Record<Params<Key>, string>
  query: Record<string, string | undefined>
}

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

type Answer<Key extends string> = DataOf<Key> extends Blob ? File : DataOf<Key> | Json<DataOf<Key>>

interface Rules<Key extends string> {
  right: Open<Key> extends true ? 'everyone' : Exclude<Right, 'everyone'>
  /** The largest body in bytes; one million when it isn't given. */
  limit?: number
}

/** Reads, or changes as if it were alone. A POST or PUT runs in one transaction: all of it happens, or nothing. */
interface Plain<Key extends string> {
  run(request: Request<Key> & (Key extends `GET ${string}` ? Reading : Change)): Promise<Answer<Key>>
}

/** For work that must not hold the database, such as checking a password: it makes its changes itself. */
interface Stepwise<Key extends string> {
  steps(request: Request<Key> & Stepping): Promise<Answer<Key> | Beside<Key>>
}

type Endpoint<Key extends string> = Rules<Key> &
  (Plain<Key> | Stepwise<Key>) &
  ([BodyOf<Key>] extends [undefined] ? unknown : { body: TSchema })

/** One for every request of a subsystem's contract: a missing one, or one without a right, does not compile. */
export type Endpoints<Contract> = { [Key in keyof Contract & string]: Endpoint<Key> }

/** Ends a request with a text for the user. What the request changed is undone. */
export function refuse(msg: string, status = 200): never {
  throw new Refusal(msg, status)
}

export class Refusal extends Error {
  constructor(
    readonly msg: string,
    readonly status: number,
  ) {
    super(msg)
  }
}

/** An answer that is a file rather than an envelope. */
export class File {
  constructor(
    readonly type: string,
    readonly bytes: Uint8Array,
    readonly name = '',
  ) {}
}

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
  run?(request: unknown): Promise<unknown>
  steps?(request: unknown): Promise<unknown>
}

declare module 'fastify' {
  interface FastifyRequest {
    caller?: Caller
  }
}

export function serveEndpoints(app: FastifyInstance, database: Database, endpoints: Endpoints<Api>) {
  app.decorateRequest('caller')
  for (const [key, endpoint] of Object.entries(endpoints) as unknown as [keyof Api, AnyEndpoint][]) {
    const [method, path] = key.split(' ') as [Method, string]
    app.route({
      method,
      url: `/api${path}`,
      bodyLimit: endpoint.limit,
      schema: endpoint.body && { body: endpoint.body },
      // Before the body is read: a stranger's is never parsed.
      onRequest:
        endpoint.right === 'everyone'
          ? []
          : (request, reply) => admit(request, reply, database, endpoint.right),
      handler: (request, reply) => serve(request, reply, database, endpoint, method),
    })
  }
}

async function serve(
  request: FastifyRequest,
  reply: FastifyReply,
  database: Database,
  endpoint: AnyEndpoint,
  method: Method,
) {
  const { sql, json, change } = database
  const { caller: session, body, params, query } = request
  const asked = { session, body, params, query }
  const answer = endpoint.steps
    ? await endpoint.steps({ ...asked, sql, change, address: networkOf(request.ip) })
    : method === 'GET'
      ? await endpoint.run!({ ...asked, sql, json })
      : await change((change) => endpoint.run!({ ...asked, ...change }))
  if (answer instanceof File) return sendFile(reply, answer)
  if (answer instanceof Beside) return { ok: true, data: answer.data, ...(answer.fields as object) }
  const data = answer instanceof Json ? answer.text : JSON.stringify(answer ?? null)
  return reply.type('application/json').send(`{"ok":true,"data":${data}}`)
}

/** A connection by IPv6 has a whole network of addresses to guess from: its first half stands for all of them. */
function networkOf(address: string) {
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
  // What is remembered under a stranger's text must not fill the memory; a token is far shorter.
  const isShort = authorization.length <= 100
  const caller = isShort && (await remember(authorization, () => findCaller(sql, authorization)))
  if (!caller) return refuse('登录已失效，请重新登录', 401)
  // An open page sees by its next reply that its user has another role by now.
  reply.header('x-rights', caller.rights)
  if (!mayUse(caller, right)) refuse('没有权限，请联系管理员', 403)
  request.caller = caller
}

function sendFile(reply: FastifyReply, file: File) {
  // A picture or a recording shows in place; whatever else a user stored is only ever downloaded.
  const shown = /^(image\/(png|jpeg|gif|webp)|(audio|video)\/[\w.-]+|application\/pdf)$/.test(file.type)
  const bytes = Buffer.from(file.bytes)
  reply
    .header('accept-ranges', 'bytes')
    .header('cache-control', 'private, max-age=31536000, immutable')
    .header(
      'content-disposition',
      `${shown ? 'inline' : 'attachment'}; filename*=UTF-8''${encodeURIComponent(file.name || 'file')}`,
    )
    .type(shown ? file.type : 'application/octet-stream')
  // Some phones play a video only if they may ask for it piece by piece.
  const range = /^bytes=(\d+)-(\d*)$/.exec(reply.request.headers.range ?? '')
  const first = Number(range?.[1])
  if (!range || first >= bytes.length) return reply.send(bytes)
  const last = Math.min(Number(range[2] || Infinity), bytes.length - 1)
  return reply
    .code(206)
    .header('content-range', `bytes ${first}-${last}/${bytes.length}`)
    .send(bytes.subarray(first, last + 1))
}
