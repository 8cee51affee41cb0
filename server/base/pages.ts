/** The built client, held in memory with what the build compressed. */
import { readdirSync, readFileSync } from 'node:fs'
import { extname, join, relative } from 'node:path'
import type { FastifyInstance } from 'fastify'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
}

/** What the build compressed, best first. Browsers take the first only from a secure address. */
const ENCODINGS = [
  ['.br', 'br'],
  ['.gz', 'gzip'],
] as const

/** The player reads a cloud camera's live stream straight from its cloud. */
const CAMERA_CLOUDS =
  'https://*.ys7.com:* https://*.lechange.cn:* https://*.lechange.com:* https://*.imou.com:*'

export function servePages(app: FastifyInstance, folder: string, backendOrigin: string) {
  const policy = [
    `default-src 'self'`,
    `connect-src 'self' ws: wss: ${backendOrigin} ${CAMERA_CLOUDS}`,
    // Users name pictures and videos that lie elsewhere.
    `img-src 'self' data: blob: http: https:`,
    `media-src 'self' data: blob: http: https:`,
    // The app around the page hears it by `lanyu:` addresses.
    `frame-src 'self' blob: lanyu:`,
    `object-src 'none'`,
    `base-uri 'none'`,
    `form-action 'none'`,
    `frame-ancestors 'self'`,
  ].join('; ')

  const files = new Map<string, Buffer>()
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    files.set(relative(folder, path).replaceAll('\\', '/'), readFileSync(path))
  }

  app.get('/', (_, reply) => reply.redirect('/factory/'))
  app.get('/factory', (_, reply) => reply.redirect('/factory/'))
  app.get<{ Params: { '*': string } }>('/factory/*', (request, reply) => {
    const name = request.params['*'] || 'index.html'
    const file = files.get(name)
    if (!file) return reply.callNotFound()
    // Built files carry a hash in their names, so they never change; pages are asked for each time.
    const isBuilt = name.startsWith('assets/')
    reply.header('cache-control', isBuilt ? 'public, max-age=31536000, immutable' : 'no-cache')
    if (name.endsWith('.html')) reply.header('content-security-policy', policy)
    reply.header('vary', 'accept-encoding').type(TYPES[extname(name)] ?? 'application/octet-stream')
    const accepted = request.headers['accept-encoding'] ?? ''
    for (const [ending, encoding] of ENCODINGS) {
      const small = accepted.includes(encoding) && files.get(name + ending)
      if (small) return reply.header('content-encoding', encoding).send(small)
    }
    return reply.send(file)
  })
}
