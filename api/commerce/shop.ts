/** A merchant's web shops. A request that names no shop is about the company's current one. */
import { type Static, Type } from '@sinclair/typebox'
import { type ById, type Editing, Figure, Filled, Id, OneOf, Positive, type Saving, Text } from '../schemas'
import { ORDER_STEPS, type OrderStatus, SYNC_SCOPES, THEMES } from './rules'

/** A day as YYYY-MM-DD, or none. */
export const DayOrNone = (title: string) =>
  Type.Union([Type.String({ pattern: '^\\d{4}-\\d\\d-\\d\\d$' }), Type.Null()], { title })
/**
 * The schema admits the numbers 0 and 1, not true and false.
 */
const Switch = Type.Integer({ minimum: 0, maximum: 1, title: '状态' })
/**
 * Shared by `ShopFields` and `NewShop`, so that a theme added to `THEMES` is accepted by both.
 */
const Theme = OneOf('店铺风格', THEMES)

/**
 * The value describes a request's fields at run time, and the type of the same name is derived
 * from it. A field added here therefore turns up in `Shop` as well.
 */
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
/**
 * The three fields below are only read here. The domain and the merchant number are set by
 * requests of their own in `ConnectionsApi`.
 */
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

/**
 * Copies from one shop to between 1 and 50 others. The 4 in `scope` equals the length of
 * `SYNC_SCOPES`: a fifth scope needs a higher limit too, or a request for everything is refused.
 */
export const Sync = Type.Object({
  from: Id,
  to: Type.Array(Id, { minItems: 1, maxItems: 50, title: '目标店' }),
  scope: Type.Array(OneOf('同步内容', SYNC_SCOPES), { minItems: 1, maxItems: 4, title: '同步内容' }),
})
/**
 * The result for one shop, named by `site_id`. Settings are reported as a yes or no, while the
 * other scopes are counted.
 */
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

/**
 * Only the head of the data URL is matched, and `;base64,` has to stand before the first comma:
 * "data:image/png;base64,AAAA" fits, "data:image/png,AAAA" doesn't.
 */
export const Picture = Type.Object({ data: Type.String({ pattern: '^data:[^,]*;base64,', title: '图片' }) })

export interface ShopsApi {
  'GET /shop/my': { data: Shop | null }
  'POST /shop/save': { body: Saving<ById, ShopFields>; data: { id: number; slug: string } }
  'GET /shop/sites': { data: { list: ListedShop[] } }
  'POST /shop/site/create': { body: Static<typeof NewShop>; data: { id: number; slug: string } }
  /** The back office then works on this shop. */
  'POST /shop/site/current': { body: ById; data: null }
  'POST /shop/site/del': { body: ById; data: null }
  'POST /shop/sync': { body: Static<typeof Sync>; data: { result: Synced[] } }
  'POST /shop/upload': { body: Static<typeof Picture>; data: { url: string } }
}

export interface Category {
  id: number
  name: string
}
/**
 * Every field is present when read, although `ProductFields` requires only the name and the price.
 * A `stock` of -1 is `UNLIMITED`, so it must not be added up or compared as a quantity.
 */
export interface Product {
  id: number
  cat_id: number
  name: string
  price: number
  orig_price: number
  img: string
  descr: string
  stock: number
  status: number
}
export interface Catalogue {
  categories: Category[]
  products: Product[]
}

/**
 * `Type.Partial` marks the inner fields as optional, and spreading its `.properties` keeps those
 * marks while the name and the price stay required. The minimum of -1 for `stock` lets `UNLIMITED`
 * through; -2 is refused.
 */
export const ProductFields = Type.Object({
  name: Filled('商品名', 200),
  price: Figure('售价'),
  ...Type.Partial(
    Type.Object({
      cat_id: { ...Id, title: '分类' },
      orig_price: Figure('原价'),
      img: Text('图片地址', 1000),
      descr: Text('描述', 2000),
      stock: Type.Integer({ minimum: -1, maximum: 1e9, title: '库存' }),
      status: Switch,
    }),
  ).properties,
})
/** A new product may name its shop, and its category by a name that is yet to be entered. */
export const NewProduct = Type.Object({
  ...ProductFields.properties,
  site_id: Type.Optional(Id),
  cat_name: Type.Optional(Text('分类', 60)),
})
export const NewCategory = Type.Object({ name: Filled('分类名称', 60) })

/** The cells of a sheet's line as they stood. */
const SheetRow = Type.Partial(
  Type.Object({
    name: Text('商品名', 200),
    price: Text('价格'),
    orig_price: Text('原价'),
    stock: Text('库存'),
    cat: Text('分类', 60),
    img: Text('图片', 1000),
    descr: Text('描述', 2000),
  }),
)
/**
 * Even prices and stock are text here, because a cell may hold more than a number. `numberIn`
 * reads such cells: "1.2万" gives 1.2 * 10,000 = 12,000, and "面议" gives undefined.
 */
