/** The light, the dark and the automatic colours. */
import { say } from '../../kit/dialogs'
import { $ } from '../../kit/dom'
import { logAudit } from '../session/audit'
import { device } from '../storage/device'

type Mode = 'light' | 'dark' | 'auto'

const NAMES: Record<Mode, string> = { light: '浅色模式', dark: '深色模式', auto: '跟随系统（日出日落）' }
const NEXT: Record<Mode, Mode> = { light: 'dark', dark: 'auto', auto: 'light' }

/**
 * The list stays live: `matches` gives the present answer at each reading, and `initTheme` listens
 * to it for changes.
 */
const dark = matchMedia('(prefers-color-scheme: dark)')

function isSystemDark() {
  return dark.matches
}

/** From 18:30 up to 06:29. */
export function isNight(now = new Date()) {
  // Minutes count as parts of an hour: 18:30 becomes 18.5 and is night, 6:30 becomes 6.5 and is
  // day again.
  const hour = now.getHours() + now.getMinutes() / 60
  return hour >= 18.5 || hour < 6.5
}

function resolveAuto(): 'light' | 'dark' {
  return isSystemDark() || isNight() ? 'dark' : 'light'
}

function applyTheme(mode: Mode) {
  const effective = mode === 'auto' ? resolveAuto() : mode
  const { dataset } = document.documentElement
  // `theme` holds the colours in effect, `mode` the choice behind them, which `toggleTheme` and
  // the refresh read back from here.
  dataset.theme = effective
  dataset.mode = mode
  const button = $('#themeBtn')
  if (button) {
    const isDark = effective === 'dark'
    button.textContent = mode === 'auto' ? (isDark ? '🌗' : '🌓') : isDark ? '☀️' : '🌙'
    button.title =
      mode === 'auto' ? `跟随系统 · 当前${isDark ? '深色' : '浅色'}` : isDark ? '切到浅色' : '切到深色'
  }
  // The mode is stored rather than its outcome, so that "auto" is worked out anew at the next
  // start.
  device.set('themeMode', mode)
}

export function toggleTheme() {
  const mode = NEXT[(document.documentElement.dataset.mode as Mode) ?? 'light']
  applyTheme(mode)
  logAudit('切换主题', NAMES[mode])
  if (mode === 'auto')
    void say('已切换为跟随系统\n· 系统深色时自动深色\n· 否则 18:30 后自动深色，06:30 后自动浅色')
}

export function initTheme() {
  const { dataset } = document.documentElement
  const stored = device.get('themeMode') ?? device.get('theme') ?? 'light'
  applyTheme(stored in NAMES ? (stored as Mode) : 'light')
  // No event tells that the clock has passed 18:30 or 06:30, hence the check every minute; it
  // redraws only when the outcome differs.
  const refresh = () => dataset.mode === 'auto' && dataset.theme !== resolveAuto() && applyTheme('auto')
  dark.addEventListener('change', refresh)
  setInterval(refresh, 60_000)
}
