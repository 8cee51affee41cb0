/** What buyers and storekeepers change in the supplier master. */
import { BUYING } from '../../api/purchasing/duties'
import { Editing, Filled } from '../../api/schemas'
import { NewVendor, VendorFields, type VendorsApi } from '../../api/purchasing/vendors'
import { declared, trimmed } from '../base/edits'
import { type Endpoints, audit } from '../base/endpoints'
import { padded } from '../base/numbers'
import { checkedName } from '../org/people'
import { VENDORS } from '../warehouse/masters/vendors'

export const vendors: Endpoints<VendorsApi> = {
  'POST /pur/vendor/save': {
    right: BUYING,
    body: NewVendor,
    // The opening figures stand after `...body`, so they win over a field of the same name that
    // was sent: a new supplier starts with credit B, three stars and nothing bought or paid.
    async run(change, sent) {
      const body = trimmed(declared(NewVendor, sent))
      const vendor = await VENDORS.put(change, {
        ...body,
        id: await VENDORS.newKey(change, (count) => `S-${padded(count)}`),
        name: checkedName(body.name, '供应商名称'),
        credit: 'B',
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
    async run(change, body) {
      const vendor = trimmed(await VENDORS.edited(change, body.id, VendorFields, body))
      // The name is checked while the audit's arguments are put together, so if `checkedName`
      // throws, neither the audit entry nor the `put` below is reached. Moving the `put` up would
      // store a name before its check.
      await audit(change, '编辑供应商', checkedName(vendor.name, '供应商名称'))
      return VENDORS.put(change, vendor)
    },
  },
}
