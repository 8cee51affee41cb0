import { setImmediate as pause } from 'node:timers/promises'
import fastify, { type FastifyInstance } from 'fastify'
import { OLD_PAGE } from '../api/schemas'
import { type Database, Unavailable } from './base/database'
import { Refusal, serveEndpoints } from './base/endpoints'
import { BAD_VALUE, isBadValue } from './base/input'
import { servePages } from './base/pages'
import { envelopeOf, sendOutcome } from './base/replies'
import { endpoints, subsystems } from './subsystems'

/** The whole back end on a database that is open and has its tables; `pages` is the folder of the built client. */
export function buildApp(
  database: Database,
  { pages, backendOrigin = '' }: { pages?: string; backendOrigin?: string } = {},
) {
  const app = fastify({
    bodyLimit: 1_000_000,
    requestTimeout: 300_000, // the largest file over a slow line
    trustProxy: 'loopback',
    // Fields that the schema doesn't name are kept, and a number sent as text is refused.
    // `verbose` puts the field's title into the error, for the message to the user.
    ajv: { customOptions: { removeAdditional: false, coerceTypes: false, verbose: true } },
  })

  app.addHook('onRequest', (request, reply, next) => {
    reply.headers({
      'x-content-type-options': 'nosniff',
      'referrer-policy': 'same-origin',
      'cache-control': 'no-store',
    })
    // Requests carry their token themselves, never a cookie, so a client served elsewhere may call.
    if (/^\/(api\/|factory\/version\.json)/.test(request.url))
      reply.headers({
        'access-control-allow-origin': '*',
        'access-control-expose-headers': 'x-rights, content-disposition',
      })
    next()
  })
  // Whoever takes nothing of an answer for so long would hold it in the memory for ever.
  app.addHook('onSend', async (_, reply) => void reply.raw.setTimeout(PATIENCE, () => reply.raw.destroy()))
  app.options('/api/*', async (_, reply) =>
    reply
      .headers({
        'access-control-allow-methods': 'GET, POST, PUT',
        'access-control-allow-headers': 'authorization, content-type, idempotency-key',
        'access-control-max-age': '86400',
      })
      .code(204)
      .send(),
  )

  readInTurn(app)

  app.setErrorHandler((error: Failure, request, reply) => {
    if (error instanceof Refusal) return sendOutcome(reply, envelopeOf(error))
    if (error instanceof Unavailable) return reply.code(503).send({ ok: false, msg: error.message })
    if (error.validation) return reply.code(400).send({ ok: false, msg: invalidText(error.validation) })
    if (error.statusCode === 413) return reply.code(413).send({ ok: false, msg: '内容过大，无法保存' })
    if (error.statusCode && error.statusCode < 500)
      return reply.code(error.statusCode).send({ ok: false, msg: '请求格式有误' })
    if (DISK_FULL.includes(error.code ?? '')) {
      console.error('❌ 磁盘已满，数据无法保存：请清理或扩大数据库所在的磁盘', error.code)
      return reply.code(507).send({ ok: false, msg: '服务器磁盘已满，没有保存，请联系运维人员' })
    }
    if (isBadValue(error)) {
      // The value may also come from a mistake in the endpoint. The error's text isn't logged, as it quotes the value.
      console.warn(request.method, request.routeOptions.url, 'bad value', error.code ?? error.name)
      return reply.code(400).send({ ok: false, msg: BAD_VALUE })
    }
    console.error(request.method, request.routeOptions.url, error)
    return reply.code(500).send({ ok: false, msg: '服务器出错，请稍后重试' })
  })
  app.setNotFoundHandler((request, reply) =>
    request.url.startsWith('/api/')
      ? reply.code(404).send({ ok: false, msg: `没有这个功能，或${OLD_PAGE}` })
      : reply.code(404).type('text/plain; charset=utf-8').send('页面不存在'),
  )

  serveEndpoints(app, database, endpoints)
  for (const { attach } of subsystems) attach?.(app, database)
  if (pages) servePages(app, pages, backendOrigin)
  return app
}

const PATIENCE = 20_000

/** To read a video's megabytes takes a while. So they are read one after the other, and whoever asks meanwhile is answered in between. */
function readInTurn(app: FastifyInstance) {
  const parse = app.getDefaultJsonParser('error', 'error')
  let last: Promise<unknown> = Promise.resolve()
  app.removeContentTypeParser('application/json')
  app.addContentTypeParser<string>('application/json', { parseAs: 'string' }, (request, text, done) => {
    if (text.length < LONG) return void parse(request, text, done)
    last = last.then(pause).then(() => parse(request, text, done))
  })
}

const LONG = 1_000_000

/** As SQLite, PostgreSQL and the file system call it. */
const DISK_FULL = ['SQLITE_FULL', '53100', 'ENOSPC']

type Failure = Error & { code?: string; statusCode?: number; validation?: Invalid[] }

interface Invalid {
  keyword: string
  instancePath: string
  parentSchema?: { title?: string; properties?: Record<string, { title?: string }> }
  params: Record<string, unknown>
}

/** Names the field by its title, and says what is wrong with it. */
function invalidText(all: Invalid[]) {
  // A union gives one error for each alternative, and a last one for the field as a whole. Where the whole body is a
  // union, that one names no field, and the first alternative's does.
  const last = all.at(-1)!
  const { keyword, instancePath, parentSchema, params } = last.instancePath ? last : all[0]!
  const missing = params.missingProperty as string | undefined
  const [, row] = /\/(\d+)/.exec(instancePath) ?? []
  const title = missing ? (parentSchema?.properties?.[missing]?.title ?? missing) : parentSchema?.title
  // These are no fields to fill in: today's forms send them by themselves.
  const isBeside = /^\/(was|now|seen)$|^\/seen\//.test(`${instancePath}/${missing ?? ''}`)
  if (isBeside || title === OLD_PAGE) return OLD_PAGE
  const name = title ?? instancePath.split('/').findLast((part) => part && !/^\d+$/.test(part))
  const field = (row ? `第 ${Number(row) + 1} 条的` : '') + (name ?? '内容')
  const { limit } = params
  switch (keyword) {
    case 'required':
      return `请填写${field}`
    case 'minLength':
      return limit === 1 ? `请填写${field}` : `${field}至少 ${limit} 位`
    case 'maxLength':
      return `${field}最多 ${limit} 个字`
    case 'minItems':
      return `${field}至少 ${limit} 条`
    case 'maxItems':
      return `${field}最多 ${limit} 条`
    case 'exclusiveMinimum':
      return `${field}必须大于 ${limit}`
    case 'minimum':
      return `${field}不能小于 ${limit}`
    case 'exclusiveMaximum':
      return `${field}必须小于 ${limit}`
    case 'maximum':
      return `${field}不能大于 ${limit}`
    default:
      return `${field}格式不正确`
  }
}
