/** What announcements and posts have in common: their pins and their times. */
import { button } from '../kit/page'

/** Pins an announcement or a post, or takes its pin off. */
export const pinButton = (isPinned: boolean, act: () => unknown) =>
  button(isPinned ? '取消置顶' : '📌 置顶', act, 'small')
