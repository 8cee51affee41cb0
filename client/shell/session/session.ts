/** The working session: how it is stored, how it starts, and how it ends. */
import { html } from '../../kit/page'
import { SIGNED_OUT } from '../../../api/refusals'
import type { Session } from '../../../api/shell/session'
import { nowHM, today } from '../../kit/dates'
import { ask, layer, say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { pause } from '../../kit/pause'
import { rightsNow, myCompany, type Account, type Role, ROLES, roleOfMember, state } from './user'
import { logAudit, sendAudit } from './audit'
import { device } from '../storage/device'
import { buildNav } from '../frame/frame'
import { saveLastLogin } from '../platform/identity'
import { reloadLists } from '../storage/lists'
import { unsaved } from '../storage/unsaved'
import { localAccounts } from '../ways-in/local-accounts'
import { forgetFailures, watchForIdleness } from '../ways-in/lockout'
import { endAll } from '../routing/endings'
import { guarded, runHooks } from './hooks'
import { isEmbedded, isKeptForCopying, keepForCopying, reloadPage } from '../routing/reload'
import { loadPermissions } from '../frame/permissions'
import {
  allSent,
  apiGet,
  apiPost,
  loadRenewal,
  onRefused,
  send,
  sendUnanswered,
  sessionToken,
  settled,
  stopSending,
  unansweredText,
  waitingHereAlone,
} from '../requests/rest'
import { here, leaving, loadTabs, openByRights, showTab } from '../routing/routing'
import { SECURITY } from './security'
import { drawWatermark, startWatermark } from '../frame/watermark'

export let SESSION: Session | undefined

export function storeSession(session: Session) {
  device.set('ly_token', session.token)
  device.write('ly_company', session.company ?? {})
  device.write('ly_user', session.user ?? {})
  SESSION = session
}

/** Stores a session and starts to work in it. Every way of signing in ends here. */
export function cloudEnter(session: Session) {
  storeSession(session)
  const { user, company } = session
  enterAs(user.name || '用户', roleOfMember(user.role), {
    u: user.account || user.phone,
    n: user.name,
    r: user.role,
    companyName: company?.name,
    cloud: true,
  })
}

let linked: (() => Promise<void>) | undefined

/** Opens what a link names in place of the first view, as soon as somebody has signed in. */
export function openAfterSignIn(open?: () => Promise<void>) {
  linked = open
}

export function enterAs(name: string, role: Role, account?: Account) {
  reloadLists()
  $('#login')!.hidden = true
  $('#app')!.hidden = false
  state.user = name
  state.role = role
  state.auth = account ?? { u: name, r: role }
  $('#roleB')!.textContent = ROLES[role]?.short ?? '成员'
  if (account) {
    account.last = `${today()} ${nowHM()}`
    logAudit('登录', `账号 ${account.u}（${account.n}）`)
  }
  forgetFailures()
  watchForIdleness(endIdleSession)
  saveLastLogin(name, role, account)
  guarded(startWatermark)
  // Before the first screen asks for anything, so that it shows what they have done.
  void guarded(sendUnanswered)
  void guarded(async () => (await import('../words/demo-words')).speakDemo())
  void guarded(() => import('../storage/half-written'))
  void runHooks('early')
  buildNav()
  void afterFirstView(linked ?? (() => showTab('wk')))
  linked = undefined
  guarded(drawWatermark)
  // After a page was reloaded, these have just been loaded.
  if (!state.me) guarded(refreshCompany)
}

/** What the first view doesn't need waits until it is drawn or left, so that the two don't share a slow line; but not for ever. */
async function afterFirstView(draw: () => Promise<void>) {
  await Promise.race([guarded(draw), new Promise<void>(leaving), new Promise((go) => setTimeout(go, 3000))])
  void runHooks('late')
  if (!isEmbedded()) void runHooks('bars')
  void guarded(loadRenewal)
  void guarded(async () => (await import('../platform/home-icon')).addHomeIcon())
  setTimeout(loadTabs, 500)
}

/** Loads the user's profile and rights and the company's record as they now stand. */
async function refreshCompany() {
  const before = rightsNow()
  const asked = Promise.all([loadProfile(), sessionToken() && loadPermissions()])
  const stillShown = here(asked)
  const [isNew] = await asked
  if (!isNew && rightsNow() === before) return
  // Who has opened another screen since keeps it.
  await stillShown
  await openByRights()
}

/** Asks the back end who the user is by now; true when the company's record changed. */
export async function loadProfile() {
  if (!sessionToken()) return false
  const reply = await settled(apiGet('/me'))
  return reply.ok && takeProfile(reply.data)
}

/** Takes in who the user is and in which company, and shows it in the bars; true when the company's record changed. */
export function takeProfile(profile: NonNullable<typeof state.me>): boolean {
  const { user, company } = (state.me = profile)
  if (user?.name) state.user = user.name
  state.isPlatform = company?.isPlatform === true
  const isNew = Boolean(company) && JSON.stringify(company) !== JSON.stringify(myCompany())
  if (isNew) device.write('ly_company', company)
  buildNav()
  return isNew
}

let entering = false

/** Enters one company at a time: a second tap while the first is under way does nothing. */
export async function oneAtATime(enter: () => Promise<unknown>) {
  if (entering) return
  entering = true
  await enter().finally(() => (entering = false))
}

export const UNSAVED = '⚠ 有内容还没有保存（设备存储已满，或数据保险箱未解锁），离开后会丢失。'

/** What the user leaves behind, after what they are told first. */
async function withLeftovers(text: string) {
  const leftovers = [...(await runHooks('unfinished')), unansweredText(), unsaved.size && UNSAVED]
  return [text, ...leftovers].filter(Boolean).join('\n')
}

export async function signOut() {
  if (await ask(await withLeftovers('确认退出登录？'))) await endSession()
}

/** A question about the end of the session is open, or needless. */
let asking = false

async function endIdleSession() {
  if (!state.user || asking) return
  asking = true
  // Signing out takes a moment, in which nobody may go on working.
  $('#app')!.inert = true
  logAudit('会话超时', `超过 ${SECURITY.sessMin} 分钟无操作，自动退出`)
  // Who loads the page again finds the sign-in card, while this page still sends what it alone holds.
  device.release('ly_token')
  await allAnswered()
  await endSession(`已超过 ${SECURITY.sessMin} 分钟无操作，为保障安全已自动退出登录`)
}

/** What a full device didn't take would be lost with the page, so that stays, locked, until the back end has answered. */
async function allAnswered() {
  if (!waitingHereAlone()) return
  const text = () => {
    const left = `还有 ${waitingHereAlone()} 项提交没有收到答复，本机存储已满，只留在本页。`
    const message = `已超过 ${SECURITY.sessMin} 分钟无操作，本页已锁定。\n${left}请不要关闭本页：联网后会自动确认，然后退出登录。`
    return html`<div class="box-body"><p class="lines">${message}</p></div>`
  }
  const notice = layer(text, { as: 'box', firm: true })
  while (waitingHereAlone()) await pause(1000)
  notice.close()
}

/** `why` is told once the session has ended: nobody who finds the device alone goes on in it. */
export async function endSession(why = '') {
  asking = true
  // The page may stand for long under `why`: no camera stays on behind it.
  endAll()
  // Other windows hear who ended the session before the back end refuses them.
  device.release('ly_token')
  if (state.auth) logAudit('退出登录', `账号 ${state.auth.u}`)
  await allSent()
  const message = why && (await withLeftovers(why))
  // The back end forgets the session too; without a network, the device forgets it all the same.
  const ended = sendAudit().then(() => apiPost('/auth/logout'))
  await Promise.race([ended.catch(() => {}), new Promise((go) => setTimeout(go, 2000))])
  stopSending()
  // Who has no account yet asks this company for one.
  const { id, name } = myCompany()
  device.write('ly_last_company', { id, name })
  device.remove('ly_token')
  if (message) await say(message)
  // Until now: what the page still stored belonged to the company.
  for (const key of ['ly_company', 'ly_user', 'ly_agent_tk']) device.remove(key)
  reloadPage()
}

/** The session has ended elsewhere. Nothing typed is thrown away: the page loads again when the user says so. */
async function offerReload(text: string) {
  if (!state.auth?.cloud || asking) return
  asking = true
  if (await ask(`${text}\n未保存的内容可以先复制下来。`, '重新进入')) {
    stopSending()
    return reloadPage()
  }
  asking = false
  keepForCopying()
}

/**
 * Another device took over, an administrator ended the session, or it ran out. Where another window did it, that one
 * tells in a moment.
 */
onRefused((method) => {
  setTimeout(() => {
    // Reading goes on by itself. Whoever has said no is asked again only when they change something.
    if (method !== 'GET' || !isKeptForCopying()) void offerReload(`${SIGNED_OUT}，可能已在其他设备登录。`)
  }, 500)
})

/** Another window of this browser signed out, or entered another company. */
addEventListener('storage', ({ key, newValue }) => {
  if (key !== 'ly_token' && key !== null) return
  void offerReload(newValue ? '已在其他窗口切换企业或账号。' : '已在其他窗口退出登录。')
})

/**
 * Restores the stored session; true when one was started. Without an answer, the sign-in card stands there after a while,
 * and the session is asked for again until it comes or somebody has signed in by hand.
 */
export function tryAutoLogin(): Promise<boolean> {
  const token = sessionToken()
  if (!token || state.auth) return Promise.resolve(false)
  return Promise.race([restoreSession(token), new Promise<boolean>((go) => setTimeout(go, 8000, false))])
}

async function restoreSession(token: string): Promise<boolean> {
  const tip = $('#restoring')!
  const slow = setTimeout(() => (tip.hidden = false), 2000)
  let entered: boolean | undefined
  while (entered === undefined && !state.auth && sessionToken() === token) {
    entered = await askForSession(token).catch(() => undefined)
    if (entered === undefined) await new Promise((go) => setTimeout(go, 3000))
  }
  clearTimeout(slow)
  tip.hidden = true
  return entered === true
}

/** Fails without an answer; undefined where a back end in trouble may know the session again. */
async function askForSession(token: string): Promise<boolean | undefined> {
  const signal = AbortSignal.timeout(30_000)
  // The first screen already draws by the user's rights.
  const [response] = await Promise.all([send('GET', '/me', undefined, { signal }), loadPermissions(signal)])
  // Somebody has signed in by hand meanwhile.
  if (sessionToken() !== token) return false
  if (response.status >= 500) return undefined
  if (!response.ok) {
    device.remove('ly_token')
    void localAccounts().then((accounts) => accounts?.forget(device.read('ly_user', { id: 0 })))
    return false
  }
  const { ok, data } = await response.json()
  if (!ok || !data?.user || state.auth) return false
  takeProfile(data)
  cloudEnter({ token, user: data.user, company: data.company })
  return true
}
