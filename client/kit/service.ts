import type { Reply } from '../../api/contract'
import { settled } from '../shell/rest'
import { c, newest } from '../shell/routing'
import { state } from '../shell/state'
import { failed, loading, type View } from './page'

interface Screen<Data> {
  /** What stands there from the start: the page with its head, search box or tabs, around the content. */
  frame: (content: View) => View
  load: () => Promise<Reply<Data>>
  /** What the reply becomes. `redraw` shows it again from memory, `reload` asks the back end again. */
  content: (data: Data, screen: { redraw(): void; reload(): Promise<void> }) => View
}

/**
 * A screen whose content comes from the back end: "加载中…" until the reply is there, its refusal with "重试".
 * What stands there stays while it loads again, and a reply that comes after the user has left is dropped.
 */
export async function service<Data>({ frame, load, content }: Screen<Data>): Promise<void> {
  const reload = async () => {
    const reply = await newest(`service ${state.v}`, load())
    const redraw = () => c(frame(reply.ok ? content(reply.data, { redraw, reload }) : refused(reply.msg)))
    redraw()
  }
  const refused = (msg?: string) =>
    failed(msg || '加载失败', () => {
      c(frame(loading()))
      return reload()
    })
  c(frame(loading()))
  await reload()
}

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
