/** Locks the sign-in after repeated failures, and ends a session that nobody uses. */
import { logAudit } from '../audit'
import { device } from '../storage/device'
import { SEC } from '../security'

let failures = 0
let lockedUntil = 0

/** Minutes that a lock lasts. */
export function lockMinutes() {
  return SEC.lockMin || 10
}

/** Whole seconds that are left of the running lock. */
export function secLockLeft() {
  return Math.max(0, Math.ceil((lockedUntil - Date.now()) / 1000))
}

/** Counts a failed sign-in; true when it starts a lock. */
export function secOnLoginFail() {
  failures++
  if (!(SEC.loginMax > 0 && failures >= SEC.loginMax)) return false
  lockedUntil = Date.now() + lockMinutes() * 60_000
  failures = 0
  logAudit('登录锁定', `连续失败达 ${SEC.loginMax} 次，锁定 ${lockMinutes()} 分钟`)
  return true
}

export function secOnLoginOK() {
  failures = 0
  lockedUntil = 0
  secTouchSession()
}

/** Notes that the user is here. All windows of the browser share the note, as they share the session. */
export function secTouchSession() {
  device.set('ly_sess_at', String(Date.now()))
}

function isIdle() {
  const last = Number(device.get('ly_sess_at'))
  return SEC.sessMin > 0 && last > 0 && Date.now() - last > SEC.sessMin * 60_000
}

/** A device that slept runs no timers: the touch that wakes it must not pass for work. */
function touched() {
  if (!isIdle()) secTouchSession()
}

let watch: ReturnType<typeof setInterval> | undefined
let endIfIdle = () => {}
let isPutOff = false

/**
 * For a screen that is only watched, such as a board on the wall: an idle session doesn't end under it, but as soon as
 * the answer is called. So whoever leaves that screen later has to sign in.
 */
export function putOffIdleEnd() {
  isPutOff = true
  return () => {
    isPutOff = false
    endIfIdle()
  }
}

/** Calls `end` once nobody has touched the page for as long as the settings allow. */
export function secStartSessWatch(end: () => void) {
  clearInterval(watch)
  secTouchSession()
  for (const event of ['click', 'keydown', 'touchstart', 'scroll']) {
    addEventListener(event, touched, { passive: true, capture: true })
  }
  endIfIdle = () => {
    if (isPutOff || !isIdle()) return
    device.remove('ly_sess_at')
    end()
  }
  watch = setInterval(endIfIdle, 30_000)
}
