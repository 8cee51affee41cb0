/** How the warehouse's screens show goods, their amounts and prices, and the papers by which they moved. */
import { html, nothing } from 'lit-html'
import type { Edit } from '../../../api/edits'
import { numberIn } from '../../../api/measures'
import { DOCUMENT_KINDS, type KindMeaning } from '../../../api/warehouse/states'
import type { DocumentPage, DocumentQuery, StockDocument } from '../../../api/warehouse/stock'
import { button, soughtText, type View } from '../../kit/page'
import { askText, say } from '../../kit/dialogs'
import { fmt, tag } from '../../kit/records'
import { begunBy } from '../../shell/session/user'
import { loaded, saved } from '../../shell/requests/service'
import { apiGet } from '../../shell/requests/rest'
import { to } from '../../shell/routing/routing'
import { asDrawn } from '../../shell/words/demo-words'
import '../warehouse.css'

/** A name with its code below, for a table's cell. */
export function named(name: View, code: View) {
  return html`<span class="wraps">${name}</span><small class="under">${code}</small>`
}

export function amount({ qty, unit }: { qty: number; unit: string }) {
  return `${fmt(qty)} ${unit}`
}

/** Whether a search finds a row by one of the texts that the page shows of it. */
export const isFound = (query: string, ...texts: string[]) =>
  soughtText(asDrawn(texts.join('\n'))).includes(soughtText(query))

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

/** A button that adds older documents to those that are shown, while there are any. */
export function olderDocuments(shown: DocumentPage, query: DocumentQuery, draw: () => unknown) {
  if (shown.list.length >= shown.total) return nothing
  return button('查看更早的记录', async () => {
    const data = await loaded(loadDocuments({ ...query, before: shown.list.at(-1)!.id }))
    if (!data) return
    shown.list.push(...data.list)
    return draw()
  })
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
