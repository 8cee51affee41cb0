/** What happens from the opening of the page to the first screen. */
import { $ } from '../../kit/dom'
import { device } from '../storage/device'
import { readDeepLink } from '../routing/page-address'
import { buildNav, followTab, setClock } from '../frame/frame'
import { hasBiometrics } from '../platform/identity'
import { keepInstallOffer } from '../platform/install-offer'
import { MARK } from '../words/industry'
import { isHarmony, setAppBadge, takesUpdates } from '../platform/native-app'
import { type Hooks, runHooks, useHooks } from './hooks'
import { isEmbedded, reloadPage } from '../routing/reload'
import { filterMenus } from '../frame/permissions'
import { sessionToken } from '../requests/rest'
import { followRights } from './rights'
import { type ScreenTable, show, useScreens } from '../routing/routing'
import { openAfterSignIn, tryAutoLogin } from './session'
import { loginByAccount } from '../ways-in/sign-in'
import { initSwipeBack, initSystemBack, keepHistory } from '../routing/system-back'
import { state } from './user'
import { initTheme, toggleTheme } from '../frame/theme'
import { drawWaysIn, type WayIn } from '../ways-in/ways-in'
import { ask } from '../../kit/dialogs'

interface Parts {
  subsystems: () => Promise<{ screens: ScreenTable; hooks: Hooks[] }>
  /** The subsystems' own entries on the sign-in card. */
  waysIn: readonly WayIn[]
}

export async function start({ subsystems, waysIn }: Parts) {
  setTimeout(uncover, 60)
  initTheme()
  $('#login .logo')!.textContent = MARK
  useHooks(async () => (await subsystems()).hooks)
  useScreens({
    screens: async () => (await subsystems()).screens,
    buildBars() {
      buildNav()
      if (!isEmbedded()) void runHooks('afterBars')
    },
    afterDraw() {
      keepHistory()
      followTab()
      filterMenus()
      setClock()
      if (!isEmbedded()) void runHooks('afterDraw')
    },
  })
  // The web views of these systems draw under the status bar.
  if (isHarmony()) document.documentElement.style.setProperty('--sa-top', '32px')
  wireFrame(waysIn)
  setClock()
  setInterval(setClock, 1000)
  initSwipeBack()
  initSystemBack()
  keepInstallOffer()
  followRights()
  watchForNewBuild()
  purgeOnce()
  void loadExtras()

  const link = readDeepLink(location.search)
  // Nothing opens behind the sign-in card: the link waits for whoever signs in.
  openAfterSignIn(link?.open)
  // Who has a session waits for it, instead of seeing the sign-in card for a moment.
  const entering = sessionToken() !== ''
  document.documentElement.classList.toggle('entering', entering)
  // The card needs no subsystem, so they load while the user types. A failure is met when a screen is opened.
  const loadAhead = () => void subsystems().catch(() => {})
  if (entering) loadAhead()
  else $('#login')!.addEventListener('input', loadAhead, { once: true })
  if (entering) await tryAutoLogin()
  document.documentElement.classList.remove('entering')
  // After a sign-out, the app's badge would still count the previous user's messages.
  if (!state.auth) setAppBadge(0)
  if (state.auth || !link?.isPublic) return
  openAfterSignIn(undefined)
  await link.open()
}

/** The application page takes the place of the splash page, also in the address. */
function uncover() {
  const splash = $('#splash')
  splash?.remove()
  if (splash) history.replaceState(history.state, '', `local.html${location.search}`)
}

/** What only some devices need. Without it, as when the network breaks off, the page works all the same. */
async function loadExtras() {
  const answered = ['ly_welcome_ok', 'ly_privacy_ok', 'ly_industry'].every((key) => device.get(key) !== null)
  try {
    if (!answered) (await import('../platform/first-launch')).firstLaunch()
    if (hasBiometrics()) (await import('../ways-in/biometrics')).showBiometricsButton()
    if (takesUpdates()) (await import('../platform/updates')).watchForUpdates()
  } catch (error) {
    console.warn(error)
  }
}

function wireFrame(waysIn: readonly WayIn[]) {
  const click = (selector: string, act: () => unknown) => $(selector)?.addEventListener('click', act)
  drawWaysIn($('#waysIn')!, waysIn)
  $('#login form')!.addEventListener('submit', (event) => {
    event.preventDefault()
    void loginByAccount()
  })
  const enter = $<HTMLButtonElement>('#loginBtn')!
  enter.disabled = false
  delete enter.dataset.busy
  click('#themeBtn', toggleTheme)
  click('#scanBtn', () => show('vScan'))
  click('#msgBtn', () => show('vChatList'))
  click('#mineBtn', () => show('vMine'))
  click('#ava', () => show('vMine'))
}

/** Removes lists of an older form, once on each device. */
function purgeOnce() {
  if (device.get('ly_purged_v678') !== null) return
  const old = ['assess', 'assess_img', 'insp_ph', 'chats', 'msgs', 'chat', 'abnormal']
  for (const name of old) device.remove(`ly_${name}_v1`)
  device.set('ly_purged_v678', '1')
}

/** A page that stays open while the system is updated no longer finds the parts that it hasn't loaded yet. */
let asking = false

function watchForNewBuild() {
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
