/** A page that stays open while the system is updated no longer finds the parts that it hasn't loaded yet. */
import { ask } from '../../kit/dialogs'
import { reloadPage } from '../routing/reload'

let asking = false

export function watchForNewBuild() {
  addEventListener('vite:preloadError', async () => {
    if (asking) return
    asking = true
    const replaced = await isReplaced().catch(() => false)
    if (replaced && (await ask('系统已更新，重新进入后继续使用。\n未保存的内容可以先复制下来。', '重新进入')))
      reloadPage()
    asking = false
  })
}

/** Whether the page would now start from another script than it did. The last one is what names all others. */
async function isReplaced() {
  const script = [...document.querySelectorAll<HTMLScriptElement>('script[type="module"]:not([async])')].at(
    -1,
  )!
  const page = await fetch(`${import.meta.env.BASE_URL}local.html`, { cache: 'no-store' })
  return page.ok && !(await page.text()).includes(new URL(script.src).pathname)
}
