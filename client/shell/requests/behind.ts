/** A long list takes a while to reach a new page. Its screen draws the top first, and the rest arrives behind that. */
import { html, failed, loading, toast } from '../../kit/page'
import { loadLists } from './mirrors'
import { drawPage, goBack, here, redraw } from '../routing/routing'

type Lists = readonly (readonly object[])[]

/** Stands under the top of a list until the rest is there. */
export const restComing = (more: boolean) => more && html`<div data-rest>${loading()}</div>`

/** Loads mirrors for a screen that is drawn already. The screen doesn't wait for this: the user may go on at once. */
export function loadBehind(lists: Lists, drawWhole: () => void) {
  async function load() {
    const { ok, msg, data } = await here(loadLists(...lists))
    if (!ok) return drawPage({ back: ['返回', goBack] }, failed(msg || '加载失败', redraw))
    if (data.stale) toast('网络错误，显示的是此前的数据', false)
    drawWhole()
  }
  void load()
}
