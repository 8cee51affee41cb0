/** What happens from the opening of the page to the first screen. */
import { $ } from '../kit/dom'
import { drawing } from '../kit/render'
import { device } from './device'
import { readDeepLink } from './deep-links'
import { buildNav, setClock } from './frame'
import { bioOn } from './identity'
import { _LY_IND, industryCopies } from './industry-words'
import { isHarmony, setAppBadge, takesUpdates } from './native-app'
import { isEmbedded } from './pages'
import { permFilterMenus } from './permissions'
import { lyToken } from './rest'
import { watchForNewBuild } from './new-build'
import { followRights } from './rights'
import { initSwipeBack, show, type Table, useScreens } from './routing'
import { type SessionSteps, tryAutoLogin, useSessionSteps } from './session'
import { loginByAccount } from './sign-in'
import { state } from './state'
import { initTheme, toggleTheme } from './theme'
import { fcApplyOrder, fcInitDrag } from './tile-order'
import { drawWaysIn, type WayIn } from './ways-in'

interface Parts extends Pick<Table, 'screens' | 'unbuilt'> {
  session: SessionSteps
  /** The subsystems' own entries on the sign-in card. */
  waysIn: readonly WayIn[]
  /** After every drawing of a screen, on a page with bars. */
  afterDraw: (() => void)[]
  /** After every building of the bars. */
  afterBars: (() => void)[]
}

export async function start({ screens, unbuilt, session, waysIn, afterDraw, afterBars }: Parts) {
  initTheme()
  if (_LY_IND !== 'print') drawing.creationScope = industryCopies()
  useSessionSteps(session)
  useScreens({
    screens,
    unbuilt,
    buildBars() {
      buildNav()
      if (!isEmbedded()) afterBars.forEach((step) => step())
    },
    afterDraw() {
      fcApplyOrder()
      fcInitDrag()
      permFilterMenus()
      setClock()
      if (!isEmbedded()) afterDraw.forEach((step) => step())
    },
  })
  // The web views of these systems draw under the status bar.
  if (isHarmony()) document.documentElement.style.setProperty('--sa-top', '32px')
  wireFrame(waysIn)
  setClock()
  setInterval(setClock, 1000)
  initSwipeBack()
  followRights()
  watchForNewBuild()
  purgeOnce()
  void loadExtras()

  const openLinked = readDeepLink(location.search)
  // Who has a session waits for it, instead of seeing the sign-in card for a moment.
  const entering = lyToken() !== ''
  document.documentElement.classList.toggle('entering', entering)
  if (entering) await tryAutoLogin()
  document.documentElement.classList.remove('entering')
  // Messages of who has signed out wait for nobody.
  if (!state.auth) setAppBadge(0)
  await openLinked?.()
}

/** What only some devices need. Without it, as when the network breaks off, the page works all the same. */
async function loadExtras() {
  const answered = ['ly_welcome_ok', 'ly_privacy_ok', 'ly_industry'].every((key) => device.get(key) !== null)
  try {
    if (!answered) (await import('./first-launch')).firstLaunch()
    if (bioOn()) (await import('./biometrics')).bioBtnInit()
    if (takesUpdates()) (await import('./updates')).watchForUpdates()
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
