/** Offers a newer build of the app, each version once on a device. */
import { html } from '../../kit/page'
import { type Layer, layer, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { device } from '../storage/device'
import { isHarmony, isNativeApp } from './native-app'
import { backend } from '../../kit/backend'

/** Looks soon after the start, and whenever the user comes back to the page. */
export function watchForUpdates() {
  // The result isn't awaited here, which is fine because a failed request ends in `undefined`
  // inside readFeed.
  setTimeout(checkForUpdate, 4500)
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) setTimeout(checkForUpdate, 2000)
  })
}

export async function checkForUpdate() {
  const feed = await readFeed()
  // Any version other than the one seen last is offered, even a lower one. The look for `#updMask`
  // keeps a return to the page from stacking a second box on an open one.
  if (!feed?.ver || feed.ver === device.get('ly_seen_ver') || $('#updMask')) return
  const { ver, note, apk } = feed
  const seen = (box: Layer) => {
    device.set('ly_seen_ver', ver)
    box.close()
  }
  let loading = false
  const install = async (box: Layer) => {
    // This and the next refusal return before `seen` is called, so the box stays open and the
    // version isn't marked as seen.
    if (isHarmony())
      return say('鸿蒙版更新方式：\n请打开「华为应用市场」搜索「岚峪」更新，\n或联系管理员获取最新安装包。')
    if (!isSecure(apk)) return say('暂无下载地址，请联系管理员')
    // The template reads `loading` when it is drawn, so the redraw must follow. It disables both
    // buttons, and a second tap can't start another download.
    loading = true
    box.redraw()
    download(apk)
    // The third argument is handed to `seen`. The wait leaves "正在下载…" readable before the box
    // closes.
    setTimeout(seen, 1200, box)
  }
  layer(
    (box) =>
      html`<div class="box-body">
        <h2>🎉 发现新版本 <small class="num">${ver}</small></h2>
        <p class="lines">${note || '优化使用体验，修复已知问题。'}</p>
        <div class="actions">
          <button class="btn" ?disabled=${loading} @click=${() => seen(box)}>以后再说</button>
          <button class="btn main" ?disabled=${loading} @click=${() => install(box)}>
            ${loading ? '正在下载…' : '立即更新'}
          </button>
        </div>
      </div>`,
    { id: 'updMask', as: 'box', firm: true },
  )
}

async function readFeed(): Promise<{ ver?: string; note?: string; apk?: string } | undefined> {
  try {
    // The time in the address makes each request a new one for caches on the way, and `no-store`
    // keeps the browser's own out of it.
    const response = await fetch(backend(`/factory/version.json?_=${Date.now()}`), { cache: 'no-store' })
    return response.ok ? await response.json() : undefined
  } catch {
    return undefined
  }
}

/** What is to be installed comes over a connection that nobody can change on the way. */
function isSecure(address = ''): address is string {
  return /^https:\/\//i.test(address)
}

function download(address: string) {
  // Within the app, the app itself takes the download. Elsewhere a new tab is tried, and when the
  // browser blocks it, `open` gives null and this page goes to the address instead.
  if (isNativeApp()) location.assign(`lanyu://install?${installQuery(address)}`)
  else if (!open(address, '_blank')) location.assign(address)
}

export function installQuery(address: string) {
  try {
    return `b=${btoa(address)}`
  } catch {
    return `url=${encodeURIComponent(address)}`
  }
}
