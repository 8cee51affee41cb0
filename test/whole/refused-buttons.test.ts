/** No button and no notice leads into a refusal: what the back end would forbid its user isn't drawn. */
import type { BrowserContext, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { NOTICE_KINDS } from '../../api/messaging/notice-kinds'
import { MODULES } from '../../api/modules'
import { ROLE_TEMPLATES } from '../../api/org/role-templates'
import { openHouse, openTab, press, signIn, tap } from '../browser'
import { newCompany, person } from '../company'
import { inspector } from './inspector'
import './findings'

const house = await openHouse()

/** A link to a screen, and the taps that lead on from there. */
type Place = [link: string, ...taps: string[]]
/**
 * The worker and the manager are both led through these. The links become the query of the page's
 * address.
 */
const PLACES: Place[] = [
  ['go=wms', '多仓库管理'],
  ['go=wms', '原料档案'],
  ['go=wms', '物流管理'],
  ['fn=vDevices'],
  ['fn=vEquipHome'],
  ['go=home'],
  ['go=erp'],
]
/**
 * Only the manager's test adds these.
 */
const OF_MANAGERS: Place[] = [
  ['fn=vPurchase'],
  ['fn=vQuotation'],
  ['fn=vInspectPlan'],
  ['go=qc', '待检'],
  ['go=wk', '会议中心', '会议室管理'],
]

test('a worker finds no button that is refused', async () => {
  const page = await house.open()
  await signIn(page, 'staff')
  expect(await refusedButtons(page, PLACES)).toEqual([])
})

test('a manager whose role may only look finds no button that is refused', async () => {
  const [office, page] = await Promise.all([house.open(), house.open()])
  await signIn(office, 'admin')
  // The token from the admin's browser lets the test send requests as them, without going through
  // the screens.
  const owner = person(house, await office.evaluate(() => localStorage.ly_token))
  // One right to look for each module and none to change anything, so a button that writes may
  // only be drawn if its request needs no further right.
  const perms = Object.keys(MODULES).map((module) => `${module}.view`)
  await owner.send('POST /perm/role/save', { id: 0, name: '只看', note: '', perms })
  const [role, members] = await Promise.all([owner.send('GET /perm/roles'), owner.send('GET /perm/members')])
  const manager = members.list.find(({ phone }) => phone.endsWith('02'))!
  await owner.send('POST /perm/assign', {
    uid: manager.uid,
    roleId: role.find(({ name }) => name === '只看')!.id,
  })
  // The role must be assigned and this right set before the manager signs in below, so that their
  // screens are drawn with both.
  await owner.send('POST /stock/perm/set', { user_id: manager.uid, see_price: 1 })
  await signIn(page, 'manager')
  expect(await refusedButtons(page, [...PLACES, ...OF_MANAGERS])).toEqual([])
})

test('no notice leads a storeman to a page that is locked to them', async () => {
  const owner = await newCompany(house, '沈海棠', 'metal')
  const storeman = await owner.hire('何青', '员工')
  const { n: name, p: perms } = ROLE_TEMPLATES.find(({ n }) => n === '仓管员')!
  await owner.send('POST /perm/role/save', { name, note: '', perms })
  const { roles } = await owner.send('GET /perm/members')
  // The company is new, so the first role in its list is taken to be the one just saved.
  await owner.send('POST /perm/assign', { uid: storeman.id, roleId: roles[0]!.id })

  const page = await storeman.open('', { size: 'desktop' })
  const context = page.context()
  // The page is already open, and an init script runs only in documents loaded later. The reload
  // below brings in both this script and the made-up notices.
  await context.addInitScript(`if (window === top) inspecting = (${inspector})()`)
  // One that has been read is a button only where it opens something.
  const read = { content: '', created_at: '2031-12-17 08:00:00', is_read: true }
  // There is one notice of each kind, with the kind in its title, so a failure names the kind that
  // caused it.
  const list = NOTICE_KINDS.map((kind, id) => ({ ...read, id, kind, title: `关于${kind}。` }))
  const data = { list, unread: 0 }
  await context.route('**/api/notice/list?*', (route) => route.fulfill({ json: { ok: true, data } }))
  await page.reload()
  const toNotices = async () => {
    await openTab(page, '消息')
    await press(page, '查看全部')
    await calm(page)
  }
  await toNotices()

  // Collects two signs of a locked page: a 403 answer to any request, reading ones included, and a
  // lock drawn on the screen. The title says which notice was being opened.
  const locked = new Set<string>()
  let title = ''
  page.on('response', (response) => response.status() === 403 && locked.add(title + response.url()))
  const ways = page.locator('.notice').getByRole('button')
  const count = await ways.count()
  // Without this, an empty list would pass the test with nothing tapped.
  expect(count).toBeGreaterThan(30)
  for (let at = 0; at < count; at++) {
    title = (await ways.nth(at).textContent())!.trim()
    await ways.nth(at).click()
    await calm(page)
    // Whether people can prove their names is up to the platform, not to their rights.
    const lock = page.locator('.empty', { hasText: '🔒', hasNotText: '平台未开通' })
    if (await lock.count()) locked.add(title)
    // This also closes any dialog the notice opened. The list is fetched anew only if the notice
    // led to another screen, and as its answer is fixed, `nth(at)` goes on counting in the same
    // order.
    if (await page.evaluate(hasLeft, 'vSysNotices')) await toNotices()
  }
  expect([...locked]).toEqual([])
})

/** Taps every button of the places, fills in what it opens, and answers the requests that were forbidden. */
async function refusedButtons(page: Page, places: Place[]) {
  // Four pages of one context share the sign-in, the queue and the findings. `shift` takes a place
  // off the queue in one go, so no two pages try the same one.
  const found = new Set<string>()
  const waiting = [...places]
  const look = async (page: Page) => {
    for (let place; (place = waiting.shift());) await tryButtons(page, place, found)
  }
  const context = page.context()
  await context.addInitScript(`if (window === top) inspecting = (${inspector})()`)
  await neverChange(context)
  await Promise.all([look(page), ...[1, 2, 3].map(async () => look(await context.newPage()))])
  return [...found]
}

/** The back end looks at the right first. Then it can't read the body, and nothing has changed. */
function neverChange(context: BrowserContext) {
  // A request that is allowed fails over its broken body, and one that is forbidden gets a 403.
  // That is why `tryButtons` counts 403 alone.
  return context.route('**/api/**', (route) =>
    route.request().method() === 'GET' ? route.continue() : route.continue({ postData: '{' }),
  )
}

async function tryButtons(page: Page, [link, ...taps]: Place, found: Set<string>) {
  // The listener reads this when an answer arrives, so each refusal is put down to the button
  // tapped last. Waiting for calm after each step keeps late answers from being blamed on the next
  // button.
  let button = ''
  // The page is used for several places, and the last place's listener would report this one's
  // refusals under its own name.
  page.removeAllListeners('response')
  page.on('response', (response) => {
    const [method, path] = [response.request().method(), new URL(response.url()).pathname]
    if (response.status() === 403 && method !== 'GET')
      found.add(`${[link, ...taps, button].join(' › ')}: ${path}`)
  })
  const arrive = async () => {
    await page.goto(`${house.address}local.html?${link}`)
    await calm(page)
    for (const name of taps) {
      await tap(page, name)
      await calm(page)
    }
  }
  await arrive()
  const screen = await page.evaluate(() => inspecting.content().dataset.screen)
  for (const name of await page.evaluate(buttonNames)) {
    button = name
    // The names were gathered before the first tap, and a button may have gone since.
    if (!(await page.evaluate(tapButton, name))) continue
    // What opens may ask, want a form filled in, or both in turn.
    for (let step = 0; step < 3; step++) {
      await calm(page)
      if (!(await page.evaluate(goOn))) break
    }
    await calm(page)
    // On the same screen the next button can follow at once. Otherwise it takes one step back, and
    // if that doesn't restore the screen, the whole way is walked again.
    if (!(await page.evaluate(hasLeft, screen))) continue
    await page.evaluate(() => history.back())
    await calm(page)
    if (await page.evaluate(hasLeft, screen)) await arrive()
  }
}

const calm = (page: Page) => page.evaluate(() => inspecting.settled())

/** Of buttons that differ only by their record's number, one will do. */
function buttonNames() {
  const buttons = [
    ...document.querySelectorAll<HTMLElement>('#content button:not(.back, .tab, .chip, .opens)'),
    ...[...document.querySelectorAll<HTMLElement>('#content .opens')].slice(0, 1),
  ]
  return [
    ...new Set(
      buttons.filter((each) => each.checkVisibility()).map(({ innerText }) => innerText.replace(/\d/g, '')),
    ),
  ]
}

function tapButton(name: string) {
  const buttons = [...document.querySelectorAll<HTMLElement>('#content button')]
  const button = buttons.find(({ innerText }) => innerText.replace(/\d/g, '') === name)
  button?.click()
  return button !== undefined
}

/** Closes what has opened over the screen; true when another one is in its place. */
function hasLeft(screen?: string) {
  for (const each of document.querySelectorAll('dialog[open]')) {
    // Pressing Escape sends the same event, so code that waits for the dialog learns that it was
    // cancelled. Removing it then works even if a handler keeps it open.
    each.dispatchEvent(new Event('cancel', { cancelable: true }))
    each.remove()
  }
  return inspecting.content().dataset.screen !== screen
}

/** Fills the empty fields of what is topmost, and sends it. */
function goOn() {
  // The last open dialog in the document counts as the topmost. With none open, the screen itself
  // is filled in.
  const sheet = [...document.querySelectorAll('dialog[open]')].at(-1)
  const part = sheet ?? document.querySelector('#content')!
  for (const field of part.querySelectorAll<HTMLInputElement | HTMLSelectElement>(
    'input:not([type="checkbox"]), textarea, select',
  )) {
    if (field.value) continue
    if (field instanceof HTMLSelectElement) field.selectedIndex = field.options.length - 1
    else field.value = field.type === 'date' ? '2031-12-17' : '1'
    // Setting a value from a script fires no events, so the screen wouldn't notice it without
    // these two.
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.dispatchEvent(new Event('change', { bubbles: true }))
  }
  // Selectors are matched against the whole document, so `dialog[open]` also holds when `part` is
  // that dialog. On the bare screen only a form's main button counts, and when there is none, the
  // false result ends the caller's loop.
  const send = [...part.querySelectorAll<HTMLElement>('.form .btn.main, dialog[open] .btn.main')].at(-1)
  send?.click()
  return send !== undefined
}
