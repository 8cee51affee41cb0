import type { Reply } from '../../api/contract'
import { failed, loading } from '../kit/page'
import { toast } from '../kit/toast'
import { bringBack } from './content'
import { loadLists } from './mirrors'
import { goesOn, opened } from './openings'
import { rightsFollowed, settled } from './rest'
import { c, framed, here, isDrawn, redraw, showWaiting } from './routing'

type DataOf<Request> = Request extends Promise<Reply<infer Data>> ? Data : never

/**
 * A screen begins with this, and so is never drawn before what it draws from is there, however it was reached:
 *
 *     const [moved] = await ready([WSTOCK, WAREHOUSES], apiGet('/wms/moved'))
 *
 * It brings the mirrors up to date and answers the data of the requests. After a refusal it shows the reason with
 * "重试" and doesn't go on; nor does it when the user has left meanwhile. A button may begin with it too: the screen
 * stands again under the sheet that follows.
 */
export async function ready<const Requests extends readonly Promise<Reply>[]>(
  lists: readonly (readonly object[])[],
  ...requests: Requests
): Promise<{ [At in keyof Requests]: DataOf<Requests[At]> }> {
  const mine = opened()
  const forSheet = isDrawn()
  const waiting = setTimeout(() => mine === opened() && showWaiting(framed(loading())), 200)
  const [loaded, ...replies] = await Promise.all([loadLists(...lists), ...requests.map(settled)])
  // Rows that came with or without their prices must meet a page that knows of the new right.
  await rightsFollowed()
  clearTimeout(waiting)
  const refusal = [loaded, ...replies].find((reply) => !reply.ok)
  if (!(await goesOn(mine))) return new Promise(() => {})
  if (refusal) {
    c(framed(failed(refusal.msg || '加载失败', redraw)))
    return new Promise(() => {})
  }
  if (forSheet) bringBack()
  if (loaded.data?.stale) toast('网络错误，显示的是此前的数据', false)
  return replies.map((reply) => reply.data) as never
}

/** What a sheet or a form opens with. When it can't be had, the user is told and nothing comes back. */
export async function loaded<Data>(request: Promise<Reply<Data>>) {
  const reply = await here(request)
  if (!reply.ok || !reply.data) toast(reply.msg || (reply.ok ? '单据不存在' : '加载失败'), false)
  return reply.data ?? undefined
}
