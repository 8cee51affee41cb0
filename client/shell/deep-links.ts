/** Opens the screen that a link names. */
import { toast } from '../kit/toast'
import { nav } from './routing'
import { GO, LINKED_SCREENS, VIEWS } from './views'

/**
 * A linked `fn` wins; otherwise `go` is looked up in GO, then in VIEWS. `Object.hasOwn` keeps
 * inherited names such as `constructor` from matching.
 */
export async function openTarget(go: string, fn: string, open: (name: 'vAccount') => Promise<void>) {
  if (LINKED_SCREENS.has(fn)) return open(fn as 'vAccount')
  const target = Object.hasOwn(GO, go) ? GO[go]! : Object.hasOwn(VIEWS, go) ? go : undefined
  if (!target) return toast('该应用暂未开放独立设置页，可在工作台进入')
  return LINKED_SCREENS.has(target) ? open(target as 'vAccount') : nav(target)
}
