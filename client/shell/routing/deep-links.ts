/** Opens the screen that a link names. */
import { empty, toast } from '../../kit/page'
import { GO, LINKED_SCREENS } from './linked'
import { drawPage, embed, isBlank, type PlainScreen, show, showTab } from './routing'

/** A link that is refused, or that only opens a sheet, has the workbench behind it; an `embedded` page says that it is empty. */
export async function openLink(go: string, fn: string, embedded: boolean) {
  const screen = LINKED_SCREENS.has(fn) ? (fn as PlainScreen) : Object.hasOwn(GO, go) && GO[go]
  if (screen) await (embedded ? embed : show)(screen)
  else toast('该应用暂未开放独立设置页，可在工作台进入')
  if (!isBlank()) return
  if (embedded) drawPage({ title: '没有可显示的页面' }, empty('请从工作台进入该应用'))
  else await showTab('wk')
}
