/** Which screen is shown. Screens are opened by name and never imported, so each loads on first use. */
import { html } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { $ } from '../kit/dom'
import { failed, loading } from '../kit/page'
import { render as draw } from '../kit/render'
import type { screens } from '../subsystems'
import { settled } from './rest'
import { state, type Tab } from './state'
import { FULL_SCREEN, INNER_VIEWS, NEED_A_RECORD, RECORD_VIEWS, VIEWS } from './views'

type Screens = typeof screens
export type ScreenName = keyof Screens
type Draw<Name extends ScreenName> = Screens[Name] extends () => Promise<infer Module>
  ? Module[Name & keyof Module]
  : (...values: unknown[]) => void
type Arguments<Name extends ScreenName> =
  Draw<Name> extends (...values: infer Values) => unknown ? Values : never
/** The screens that open without being told what to show. */
export type PlainScreen = { [Name in ScreenName]: [] extends Arguments<Name> ? Name : never }[ScreenName]

type AnyScreen = (...values: unknown[]) => unknown

/** Screens by name: the module that exports the screen, or only its title while it isn't built. */
export type ScreenTable = Record<string, (() => Promise<object>) | string>

export interface Table {
  screens: () => Promise<ScreenTable>
  /** Runs after each drawing by `render`, and each time the bars are built. */
  afterDraw: () => void
  buildBars: () => void
}

let table: Table
let known: ScreenTable = {}
const loaded = new Map<string, AnyScreen>()

export function useScreens(given: Table) {
  table = given
}

/** Counts the screens opened; the number of the one that is shown tells it from those before it. */
let opening = 0
let stops: (() => void)[] = []

/** Opens a screen by name. The newest call wins over one whose module is still loading. */
export async function show<Name extends ScreenName>(name: Name, ...values: Arguments<Name>): Promise<void> {
  await open(name, values)
}

const keyOf = (name: string) => Object.entries(VIEWS).find(([, screen]) => screen === name)?.[0]

/**
 * The way back that a page names at its head. While the screen it leads to isn't built, it leads to the own page
 * instead, so that nobody ends before a closed door.
 */
export function backTo(text: string, name: ScreenName): [text: string, open: () => Promise<void>] {
  if (!isBuilt(name)) return ['返回 我的', () => show('vMine')]
  const key = keyOf(name)
  return [text, () => (key ? nav(key) : open(name, []))]
}

export function isBuilt(name: ScreenName) {
  return typeof known[name] !== 'string'
}

let shown: [name: string, values: unknown[]] = ['vDashboard', []]
/** The screen that another page embeds as a part of its own. */
let part = ''

export function embed(name: PlainScreen) {
  part = name
  return show(name)
}

/** Opens the screen that is shown again: what it draws from has changed under it. */
export function redraw() {
  return open(...shown)
}

async function open(name: string, values: unknown[]): Promise<void> {
  const mine = begin()
  shown = [name, values]
  let screen = loaded.get(name)
  if (!screen) {
    const waiting = setTimeout(() => mine === opening && c(loading()), 200)
    try {
      screen = await load(name)
    } catch {
      if (mine === opening) c(failed('网络错误，页面没有加载出来', () => open(name, values)))
      return
    } finally {
      clearTimeout(waiting)
    }
    if (mine !== opening) return
  }
  await screen(...values)
}

async function load(name: string): Promise<AnyScreen> {
  const entry = (known = await table.screens())[name]!
  const screen =
    typeof entry === 'string'
      ? () => notBuilt(name, entry)
      : ((await entry()) as Record<string, AnyScreen>)[name]!
  loaded.set(name, screen)
  return screen
}

/** Makes the tabs and the chats ready, so that they open at once, also where the network comes and goes. */
export function loadTabs() {
  for (const name of ['vChatList', 'vTodo', 'vNewChat', 'vMine', 'renderChat'] satisfies ScreenName[])
    if (!loaded.has(name)) load(name).catch(() => {})
}

/** Leaves the screen that is shown: what it left running stops, and its late replies are dropped. */
function begin() {
  const leaving = stops
  stops = []
  for (const stop of leaving) stop()
  return ++opening
}

/** Runs `stop` when this screen is left: for timers, cameras, microphones, sockets and object addresses. */
export function leaving(stop: () => void) {
  stops.push(stop)
}

/** Goes on only while this screen is still shown. A request without an answer becomes a reply that says so. */
export function here<T>(work: Promise<T>): Promise<T> {
  const stillShown = screenNow()
  return new Promise((go) => void settled(work).then((answer) => stillShown() && go(answer)))
}

