/** Locks the sign-in after repeated failures, and ends a session that nobody uses. */
import { logAudit } from '../session/audit'
import { device } from '../storage/device'
import { SECURITY } from '../session/security'

let failures = 0
let lockedUntil = 0

/** Minutes that a lock lasts. */
export function lockMinutes() {
  return SECURITY.lockMin || 10
}

/** Whole seconds that are left of the running lock. */
export function lockLeft() {
  return Math.max(0, Math.ceil((lockedUntil - Date.now()) / 1000))
}

/** Counts a failed sign-in; true when it starts a lock. */
export function countFailedSignIn() {
  failures++
  if (!(SECURITY.loginMax > 0 && failures >= SECURITY.loginMax)) return false
  lockedUntil = Date.now() + lockMinutes() * 60_000
  failures = 0
  logAudit('登录锁定', `连续失败达 ${SECURITY.loginMax} 次，锁定 ${lockMinutes()} 分钟`)
  return true
}

export function forgetFailures() {
  failures = 0
  lockedUntil = 0
  touchSession()
}

/** Notes that the user is here. All windows of the browser share the note, as they share the session. */
export function touchSession() {
  device.set('ly_sess_at', String(Date.now()))
}

function isIdle() {
  const last = Number(device.get('ly_sess_at'))
  return SECURITY.sessMin > 0 && last > 0 && Date.now() - last > SECURITY.sessMin * 60_000
}

let watch: ReturnType<typeof setInterval> | undefined
let endIfIdle = () => {}
let isPutOff = false

/** Neither the touch that wakes a sleeping device nor a passer-by's touch of a board passes for work. */
function touched() {
  if (!isPutOff && !isIdle()) touchSession()
}

/**
 * For a screen that is only watched, such as a board on the wall. The screen goes on when the idle time is over, but
 * whoever then leaves it, reloads it or opens another window has to sign in. Call the result when the screen is left.
 */
export function putOffIdleEnd() {
  isPutOff = true
  return () => {
    isPutOff = false
    touched()
    endIfIdle()
  }
}

/** Calls `end` once nobody has touched the page for as long as the settings allow. */
export function watchForIdleness(end: () => void) {
  clearInterval(watch)
  touchSession()
  for (const event of ['click', 'keydown', 'touchstart', 'scroll']) {
    addEventListener(event, touched, { passive: true, capture: true })
  }
  // Once the time is over, work in another window doesn't bring this page's session back.
  let isOver = false
  endIfIdle = () => {
    if (!isOver && isIdle()) {
      isOver = true
      // From now on only this page holds the session.
      if (isPutOff) device.release('ly_token')
    }
    if (!isOver || isPutOff) return
    isOver = false
    device.remove('ly_sess_at')
    end()
  }
  watch = setInterval(endIfIdle, 30_000)
}
