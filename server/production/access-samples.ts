import type { AccessSamples } from '../testing/access'
import { OTHER_COMPANY } from '../testing/app'
import { demoAssemblyRoutings } from './materials/assembly/demo'
import { ASSEMBLY_ROUTINGS } from './materials/records'
import { demoWorkOrders } from './orders/demo'
import { WORKORDERS } from './orders/records'
import { PRODUCT_BILLS } from '../sales/orders/product-bills'

const session = { company: OTHER_COMPANY }
const nobody = { id: '', name: '' }

export const samples: AccessSamples = {
  edits: {
    'POST /workshop/save': async (call) => {
      const { data } = await call('POST /workshop/save', { name: '一车间', mgr: nobody, area: 0, note: '' })
      return { ...data, fields: ['name', 'note'] }
    },
    'POST /line/save': async (call) => {
      const line = { name: '甲线', wsId: '', type: '', leader: nobody, members: [] }
      return { ...(await call('POST /line/save', line)).data, fields: ['name', 'type'] }
    },
    'POST /line/edit': async (call) => {
      const line = { name: '乙线', type: '', team: '', leader: nobody, machines: [], cap: 1 }
      return { id: (await call('POST /line/new', line)).data.id }
    },
    'POST /fac/save': async (call) => {
      const { data } = await call('POST /fac/save', { level: 'factory', name: '一厂' })
      return { ...data, fields: ['name', 'remark'] }
    },
    'POST /asm/routing/save': async (_, database) => {
      const routing = demoAssemblyRoutings()[0]!
      const good = { product_code: routing.prod, product_name: routing.name }
      const bill = { id: 1, ...good, sku: 'P-1', mat_name: '料', qty: 1, loss_pct: 0 }
      await database.change(async ({ sql }) => {
        await PRODUCT_BILLS.put({ sql, session }, bill)
        await ASSEMBLY_ROUTINGS.put({ sql, session }, routing)
      })
      return { code: routing.code, fields: ['speed', 'base'] }
    },
    'POST /prod/op/hours': async (_, database) => {
      const order = demoWorkOrders()[0]!
      await database.change(({ sql }) => WORKORDERS.put({ sql, session }, order))
      return { no: order.no, id: order.ops[0]!.id }
    },
  },
}
