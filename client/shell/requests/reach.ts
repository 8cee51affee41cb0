import { nothing } from 'lit-html'
import { MOST_IN_WINDOW } from '../../../api/lists'
import { button, note } from '../../kit/page'
import { fmt } from '../../kit/records'
import { redraw } from '../routing/routing'

/** How much of a long list a screen asks for: its newest rows, until the user wants ten times as many. */
export function reach(newest = 200) {
  const self = {
    newest,
    /** The button for that, while older rows exist. Where one reply can't hold them, the user is told so. */
    more(text: string, hasOlder: boolean, again: () => unknown = redraw) {
      if (!hasOlder) return nothing
      return self.newest < MOST_IN_WINDOW
        ? button(text, () => ((self.newest = Math.min(10 * self.newest, MOST_IN_WINDOW)), again()))
        : note(`这里只列出最近 ${fmt(MOST_IN_WINDOW)} 条，更早的没有列出`)
    },
  }
  return self
}
