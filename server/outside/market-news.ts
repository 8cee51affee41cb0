/**
 * The service that collects market news, at `MARKET_ORIGIN`. It takes `POST /api/market` with `{ kw }` and answers
 * `{ ok, msg, list: [{ title, src, url, content }], updated }`.
 */
import type { News, NewsItem } from '../../api/purchasing/market/news'
import { refuse } from '../base/endpoints'

/** Nothing when no service is set up. */
export async function marketNews(kw: string): Promise<News | undefined> {
  const origin = process.env.MARKET_ORIGIN
  if (!origin) return undefined
  const reply = (await fetch(new URL('/api/market', origin), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ kw }),
    redirect: 'error',
    signal: AbortSignal.timeout(10_000),
  })
    .then((response) => response.json())
    .catch(() => null)) as { ok?: unknown; msg?: unknown; list?: unknown; updated?: unknown } | null
  if (!reply?.ok) return refuse(text(reply?.msg) || '无法连接行情资讯服务')
  const items: (Partial<NewsItem> | null)[] = Array.isArray(reply.list) ? reply.list.slice(0, 50) : []
  const list = items.map((item) => ({
    title: text(item?.title),
    src: text(item?.src),
    url: /^https?:\/\//i.test(text(item?.url)) ? text(item?.url) : '',
    content: text(item?.content),
  }))
  return { list, updated: text(reply.updated) }
}

const text = (value: unknown) => (typeof value === 'string' ? value.slice(0, 2000) : '')
