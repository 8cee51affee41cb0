/** Which screen is shown. Screens are opened by name and never imported, so each loads on first use. */
import { $ } from '../../kit/dom'
import { drawAgain } from '../../kit/following'
import { empty, failed, loading, locked, page, useWayBack, toast } from '../../kit/page'
import { bringBack, drawContent, drawInstead, isInSight } from './content'
import { closeSheets, endLeadingOn, givesWay, hasSaved, leadsOn, stay, tappedBack } from './giving-way'
import { whyNot, state, type Tab } from '../session/user'
import {
  beginOpening,
  endOpening,
  goesOn,
  leaving,
  opened,
  type Opening,
  screenNow,
  takePlace,
} from './openings'
import { isEmbedded, isKeptForCopying, reloadPage } from './reload'
import { findPlace, notePlace } from './place'
import { nameOfOpener } from './press'
import { isOfChange, overNewOne, settled } from '../requests/rest'
import type { Arguments, PlainScreen, ScreenName } from './screen-names'
import { explainsItself, mayOpen, rightFor } from './screen-rights'
import { addStep, isReturn, type Step, trail } from './trail'
import { FULL_SCREEN, TAB_OF, TAB_SCREENS } from './views'

type AnyScreen = (...values: unknown[]) => unknown

/** Screens by name, each with the module that exports it. */
export type ScreenTable = Record<string, () => Promise<object>>

export interface Table {
  screens: () => Promise<ScreenTable>
  afterDraw: () => void
  /** Runs as the user goes to a tab, or back. */
  buildBars: () => void
}

let table: Table
const loaded = new Map<string, AnyScreen>()

export function useScreens(given: Table) {
  table = given
  trail.length = 0
}

export { leaving, type PlainScreen, type ScreenName, screenNow }

/** Opens a screen by name. The newest call wins over one whose module is still loading. */
export async function show<Name extends ScreenName>(name: Name, ...values: Arguments<Name>): Promise<void> {
  await open({ name, values })
}

/** The way to a screen, for a button, a row or a tile: it isn't drawn for who may not open that. */
export const to = <Name extends ScreenName>(name: Name, ...values: Arguments<Name>) =>
  mayOpen(name) ? () => show(name, ...values) : undefined

const TO_WORKBENCH: [string, () => Promise<void>] = ['返回工作台', () => showTab('wk')]

/**
 * The way back that a page names at its head. Who would only be refused there gets back to the workbench. A page that is
 * opened from further lists names them too: whoever works through one of them gets back there.
 */
export function backTo(
  text: string,
  name: ScreenName,
  others: Partial<Record<ScreenName, string>> = {},
): [text: string, open: () => Promise<void>] {
  const from = trail.findLast((each) => each.name === name || others[each.name])
  const other = from && others[from.name]
  if (other) return [other, () => returnTo(from)]
  return mayOpen(name) ? [text, () => open({ name, values: [] })] : TO_WORKBENCH
}

/** Whoever works through these gets back to the next one, whatever the page names that one of them has opened. */
const WORKED_THROUGH: Partial<Record<ScreenName, string>> = {
  vSysNotices: '返回通知',
  vNoticeAll: '返回播报',
  vTodo: '返回待办',
}

const hasNoWayBack = (name: string) => isEmbedded() || TAB_SCREENS.includes(name)

/** A page that names none leads to the workbench, unless it is a tab's. */
useWayBack((given) => {
  const { step } = opened()
  const named = given ?? (hasNoWayBack(step.name) ? undefined : TO_WORKBENCH)
  const isDrawn = trail.at(-1) === step || trail.at(-1)?.name === step.name
  const from = trail.at(isDrawn ? -2 : -1)
  const text = from && WORKED_THROUGH[from.name]
  return named && text ? [text, () => returnTo(from)] : named
})

/** The screen that another page embeds as a part of its own. */
let part: PlainScreen | undefined

export function embed(name: PlainScreen) {
  part = name
  trail.length = 0
  return show(name)
}

/** Brings the shown screen up to date, as what it draws from has changed. The user stays where they are on it. */
export async function redraw() {
  const { reload } = opened()
  await (reload ? reload() : openAnew())
}

/** As `redraw`, after a change of the user's rights: something else may stand there then. */
export async function openByRights() {
  if (!opened().step.passed) await openAnew()
}

async function openAnew() {
  const { name, values, kept } = opened().step
  const step = { name, values, kept }
  const place = notePlace()
  await open(step)
  if (opened().step === step) findPlace(place)
}

