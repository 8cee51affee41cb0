/** Opens the screen that a link names. */
import { empty, toast } from '../../kit/page'
import { GO, LINKED_SCREENS } from './linked'
import { drawPage, embed, isBlank, nav, show } from './routing'
import { VIEWS } from './views'

type Open = (name: 'vAccount') => Promise<void>

/** A link that is refused, or that only opens a sheet, has the workbench behind it; an `embedded` page says that it is empty. */
export async function openLink(go: string, fn: string, embedded: boolean) {
  await openTarget(go, fn, embedded ? embed : show)
  if (!isBlank()) return
  if (embedded) drawPage({ title: '没有可显示的页面' }, empty('请从工作台进入该应用'))
  else await nav('wk')
}

async function openTarget(go: string, fn: string, open: Open) {
  if (LINKED_SCREENS.has(fn)) return open(fn as 'vAccount')
  const target = Object.hasOwn(GO, go) ? GO[go]! : Object.hasOwn(VIEWS, go) ? go : undefined
  if (!target) return toast('该应用暂未开放独立设置页，可在工作台进入')
  return LINKED_SCREENS.has(target) ? open(target as 'vAccount') : nav(target)
}
