/** What the lists of documents share: loading them page by page, and the pieces of their cards. */
import { nothing } from 'lit-html'
import { type ApprovalItem, type ItemPage, valueText } from '../../../../api/approval/documents/overviews'
import type { Reply } from '../../../../api/contract'
import { button } from '../../../kit/buttons'
import type { Colour } from '../../../kit/colours'
import { today } from '../../../kit/dates'
import { tag } from '../../../kit/figures'
import { toast } from '../../../kit/toast'
import { apiGet } from '../../../shell/rest'
import { newest } from '../../../shell/routing'

export type Filter = Partial<Record<'scope' | 'type' | 'st' | 'search' | 'text' | 'sort' | 'skip', string>>

export const loadItems = (filter: Filter): Promise<Reply<ItemPage>> =>
  apiGet(`/approval/docs?${new URLSearchParams(filter)}`)

/** The button under a list that has more pages. It adds the next page to `shown`. */
export function moreButton(shown: ItemPage, filter: Filter, draw: () => void) {
  async function more() {
    const reply = await newest('approval items', loadItems({ ...filter, skip: String(shown.list.length) }))
    if (!reply.ok) return toast(reply.msg || '加载失败', false)
    // A document that was filed meanwhile has pushed the others down.
    const known = new Set(shown.list.map(({ no }) => no))
    Object.assign(shown, reply.data, {
      list: [...shown.list, ...reply.data.list.filter(({ no }) => !known.has(no))],
    })
    return draw()
  }
  return shown.more ? button(`加载更多（已显示 ${shown.list.length} / ${shown.count}）`, more) : nothing
}

const COLOURS: Record<string, Colour> = {
  待审批: 'amber',
  审批中: 'amber',
  处理中: 'amber',
  待阅读: 'amber',
  已通过: 'green',
  已驳回: 'red',
}

export const statusColour = (st: string) => COLOURS[st] ?? 'gray'
export const statusTag = (st: string) => tag(st, statusColour(st))
export const noInvoiceTag = ({ noInv }: ApprovalItem) => (noInv ? tag('无票待特批', 'red') : nothing)

/** "3月5日 周四" of a time text. */
export const dayOf = (at: string) => today(new Date(at.replace(' ', 'T')))

export const valuesText = (values: [string, string][]) =>
  values.map(([label, text]) => `${label}：${valueText(label, text)}`).join(' ｜ ')
