/** A shop's categories and products, their import and export, and the recipes that tie products to the store's stock. */
import { type ExportTarget, numberIn, UNLIMITED } from '../../../api/commerce/rules'
import {
  type Catalogue,
  type CatalogueApi,
  type Category,
  Import,
  NewCategory,
  NewProduct,
  type Product,
  ProductFields,
  Recipe,
  type RecipeLine,
  type SheetRow,
} from '../../../api/commerce/shop/catalogue'
import { csvText } from '../../../api/csv'
import { isEdit } from '../../../api/edits'
import { yuan, round } from '../../../api/money'
import { ById, Editing, Id, Saving } from '../../../api/schemas'
import { edited } from '../../base/edits'
import { type Endpoints, LiveFile, refuse, audit } from '../../base/endpoints'
import { newId } from '../../base/database'
import type { InCompany } from '../../base/lists'
import { putRow } from '../../base/rows'
import { checkedName } from '../../org/people'
import { storeItemOf } from '../../park/store/stock'
import { deletion, mustFind } from '../rows'
import { currentShop, edit, ownShop, view } from './records'

export const catalogueTables = [
  `create table shop_categories (
    company bigint not null, shop bigint not null, id bigint not null, name text not null,
    primary key (company, id), unique (company, shop, name));
  create table shop_products (
    company bigint not null, shop bigint not null, id bigint not null, cat_id bigint not null, name text not null,
    price double precision not null, orig_price double precision not null, img text not null, descr text not null,
    stock bigint not null check (stock >= -1), status bigint not null, primary key (company, id));
  create index shop_products_by_shop on shop_products (company, shop, id);
  create table shop_recipes (
    company bigint not null, product bigint not null, item bigint not null, place bigint not null,
    qty double precision not null, primary key (company, product, item))`,
]

export const catalogue: Endpoints<CatalogueApi> = {
  'GET /shop/products': {
    right: view,
    run: async (reading) => catalogueOf(reading, (await currentShop(reading))?.id ?? 0),
  },

  'POST /shop/product/save': {
    right: edit,
    body: Saving({ id: Id }, NewProduct),
    again: true,
    async run(change, body) {
      const { sql, session } = change
      const before = isEdit(body)
        ? mustFind(
            await sql<Product & { shop: number }>`
              select * from shop_products where company = ${session.company} and id = ${body.id}`,
          )
        : undefined
      const shop = isEdit(body) ? before!.shop : (await ownShop(change, body.site_id)).id
      const categories = await categoriesOf(change, shop)
      const nameOf = (category: number) => categories.find(({ id }) => id === category)?.name
      const product = isEdit(body) ? edited(ProductFields, before!, body, { cat_id: nameOf }) : body
      if (product.cat_id && !nameOf(product.cat_id)) refuse('分类不存在，可能已被删除')
      // What was imported without a price goes on sale once it has one.
      const isPriced = before && !before.status && !before.price && product.price > 0
      const cat_id =
        isEdit(body) || !body.cat_name
          ? product.cat_id
          : await categoryFinder(change, shop, categories).idOf(body.cat_name)
      await putProduct(change, shop, {
        ...product,
        ...(isPriced && { status: 1 }),
        cat_id,
        name: checkedName(product.name, '商品名'),
      })
      await audit(change, '保存商品', `${product.name} ${yuan(product.price)}`)
    },
  },

  'POST /shop/product/del': deletion(edit, '删除商品', async (change) => {
    const { sql, session, body } = change
    const gone = await sql<{ name: string }>`
      delete from shop_products where company = ${session.company} and id = ${body.id} returning name`
    await dropRecipe(change, body.id)
    return gone
  }),

  'POST /shop/cat/save': {
    right: edit,
    body: NewCategory,
    async run(change, { site_id, name }) {
      const { id } = await ownShop(change, site_id)
      const categories = categoryFinder(change, id, await categoriesOf(change, id))
      await categories.idOf(checkedName(name, '分类名称'))
      return categories.added() ? null : refuse('已有这个分类')
    },
  },

  'POST /shop/cat/del': {
    right: edit,
    body: ById,
    async run({ sql, session }, body) {
      mustFind(
        await sql`delete from shop_categories where company = ${session.company} and id = ${body.id} returning id`,
      )
      await sql`update shop_products set cat_id = 0 where company = ${session.company} and cat_id = ${body.id}`
    },
  },

  'POST /shop/import/products': {
    right: edit,
    body: Import,
    limit: 10_000_000,
    async run(change, { site_id, rows, stock }) {
      const shop = await ownShop(change, site_id)
      const fewer = stock ? [] : await fewerThanIn(change, shop.id, rows)
      if (fewer.length) {
        const more = fewer.length > 5 ? ` 等 ${fewer.length} 种` : ''
        return {
          question: `表格里的库存比现在多：${fewer.slice(0, 5).join('、')}${more}。是进了货，还是填表以后又卖掉了？`,
        }
      }
      const done = await importRows(change, shop.id, rows, stock === 'held')
      await audit(change, '批量导入商品', `${shop.name}：新增 ${done.created}，更新 ${done.updated}`)
      return done
    },
  },

  'GET /shop/export/platform': {
    right: view,
    async run(reading, { platform, site_id }) {
      const head = EXPORT_HEADS[platform as ExportTarget] ?? refuse('不支持这个平台', 404)
      const shop = await ownShop(reading, Number(site_id ?? 0), 404)
      const { categories, products } = await catalogueOf(reading, shop.id)
      const names = new Map(categories.map(({ id, name }) => [id, name]))
      const lines = products
        .filter(({ status }) => status)
        .map(({ name, price, orig_price, stock, cat_id, img, descr }) => [
          name,
          price,
          orig_price || '',
          stock === UNLIMITED ? '' : stock,
          names.get(cat_id) ?? '',
          img,
          descr,
        ])
      // The import takes one line for each product.
      const flat = lines.map((cells) => cells.map((cell) => String(cell).replace(/\s+/g, ' ')))
      const text = csvText([head.split(' '), ...flat])
      return new LiveFile('text/csv', Buffer.from(`\uFEFF${text}\r\n`), `${shop.name}.csv`)
    },
  },

  'GET /shop/bom': {
    right: view,
    run: async (reading) => ({ list: await recipeOf(reading, Number(reading.query.product_id ?? 0)) }),
  },

  'POST /shop/bom/save': {
    right: edit,
    body: Editing({ product_id: Id }, Recipe),
    async run(change, { product_id, ...edit }) {
      const {
        sql,
        session: { company },
      } = change
      const { name } = mustFind(
        await sql<Product>`select name from shop_products where company = ${company} and id = ${product_id}`,
      )
      const held = (await recipeOf(change, product_id)).map(({ item_id, qty }) => ({ item_id, qty }))
      const { items } = edited(Recipe, { items: held }, edit)
      if (new Set(items.map(({ item_id }) => item_id)).size < items.length) refuse('同一种原料只能填一行')
      for (const { item_id } of items) await storeItemOf(change, item_id)
      await putRecipe(change, product_id, items)
      await audit(change, '保存商品配方', name)
    },
  },
}

