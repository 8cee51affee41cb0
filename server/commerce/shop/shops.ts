/** Opening, changing and deleting shops, and copying from one to the others. */
import { MOST_PICTURE_BYTES } from '../../../api/commerce/rules'
import {
  type ListedShop,
  NewShop,
  Picture,
  type Shop,
  ShopFields,
  type ShopsApi,
  Sync,
  type Synced,
} from '../../../api/commerce/shop/shops'
import { isEdit } from '../../../api/edits'
import { round } from '../../../api/money'
import { ById, Id, Saving } from '../../../api/schemas'
import { edited } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import type { InCompany } from '../../base/lists'
import { keepFile } from '../../base/files'
import { catalogueOf, categoryFinder, putProduct, putRecipe, recipeOf } from './catalogue'
import { addCoupon, couponsOf } from './marketing'
import { currentShop, edit, makeCurrent, ownShop, putShop, settingsOf, view } from './records'

export const shops: Endpoints<ShopsApi> = {
  'GET /shop/my': { right: view, run: async (reading) => (await currentShop(reading)) ?? null },

  'POST /shop/save': {
    right: edit,
    body: Saving({ id: Id }, ShopFields),
    // With an id this changes that shop. Without one it opens the first, which is refused once
    // there is a current shop; further shops come from the create request.
    async run(change, body) {
      const before = isEdit(body) ? await ownShop(change, body.id) : undefined
      if (!before && (await currentShop(change))) refuse('网店已经创建，请刷新后再修改')
      const shop = isEdit(body) ? edited(ShopFields, before!, body) : body
      // A blank address name is refused when a shop is changed, but goes on as undefined when one
      // is opened. Both amounts are rounded before they are stored.
      const saved = await putShop(change, {
        ...shop,
        slug: shop.slug.trim() || (before && refuse('请填写网址标识，客户用它打开网店')),
        delivery_fee: round(shop.delivery_fee),
        min_order: round(shop.min_order),
      })
      await audit(change, '保存网店', shop.name)
      return saved
    },
  },

  'GET /shop/sites': {
    right: view,
    // Both counts are subqueries for the row's own shop, so a shop without products or orders is
    // still listed, with 0.
    run: async ({ sql, session }) => ({
      list: await sql<ListedShop>`select id, name, slug, status,
          (select count(*) from shop_products p where p.company = s.company and p.shop = s.id) as pcount,
          (select count(*) from shop_orders o where o.company = s.company and o.shop = s.id) as ocount
        from shops s where company = ${session.company} order by id`,
    }),
  },

  'POST /shop/site/create': {
    right: edit,
    body: NewShop,
    async run(change, { name, slug, phone, theme }) {
      const shop = await putShop(change, { name, slug, phone, theme })
      // A shop created without a theme leaves the current shop as it was.
      if (theme) await makeCurrent(change, shop.id)
      await audit(change, '新建网店', name)
      return shop
    },
  },

  'POST /shop/site/current': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { id, name } = await ownShop(change, body.id)
      await makeCurrent(change, id)
      await audit(change, '切换当前网店', name)
    },
  },

  'POST /shop/site/del': {
    right: edit,
    body: ById,
    async run(change, body) {
      const { sql, session } = change
      const { company } = session
      const { id, name } = await ownShop(change, body.id)
      // Another shop has to be made current before this one can go.
      if (id === (await currentShop(change))?.id) refuse('当前网店不能删除')
      // One open order is enough to refuse. Finished orders don't block the deletion, and their
      // rows stay in shop_orders.
      const [open] = await sql`select 1 as one from shop_orders
        where company = ${company} and shop = ${id} and is_open = 1 limit 1`
      if (open) refuse('这个网店还有未完成的订单，请先完成或取消')
      // Recipes are found through the shop's products, so they have to go first. Once the products
      // are deleted, this subquery would match nothing and the recipes would be left behind.
      await sql`delete from shop_recipes where company = ${company}
        and product in (select id from shop_products where company = ${company} and shop = ${id})`
      await sql`delete from shop_products where company = ${company} and shop = ${id}`
      await sql`delete from shop_categories where company = ${company} and shop = ${id}`
      await sql`delete from shop_coupons where company = ${company} and shop = ${id}`
      await sql`delete from shop_choices where company = ${company} and shop = ${id}`
      await sql`delete from shops where company = ${company} and id = ${id}`
      await audit(change, '删除网店', name)
    },
  },

  'POST /shop/sync': {
    right: edit,
    body: Sync,
    async run(change, body) {
      const from = await ownShop(change, body.from)
      const result = []
      // The set drops repeated ids, so a shop that is named twice is copied to once and counted
      // once in the audit text.
      for (const id of new Set(body.to)) {
        const to = await ownShop(change, id)
        if (to.id === from.id) refuse('源店铺不能同时是目标店')
        result.push(await copyShop(change, from, to, body.scope))
      }
      await audit(change, '同步网店', `${from.name} → ${result.length} 个网店`)
      return { result }
    },
  },

  'POST /shop/upload': {
    right: edit,
    body: Picture,
    limit: 7_200_000,
    async run({ sql, session }, { data }) {
      // Takes what follows the comma of a data URL. Without a comma indexOf gives -1, the slice
      // starts at 0, and bare base64 is read as well. Base64 makes data a third longer, so 5 MB
      // arrive as about 7 million characters, which is why the request's limit is above the
      // picture's.
      const bytes = Buffer.from(data.slice(data.indexOf(',') + 1), 'base64')
      if (bytes.length > MOST_PICTURE_BYTES) refuse('图片超过 5MB')
      // Latin-1 turns each byte into one character, so the patterns can test raw bytes; UTF-8
      // would replace a byte such as 0x89. Twelve bytes are just what the longest mark needs:
      // RIFF, four bytes of size, WEBP.
      const start = bytes.toString('latin1', 0, 12)
      const [kind] =
        PICTURES.find(([, mark]) => mark.test(start)) ?? refuse('只能上传 JPG、PNG、GIF 或 WebP 图片')
      return { url: await keepFile(sql, session, { type: `image/${kind}`, bytes }) }
    },
  },
}

