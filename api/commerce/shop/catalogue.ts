/** A shop's categories and products, their import from a sheet, and their recipes. */
import { type Static, Type } from '@sinclair/typebox'
import {
  type ById,
  type Editing,
  Figure,
  Filled,
  Id,
  OneOf,
  Positive,
  type Saving,
  Text,
} from '../../schemas'
import type { Question } from '../../question'
import { OfShop, Switch } from '../fields'

export interface Category {
  id: number
  name: string
}
export interface Product extends Required<Static<typeof ProductFields>> {
  id: number
}
export interface Catalogue {
  categories: Category[]
  products: Product[]
}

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
  ...OfShop.properties,
  cat_name: Type.Optional(Text('分类', 60)),
})
export const NewCategory = Type.Object({ ...OfShop.properties, name: Filled('分类名称', 60) })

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
export type SheetRow = Static<typeof SheetRow>
export const Import = Type.Object({
  site_id: Id,
  rows: Type.Array(SheetRow, { maxItems: 20_000, title: '商品' }),
  /** Where the sheet has more of a product than the shelf: whose figure holds. */
  stock: Type.Optional(OneOf('库存', ['held', 'sheet'])),
})
export interface Imported {
  created: number
  updated: number
  cat_new: number
  skipped: number
  /** New ones without a price, which aren't on sale yet. */
  unpriced: number
}

export const Recipe = Type.Object({
  items: Type.Array(Type.Object({ item_id: Id, qty: Positive('用量') }), {
    minItems: 1,
    maxItems: 100,
    title: '原料',
  }),
})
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
  /** Asks which stock holds where a product may have been sold since the sheet was written. */
  'POST /shop/import/products': { body: Static<typeof Import>; data: Imported | Question }
  'GET /shop/export/platform': { data: Blob }
  'GET /shop/bom': { data: { list: RecipeLine[] } }
  'POST /shop/bom/save': { body: Editing<{ product_id: number }, Static<typeof Recipe>>; data: null }
}