/** Each marketplace's words for name, price, list price, stock, category, picture and description. */
const EXPORT_HEADS: Record<ExportTarget, string> = {
  meituan: '商品名称 价格 原价 库存 分类 图片链接 描述',
  eleme: '商品名称 售价 原价 库存 分类 图片链接 描述',
  douyin: '商品名称 售价 划线价 库存 类目 主图 描述',
  taobao: '宝贝标题 价格 原价 数量 类目 主图 描述',
  jd: '商品名称 销售价 市场价 库存 类目 主图 描述',
  weidian: '标题 价格 原价 库存 分类 图片 描述',
}

/** The products of which the shelf has fewer than the sheet says: some may have been sold since it was written. */
async function fewerThanIn(reading: InCompany, shop: number, rows: readonly SheetRow[]) {
  const { products } = await catalogueOf(reading, shop)
  const held = new Map(products.map(({ name, stock }) => [name, stock]))
  const fewer = rows.flatMap(({ name = '', stock }) => {
    const [left, listed] = [held.get(name.trim()) ?? UNLIMITED, numberIn(stock) ?? 0]
    return left !== UNLIMITED && left < listed ? `「${name.trim()}」${listed}，现有 ${left}` : []
  })
  return [...new Set(fewer)]
}

/**
 * A product of the same name is updated; where a cell is empty or missing, it keeps what it had, and with `keepsStock` also
 * its stock.
 */
