/** A phone number that a colleague has entered for the user: it signs them in only once they say that it is theirs. */
import { actions, button, card, note, stack, type View } from '../../kit/page'
import { myUser } from '../session/user'
import { apiPost } from '../requests/rest'
import { saved } from '../requests/service'

export function phoneToConfirm(next: () => unknown): View {
  const { newPhone } = myUser()
  if (!newPhone) return false
  const answer = (mine: boolean) =>
    saved(apiPost('/auth/newphone', { phone: newPhone, mine }), {
      done: mine ? `以后用 ${newPhone} 登录` : '已保留原来的手机号',
      next,
    })
  return card(
    '📱 新手机号待确认',
    stack(
      note(`同事把你的手机号登记为 ${newPhone}。确认后用它登录，原号码不再能登录。`),
      actions(
        button('是我的号码', () => answer(true), 'main'),
        button('不是我的', () => answer(false)),
      ),
    ),
    '',
    newPhone,
  )
}
