import { myUser } from './company'
import { state } from './state'

/** Whether the user may see prices, costs and amounts. The back end sends none to who may not; this tells the screens. */
export function canSeeCost() {
  return state.role === 'admin' || myUser().seePrice === true
}
