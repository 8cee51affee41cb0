/** What announcements and posts have in common: their pins and their times. */
import { button } from '../kit/buttons'
import { may } from '../shell/may'

/** Whether the user is offered pinning, and the read statistics of announcements. */
export const canTopPost = () => may({ role: 'manager' })

/** Pins an announcement or a post, or takes its pin off. */
export const pinButton = (isPinned: boolean, act: () => unknown) =>
  button(isPinned ? '取消置顶' : '📌 置顶', act, 'small')
