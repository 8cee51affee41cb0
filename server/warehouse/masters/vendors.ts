/** The supplier master: who delivers a material or has delivered goods. */
import { DEMO_SUPPLIERS } from '../../../api/demo'
import type { Vendor, VendorDetails } from '../../../api/warehouse/vendors'
import { refuse } from '../../base/endpoints'
import { type InCompany, list } from '../../base/lists'
import { padded } from '../../base/numbers'

/**
 * Stores the suppliers, turns a chosen supplier's id into its present name, and makes up the rows
 * for the demonstration.
 */
export const VENDORS = list('vendors', {
  read: { module: 'wms' },
  // Contact, terms and amounts aren't among the `othersSee` fields, so a new field that tells
  // about money must stay out of that list too.
  seesAll: ({ seesPrices }) => seesPrices,
  othersSee: 'id name cat mats wsku',
  demo: demoVendors,
})

/** The present name of the supplier that somebody chose; none where they chose none. */
export async function vendorName(reading: InCompany, vid = '') {
  // An empty id is a valid choice and gives an empty name, while an id without a supplier is
  // refused.
  return vid ? ((await VENDORS.get(reading, vid)) ?? refuse('供应商不存在')).name : ''
}

function demoVendors(): (Vendor & VendorDetails)[] {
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
  // The position ties a row to its id and name: the first becomes `S-001` and takes
  // `DEMO_SUPPLIERS[0]`, so both lists must keep the same order. `mats` and `wsku` are copied
  // because `as const` makes them readonly.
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
