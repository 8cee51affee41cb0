/** Entering and editing materials. */
import {
  type Material,
  MaterialFields,
  type MaterialsApi,
  NewMaterial,
  UnitWeight,
} from '../../../api/warehouse/materials'
import { Editing, Filled } from '../../../api/schemas'
import { RAW_STORE } from '../../../api/warehouse/rules'
import type { StockRow } from '../../../api/warehouse/stock'
import { declared, trimmed } from '../../base/edits'
import { type Endpoints, refuse, audit } from '../../base/endpoints'
import { heard } from '../../base/hears'
import { type InCompany, isDemoCompany } from '../../base/lists'
import { padded } from '../../base/numbers'
import { checkedName } from '../../org/people'
import { vendorName, VENDORS } from './vendors'
import { MATERIALS } from './materials'
import { storePriced } from '../costs/prices'
import { bookStock } from '../stock/stock'
import { codesNamed, rowsOf, stockRowOf, storeRow } from '../stock/rows'
import { keepWeight } from '../stock/weights'

declare module '../../base/hears' {
  interface Hears {
    /** The code of the only product that is called so. */
    productNamed(reading: InCompany, name: string): Promise<string | undefined>
    /**
     * How much of each material one of these products takes, by its bill, if it has one. Answers nothing where no product goes by that code
     * or name. The stock may not know it yet.
     */
    madeOf(
      reading: InCompany,
      goods: Pick<StockRow, 'sku' | 'name'>,
    ): Promise<ReadonlyMap<string, number> | undefined>
  }
}

const right = { module: 'wms', edit: true } as const

export const materials: Endpoints<MaterialsApi> = {
  'POST /mat/save': {
    right,
    body: NewMaterial,
    async run(change, sent) {
      const { kg, ...body } = declared(NewMaterial, sent)
      const { unit, min, cat } = body
      const vendor = await vendorName(change, body.vid)
      const name = body.name.trim() ? checkedName(body.name, '物料名称') : refuse('请输入物料名称')
      if ((await MATERIALS.all(change, { of: name })).length) refuse(`该物料已存在：${name}`)
      const sku = (await codeUsed(change, name)) ?? (await newCode(change))
      const before = await stockRowOf(change, sku)
      if (before && before.unit !== unit) await refuseIfMoved(change, before)
      const { loc } = await MATERIALS.put(change, { ...trimmed(body), sku, name, vendor })
      if (kg) await keepWeight(change, weighing({ sku, name, unit }, kg))
      // Only the demonstration makes up stock for a new material.
      const qty = isDemoCompany(change) ? 2 * min : 0
      const line = { sku, wh: RAW_STORE, qty, unit, loc, fresh: { name, unit, cat, min } }
      if (before) await followMaster(change, sku, before, { name, min, unit })
      else await bookStock(change, [line], { as: 'opening', rel: '' })
      await audit(change, '新增原料档案', `${sku} ${name}`)
      return { sku }
    },
  },

  'POST /mat/edit': {
    right,
    body: Editing({ sku: Filled('物料编码'), kg: UnitWeight }, MaterialFields),
    async run(change, body) {
      const { sku, kg } = body
      const before = (await MATERIALS.get(change, sku)) ?? refuse('没有这种物料')
      const vendors = new Map((await VENDORS.all(change)).map(({ id, name }) => [id, name]))
      const edited = trimmed(
        await MATERIALS.edited(change, sku, MaterialFields, body, {
          vid: (id) => vendors.get(id),
        }),
      )
      if (!edited.name) refuse('请输入物料名称')
      if (edited.name !== before.name) checkedName(edited.name, '物料名称')
      if (edited.unit !== before.unit) await refuseIfMoved(change, before)
      if (edited.vid !== before.vid) edited.vendor = await vendorName(change, edited.vid)
      if (edited.price !== before.price) edited.pricedBy = undefined
      await storePriced(change, edited)
      if (kg !== undefined) await keepWeight(change, weighing(edited, kg))
      await followMaster(change, sku, before, edited)
      await audit(change, '编辑原料档案', sku)
      return { name: edited.name }
    },
  },
}

/** Goods that were made or counted before anybody described them have a code already, and so has a product with a bill of materials. */
async function codeUsed(change: InCompany, name: string) {
  const stocked = [...(await codesNamed(change, name)), ...(await codesNamed(change, `成品·${name}`))]
  const products = await Promise.all(heard('productNamed').map((codeOf) => codeOf(change, name)))
  const [code, another] = stocked.length ? stocked.map(({ sku }) => sku) : products
  return code && !another && !(await MATERIALS.get(change, code)) ? code : undefined
}

/** The next code that no product has, as those of the products are typed. */
async function newCode(change: InCompany) {
  for (;;) {
    const code = await MATERIALS.newKey(change, (count) => `P-${padded(count - 1, 2)}`)
    const products = await Promise.all(heard('madeOf').map((takes) => takes(change, { sku: code, name: '' })))
    if (!products.some(Boolean) && !(await stockRowOf(change, code))) return code
  }
}

/** By its weight, paper in sheets can be bought by the ton. */
const weighing = ({ sku, name, unit }: Pick<Material, 'sku' | 'name' | 'unit'>, kg: number) => {
  return { sku, name, kg, desc: `${kg} kg/${unit}` }
}

/** What has moved was counted in that unit. */
async function refuseIfMoved(
  { sql, session: { company } }: InCompany,
  { sku, name, unit }: Pick<Material, 'sku' | 'name' | 'unit'>,
) {
  const [moved] = await sql`select 1 as one from stock where company = ${company} and sku = ${sku} and qty > 0
    union all select 1 from stock_docs where company = ${company} and sku = ${sku} and qty > 0 limit 1`
  if (moved) refuse(`「${name}」已按「${unit}」出入库，不能再改计量单位`)
}

/** Gives a code's rows the master's new name, unit and safety line. */
export async function followMaster(change: InCompany, sku: string, before: Described, now: Described) {
  if (now.name === before.name && now.min === before.min && now.unit === before.unit) return
  const { name, min, unit } = now
  for (const row of await rowsOf(change, sku)) await storeRow(change, { ...row, name, min, unit })
}

type Described = Pick<StockRow, 'name' | 'min' | 'unit'>
