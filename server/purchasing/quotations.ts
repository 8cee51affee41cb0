/** What suppliers have quoted. */
import { yuan } from '../../api/money'
import { MOST_IN_WINDOW } from '../../api/lists'
import { BUYING } from '../../api/purchasing/duties'
import {
  NewQuotation,
  type PriceBookEntry,
  type QuotationsApi,
} from '../../api/purchasing/quotations/quotations'
import {
  currentQuotations,
  priceBookOf,
  quotationState,
  withTax,
} from '../../api/purchasing/quotations/rules'
import { shortName } from '../../api/warehouse/vendors'
import { dayText } from '../../api/times'
import { checkedDay } from '../base/days'
import { type Endpoints, refuse, audit } from '../base/endpoints'
import { limitOf } from '../base/input'
import { type InCompany, isDemoCompany, list } from '../base/lists'
import { notify } from '../messaging/notices'
import { ownerOf } from '../org/people'
import { MATERIALS } from '../warehouse/masters/materials'
import { VENDORS } from '../warehouse/masters/vendors'
import { demoPriceBook, demoQuotations } from './demo'

export const SUPPLIER_QUOTATIONS = list('supplierQuotations', {
  read: 'prices',
  // Lets a save read the quotations of one material by its code instead of the whole list.
  of: ({ sku }) => sku,
  held: true,
  demo: demoQuotations,
})

const PRICE_BOOK = list('priceBook', { read: 'prices', key: 'sku', demo: demoPriceBook })

/** The demonstration company has a fixed book. A real company's follows from its current quotations. */
export async function priceBook(reading: InCompany): Promise<PriceBookEntry[]> {
  return isDemoCompany(reading)
    ? PRICE_BOOK.all(reading)
    : priceBookOf(await SUPPLIER_QUOTATIONS.all(reading))
}

export const quotations: Endpoints<QuotationsApi> = {
  'GET /pur/quotation/list': {
    right: 'prices',
    async run(reading, { newest }) {
      const all = await SUPPLIER_QUOTATIONS.all(reading)
      // With 500 quotations and a limit of 200 this is 300: rows from index 300 on are shown
      // whatever their state, earlier ones only while they haven't expired. With fewer rows than
      // the limit it is negative and all are shown.
      const older = all.length - limitOf(newest, MOST_IN_WINDOW)
      const rows = all.filter((each, at) => at >= older || quotationState(each) !== '已过期')
      // `total` counts the hidden rows too, so a reader can tell that there are more than were
      // sent.
      return { rows: rows.toReversed(), total: all.length }
    },
  },

  'GET /pur/price-book': { right: 'prices', run: priceBook },

  'POST /pur/quotation/save': {
    right: BUYING,
    body: NewQuotation,
    again: true,
    async run(change, { vid, sku, price, taxRate, valid }) {
      if (!(price > 0)) refuse('请输入报价')
      const vendor = (await VENDORS.get(change, vid)) ?? refuse('供应商不存在')
      const { name: mat, unit } = (await MATERIALS.get(change, sku)) ?? refuse('没有这种物料')
      // Read before the new quotation is stored, so `others` holds only what was current until
      // now. A material without current quotations gives an empty list.
      const others = currentQuotations(await SUPPLIER_QUOTATIONS.all(change, { of: sku })).get(sku) ?? []
      // The names of supplier and material and the unit are written into the quotation beside
      // their ids, and `taxIn` is worked out once, here.
      const quotation = await SUPPLIER_QUOTATIONS.put(change, {
        id: await SUPPLIER_QUOTATIONS.newKey(change, (count) => `Q-${3305 + count}`),
        vid,
        vendor: vendor.name,
        sku,
        mat,
        unit,
        price,
        taxRate,
        taxIn: withTax(price, taxRate),
        valid: checkedDay(valid, '有效期') || dayText(30),
        quoteDate: dayText(),
      })
      const label = `${shortName(vendor.name)} ${mat} ${yuan(price)}`
      await audit(change, '录入报价', label)
      const { id } = await ownerOf(change)
      await notify(
        change,
        id,
        '📄 新报价单',
        `${label}（含税 ${yuan(quotation.taxIn)}）`,
        '报价',
        quotation.id,
      )
      // Compared before tax, and the new price takes part itself: 5 against 4.8 and 6 gives 4.8,
      // and a first quotation is its own lowest.
      return { quotation, lowest: Math.min(price, ...others.map((each) => each.price)) }
    },
  },
}
