/** The supplier master. */
import { DEMO_SUPPLIERS } from '../../api/demo'
import { BUYING } from '../../api/purchasing/duties'
import type { Vendor, VendorDetails } from '../../api/warehouse/vendors'
import { Editing, Filled } from '../../api/schemas'
import { NewVendor, VendorFields, type VendorsApi } from '../../api/purchasing/vendor-forms'
import { type Endpoints, refuse } from '../base/endpoints'
import { type InCompany, list } from '../base/lists'
import { padded } from '../base/numbers'
import { audit } from '../base/audit'
import { checkedName } from '../org/people'

const DETAILS: (keyof VendorDetails)[] = [
  'contact',
  'phone',
  'addr',
  'credit',
  'term',
  'st',
  'amt',
  'paid',
  'star',
  'orders',
  'note',
]

export const VENDORS = list('vendors', {
  key: 'id',
  read: { module: 'wms' },
  hidden: ({ seesPrices }) => (seesPrices ? [] : DETAILS),
  demo: demoVendors,
})

/** The present name of the supplier that somebody chose; none where they chose none. */
export async function vendorName(reading: InCompany, vid = '') {
  return vid ? ((await VENDORS.get(reading, vid)) ?? refuse('供应商不存在')).name : ''
}

export const vendors: Endpoints<VendorsApi> = {
  'POST /pur/vendor/save': {
    right: BUYING,
    body: NewVendor,
    async run(change) {
      const { name, cat, contact, phone, addr, term, mats } = change.body
      const vendor = await VENDORS.put(change, {
        id: await VENDORS.newKey(change, (count) => `S-${padded(count)}`),
        name: checkedName(name, '供应商名称'),
        cat: cat.trim() || '其他',
        contact: contact.trim() || '—',
        phone: phone.trim(),
        addr: addr.trim(),
        credit: 'B',
        term: term.trim() || '月结 30 天',
        st: '合作中',
        amt: 0,
        paid: 0,
        star: 3,
        orders: 0,
        note: '',
        mats,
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

function demoVendors(): Vendor[] {
  const all = [
    [
      '纸张',
      '王海峰',
      'A',
      '月结 30 天',
      186_000,
      120_000,
      4,
      12,
      '主力纸张供应商',
      ['P-001'],
      ['P-002', 'P-004'],
    ],
    ['纸张', '刘春梅', 'A', '月结 45 天', 96_000, 64_000, 4, 8, '特种纸交期稳定', ['P-002', 'P-003'], []],
    ['油墨', '何志强', 'B', '月结 30 天', 42_000, 42_000, 3, 6, '可按色样调墨', ['P-009'], []],
    ['包装', '马丽娟', 'B', '货到付款', 28_000, 18_000, 3, 5, '旺季需提前一周下单', ['P-015'], ['P-020']],
    ['耗材', '钱永亮', 'C', '现款', 15_000, 15_000, 2, 3, '近期质量波动，暂停下单', ['P-012'], []],
  ] as const
  return all.map(([cat, contact, credit, term, amt, paid, star, orders, note, mats, wsku], at) => ({
    id: `S-${padded(at + 1)}`,
    name: DEMO_SUPPLIERS[at]!,
    cat,
    contact,
    phone: `13${9 - at}****${2081 + at * 613}`,
    addr: `青岛市城阳区工业园 ${at * 7 + 12} 号`,
    credit,
    term,
    st: credit === 'C' ? '暂停' : '合作中',
    amt,
    paid,
    star,
    orders,
    note,
    mats: [...mats],
    wsku: [...wsku],
  }))
}
