/** What announcements and posts have in common: their pins and their times. */
import { button } from '../kit/buttons'
import { state } from '../shell/state'

/** Whether the user is offered pinning, and the read statistics of announcements. */
export const canTopPost = () => state.role !== 'staff'

/** Pins an announcement or a post, or takes its pin off. */
export const pinButton = (isPinned: boolean, act: () => unknown) =>
  button(isPinned ? '取消置顶' : '📌 置顶', act, 'small')
