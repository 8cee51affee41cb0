/** How a shop is stored and found. */
import { randomInt } from 'node:crypto'
import type { Shop, ShopFields } from '../../../api/commerce/shop/shops'
import { type Sql, newId } from '../../base/database'
import { refuse } from '../../base/endpoints'
import type { Acting, InCompany } from '../../base/lists'
import { madeIn } from '../../base/made-in'
import { putRow } from '../../base/rows'
import { checkedName } from '../../org/people'

export const shopsTables = madeIn(
  3,
  `create table shops (
    company bigint not null, id bigint not null, name text not null, slug text not null unique, status bigint not null,
    is_current bigint not null, settings text not null, domain text, domain_served bigint not null default 0,
    wx_sub_mchid text not null default '', primary key (company, id))`,
  // Several shops may name one domain; the first that has it served keeps it.
  `create unique index shops_by_domain on shops (domain) where domain_served = 1;
  create index shops_by_wished_domain on shops (domain)`,
  // Who has chosen none works on the company's first one, which is its `is_current`.
  `create table shop_choices (
    company bigint not null, account bigint not null, shop bigint not null, primary key (company, account))`,
)

export const view = { module: 'shop' } as const
export const edit = { module: 'shop', edit: true } as const

const MOST_SHOPS = 50

/** What can be copied from one shop to another. */
export type Settings = Omit<ShopFields, 'name' | 'slug' | 'status'>

const FIRST_SETTINGS: Settings = {
  logo: '',
  cover: '',
  intro: '',
  phone: '',
  hours: '',
  address: '',
  delivery_fee: 0,
  min_order: 0,
  delivery_range: '',
  theme: 'orange',
}

export function settingsOf(given: Partial<Settings>) {
  const pairs = Object.entries(FIRST_SETTINGS).map(([name, first]) => [
    name,
    given[name as keyof Settings] ?? first,
  ])
  return Object.fromEntries(pairs) as Settings
}

interface Stored extends Pick<Shop, 'id' | 'name' | 'slug' | 'status' | 'wx_sub_mchid'> {
  company: number
  settings: string
  domain: string | null
}

function shopOf({ id, name, slug, status, settings, domain, wx_sub_mchid }: Stored): Shop {
  return { id, name, slug, status, ...settingsOf(JSON.parse(settings)), domain: domain ?? '', wx_sub_mchid }
}

/** The shop that the caller works on: the one they have chosen, or else the company's first. */
export async function currentShop({ sql, session: { company, user } }: Acting) {
  const [shop] = await sql<Stored>`select shops.* from shops
    left join shop_choices as choice on choice.company = shops.company and choice.account = ${user} and choice.shop = shops.id
    where shops.company = ${company}
    order by case when choice.shop is null then 1 else 0 end, is_current desc, shops.id limit 1`
  return shop && shopOf(shop)
}

export const makeCurrent = ({ sql, session: { company, user } }: Acting, shop: number) =>
  putRow(sql, 'shop_choices', { company, account: user }, { shop })

/** The shop that a request names, or else the one that the caller works on. `status` is that of the refusal. */
export async function ownShop(reading: Acting, id = 0, status?: number) {
  if (id) return shopWith(reading, id, status)
  return (await currentShop(reading)) ?? refuse('请先在「店铺」里创建店铺', status)
}

export async function shopWith({ sql, session }: InCompany, id: number, status?: number) {
  const [shop] = await sql<Stored>`select * from shops where company = ${session.company} and id = ${id}`
  return shop ? shopOf(shop) : refuse('网店不存在，可能已被删除', status)
}

export type OpenShop = Shop & { company: number }

/** The shop that a stranger has asked for by its address. */
export async function shopAt(sql: Sql, slug: string): Promise<OpenShop> {
  const [shop] = await sql<Stored>`select * from shops where slug = ${slug.toLowerCase()}`
  if (!shop) return refuse('店铺不存在，请向商家核对网址', 404)
  return shop.status ? { ...shopOf(shop), company: shop.company } : refuse('店铺已停用', 404)
}

/** Changes the shop, or makes it when it has no id. */
export async function putShop(change: InCompany, shop: Partial<Shop> & { name: string }) {
  const { sql, session } = change
  const { company } = session
  const { id = newId(), status = 1 } = shop
  const [held] = await sql<{ n: number }>`select count(*) as n from shops where company = ${company}`
  if (!shop.id && held!.n >= MOST_SHOPS) refuse(`最多开 ${MOST_SHOPS} 个网店`)
  const [name, slug] = [checkedName(shop.name, '店名'), await freeSlug(sql, id, shop.slug)]
  const columns = { name, slug, status, settings: JSON.stringify(settingsOf(shop)) }
  await putRow(sql, 'shops', { company, id }, columns, { is_current: held!.n === 0 })
  return { id, slug }
}

async function freeSlug(sql: Sql, shop: number, typed = ''): Promise<string> {
  const wanted = typed.trim().toLowerCase()
  const slug = wanted || `s${randomInt(36 ** 5, 36 ** 6).toString(36)}`
  if (!/^[a-z\d][a-z\d-]*$/.test(slug)) refuse('网址标识只能用英文字母、数字和短横线')
  const [taken] = await sql`select 1 as one from shops where slug = ${slug} and id <> ${shop}`
  if (!taken) return slug
  return wanted ? refuse('这个网址标识已被占用，请换一个') : freeSlug(sql, shop)
}
