/** How the warehouse's screens show goods, their amounts and prices, and the papers by which they moved. */
import type { Edit } from '../../../api/edits'
import { numberIn } from '../../../api/measures'
import { DOCUMENT_KINDS, type KindMeaning } from '../../../api/warehouse/states'
import type { DocumentQuery, StockDocument } from '../../../api/warehouse/stock'
import { html, button, type View } from '../../kit/page'
import { askText, say } from '../../kit/dialogs'
import { fmt, tag } from '../../kit/records'
import { begunBy } from '../../shell/session/user'
import { saved } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { to } from '../../shell/routing/routing'
import '../warehouse.css'

/** A name with its code below, for a table's cell. */
export function named(name: View, code: View) {
  return html`<span class="wraps">${name}</span><small class="under">${code}</small>`
}

export function amount({ qty, unit }: { qty: number; unit: string }) {
  return `${fmt(qty)} ${unit}`
}

/** The way to a store's first goods, or who brings them. */
export const firstReceipt = () => begunBy('wms.edit', button('去入库', to('vWNewDoc', '入库'), 'small main'))

/** Whether goods come or leave by a document of that kind, or none move. */
function signOf(kind: string) {
  const { in: comesIn, out: leaves } = (DOCUMENT_KINDS as Partial<Record<string, KindMeaning>>)[kind] ?? {}
  return comesIn ? '+' : leaves ? '-' : ''
}

const COLOURS = { '+': 'green', '-': 'red', '': 'pur' } as const
export const documentKindTag = (kind: string) => tag(kind, COLOURS[signOf(kind)])

/** A document's quantity with the sign of its direction. */
export function movedAmount(document: StockDocument) {
  return `${document.qty ? signOf(document.kind) : ''}${amount(document)}`
}

/** The newest documents of the log that fit the query. */
export function loadDocuments(query: DocumentQuery = {}) {
  return apiGet(`/wms/docs?${new URLSearchParams(query as Record<string, string>)}`)
}

/** Asks for the right price, and stores the edit of it by `save`. */
export async function correctPrice(
  price: number,
  save: (edit: Edit<{ price: number }>) => Parameters<typeof saved>[0],
) {
  const typed = await askText('单价录错了？请输入正确的单价（元）', String(price))
  if (typed === null) return
  const now = numberIn(typed, '元')
  if (!(now > 0)) return say('单价请填大于 0 的数字')
  await saved(save({ was: { price }, now: { price: now } }), { done: '单价已更正，库存、成本和应付随之更正' })
}