export async function importRows(
  change: InCompany,
  shop: number,
  rows: readonly SheetRow[],
  keepsStock = false,
) {
  const held = await catalogueOf(change, shop)
  const products = new Map(held.products.map((product) => [product.name, product]))
  const categories = categoryFinder(change, shop, held.categories)
  const done = { created: 0, updated: 0, skipped: 0, unpriced: 0 }
  for (const [at, row] of rows.entries()) {
    if (!row.name?.trim()) {
      done.skipped++
      continue
    }
    const name = checkedName(row.name, `第 ${at + 1} 条的商品名`)
    const before = products.get(name)
    const yuan = (cell: string | undefined) => {
      const value = numberIn(cell)
      // A price such as "面议" must not go on sale for nothing.
      if (/[^\s-]/.test(cell ?? '') && (value === undefined || value < 0 || value > 1e9))
        refuse(`第 ${at + 1} 条「${name}」的价格不正确：${cell}`)
      return value
    }
    const price = yuan(row.price)
    // A product without a price doesn't go on sale.
    const isPriced = price !== undefined || before?.status === 1
    if (!isPriced) done.unpriced++
    const product = await putProduct(change, shop, {
      ...before,
      status: Number(isPriced),
      name,
      price: price ?? before?.price,
      orig_price: yuan(row.orig_price) ?? before?.orig_price,
      stock:
        keepsStock && before
          ? before.stock
          : (stockIn(row.stock, `第 ${at + 1} 条「${name}」`) ?? before?.stock),
      cat_id: (await categories.idOf(row.cat)) || before?.cat_id,
      img: row.img || before?.img,
      descr: row.descr || before?.descr,
    })
    products.set(name, product)
    done[before ? 'updated' : 'created']++
  }
  return { ...done, cat_new: categories.added() }
}

/** Only -1 means unlimited. Any other stock below 0 is that of an oversold product, which is sold out. */
function stockIn(cell: string | undefined, product: string) {
  const stock = numberIn(cell)
  if (stock === undefined && /\d/.test(cell ?? '')) refuse(`${product}的库存不正确：${cell}`)
  return stock === undefined || stock === UNLIMITED ? stock : Math.min(1e9, Math.max(0, Math.floor(stock)))
}

export function categoriesOf({ sql, session }: InCompany, shop: number) {
  return sql<Category>`select id, name from shop_categories where company = ${session.company} and shop = ${shop} order by id`
}

export async function catalogueOf(reading: InCompany, shop: number): Promise<Catalogue> {
  return {
    categories: await categoriesOf(reading, shop),
    products: await reading.sql<Product>`select id, cat_id, name, price, orig_price, img, descr, stock, status
      from shop_products where company = ${reading.session.company} and shop = ${shop} order by id`,
  }
}

/** Finds a shop's categories by name. No name is the category 0. */
export function categoryFinder({ sql, session }: InCompany, shop: number, held: readonly Category[]) {
  const ids = new Map(held.map(({ id, name }) => [name, id]))
  return {
    known: (name = '') => ids.get(name) ?? 0,
    /** Makes the category when the shop lacks it. */
    async idOf(typed = '') {
      const name = typed.trim()
      if (name && !ids.has(name)) {
        ids.set(checkedName(name, '分类名称'), newId())
        await sql`insert into shop_categories (company, shop, id, name) values (${session.company}, ${shop}, ${ids.get(name)!}, ${name})`
      }
      return ids.get(name) ?? 0
    },
    added: () => ids.size - held.length,
  }
}

export async function putProduct(
  { sql, session }: InCompany,
  shop: number,
  product: Partial<Product> & { name: string },
): Promise<Product> {
  const { id = newId(), cat_id = 0, name, img = '', descr = '', stock = UNLIMITED, status = 1 } = product
  const [price, orig_price] = [round(product.price ?? 0), round(product.orig_price ?? 0)]
  const columns = { cat_id, name, price, orig_price, img, descr, stock, status }
  await putRow(sql, 'shop_products', { company: session.company, id }, columns, { shop })
  return { id, ...columns }
}

export function recipeOf({ sql, session }: InCompany, product: number) {
  return sql<RecipeLine>`select r.item as item_id, i.name, i.unit, i.qty as stock, r.qty
    from shop_recipes r join store_items i on i.company = r.company and i.id = r.item
    where r.company = ${session.company} and r.product = ${product} order by r.place`
}

/** Forgets the recipe of a deleted product once no open order uses up its ingredients any more. */
export async function dropRecipe({ sql, session: { company } }: InCompany, product: number) {
  const [kept] = await sql`select 1 as one from shop_products where company = ${company} and id = ${product}`
  if (kept) return
  const open = await sql<{ lines: string }>`
    select lines from shop_orders where company = ${company} and is_open = 1`
  const isOrdered = open.some(({ lines }) =>
    (JSON.parse(lines) as { id: number }[]).some(({ id }) => id === product),
  )
  if (!isOrdered) await sql`delete from shop_recipes where company = ${company} and product = ${product}`
}

export async function putRecipe(
  { sql, session: { company } }: InCompany,
  product: number,
  lines: readonly Pick<RecipeLine, 'item_id' | 'qty'>[],
) {
  await sql`delete from shop_recipes where company = ${company} and product = ${product}`
  for (const [place, { item_id, qty }] of lines.entries())
    await sql`insert into shop_recipes (company, product, item, place, qty)
      values (${company}, ${product}, ${item_id}, ${place}, ${qty})`
}
