/** The material master. */
import { DEMO_COMPANY } from '../../api/demo'
import { MaterialEdit, type MaterialsApi, NewMaterial } from '../../api/warehouse/materials'
import { RAW_STORE } from '../../api/warehouse/rules'
import { type Endpoints, refuse } from '../base/endpoints'
import { type InCompany, list } from '../base/lists'
import { padded } from '../base/numbers'
import { audit } from '../messaging/notices'
import { VENDORS } from '../purchasing/vendors'
import { demoMaterials } from './demo'
import { bookStock, followMaster } from './stock'

/** `{ of: name }` finds a material by its name. */
export const MATERIALS = list('materials', {
  key: 'sku',
  held: true,
  of: ({ name }) => name,
  read: 'member',
  hidden: ({ seesPrices }) => (seesPrices ? [] : ['price']),
  demo: demoMaterials,
})

const right = { module: 'wms', edit: true } as const

export const materials: Endpoints<MaterialsApi> = {
  'POST /mat/save': {
    right,
    body: NewMaterial,
    async run(change) {
      const { body } = change
      const { cat, unit, vid, price, min, shelf } = body
      const vendor = await vendorName(change, vid)
      const name = body.name.trim() || refuse('请输入物料名称')
      if ((await MATERIALS.all(change, { of: name })).length) refuse(`该物料已存在：${name}`)
      const sku = await MATERIALS.newKey(change, (count) => `P-${padded(count - 1, 2)}`)
      const loc = body.loc.trim() || 'A-01'
      const texts = {
        spec: body.spec.trim() || '—',
        std: body.std.trim() || '—',
        use: body.use.trim() || '—',
      }
      await MATERIALS.put(change, { sku, name, cat, unit, vid, vendor, price, min, shelf, loc, ...texts })
      // Only the demonstration makes up stock for a new material.
      const qty = change.session.company === DEMO_COMPANY ? 2 * min : 0
      await bookStock(change, [{ sku, wh: RAW_STORE, qty, unit, loc, fresh: { name, unit, cat, min } }])
      await audit(change, '新增原料档案', `${sku} ${name}`)
      return { sku }
    },
  },

  'POST /mat/edit': {
    right,
    body: MaterialEdit,
    async run(change) {
      const { body, session } = change
      const before = await MATERIALS.unchanged(change, body.sku, body.rev)
      const edited = await MATERIALS.put(change, {
        ...before,
        name: body.name.trim() || before.name,
        spec: body.spec.trim() || before.spec,
        use: body.use.trim() || before.use,
        loc: body.loc.trim() || before.loc,
        vid: body.vid,
        vendor: body.vid === before.vid ? before.vendor : await vendorName(change, body.vid),
        price: (session.seesPrices && body.price) || before.price,
        min: body.min || before.min,
        shelf: body.shelf || before.shelf,
        demo: before.demo && ['cat'],
      })
      await followMaster(change, body.sku, before, edited)
      await audit(change, '编辑原料档案', body.sku)
      return { name: edited.name }
    },
  },
}

async function vendorName(change: InCompany, vid = '') {
  return vid ? ((await VENDORS.get(change, vid)) ?? refuse('供应商不存在')).name : ''
}

export async function materialsByCode(reading: InCompany) {
  return new Map((await MATERIALS.all(reading)).map((material) => [material.sku, material]))
}
