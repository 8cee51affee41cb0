/** What strangers reach: shop pages and the inquiry page. Each is one small reply that loads nothing of the application. */
import type { FastifyInstance } from 'fastify'
import type { Database } from '../../base/database'
import { Refusal } from '../../base/endpoints'
import { checkInput } from '../../base/input'
import { markup } from '../../base/markup'
import { serveInquiry } from './inquiry'
import { page, send } from './page'
import { serveShops } from './shop'

export function servePublicPages(app: FastifyInstance, database: Database) {
  const shopOfHost = async (host: string) => {
    const [shop] = await database.sql<{ slug: string; domain_served: number }>`
      select slug, domain_served from shops where domain = ${host.toLowerCase().replace(/^www\./, '')} and status = 1
      order by domain_served desc limit 1`
    return shop
  }

  // A merchant's own domain leads to the shop.
  app.addHook('onRoute', (route) => {
    if (route.url !== '/') return
    route.preHandler = async ({ hostname }, reply) => {
      const shop = await shopOfHost(hostname)
      if (shop?.domain_served) return reply.redirect(`/shop/${shop.slug}`)
    }
  })

  void app.register(async (pages) => {
    pages.removeAllContentTypeParsers()
    pages.addContentTypeParser(
      'application/x-www-form-urlencoded',
      { parseAs: 'string', bodyLimit: 20_000 },
      (_, text, done) =>
        done(
          null,
          Object.fromEntries(
            [...new URLSearchParams(text as string)].map(([name, value]) => [name, value.trim()]),
          ),
        ),
    )
    pages.addHook('preValidation', async (request) => {
      request.body ??= {}
      checkInput(request)
    })
    pages.setErrorHandler((error, _, reply) => {
      if (!(error instanceof Refusal)) throw error
      return send(
        reply.code(Math.max(error.status, 400)),
        page('提示', markup`<section><p class="told red">${error.msg}</p></section>`),
      )
    })

    serveShops(pages, database)
    serveInquiry(pages, database)

    // The proxy in front asks here before it obtains a certificate for a name.
    pages.get<{ Querystring: { domain?: string } }>('/api/shop/domain/known', async ({ query }, reply) =>
      reply.code((await shopOfHost(query.domain ?? '')) ? 200 : 404).send(),
    )
    // The system starts no authorisation with a marketplace, so whatever comes back is none of its own.
    pages.get('/api/shop/oauth/cb', () => {
      throw new Refusal('授权没有完成：本系统暂不能与电商平台自动同步，请用「批量导入」', 400)
    })
  })
}
