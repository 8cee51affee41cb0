/** What the CRM's tabs and sheets share. */
import { html } from '../../../kit/page'
import { yuan } from '../../../../api/money'
import type { Reply } from '../../../../api/contract'
import type { CustomerList } from '../../../../api/sales/customers/crm'
import type { Colour } from '../../../kit/colours'
import { ask } from '../../../kit/dialogs'
import { tinted } from '../../../kit/records'
import { apiGet } from '../../../shell/requests/rest'
import { saved } from '../../../shell/requests/service'
import { reachHere } from '../../../shell/requests/reach'

const LEVEL_COLOURS: Record<string, Colour> = { A: 'green', B: 'blue', C: 'amber' }
export const levelColour = (level: string) => LEVEL_COLOURS[level || 'B'] ?? 'gray'

/** What a customer may still owe. A limit of 0 stands for none. */
export const freeCredit = (limit: number, free: number) =>
  limit ? html`可用 ${tinted(yuan(free), free > 0 ? 'green' : 'red')}` : '可用 不限'

/** What a new order is checked with besides, where there is a limit. */
export const orderedNotBilled = (limit: number, unbilled: number) =>
  !!(limit && unbilled) && html`<p class="note">在手订单未开单 ${yuan(unbilled)}，下单时一起核对</p>`

/** One screen's list of customers. It begins with the newest, and grows when the user asks for more. */
export function customerPages() {
  const shown = reachHere(300)
  return {
    load: (kw = '') => apiGet(`/crm/customer/list?kw=${encodeURIComponent(kw)}&most=${shown.newest}`),
    more: ({ list, count }: CustomerList) =>
      shown.more(`加载更多（已显示 ${list.length} / ${count}）`, list.length < count),
  }
}

export async function deleteAfter(question: string, send: () => Promise<Reply>) {
  if (await ask(question)) await saved(send(), { done: '已删除' })
}
