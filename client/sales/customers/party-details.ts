/** What the archive, the contracts and the CRM all draw. */
import { inWan, yuan } from '../../../api/money'
import type { PartyKind } from '../../../api/sales/customers/parties'
import type { LinkedDocument } from '../../../api/sales/customers/trade'
import { statusTag } from '../../approval/documents/centre/items'
import { fmt, countedRows, row } from '../../kit/records'
import { show } from '../../shell/routing/routing'
import './customers.css'

/**
 * The Record type makes the compiler ask for a word here as soon as PartyKind gets another kind.
 */
export const KIND_WORD: Record<PartyKind, string> = { customer: '客户', supplier: '供应商' }

/** 1,286,000 is "128.6万", and 38,000 stays "38,000". */
export const wan = (amount: number, digits = 1) =>
  Math.abs(amount) < 100_000 ? fmt(amount) : `${inWan(amount, digits)}万`

/**
 * An empty unit is falsy, so the price then stands alone, without a slash behind it.
 */
export const priceText = ({ price, unit }: { price: number; unit: string }) =>
  yuan(price) + (unit && `/${unit}`)

/**
 * Keeps digits and plus signs only, since spaces, brackets and dashes are just for reading: "+86
 * (21) 555" becomes "tel:+8621555".
 */
export const dialAddress = (phone: string) => `tel:${phone.replace(/[^\d+]/g, '')}`

export function documentsSection(documents: LinkedDocument[]) {
  return countedRows('关联采购单', documents, ({ no, type, st, by, date }) =>
    row({
      title: type,
      mark: statusTag(st),
      text: `${no} ｜ ${by} ｜ ${date}`,
      // The document is traced by its number, so `no` has to be passed on as it came.
      open: () => show('vDocTrace', no),
    }),
  )
}
