import { nav } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'

export const BACK_TO_MESSAGES = ['返回消息', () => nav('msg')] as const

/** Begins a screen that belongs to the message tab. */
export function underMessages(key: string) {
  state.v = key
  state.tab = 'msg'
}
