/** Installing the system on the device's home screen. */
import { say } from '../../kit/dialogs'

/** The browser's offer to install, kept until the user takes it. */
interface InstallOffer extends Event {
  prompt(): Promise<void>
  userChoice: Promise<unknown>
}

let _pwaPrompt: InstallOffer | undefined

addEventListener('beforeinstallprompt', (event) => {
  event.preventDefault()
  _pwaPrompt = event as InstallOffer
})

const PLATFORMS = [
  [/HarmonyOS|OpenHarmony/i, 'harmony', 'HarmonyOS 鸿蒙', '🟣'],
  [/Android/i, 'android', 'Android 安卓', '🤖'],
  [/iPhone|iPad|iPod/i, 'ios', 'iOS', '🍎'],
  [/Windows/i, 'win', 'Windows PC', '🖥️'],
  [/Macintosh|Mac OS/i, 'mac', 'macOS', '💻'],
  [/(?:)/, 'other', '其他设备', '📱'],
] as const

export function platInfo(agent = navigator.userAgent) {
  const [, kind, name, icon] = PLATFORMS.find(([mark]) => mark.test(agent))!
  return { kind, name, icon }
}

export async function pwaInstall() {
  if (_pwaPrompt) {
    await _pwaPrompt.prompt()
    await _pwaPrompt.userChoice
    _pwaPrompt = undefined
    return
  }
  const ways: Record<string, string> = {
    ios: 'Safari → 分享 → 添加到主屏幕',
    harmony: '华为浏览器 → 菜单 → 添加到桌面',
  }
  const way = ways[platInfo().kind] ?? '浏览器菜单 → 添加到主屏幕'
  await say(`当前浏览器未提供自动安装入口\n请按下面步骤手动添加：\n\n${way}`)
}

/** Gives the home screen an icon and a start address of this very page, beside the manifest that the page links. */
export function initPWA() {
  const src = drawIcon()
  const manifest = {
    name: '岚峪',
    short_name: '岚峪',
    start_url: location.origin + location.pathname,
    display: 'standalone',
    background_color: '#f5f7fb',
    theme_color: '#1d4ed8',
    icons: [{ src, sizes: '192x192', type: 'image/png', purpose: 'any maskable' }],
  }
  link('manifest', `data:application/manifest+json,${encodeURIComponent(JSON.stringify(manifest))}`)
  link('apple-touch-icon', src)
}

function link(rel: string, href: string) {
  const id = `own-${rel}`
  const element = document.getElementById(id) ?? document.createElement('link')
  document.head.append(Object.assign(element, { id, rel, href }))
}

function drawIcon() {
  const canvas = Object.assign(document.createElement('canvas'), { width: 192, height: 192 })
  const pen = canvas.getContext('2d')!
  const blue = pen.createLinearGradient(0, 0, 192, 192)
  blue.addColorStop(0, '#1d4ed8')
  blue.addColorStop(1, '#3b82f6')
  pen.fillStyle = blue
  pen.fillRect(0, 0, 192, 192)
  pen.fillStyle = '#fff'
  pen.font = 'bold 108px sans-serif'
  pen.textAlign = 'center'
  pen.textBaseline = 'middle'
  pen.fillText('印', 96, 102)
  return canvas.toDataURL('image/png')
}
