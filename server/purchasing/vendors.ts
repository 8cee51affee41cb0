/** What buyers and storekeepers change in the supplier master. */
import { BUYING } from '../../api/purchasing/duties'
import { Editing, Filled } from '../../api/schemas'
import { NewVendor, VendorFields, type VendorsApi } from '../../api/purchasing/vendors'
import { declared } from '../base/edits'
import { type Endpoints, refuse } from '../base/endpoints'
import { padded } from '../base/numbers'
import { audit } from '../base/audit'
import { checkedName } from '../org/people'
import { VENDORS } from '../warehouse/vendors'

export const vendors: Endpoints<VendorsApi> = {
  'POST /pur/vendor/save': {
    right: BUYING,
    body: NewVendor,
    async run(change) {
      const body = declared(NewVendor, change.body)
      const vendor = await VENDORS.put(change, {
        ...body,
        id: await VENDORS.newKey(change, (count) => `S-${padded(count)}`),
        name: checkedName(body.name, '供应商名称'),
        cat: body.cat.trim() || '其他',
        contact: body.contact.trim() || '—',
        phone: body.phone.trim(),
        addr: body.addr.trim(),
        credit: 'B',
        term: body.term.trim() || '月结 30 天',
        st: '合作中',
        amt: 0,
        paid: 0,
        star: 3,
        orders: 0,
        note: '',
      })
      await audit(change, '新增供应商', vendor.name)
      return vendor
    },
  },

  'POST /pur/vendor/edit': {
    right: BUYING,
    body: Editing({ id: Filled('供应商') }, VendorFields),
    async run(change) {
      const { id } = change.body
      const before = (await VENDORS.get(change, id)) ?? refuse('供应商不存在')
      const vendor = await VENDORS.edited(change, id, VendorFields, change.body)
      for (const text of ['name', 'cat', 'contact', 'phone', 'addr', 'term', 'note'] as const)
        vendor[text] = vendor[text]?.trim() || before[text]!
      await audit(change, '编辑供应商', checkedName(vendor.name, '供应商名称'))
      return VENDORS.put(change, vendor)
    },
  },
}
