/** What a buyer does with a purchase request that was agreed to. */
import { type ApprovalDocument, stateOf } from '../../api/approval/documents/record'
import { BUYERS, BUYING } from '../../api/purchasing/duties'
import { goodsText } from '../../api/purchasing/requested'
import { actions, button, callout, type View } from '../kit/page'
import { may } from '../shell/session/user'
import { rowOf } from '../shell/requests/mirrors'
import { apiPost } from '../shell/requests/rest'
import { here, to } from '../shell/routing/routing'
import { saved } from '../shell/requests/service'

/** What of the document is still to be ordered, and how. */
export async function orderingOf({ no, st, template }: ApprovalDocument): Promise<View> {
  if (template !== 'purchase' || !stateOf(st).passed || !BUYERS.every(may)) return false
  const { ok, data: request } = await here(rowOf('requestedPurchases', no))
  if (!ok || !request) return false
  const done = () => saved(apiPost('/pur/request/done', { no }), { done: '已从待办中移除' })
  return [
    callout(['待下单', ...request.goods.map(goodsText)].join('\n'), 'amber'),
    may(BUYING) && actions(button('不用再下单', done), button('📑 新建采购单', to('vPoNew'), 'main')),
  ]
}