/** A picture's kind is told by its first bytes, whatever its sender calls it. */
const PICTURES = [
  ['png', /^\x89PNG/],
  ['jpeg', /^\xff\xd8\xff/],
  ['gif', /^GIF8/],
  ['webp', /^RIFF.{4}WEBP/s],
] as const

/**
 * The catalogue is gone through whatever the scope is, since copyCatalogue itself checks which
 * parts are wanted. For the settings, the source's are laid over the target's, then the target's
 * address and phone are put back on top.
 */
async function copyShop(change: InCompany, from: Shop, to: Shop, scope: string[]): Promise<Synced> {
  const copied = await copyCatalogue(change, from, to, scope)
  const coupons = scope.includes('coupons') ? await copyCoupons(change, from, to) : 0
  const settings = scope.includes('settings')
  // Each shop keeps its own place and telephone.
  if (settings) await putShop(change, { ...to, ...settingsOf(from), address: to.address, phone: to.phone })
  return { site_id: to.id, ...copied, coupons, settings }
}

/** Copies new products whole. One that the other shop has under that name takes over its prices, stock and recipe. */
async function copyCatalogue(change: InCompany, from: Shop, to: Shop, scope: string[]) {
  const done = { products_new: 0, products_upd: 0 }
  const source = await catalogueOf(change, from.id)
  // Read once, before anything is copied. Products added below therefore don't show up in it.
  const target = await catalogueOf(change, to.id)
  const categories = categoryFinder(change, to.id, target.categories)
  // Goes through all the source's categories, so those without products are passed on too.
  if (scope.includes('cats')) for (const { name } of source.categories) await categories.idOf(name)

  const held = new Map(target.products.map((product) => [product.name, product]))
  const copied = new Set<string>()
  for (const product of scope.includes('products') ? source.products : []) {
    const { name, price, orig_price, stock } = product
    // Of several source products with one name the first counts. Without this check the second
    // would be added as another new product, because the map of held ones isn't updated in the
    // loop.
    if (copied.has(name)) continue
    copied.add(name)
    const same = held.get(name)
    if (!same) {
      // Category ids belong to one shop, so the category is carried over by its name and looked up
      // anew in the target.
      const category = source.categories.find(({ id }) => id === product.cat_id)?.name
      const cat_id = scope.includes('cats') ? await categories.idOf(category) : categories.known(category)
      // The id is cleared so that the copy doesn't carry the source product's id; the recipe is
      // then attached to the id that comes back.
      const { id } = await putProduct(change, to.id, { ...product, id: undefined, cat_id })
      await copyRecipe(change, product.id, id)
      done.products_new++
    } else {
      const isRepriced = same.price !== price || same.orig_price !== orig_price || same.stock !== stock
      if (isRepriced) await putProduct(change, to.id, { ...same, price, orig_price, stock })
      // The recipe has to be the first operand: the other way round, a product with a new price
      // would skip copyRecipe. One with both a new price and a new recipe counts once.
      if ((await copyRecipe(change, product.id, same.id)) || isRepriced) done.products_upd++
    }
  }
  return { ...done, cats: categories.added() }
}

/** Adds the coupons whose names the other shop lacks, and answers how many. */
async function copyCoupons(change: InCompany, from: Shop, to: Shop) {
  // Names are collected before anything is added, so two missing coupons that share a name are
  // both copied.
  const names = new Set((await couponsOf(change, to.id)).map(({ name }) => name))
  const missing = (await couponsOf(change, from.id)).filter(({ name }) => !names.has(name))
  for (const coupon of missing.toReversed()) await addCoupon(change, to.id, coupon)
  return missing.length
}

/** Answers whether the other shop's product had another recipe. Where the source has none, the other keeps its own. */
async function copyRecipe(change: InCompany, from: number, to: number) {
  const lines = async (product: number) =>
    (await recipeOf(change, product)).map(({ item_id, qty }) => [item_id, qty] as const)
  const [recipe, held] = [await lines(from), await lines(to)]
  // As text, the pairs [3, 2] and [5, 1] read "3,2,5,1", which compares the lines by value. Order
  // counts: the same lines in another order are taken for a different recipe and written again.
  if (!recipe.length || String(recipe) === String(held)) return false
  await putRecipe(
    change,
    to,
    recipe.map(([item_id, qty]) => ({ item_id, qty })),
  )
  return true
}
