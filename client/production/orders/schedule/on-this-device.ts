/** What the schedule and its stores have in common on the screen. */
import { button, locked, page, toast } from '../../../kit/page'
import { askText, type Layer } from '../../../kit/dialogs'
import { onlyHere } from '../../../shell/storage/only-here'
import { typedNumber } from '../../../../api/money'
import { drawScreen } from '../../../shell/routing/routing'
import { askUnlock } from '../../../shell/storage/unlock'
import { isLocked } from './records'

/** Draws a page. While the vault is locked its lists only look empty, so the way to open it stands in their place. */
export function drawUnlocked(view: () => Parameters<typeof page>) {
  const unlock = () => askUnlock('输入密码解锁数据保险箱')
  drawScreen(() => {
    const [head, ...parts] = view()
    return isLocked()
      ? page(head, locked('这些数据在数据保险箱中', button('解锁', unlock, 'small main')))
      : page({ ...head, tools: onlyHere() }, ...parts)
  })
}

/** Says that it is done only when the device has stored it. Otherwise the storage has told why not. */
export function toastIfKept(isKept: boolean, text: string) {
  if (isKept) toast(text)
}

/** The same for what a form has entered. */
export function finish(box: Layer, isKept: boolean, text: string) {
  box.close()
  toastIfKept(isKept, text)
}

export const TOO_MANY = '数量无效或超出库存'

/** Asks how many of `held` to take; nothing when the user cancels or asks for what can't be. */
export async function askQuantity(question: string, held: { qty: number }, preset = '') {
  const answer = await askText(question, preset)
  if (!answer?.trim()) return undefined
  const qty = typedNumber(answer)
  if (Number.isInteger(qty) && qty > 0 && qty <= held.qty) return qty
  toast(TOO_MANY, false)
  return undefined
}
