import { nothing } from 'lit-html'
import { MOST_IN_WINDOW } from '../../api/lists'
import { button } from '../kit/buttons'
import { redrawInPlace } from './routing'

/** How much of a long list a screen asks for: its newest rows, until the user wants ten times as many. */
export function reach(newest = 200) {
  const self = {
    newest,
    /** The button for that, while older rows exist and one reply can hold them. */
    more(text: string, hasOlder: boolean) {
      return hasOlder && self.newest < MOST_IN_WINDOW
        ? button(text, () => ((self.newest *= 10), redrawInPlace()))
        : nothing
    },
  }
  return self
}
