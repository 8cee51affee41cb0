/*
 * Checks how screens take each other's place: which opening wins, what goes on under a sheet or a
 * refusal, where Back leads, and what a page keeps when it is drawn again. Screens come from the
 * proxy `any`, which asks `own` first and otherwise draws the screen's bare name, so most
 * expectations just read the text of `#content`. Before each test the page is laid out, `own` is
 * set back to three special screens and the tab `wk` is shown to an admin. What a test changes in
 * `state` beyond the role outlives it, as the modules are shared.
 */
import { html } from 'lit-html'
import { button, page } from '../../kit/page'
import { myConfirm, say, sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { row, rows } from '../../kit/records'
import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { openLink } from './deep-links'
import { drawAgain } from '../../kit/following'
import {
  backTo,
  drawScreen,
  chosenHere,
  goBack,
  here,
  isOpen,
  leaving,
  newest,
  openByRights,
  passOver,
  redraw,
  show,
  showTab,
  useScreens,
} from './routing'
import { ready, saved } from '../requests/service'
import { state } from '../session/user'
import { initSwipeBack } from './system-back'
import { layOut } from '../../testing/page'

/** Screens of this test by name; every other one draws its name. */
let own: Record<string, () => Promise<object>>

/**
 * The cast admits names that exist in these tests alone, with whatever values they take.
 */
const open = show as (name: string, ...values: unknown[]) => Promise<void>
const shown = () => document.querySelector('#content')!.textContent!.trim()
const later = <T>(value: T, after: number) => new Promise<T>((go) => setTimeout(go, after, value))

const any = new Proxy({} as Record<string, () => Promise<object>>, {
  // `any` is what an async function returns, so the promise looks for a `then` on it. If it found
  // a function there, it would call that as a thenable, and the screens would never arrive.
  get: (_, name: string) =>
    name === 'then' ? undefined : (own[name] ?? (async () => ({ [name]: () => drawScreen(name) }))),
})
/** As when the page starts. */
const begin = () => useScreens({ screens: async () => any, afterDraw() {}, buildBars() {} })

beforeAll(() => {
  begin()
  initSwipeBack()
})

beforeEach(async () => {
  // `drawContent` and `drawInstead` use `#content` and `#bottom` without checking that they exist,
  // so both must stand before a screen opens.
  layOut('<b id="ptitle"></b><div id="content"></div><nav id="bottom"></nav>')
  own = {
    vRecord: async () => ({ vRecord: (no: string) => drawScreen(`record ${no}`) }),
    vCall: async () => ({ vCall: () => (passOver(), drawScreen('call')) }),
    // It draws, and opens `vList` a moment later while its own opening still runs: that is what
    // makes it a screen that only leads on.
    vGone: async () => ({ vGone: async () => (drawScreen('loading'), await later(0, 1), open('vList')) }),
  }
  // The role comes before the tab, because it decides what `wk` opens: `vDashboard` for an admin,
  // which is also where `wayBack` stops.
  state.role = 'admin'
  await showTab('wk')
})

test('the newest opening wins over a module that loads slowly', async () => {
  own.vSlow = () => later({ vSlow: () => drawScreen('slow') }, 30)
  const slow = open('vSlow')
  await open('vFast')
  // Without this wait the test would end before the slow module arrives, and prove nothing.
  await slow
  expect(shown()).toBe('vFast')
})

test('a screen that a link opens over an unfinished workbench never passes for the workbench', async () => {
  own.vMytask = () => later({ vMytask: () => drawScreen('vMytask') }, 30)
  // For staff, `wk` opens `vMytask`, whose module takes 30 ms here, so the link comes while the
  // workbench is still loading.
  state.role = 'staff'
  const workbench = showTab('wk')
  const linked = open('vLinked')
  // Asked before anything is awaited: the newest opening counts at once, not when it draws. The
  // cast merely satisfies the type.
  expect(isOpen('vLinked' as 'vWms')).toBe(true)
  await Promise.all([workbench, linked])
  expect(shown()).toBe('vLinked')
})

test('a screen that a link opens first of all never passes for the workbench either', async () => {
  begin()
  state.role = 'staff'
  await open('vLinked')
  expect(isOpen('vLinked' as 'vWms')).toBe(true)
})

test('a sheet that loads slowly stands over the screen from which it was opened', async () => {
  let close = () => {}
  own.vSlowSheet = async () => {
    // The module holds back until the loading text has replaced the chat. The sheet then draws
    // nothing in the content area, so the chat has to be brought back.
    await expect.poll(shown).toMatch('加载中…')
    return { vSlowSheet: () => ({ close } = sheet('导入', () => '表格')) }
  }
  await open('vList')
  own.vFriendChat = async () => ({ vFriendChat: () => drawScreen('chat') })
  await open('vFriendChat')
  await open('vSlowSheet')
  expect(shown()).toBe('chat')
  // A chat has its field where other screens have the bar.
  expect(document.querySelector<HTMLElement>('#bottom')!.hidden).toBe(true)
  close()
  await goBack()
  // The sheet has left no step behind: one Back leads from the chat to the list.
  expect(shown()).toBe('vList')
})

test.each([
  ['a sheet', () => void sheet('扫一扫', () => '')],
  ['a sheet that needs its data first', () => later(0, 20).then(() => void sheet('计算器', () => ''))],
  ['a refusal', () => {}],
])(
  'under %s, the page goes on: its timers, and the replies that come meanwhile',
  async (over, drawsNothing) => {
    // A module is loaded once, so each case has screens of its own.
    const below = `page below ${over}`
    const stopped: string[] = []
    // The page puts the resolver of its pending reply here, so that the test decides when the
    // reply comes.
    let change = () => {}
    let word = 'waiting'
    own[over] = async () => ({ [over]: drawsNothing })
    own[below] = async () => ({
      async [below]() {
        leaving(() => stopped.push('page'))
        // Given as a function, the view reads `word` afresh at each drawing; a plain text would
        // stay as it was.
        drawScreen(() => word)
        await here(new Promise<void>((go) => (change = go)))
        word = 'loaded'
      },
    })
    // Not awaited, because this opening lasts until `change` is called.
    void open(below)
    await expect.poll(shown).toBe('waiting')
    const opening = open(over)
    // The reply comes while the other opening is under way. It has to wait until that one turns
    // out to draw nothing, and must not be lost.
    change()
    await opening
    await expect.poll(shown).toBe('loaded')
    const again = open(over)
    // The second round does the same with a redrawing instead of a reply.
    word = 'changed'
    drawAgain()
    await again
    await expect.poll(shown).toBe('changed')
    expect(stopped).toEqual([])
    await open('vOther')
    expect(stopped).toEqual(['page'])
    // The page has been left by now, so following its data must not bring it back over `vOther`.
    // The turn of the event loop below gives a wrong drawing time to show.
    drawAgain()
    await new Promise((go) => setTimeout(go))
    expect(shown()).toBe('vOther')
  },
)

test('a screen returns when a button of its own has loaded slowly what its sheet offers', async () => {
  own.vContracts = async () => ({ vContracts: () => drawScreen('contracts') })
  await open('vContracts')
  // Called directly, as a button of the shown page would do, so no opening begins here whose end
  // could bring the page back.
  await ready([], later({ ok: true as const, data: [] }, 300))
  expect(shown()).toBe('contracts')
})

test('a page that is opened from a sheet isn’t covered by it, but by the message that comes with it', async () => {
  const titles = () => [...document.querySelectorAll('dialog[open] h2')].map((title) => title.textContent)
  const tap = (text: string) =>
    [...document.querySelectorAll<HTMLElement>('dialog[open] .btn')]
      .find((button) => button.textContent!.trim() === text)!
      .click()
  await open('vRecord', 'A1')
  // The third button shows its message before it opens `A2`. Sheets are noted at the tap, before
  // the button's own handler runs, so the message isn't among those that `A2` closes.
  sheet('工单', () => [
    button('刷新', redraw),
    button('扫码', () => open('vScan')),
    button('下一单', () => (myConfirm('请注意', ''), open('vRecord', 'A2'))),
  ])
  own.vScan = async () => ({ vScan: () => void sheet('扫一扫', () => button('关闭', () => {})) })
  tap('刷新')
  await expect.poll(() => document.querySelector('[aria-busy=true]')).toBeNull()
  tap('扫码')
  await expect.poll(titles).toEqual(['工单', '扫一扫'])
  tap('下一单')
  await expect.poll(shown).toBe('record A2')
  expect(titles()).toEqual(['请注意'])
  // Dialogs left open would be found by the tests that follow.
  for (const dialog of document.querySelectorAll('dialog')) dialog.close()
})

test('a refusal that comes slowly leaves the user on the screen from which they asked', async () => {
  own.vSlowRefusal = async () => {
    await expect.poll(shown).toMatch('加载中…')
    return { vSlowRefusal: () => say('权限不足') }
  }
  await open('vList')
  await open('vRecord', 'A1')
  // Not awaited yet: the screen returns what `say` returns, so the opening may last until the
  // click below answers the message.
  const refused = open('vSlowRefusal')
  await expect.poll(() => document.querySelector('dialog[open]')).toBeTruthy()
  document.querySelector<HTMLElement>('dialog[open] .btn')!.click()
  await refused
  expect(shown()).toBe('record A1')
  await goBack()
  expect(shown()).toBe('vList')
})

test('a module that does not load offers another try, and loads then', async () => {
  let tries = 0
  own.vFlaky = async () => {
    // `tries` is 0 at the first load, which throws, and 1 at the second, which succeeds. If the
    // failed load were remembered, the second would never be asked for.
    if (!tries++) throw new Error('offline')
    return { vFlaky: () => drawScreen('there') }
  }
  await open('vFlaky')
  document.querySelector<HTMLElement>('#content .empty button')!.click()
  await expect.poll(shown).toBe('there')
})

test('late replies never draw over another screen, nor over a newer reply', async () => {
  const ask = async (text: string, after: number) => drawScreen(await newest('search', later(text, after)))
  own.vSearch = async () => ({ vSearch: () => drawScreen('empty') })
  await open('vSearch')
  // The older question is answered last, after 40 ms against 10. At 60 ms both replies are in, and
  // the newer one must still stand.
  void ask('old', 40)
  void ask('new', 10)
  await later(0, 60)
  expect(shown()).toBe('new')
  void here(later('late', 20)).then(drawScreen)
  await open('vOther')
  await later(0, 40)
  expect(shown()).toBe('vOther')
})

test('what a screen left running stops when it is left, and not when it draws again', async () => {
  const stopped: string[] = []
  own.vCamera = async () => ({
    vCamera() {
      leaving(() => stopped.push('camera'))
      drawScreen('camera')
    },
  })
  await open('vCamera')
  drawScreen('camera on')
  expect(stopped).toEqual([])
  await open('vOther')
  // A second screen after the first shows that the camera is stopped once, not again with each
  // later opening.
  await open('vAnother')
  expect(stopped).toEqual(['camera'])
})

describe('going back', () => {
  test('nobody is led back to a module that they may not see', () => {
    Object.assign(state, { role: 'staff', perms: ['device.view'] })
    expect(backTo('返回产线', 'vLines')[0]).toBe('返回工作台')
    state.perms = ['device.view', 'mes.view']
    expect(backTo('返回产线', 'vLines')[0]).toBe('返回产线')
    // The set-up before each test resets the role but not the rights.
    state.perms = undefined
  })

  test('shows the views before, then the current tab', async () => {
    for (const name of ['vErp', 'vMes', 'vMes', 'vWms']) await open(name)
    await goBack()
    expect(shown()).toBe('vMes')
    await goBack()
    expect(shown()).toBe('vErp')
    // `vMes` was opened twice running but counts once, so the trail is used up after two steps and
    // this Back falls to the tab `wk`. The next one follows whatever tab is set by then.
    await goBack()
    state.tab = 'msg'
    await goBack()
    expect(shown()).toBe('vChatList')
  })

  /** What each Back shows, down to the workbench. */
  async function wayBack() {
    const seen: string[] = []
    // The limit of 50 ends the loop if Back goes round in circles and never reaches the workbench.
    while (shown() !== 'vDashboard' && seen.length < 50) {
      await goBack()
      seen.push(shown())
    }
    return seen.slice(0, -1)
  }

  test.each([
    [
      'returns to screens without a key, with their records',
      'vList vRecord:7 vA vRecord:8 vB',
      'record 8,vA,record 7,vList',
    ],
    ['takes a screen that was opened again as one step', 'vList vRecord:7 vRecord:7 vA', 'record 7,vList'],
    ['forgets what lay above a screen that the user returned to', 'vList vRecord:7 vEdit vRecord:7', 'vList'],
    ['passes over a screen that starts something', 'vList vCall vA', 'vList'],
    ['passes over a screen that only led on', 'vA vGone', 'vA'],
  ])('%s', async (_, way, back) => {
    // `vRecord:7` becomes `open('vRecord', '7')`; a step without a colon opens with no value.
    for (const step of way.split(' ')) await open(...(step.split(':') as [string]))
    expect((await wayBack()).join()).toBe(back)
  })

  test('doesn’t lead into a saved form, nor to the page whose back link was tapped', async () => {
    const save = () => saved(Promise.resolve({ ok: true, data: null }), { next: () => open('vSaved') })
    own.vNew = async () => ({ vNew: () => drawScreen(form({ name: field.text('名称') }).view('保存', save)) })
    own.vSaved = async () => ({ vSaved: () => drawScreen(page({ back: ['返回', () => open('vOther')] })) })
    await open('vList')
    await open('vNew')
    document.querySelector<HTMLElement>('#content .btn')!.click()
    await expect.poll(shown).toContain('返回')
    // It has to be a real click: a listener on the window notes that `.back` was tapped, and
    // calling the handler directly would pass it by.
    document.querySelector<HTMLElement>('.back')!.click()
    await expect.poll(shown).toBe('vOther')
    // The way was `vList`, `vNew`, `vSaved`, `vOther`. The form drops out because it was saved,
    // the next page because its ‹ was tapped.
    expect(await wayBack()).toEqual(['vList'])
  })

  // The screen just before decides: in the second case `vQuoteList` lies further back and doesn't
  // count. From `vMes`, which has no wording of its own, the default applies.
  test.each([
    ['vMes', '返回工单', 'vWorkOrders'],
    ['vQuoteList vWorkOrders', '返回工单', 'vWorkOrders'],
    ['vWorkOrders vQuoteList', '返回报价', 'vQuoteList'],
  ])('after %s, ‹ says %s and leads there', async (way, text, to) => {
    own.vWoOps = async () => ({
      vWoOps: () => drawScreen(page({ back: backTo('返回工单', 'vWorkOrders', { vQuoteList: '返回报价' }) })),
    })
    for (const step of way.split(' ')) await open(step)
    await open('vWoOps')
    expect(shown()).toContain(text)
    document.querySelector<HTMLElement>('.back')!.click()
    await expect.poll(shown).toBe(to)
  })

  test.each([
    ['by ‹', () => document.querySelector<HTMLElement>('.back')!.click(), []],
    [
      'by ‹ that names what it begins with',
      () => document.querySelector<HTMLElement>('.back')!.click(),
      ['all'],
    ],
    ['by Back', () => void goBack(), []],
    ['by saving a record', () => document.querySelector<HTMLElement>('#content .btn')!.click(), []],
  ])('%s finds the next record of a long list under the thumb, and the filter', async (_, back, named) => {
    let orders = Array.from({ length: 300 }, (_, at) => `SO-${at}`)
    // Heights run from 20 to 200 px, so `SO-200` gets 20 + 4 × 30 = 140. With rows this uneven,
    // its position can't be worked out from its number in the list.
    const line = (no: string) =>
      row({ title: no, text: html`<div .style=${`height: ${20 + (Number(no.slice(3)) % 7) * 30}px`}></div>` })
    own.vOrders = async () => ({
      async vOrders() {
        const chosen = chosenHere({ only: '' })
        // The filter is set only if none was kept from the last visit.
        chosen.only ||= '待发货'
        // The list comes after the screen has opened, so a single scroll at the start would find
        // nothing to scroll to.
        await later(0, 20)
        drawScreen([chosen.only, rows(orders, line)])
      },
    })
    own.vOrder = async () => ({
      vOrder: () =>
        drawScreen(
          page(
            { back: ['返回订单', () => open('vOrders', ...named)] },
            form({ name: field.text('备注') }).view('保存', () =>
              saved(Promise.resolve({ ok: true, data: null }), { next: () => open('vOrders') }),
            ),
          ),
        ),
    })
    // `NaN` as long as the row isn't drawn. The whole number is compared, so `SO-20` isn't taken
    // for `SO-200`.
    const topOf = (no: string) =>
      Math.round(
        [...document.querySelectorAll('.row')]
          .find(({ textContent }) => textContent.includes(`${no} `) || textContent.trim() === no)
          ?.getBoundingClientRect().top ?? NaN,
      )
    await open('vOrders')
    // Rows are drawn as the page nears them, so this scrolls by 400 px at a time, with a pause for
    // drawing, until `SO-200` exists.
    for (let down = 0; Number.isNaN(topOf('SO-200')); down += 400) {
      scrollTo(0, down)
      await later(0, 20)
    }
    await later(0, 50)
    const top = topOf('SO-200')
    await open('vOrder')
    expect(scrollY).toBe(0)
    // A colleague has settled one meanwhile.
    orders = orders.filter((no) => no !== 'SO-3')
    back()
    await expect.poll(() => topOf('SO-200')).toBe(top)
    expect(shown()).toContain('待发货')
    await open('vOther')
    await open('vOrders')
    // Opened from another screen in the ordinary way, the list starts at its top: the kept place
    // belongs to going back.
    expect(scrollY).toBe(0)
  })

  test('finds the place among records that read alike', async () => {
    // Each text occurs twenty times, so the text alone doesn't tell which record was in sight; the
    // nearest match to the old place has to win.
    const logs = Array.from({ length: 60 }, (_, at) => ['拜访客户', '整理仓库', '外出送货'][at % 3]!)
    own.vLogs = async () => ({ vLogs: () => drawScreen(rows(logs, (title) => row({ title }))) })
    await open('vLogs')
    scrollTo(0, 1200)
    await open('vLog')
    await goBack()
    await later(0, 100)
    expect(scrollY).toBe(1200)
    // As after an action on one of them.
    await redraw()
    expect(scrollY).toBe(1200)
  })

  test('reaches forty screens, then the current tab', async () => {
    for (let i = 1; i <= 42; i++) await open(`vStep${i}`)
    for (let i = 0; i < 40; i++) await goBack()
    // 42 screens were opened and forty steps are kept, so forty times Back ends at `vStep2`.
    // `vStep1` has been forgotten, and the next Back shows the tab.
    expect(shown()).toBe('vStep2')
    state.tab = 'mine'
    await goBack()
    expect(shown()).toBe('vMine')
  })

  // Of these, only the swipe that starts at 10 px and goes 100 px across with 50 px of drift leads
  // back. The others start too far in, are too short, or drift too much.
  test.each([
    ['from 27 px', 27, [130, 0], false],
    ['80 px with 50 px drift', 10, [80, 50], false],
    ['100 px with 50 px drift', 10, [100, 50], true],
    ['70 px', 10, [70, 0], false],
    ['scrolling', 10, [200, 61], false],
  ])('by a swipe: %s', async (_, from, [across, along], goes) => {
    await open('vErp')
    await open('vMes')
    const touch = (type: string, x: number, y: number) => {
      const finger = new Touch({ identifier: 1, target: document.body, clientX: x, clientY: y })
      document.body.dispatchEvent(new TouchEvent(type, { touches: [finger], bubbles: true }))
    }
    touch('touchstart', from, 300)
    touch('touchmove', from + across!, 300 + along!)
    // The cases that expect no change need this pause too, or a wrongly started Back would go
    // unnoticed.
    await later(0, 5)
    expect(shown()).toBe(goes ? 'vErp' : 'vMes')
  })
})

test.each([
  ['admin', 'wk', 'vDashboard'],
  ['staff', 'wk', 'vMytask'],
  ['staff', 'mine', 'vMine'],
  ['admin', 'addr', 'vNewChat'],
] as const)('%s: the tab %s opens %s, and what is opened there belongs to it', async (role, tab, screen) => {
  state.role = role
  await showTab(tab)
  expect([shown(), state.tab]).toEqual([screen, tab])
  await open('vList')
  expect(state.tab).toBe(tab)
})

test('a record is opened anew with what it was opened with', async () => {
  await open('vRecord', 'PO-7')
  // No record is named here, so `PO-7` must come from the step that the opening has kept.
  await openByRights()
  expect(shown()).toBe('record PO-7')
})

test('the bottom bar makes room for views that take the whole page', async () => {
  const bar = document.querySelector<HTMLElement>('#bottom')!
  await show('vApprovalCenter')
  expect(bar.hidden).toBe(true)
  await show('vChatList')
  expect(bar.hidden).toBe(false)
})

test('drawing again keeps focus, caret and scroll position; opening again begins afresh', async () => {
  const form = (note: string) =>
    drawScreen(
      html`<input />
        <p>${note}</p>
        <div .style=${'height: 3000px'}></div>`,
    )
  own.vForm = async () => ({ vForm: () => form('first') })
  await open('vForm')
  const field = document.querySelector('input')!
  // Typed into the element and not part of the template, so it survives only if the same element
  // stays in the page.
  field.value = '铜版纸 157g'
  field.focus({ preventScroll: true })
  field.setSelectionRange(2, 3)
  scrollTo(0, 500)
  // Still the same opening, so the page is updated in place. `open` further down begins a new one,
  // for which the content is emptied first and the field is made anew.
  form('second')
  expect(shown()).toBe('second')
  expect(document.activeElement).toBe(field)
  expect([field.value, field.selectionStart, field.selectionEnd, scrollY]).toEqual(['铜版纸 157g', 2, 3, 500])
  await open('vForm')
  expect([document.querySelector('input')!.value, scrollY]).toEqual(['', 0])
})

// It comes last, because a page that was embedded stays so.
test('an embedded page whose link is refused says so', async () => {
  // A link may name this screen, but it draws nothing, so the content is still blank when
  // `openLink` looks, and the embedded page gets its notice.
  own.vApprPerm = async () => ({ vApprPerm() {} })
  await openLink('', 'vApprPerm', true)
  expect(shown()).toMatch('没有可显示的页面')
})
