/** What the archive, the contracts and the CRM all draw. */
import { nothing } from 'lit-html'
import { round, yuan } from '../../../api/money'
import type { PartyKind } from '../../../api/sales/customers/parties'
import type { LinkedDocument } from '../../../api/sales/customers/trade'
import { statusTag } from '../../approval/documents/centre/items'
import { card, note, type View } from '../../kit/page'
import { row, rows } from '../../kit/rows'
import { show } from '../../shell/routing'
import './customers.css'

export const KIND_WORD: Record<PartyKind, string> = { customer: '客户', supplier: '供应商' }

/** 1,286,000 is "128.6万". */
export const wan = (amount: number, digits = 1) => `${round(amount / 10_000, digits).toFixed(digits)}万`

/** A card of records with their count in its title. Without `none`, there is no card while there are no records. */
export function section<Record>(
  title: string,
  records: readonly Record[],
  draw: (record: Record) => View,
  none?: string,
  more?: View,
) {
  if (!records.length && !none) return nothing
  return card(`${title}（${records.length}）`, records.length ? rows(records, draw) : note(none), more)
}

export const priceText = ({ price, unit }: { price: number; unit: string }) =>
  yuan(price) + (unit && `/${unit}`)

export const dialAddress = (phone: string) => `tel:${phone.replace(/[^\d+]/g, '')}`

export function documentsSection(documents: LinkedDocument[]) {
  return section('关联采购单', documents, ({ no, type, st, by, date }) =>
    row({
      title: type,
      mark: statusTag(st),
      text: `${no} ｜ ${by} ｜ ${date}`,
      open: () => show('vDocTrace', no),
    }),
  )
}
