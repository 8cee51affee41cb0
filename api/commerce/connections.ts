/** What ties a shop to the world outside: its own domain, payment providers and marketplaces. */
import { type Static, Type } from '@sinclair/typebox'
import { type Editing, Filled, OneOf, Text } from '../schemas'
import { OfShop } from './fields'
import { type Marketplace, MARKETPLACES } from './rules'

export const Domain = Type.Object({ ...OfShop.properties, domain: Filled('域名', 253) })
interface Resolved {
  ok: boolean
  ips: string[]
  msg: string
}

export const MerchantNumber = Type.Object({ ...OfShop.properties, sub_mchid: Filled('微信商户号', 40) })

export const OfMarketplace = Type.Object({ platform: OneOf('平台', MARKETPLACES) })
export const AccountFields = Type.Object({
  app_key: Text('AppKey', 200),
  /** Empty keeps the stored one. */
  app_secret: Text('AppSecret', 500),
  note: Text('备注', 200),
})
export interface MarketplaceAccount {
  app_key_set: boolean
  app_secret_set: boolean
  app_key: string
  note: string
  /** From 2 on, the merchant has authorised the application. */
  status: number
}

export interface ConnectionsApi {
  /** The address that a merchant's domain has to point at; empty while the operator has named none. */
  'GET /shop/domain/server': { data: { ip: string } }
  'POST /shop/domain/set': { body: Static<typeof Domain>; data: null }
  'POST /shop/domain/check': { data: { domain: string; result: Record<string, Resolved> } }
  'POST /shop/domain/apply': { data: { domain: string; log: string[] } }
  'POST /shop/domain/remove': { body: Static<typeof OfShop>; data: null }
  'GET /shop/pay/authurl': { data: { url: string } }
  'GET /shop/pay/status': { data: { enabled: boolean; auth_app_id: string; at: string } }
  'GET /wxpay/status': { data: { configured: boolean } }
  'POST /wxpay/sub/set': { body: Static<typeof MerchantNumber>; data: null }
  'GET /shop/platforms': { data: { list: Partial<Record<Marketplace, MarketplaceAccount>> } }
  /** Where the merchant has no account yet, the edit makes it. */
  'POST /shop/platform/save': {
    body: Editing<Static<typeof OfMarketplace>, Static<typeof AccountFields>>
    data: null
  }
  'POST /shop/platform/check': { body: Static<typeof OfMarketplace>; data: { ready: boolean; msg: string } }
  'POST /shop/platform/del': { body: Static<typeof OfMarketplace>; data: null }
}
