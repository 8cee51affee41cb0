import { MOST_IN_WINDOW } from '../../../api/lists'
import { button, note } from '../../kit/page'
import { fmt } from '../../kit/records'
import { chosenHere, redraw } from '../routing/routing'
import { loaded } from './service'
import type { Reply } from '../../../api/contract'

/** How much of a long list a screen asks for: its newest rows, until the user wants ten times as many. */
export function reach(newest = 200) {
  const self = {
    newest,
    /** The button for that, while older rows exist. Where one reply can't hold them, the user is told so. */
    more(text: string, hasOlder: boolean, again: () => unknown = redraw) {
      if (!hasOlder) return false
      return self.newest < MOST_IN_WINDOW
        ? button(text, () => ((self.newest = Math.min(10 * self.newest, MOST_IN_WINDOW)), again()))
        : note(`这里只列出最近 ${fmt(MOST_IN_WINDOW)} 条，更早的没有列出`)
    },
  }
  return self
}
export type Reach = ReturnType<typeof reach>

/** The same for a screen that its user comes back to: it is as long as they left it. */
export const reachHere = (newest?: number) => chosenHere({ shown: reach(newest) }).shown

interface Page {
  list: { id: number }[]
  /** Whether there are older ones, or how many there are in all. */
  more?: boolean
  total?: number
}

/** A button that adds older records to those that are shown, while there are any. */
export function older<Shown extends Page>(shown: Shown, load: (before: number) => Promise<Reply<Shown>>) {
  if (!(shown.more ?? shown.list.length < shown.total!)) return false
  return button('查看更早的记录', async () => {
    const data = await loaded(load(shown.list.at(-1)!.id))
    if (!data) return
    shown.list.push(...data.list)
    shown.more = data.more
  })
}
