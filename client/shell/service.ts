import type { Reply } from '../../api/contract'
import { goesOn, onThisScreen, opened } from './openings'
import { rightsFollowed, settled } from './rest'
import { c, latest } from './routing'
import { state } from './state'
import { link } from '../kit/buttons'
import { callout, failed, lacksRight, loading, type View } from '../kit/page'
import { toast } from '../kit/toast'

interface Shown {
  /** Draws again from memory: another tab, a filter, what the device holds. */
  redraw(): void
  /** Asks the back end again; what stands there stays until the reply is there. */
  reload(): Promise<void>
}

interface Screen<Data> {
  /** What stands there from the start: the page with its head, search box or tabs, around the content. */
  frame: (content: View, screen: Shown) => View
  /** What stands there in place of "加载中…". */
  waiting?: string
  load: () => Promise<Reply<Data>>
  /** What the reply becomes. */
  content: (data: Data, screen: Shown) => View
}

/**
 * A screen whose content comes from the back end: "加载中…" until the reply is there, its refusal with "重试". Once data
 * are drawn, they stay where a `reload` gets none. A reply that comes after the user has left is dropped, and so is one
 * that a newer request has overtaken. Nor does a `reload` or `redraw` do anything by then, so an action may call them
 * whenever its own reply comes.
 */
export function service<Data>({ frame, waiting, load, content }: Screen<Data>): Promise<void> {
  const key = `service ${state.v}`
  const mine = opened()
  let view: () => View
  /** The newest data that came. They stay where a later request gets none. */
  let drawn: (() => View) | undefined
  const screen: Shown = {
    redraw: onThisScreen(() => c(frame(view(), screen))),
    async reload() {
      if (mine !== opened() && !(await goesOn(mine))) return
      const reply = await latest(key, load().finally(rightsFollowed))
      if (reply.ok) view = drawn = () => content(reply.data, screen)
      else {
        const why = reply.msg || '加载失败'
        // Who may no longer see it doesn't.
        const kept = lacksRight(why) ? undefined : drawn
        view = () => (kept ? [outdated(why, screen.reload), kept()] : failed(why, begin))
        if (kept && mine === opened()) toast(why, false)
      }
      screen.redraw()
    },
  }
  const begin = () => {
    view = () => loading(waiting)
    screen.redraw()
    return screen.reload()
  }
  return begin()
}

const outdated = (why: string, again: () => unknown) =>
  callout([`${why}，显示的是此前的数据 `, link('重试', again)], 'amber')

type DataOf<Request> = Request extends Promise<Reply<infer Data>> ? Data : never

/** Several requests at once as one: their data in the same order, or the first refusal. */
export async function together<const Requests extends readonly Promise<Reply>[]>(
  ...requests: Requests
): Promise<Reply<{ [At in keyof Requests]: DataOf<Requests[At]> }>> {
  const replies = await Promise.all(requests.map(settled))
  const refusal = replies.find((reply) => !reply.ok)
  if (refusal) return refusal as Reply<never>
  return { ok: true, data: replies.map((reply) => reply.data) as never }
}
