/** How to put the system on the home screen of each kind of device. */
import { html, button, card } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { drawPage, show } from '../../shell/routing/routing'
import { say } from '../../kit/dialogs'
import { takeInstallOffer } from '../../shell/platform/install-offer'

/**
 * The keys are kinds from PLATFORMS. The kinds win and mac have no entry here and take the steps
 * under "other", so that key has to stay.
 */
const STEPS: Record<string, [string, string, string]> = {
  harmony: ['用华为浏览器打开本页', '点底部或右上角的菜单', '选择「添加到桌面」'],
  android: ['用手机浏览器打开本页', '点右上角的菜单', '选择「添加到主屏幕」或「安装应用」'],
  ios: ['用 Safari 打开本页', '点底部的「分享」按钮', '选择「添加到主屏幕」'],
  other: ['用 Chrome 或 Edge 打开本页', '点地址栏右侧的安装图标', '确认「安装」'],
}

const SUPPORT = [
  ['🟣', 'HarmonyOS 鸿蒙', '华为浏览器添加到桌面'],
  ['🤖', 'Android 安卓', '浏览器安装，或使用 App'],
  ['🍎', 'iOS', 'Safari 添加到主屏幕'],
  ['🖥️', 'PC', 'Chrome / Edge 安装为桌面应用'],
]

/**
 * The device is recognised anew each time the page opens, and its kind picks the steps.
 */
export function vInstall() {
  const { kind, name, icon } = platformOf()
  drawPage(
    { back: ['返回 我的', () => show('vMine')], title: '📱 安装到设备', sub: `当前设备：${icon} ${name}` },
    card(
      '安装步骤',
      html`<ol class="steps">
          ${(STEPS[kind] ?? STEPS.other!).map((step) => html`<li>${step}</li>`)}
        </ol>
        ${button('一键安装（若浏览器支持）', installApp, 'main')}`,
    ),
    card('三端支持情况', rows(SUPPORT.map(([icon, title, text]) => row({ icon, title, text, end: '✅' })))),
  )
}

/** Installing the system on the device's home screen. */
const PLATFORMS = [
  [/HarmonyOS|OpenHarmony/i, 'harmony', 'HarmonyOS 鸿蒙', '🟣'],
  [/Android/i, 'android', 'Android 安卓', '🤖'],
  [/iPhone|iPad|iPod/i, 'ios', 'iOS', '🍎'],
  [/Windows/i, 'win', 'Windows PC', '🖥️'],
  [/Macintosh|Mac OS/i, 'mac', 'macOS', '💻'],
  [/(?:)/, 'other', '其他设备', '📱'],
] as const

/**
 * The first matching pattern wins, so the order of PLATFORMS counts: an iPhone's agent also
 * contains "Mac OS" and must be caught before the mac entry. The last pattern matches any text,
 * which is why the search can't come back empty.
 */
function platformOf(agent = navigator.userAgent) {
  const [, kind, name, icon] = PLATFORMS.find(([mark]) => mark.test(agent))!
  return { kind, name, icon }
}

async function installApp() {
  // Once the browser's own installation offer has been taken up, no instructions are needed.
  if (await takeInstallOffer()) return
  const ways: Record<string, string> = {
    ios: 'Safari → 分享 → 添加到主屏幕',
    harmony: '华为浏览器 → 菜单 → 添加到桌面',
  }
  // Only two kinds have a route of their own here. Android and the desktop systems share the
  // general wording, unlike in STEPS.
  const way = ways[platformOf().kind] ?? '浏览器菜单 → 添加到主屏幕'
  await say(`当前浏览器未提供自动安装入口\n请按下面步骤手动添加：\n\n${way}`)
}
