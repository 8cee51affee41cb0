/** What the lists of documents share: loading them, and the pieces of their cards. */
import { type ApprovalItem, type ItemPage, valueText } from '../../../../api/approval/documents/overviews'
import { DOCUMENT_STATES, type Status } from '../../../../api/approval/documents/record'
import type { Reply } from '../../../../api/contract'
import type { Colour } from '../../../kit/colours'
import { today } from '../../../kit/dates'
import { tag } from '../../../kit/records'
import type { Reach } from '../../../shell/requests/reach'
import { apiGet } from '../../../shell/requests/rest'

export type Filter = Partial<Record<'scope' | 'type' | 'st' | 'search' | 'text' | 'sort', string>>

export const loadItems = (filter: Filter, { newest }: { newest: number }): Promise<Reply<ItemPage>> =>
  apiGet(`/approval/docs?${new URLSearchParams({ ...filter, most: String(newest) })}`)

export const moreButton = ({ list, count, more }: ItemPage, shown: Reach, reload?: () => unknown) =>
  shown.more(`加载更多（已显示 ${list.length} / ${count}）`, more, reload)

/** A document that waits for somebody is amber, whatever its list calls that. */
export const statusColour = (st: string): Colour =>
  /^待|中$/.test(st)
    ? 'amber'
    : ((DOCUMENT_STATES as Partial<typeof DOCUMENT_STATES>)[st as Status]?.colour ?? 'gray')
export const statusTag = (st: string) => tag(st, statusColour(st))
export const noInvoiceTag = ({ noInv }: ApprovalItem) => noInv && tag('无票待特批', 'red')

/** "3月5日 周四" of a time text. */
export const dayOf = (at: string) => today(new Date(at.replace(' ', 'T')))

export const valuesText = (values: [string, string][]) =>
  values.map(([label, text]) => `${label}：${valueText(label, text)}`).join(' ｜ ')