/** Tells later whether the screen that is shown now still is. */
export function screenNow(): () => boolean {
  const mine = opening
  return () => mine === opening
}

const newestOf = new Map<string, unknown>()

/** As `here`, and only for the newest request of that name: for a search whose replies may overtake each other. */
export function newest<T>(name: string, work: Promise<T>): Promise<T> {
  newestOf.set(name, work)
  return new Promise((go) => void here(work).then((answer) => newestOf.get(name) === work && go(answer)))
}

let drawn = 0

/**
 * Draws a screen into the content area. Drawing the same screen again updates it in place, with its focus, caret
 * and scroll position; a newly opened one begins afresh at the top.
 */
export function c(view: unknown) {
  track()
  draw(keyed(opening, view), $('#content')!)
  if (drawn !== opening) scrollTo(0, 0)
  drawn = opening
  document.documentElement.classList.toggle('at-part', shown[0] === part)
  table.afterDraw()
  showBottomBar(!FULL_SCREEN.has(state.v))
}

export function showBottomBar(shown: boolean) {
  $('#bottom')!.hidden = !shown
}

/** The tabs' own views: going back to one shows its tab as chosen. */
const TAB_VIEWS: Record<string, Tab> = { chatlist: 'msg', todo: 'todo', newchat: 'addr' }

/** Opens a view by its key. */
export function nav(key: string) {
  if (key === 'wk' || key === 'msg' || key === 'addr' || key === 'mine') return doNav(key)
  state.v = key
  state.order = ''
  $('#ptitle')!.textContent = ''
  state.tab = TAB_VIEWS[key] ?? 'wk'
  showBottomBar(true)
  table.buildBars()
  return render()
}

/** Switches to a bottom tab. */
export function doNav(tab: Tab): Promise<void> {
  if (tab === 'wk') return nav(state.role === 'staff' ? 'mytask' : 'dashboard')
  state.tab = tab
  $('#ptitle')!.textContent = ''
  showBottomBar(true)
  table.buildBars()
  switch (tab) {
    case 'msg':
      return show('vChatList')
    case 'addr':
      return show('vNewChat')
    case 'mine':
      return show('vMine')
    case 'todo':
      return show('vTodo')
  }
}

/** Draws the current view; an unknown key draws the workbench. */
export async function render(): Promise<void> {
  const record = RECORD_VIEWS[state.v]?.()
  if (record) return open(record[0], record.slice(1))
  const views: Record<string, string | undefined> = { ...VIEWS, ...INNER_VIEWS }
  const name = views[state.v] ?? 'vDashboard'
  if (!NEED_A_RECORD.includes(name)) await open(name, [])
}

const _vStack: string[] = []
let _vLast = ''
/** The opening that goes back, which is no new step. */
let back = 0

function track() {
  if (state.v === _vLast) return
  if (_vLast && opening !== back) _vStack.push(_vLast)
  _vLast = state.v
  if (_vStack.length > 40) _vStack.shift()
}

/** Returns to the view before this one, or to the current tab when there is none. */
export function goBack(): Promise<void> {
  const key = _vStack.pop()
  _vLast = key ?? ''
  back = opening + 1
  const shown = key ? nav(key) : doNav(state.tab)
  if (back > opening) back = 0
  return shown
}

/** A swipe from the left edge goes back. */
export function initSwipeBack() {
  let start: { x: number; y: number } | undefined
  const passive = { passive: true }
  document.addEventListener(
    'touchstart',
    ({ touches: [finger, second] }) => {
      start = finger && !second && finger.clientX <= 26 ? { x: finger.clientX, y: finger.clientY } : undefined
    },
    passive,
  )
  document.addEventListener(
    'touchmove',
    ({ touches: [finger] }) => {
      if (!start || !finger) return
      const across = finger.clientX - start.x
      const along = Math.abs(finger.clientY - start.y)
      if (along > 60) start = undefined
      else if (across > 70 && across > 1.8 * along) {
        start = undefined
        if (!$('dialog[open]')) void goBack()
      }
    },
    passive,
  )
  document.addEventListener('touchend', () => (start = undefined), passive)
}

function notBuilt(name: string, title: string) {
  // A step of its own, so that going back leads to where the user came from.
  state.v = keyOf(name) ?? name
  c(
    html`<div class="page">
      <section class="card empty">
        <span>🚧</span>
        <b>${title}</b>
        <p>这项功能还在建设中，开放后会出现在这里。</p>
        <button class="btn" @click=${goBack}>返回</button>
      </section>
    </div>`,
  )
}
