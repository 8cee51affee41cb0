/** What the lists of documents share: loading them, and the pieces of their cards. */
import { nothing } from 'lit-html'
import { type ApprovalItem, type ItemPage, valueText } from '../../../../api/approval/documents/overviews'
import type { Status } from '../../../../api/approval/documents/record'
import type { Reply } from '../../../../api/contract'
import type { Colour } from '../../../kit/colours'
import { today } from '../../../kit/dates'
import { tag } from '../../../kit/records'
import type { Reach } from '../../../shell/requests/reach'
import { apiGet } from '../../../shell/requests/rest'

export type Filter = Partial<Record<'scope' | 'type' | 'st' | 'search' | 'text' | 'sort', string>>

export const loadItems = (filter: Filter, { newest }: { newest: number }): Promise<Reply<ItemPage>> =>
  apiGet(`/approval/docs?${new URLSearchParams({ ...filter, most: String(newest) })}`)

/** The button under a list that goes on. */
export const moreButton = ({ list, count, more }: ItemPage, shown: Reach, reload?: () => unknown) =>
  shown.more(`加载更多（已显示 ${list.length} / ${count}）`, more, reload)

const COLOURS: Record<Status, Colour> & Record<string, Colour> = {
  待审批: 'amber',
  审批中: 'amber',
  处理中: 'amber',
  待阅读: 'amber',
  已通过: 'green',
  已驳回: 'red',
  已撤回: 'gray',
}

export const statusColour = (st: string) => COLOURS[st] ?? 'gray'
export const statusTag = (st: string) => tag(st, statusColour(st))
export const noInvoiceTag = ({ noInv }: ApprovalItem) => (noInv ? tag('无票待特批', 'red') : nothing)

/** "3月5日 周四" of a time text. */
export const dayOf = (at: string) => today(new Date(at.replace(' ', 'T')))

export const valuesText = (values: [string, string][]) =>
  values.map(([label, text]) => `${label}：${valueText(label, text)}`).join(' ｜ ')