export type SheetRow = Static<typeof SheetRow>
/**
 * Unlike `NewProduct`, an import has to name its shop. An empty `rows` fits the schema, as there
 * is no minimum.
 */
export const Import = Type.Object({
  site_id: Id,
  rows: Type.Array(SheetRow, { maxItems: 20_000, title: '商品' }),
})
export interface Imported {
  created: number
  updated: number
  cat_new: number
  skipped: number
}

/**
 * At least one material is required, so an empty list can't be sent to clear a recipe.
 */
export const Recipe = Type.Object({
  items: Type.Array(Type.Object({ item_id: Id, qty: Positive('用量') }), {
    minItems: 1,
    maxItems: 100,
    title: '原料',
  }),
})
/**
 * Only `item_id` and `qty` go back in a `Recipe`; the rest is there to be shown.
 */
export interface RecipeLine {
  item_id: number
  name: string
  unit: string
  stock: number
  qty: number
}

export interface CatalogueApi {
  'GET /shop/products': { data: Catalogue }
  'POST /shop/product/save': { body: Saving<ById, Static<typeof NewProduct>>; data: null }
  'POST /shop/product/del': { body: ById; data: null }
  'POST /shop/cat/save': { body: Static<typeof NewCategory>; data: null }
  'POST /shop/cat/del': { body: ById; data: null }
  'POST /shop/import/products': { body: Static<typeof Import>; data: Imported }
  'GET /shop/export/platform': { data: Blob }
  'GET /shop/bom': { data: { list: RecipeLine[] } }
  'POST /shop/bom/save': { body: Editing<{ product_id: number }, Static<typeof Recipe>>; data: null }
}

export interface ShopOrder {
  id: number
  shop: number
  shop_name: string
  order_no: string
  customer: string
  phone: string
  items: string
  total: number
  otype: string
  address: string
  remark: string
  created_at: string
  status: OrderStatus
}
export interface ShopStats {
  today: { n: number; amt: number }
  pending: number
  month: { n: number }
  /** How many orders have ever come in. Unlike `pending`, it grows with each new one, whatever is accepted meanwhile. */
  received: number
}
/**
 * Narrower than the `status` of a `ShopOrder`: 待接单 has no `step` in `ORDER_STATES`, so a request
 * can't put an order back to waiting.
 */
export const OrderStep = Type.Object({ status: OneOf<OrderStatus>('状态', ORDER_STEPS) })
export const PickupCode = Type.Object({ code: Filled('核销码', 40) })

/** These cover all of the company's shops, so that no order waits where nobody looks. */
export interface ShopOrdersApi {
  'GET /shop/stats': { data: ShopStats }
  'GET /shop/orders': { data: ShopOrder[] }
  'POST /shop/order/update': { body: Editing<ById, Static<typeof OrderStep>>; data: null }
  'POST /shop/admin/verify': {
    body: Static<typeof PickupCode>
    data: Pick<ShopOrder, 'order_no' | 'customer' | 'items' | 'total'>
  }
}

/**
 * `ctype` decides which figure counts in `billOf`: `amount` for 'full', `discount` for 'discount'.
 * Both are required all the same, and `discount` must be at least 0.01 even where it isn't used.
 */
export const NewCoupon = Type.Object({
  name: Filled('券名称', 60),
  ctype: OneOf('类型', ['full', 'discount']),
  threshold: Figure('门槛'),
  amount: Figure('减免金额'),
  discount: Type.Number({ minimum: 0.01, maximum: 1, title: '折扣' }),
  total: Type.Integer({ minimum: 1, maximum: 1e9, title: '发行数量' }),
  end_date: DayOrNone('截止日期'),
})
export type NewCoupon = Static<typeof NewCoupon>
/**
 * Completed orders are among those that aren't cancelled, so `used` never exceeds `taken`.
 */
export interface Coupon extends NewCoupon {
  id: number
  /** Orders that carry it and aren't cancelled. */
  taken: number
  /** Those of them that are completed. */
  used: number
}
export interface ShopMember {
  phone: string
  name: string
  order_cnt: number
  last_at: string
  total_amt: number
}
export interface Review {
  id: number
  name: string
  rating: number
  content: string
  reply: string
  d: string
}
export const ReviewReply = Type.Object({ id: Id, reply: Text('回复内容', 500) })

export interface MarketingApi {
  'GET /shop/admin/coupons': { data: Coupon[] }
  'POST /shop/admin/coupon/save': { body: NewCoupon; data: null }
  'POST /shop/admin/coupon/del': { body: ById; data: null }
  'GET /shop/admin/members': { data: { list: ShopMember[]; total: number } }
  'GET /shop/admin/reviews': { data: { avg: number; count: number; list: Review[] } }
  'POST /shop/admin/review/reply': { body: Static<typeof ReviewReply>; data: null }
}
