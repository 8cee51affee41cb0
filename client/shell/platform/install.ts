/** Installing the system on the device's home screen. */
import { say } from '../../kit/dialogs'
import { takeInstallOffer } from './install-offer'

/**
 * The first match wins, so the order matters: an agent of HarmonyOS may also name Android, and an
 * iPhone's says "like Mac OS X". The last pattern matches any agent, so the search in platformOf
 * can't come back empty.
 */
const PLATFORMS = [
  [/HarmonyOS|OpenHarmony/i, 'harmony', 'HarmonyOS 鸿蒙', '🟣'],
  [/Android/i, 'android', 'Android 安卓', '🤖'],
  [/iPhone|iPad|iPod/i, 'ios', 'iOS', '🍎'],
  [/Windows/i, 'win', 'Windows PC', '🖥️'],
  [/Macintosh|Mac OS/i, 'mac', 'macOS', '💻'],
  [/(?:)/, 'other', '其他设备', '📱'],
] as const

export function platformOf(agent = navigator.userAgent) {
  const [, kind, name, icon] = PLATFORMS.find(([mark]) => mark.test(agent))!
  return { kind, name, icon }
}

export async function installApp() {
  // Even a user who declines the browser's offer isn't shown the manual steps.
  if (await takeInstallOffer()) return
  const ways: Record<string, string> = {
    ios: 'Safari → 分享 → 添加到主屏幕',
    harmony: '华为浏览器 → 菜单 → 添加到桌面',
  }
  const way = ways[platformOf().kind] ?? '浏览器菜单 → 添加到主屏幕'
  await say(`当前浏览器未提供自动安装入口\n请按下面步骤手动添加：\n\n${way}`)
}