/**
 * What the user has chosen on this screen, such as a filter. Whoever comes back finds it as they left it; opened anew,
 * the screen begins with `first`.
 */
export function chosenHere<Chosen extends object>(first: Chosen): Chosen {
  const { step } = opened()
  return (step.kept = Object.assign(first, step.kept))
}

async function open(step: Step): Promise<void> {
  const { name, values } = step
  const { step: shown } = opened()
  // Whoever holds a device that was signed out from afar sees nothing more than what was in sight.
  if (isKeptForCopying() && name !== shown.name) return reloadPage()
  const earlier = (tappedBack() || hasSaved()) && cameThrough(step, shown)
  if (earlier) return returnTo(earlier)
  const last = trail.at(-1)
  if (last && last === shown) {
    last.place = notePlace()
    last.passed ||= givesWay()
  }
  const mine = beginOpening(step)
  mine.leadsAway = !isReturn(step, shown)
  leadsOn()
  setBusy(true)
  // Unlike `data-screen`, this also names a screen that is a sheet or only leads on.
  $('#content')!.dataset.opened = name
  const screen =
    mayOpen(name) || explainsItself(name)
      ? (loaded.get(name) ?? (await loadInSight(mine)))
      : () => showLock(name)
  if (!screen || !(await goesOn(mine))) return endOpening(mine)
  await screen(...values)
  const isNewest = mine === opened()
  endOpening(mine)
  if (!isNewest) return
  endLeadingOn()
  // The screen from before may still be loading itself.
  const isLoading = opened().before !== undefined
  setBusy(isLoading)
  if (!isLoading) bringBack()
}

/**
 * A page's ‹, or what comes after its form was saved, names the screen from which most users came: who did so finds it as
 * they left it. That screen may have been opened without naming what it begins with.
 */
function cameThrough(step: Step, shown: Step) {
  const behind = trail.at(-2)
  const isNamed = (each: Step) => isReturn(step, each) || (each === behind && isReturn(each, step))
  return trail.findLast((each) => each !== shown && isNamed(each))
}

/** Stands in place of a screen that its user may not see at all. */
const showLock = (name: ScreenName) => drawPage({ back: TO_WORKBENCH }, locked(whyNot(rightFor(name))))

/** Tells screen readers that the screen in sight is about to be replaced. */
function setBusy(busy: boolean) {
  $('#content')!.ariaBusy = String(busy)
}

/** No screen has been drawn, and none is on its way. */
export function isBlank() {
  return !trail.length && $('#content')!.ariaBusy !== 'true'
}

/** What stands there until a screen can draw itself has a title and a way back, too. */
export const framed = (content: unknown) =>
  page(
    { back: hasNoWayBack(opened().step.name) ? undefined : ['返回', goBack], title: nameOfOpener() },
    content,
  )

/** Stands there for a record that a colleague has deleted since the list was drawn. */
export const drawGone = (what: string) =>
  drawPage({ back: ['返回', goBack], title: `${what}不存在` }, empty('可能刚被同事删除，或已处理完'))

/** Loads a screen's module; the user sees when that takes long or fails. */
async function loadInSight(mine: Opening) {
  const waiting = setTimeout(() => mine === opened() && showWaiting(framed(loading())), 200)
  try {
    // Nothing else ends the wait for a part of the application.
    return await overNewOne(
      () => load(mine.step.name),
      () => stop(),
    )
  } catch {
    if (await goesOn(mine)) drawScreen(framed(failed('网络错误，页面没有加载出来', redraw)))
    return undefined
  } finally {
    clearTimeout(waiting)
  }
}

async function load(name: string): Promise<AnyScreen> {
  const module = await (await table.screens())[name]!()
  const screen = (module as Record<string, AnyScreen>)[name]!
  loaded.set(name, screen)
  return screen
}

/** Makes the tabs and the chats ready, so that they open at once, also where the network comes and goes. */
export function loadTabs() {
  for (const name of ['vChatList', 'vTodo', 'vNewChat', 'vMine', 'renderChat'] satisfies ScreenName[])
    if (!loaded.has(name)) load(name).catch(() => {})
}

/**
 * Goes on only while this screen is still shown. A request without an answer becomes a reply that says so. Who has left
 * is told how a change went.
 */
export function here<T>(work: Promise<T>): Promise<T> {
  const mine = opened()
  return new Promise(
    (go) =>
      void settled(work).then(async (answer) =>
        (await goesOn(mine)) ? (go(answer), drawAgain()) : tellOfChange(answer),
      ),
  )
}

