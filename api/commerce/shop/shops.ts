/** A merchant's web shops. A request that names no shop is about the one that its user works on. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, Figure, Filled, Id, OneOf, type Saving, Text } from '../../schemas'
import { Switch } from '../fields'
import { SYNC_SCOPES, THEMES } from '../rules'

const Theme = OneOf('店铺风格', THEMES)

export const ShopFields = Type.Object({
  name: Filled('店名', 60),
  slug: Text('网址标识', 40),
  logo: Text('Logo 地址', 1000),
  cover: Text('封面大图地址', 1000),
  intro: Text('店铺简介', 500),
  phone: Text('联系电话', 30),
  hours: Text('营业时间'),
  address: Text('门店地址', 200),
  delivery_fee: Figure('配送费'),
  min_order: Figure('起送价'),
  delivery_range: Text('配送范围'),
  theme: Theme,
  status: Switch,
})
export type ShopFields = Static<typeof ShopFields>
export interface Shop extends ShopFields {
  id: number
  domain: string
  wx_sub_mchid: string
}

export const NewShop = Type.Object({
  name: Filled('店名', 60),
  slug: Type.Optional(Text('网址标识', 40)),
  phone: Type.Optional(Text('联系电话', 30)),
  /** Only the wizard sends a theme. Its shop becomes the current one. */
  theme: Type.Optional(Theme),
})

export const Sync = Type.Object({
  from: Id,
  to: Type.Array(Id, { minItems: 1, maxItems: 50, title: '目标店' }),
  scope: Type.Array(OneOf('同步内容', SYNC_SCOPES), { minItems: 1, maxItems: 4, title: '同步内容' }),
})
export interface Synced {
  site_id: number
  cats: number
  products_new: number
  products_upd: number
  coupons: number
  settings: boolean
}
export interface ListedShop extends Pick<Shop, 'id' | 'name' | 'slug' | 'status'> {
  pcount: number
  ocount: number
}

export const Picture = Type.Object({ data: Type.String({ pattern: '^data:[^,]*;base64,', title: '图片' }) })

export interface ShopsApi {
  'GET /shop/my': { data: Shop | null }
  'POST /shop/save': { body: Saving<ById, ShopFields>; data: { id: number; slug: string } }
  'GET /shop/sites': { data: { list: ListedShop[] } }
  'POST /shop/site/create': { body: Static<typeof NewShop>; data: { id: number; slug: string } }
  /** Whoever asks works on this shop from now on. Their colleagues stay where they are. */
  'POST /shop/site/current': { body: ById; data: null }
  'POST /shop/site/del': { body: ById; data: null }
  'POST /shop/sync': { body: Static<typeof Sync>; data: { result: Synced[] } }
  'POST /shop/upload': { body: Static<typeof Picture>; data: { url: string } }
}
