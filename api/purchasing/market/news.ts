import { type Static, Type } from '@sinclair/typebox'
import { Filled } from '../../schemas'

export interface NewsItem {
  title: string
  src: string
  /** Empty, or an address that begins with http or https. */
  url: string
  content: string
}

export interface News {
  list: NewsItem[]
  /** When the service last collected; may be empty. */
  updated: string
}

export const NewsQuery = Type.Object({
  kw: Filled('商品名称'),
  /** Asks for samples where no service is set up. The demonstration company does. */
  samples: Type.Optional(Type.Boolean()),
})
export type NewsQuery = Static<typeof NewsQuery>

export interface MarketApi {
  'POST /market': { open: true; body: NewsQuery; data: null; beside: News }
}