function tellOfChange(answer: unknown) {
  if (!isOfChange(answer)) return
  const { ok, msg } = answer
  toast(ok ? '刚才的操作已完成' : msg || '操作失败', ok)
}

const newestOf = new Map<string, unknown>()

/** Goes on only for the newest request of that name: for a search whose replies may overtake each other. */
export function latest<T>(name: string, work: Promise<T>): Promise<T> {
  newestOf.set(name, work)
  return new Promise((go) => void settled(work).then((answer) => newestOf.get(name) === work && go(answer)))
}

/** As `latest`, and only while this screen is still shown. */
export const newest = <T>(name: string, work: Promise<T>) => here(latest(name, work))

/** Whether one of these screens is open, or on its way. */
export const isOpen = (...names: ScreenName[]) => names.includes(opened().step.name)

/** Whether the open screen has drawn itself. What it loads from then on ends in a sheet, or in drawing it anew. */
export const isDrawn = () => isInSight(opened())

/** Draws "加载中…" for a screen that takes long. If that ends in a sheet or a refusal, the screen from before returns. */
export const showWaiting = (view: unknown) => drawInstead(() => draw(view))

/**
 * Draws a screen into the content area. Drawing the same screen again updates it in place, with its focus, caret
 * and scroll position; a newly opened one begins afresh at the top. A function is asked again whenever its user has done something.
 */
export function drawScreen(view: unknown) {
  const mine = opened()
  if (mine.leadsAway) closeSheets()
  mine.leadsAway = false
  takePlace()
  draw(view)
}

/** Draws a screen that is one page: its head, and its parts one below the other. */
export const drawPage = (...parts: Parts | [() => Parts]) =>
  drawScreen(isFunction(parts) ? () => page(...parts[0]()) : page(...parts))

type Parts = Parameters<typeof page>
const isFunction = (parts: Parts | [() => Parts]): parts is [() => Parts] => typeof parts[0] === 'function'

function draw(view: unknown) {
  const mine = opened()
  const { step: shown } = mine
  const isNew = !isInSight(mine)
  state.tab = shown.tab = TAB_OF[shown.name] ?? shown.tab ?? state.tab
  if (shown !== trail.at(-1)) addStep(shown)
  drawContent(mine, view, shown.name)
  setBusy(false)
  if (isNew) {
    scrollTo(0, 0)
    takeFocus()
  }
  document.documentElement.classList.toggle('at-part', shown.name === part)
  table.afterDraw()
  $('#bottom')!.hidden = FULL_SCREEN.has(shown.name) || $('#content .appr-tabs') !== null
}

/** The keyboard and screen readers go on at the new screen's title. */
function takeFocus() {
  const content = $('#content')!
  if ($('dialog[open]')) return
  const start = content.querySelector('h1') ?? content
  start.tabIndex = -1
  start.focus({ preventScroll: true })
}

const SCREEN_OF = { msg: 'vChatList', todo: 'vTodo', addr: 'vNewChat', mine: 'vMine' } as const

/** Opens one of the five tabs. */
export function showTab(tab: Tab): Promise<void> {
  state.tab = tab
  table.buildBars()
  if (tab !== 'wk') return show(SCREEN_OF[tab])
  const name = state.role === 'staff' ? 'vMytask' : 'vDashboard'
  // Every way begins at the workbench, so nothing lies behind it.
  trail.length = tappedBack() && trail[0]?.name === name ? 1 : 0
  return show(name)
}

/** For a screen whose opening starts something, such as a call or a recording: going back never opens it again. */
export function passOver() {
  opened().step.passed = true
}

/** How often the user can go back before nothing is left but to leave the application. */
export function stepsBack() {
  const first = trail[0]?.name
  if (!first) return 0
  return trail.length - (first === part || TAB_SCREENS.includes(first) ? 1 : 0)
}

/** Returns to the screen before this one, with its record and at its place, or to the current tab when there is none. */
export async function goBack(): Promise<void> {
  trail.pop()
  const step = trail.at(-1)
  if (!step) return part ? open({ name: part, values: [] }) : showTab(state.tab)
  await returnTo(step)
}

async function returnTo(step: Step) {
  trail.length = trail.indexOf(step) + 1
  table.buildBars()
  stay()
  await open(step)
  if (opened().step === step && step.place) findPlace(step.place)
}
