/*
 * Checks how screens and saves behave when replies come late, out of order or as refusals. Each
 * test starts on a fresh page showing `vFire`, whose loads stay pending in `asked` until the test
 * settles them by number with `answer`. The tests then tap buttons or open other screens, and read
 * the result from the page's text, its toasts or the number of loads.
 */
import { html } from 'lit-html'
import { beforeEach, expect, test, vi } from 'vitest'
import { page as browser, userEvent } from 'vitest/browser'
import type { Reply } from '../../../api/contract'
import { drawScreen, redraw, type ScreenName, show } from '../routing/routing'
import { openPage } from '../../testing/page'
import { search, tabs } from '../../kit/choices'
import { sheet } from '../../kit/dialogs'
import { field, form } from '../../kit/form'
import { page } from '../../kit/page'
import { saved, service, together } from './service'

/**
 * One resolver for each call of `load`, in order of the calls: `asked[1]` answers the second load.
 */
let asked: ((reply: Reply<string[]>) => void)[] = []
/**
 * Not reset between tests, so later ones match from "：" on, whichever tab is open.
 */
let tab: 'devices' | 'alarms' = 'devices'
let letGo = () => {}

function vFire() {
  return service({
    frame: (content) => page({ title: '消防管理' }, content),
    load: () => new Promise<Reply<string[]>>((answer) => asked.push(answer)),
    // As this is a function, a tab change draws it again from the names at hand, without a load.
    content: (names) => () => [
      tabs([['devices', '设备'] as const, ['alarms', '报警'] as const], tab, (key) => (tab = key)),
      html`<p>${tab}：${names.join('、')}</p>
        <button @click=${redraw}>刷新</button>`,
    ],
  })
}

let sought = ''
function vSearch() {
  return service({
    load: async () => ({ ok: true, data: [`找到：${sought}`] }),
    // An array is guarded by `service`: until the next reply, drawing again doesn't put an older
    // `sought` into the box.
    content: (found) => [search(sought, '搜索', (text) => (sought = text)), found],
  })
}

let formsOpened = 0
function vForm() {
  formsOpened++
  const entry = form({ name: field.text('名称') })
  drawScreen(
    page(
      {},
      entry.view('保存', () => saved(Promise.resolve(refusal as never))),
    ),
  )
}

const open = (name: string) => void show(name as ScreenName & 'vMine')
const answer = async (at: number, reply: Reply<string[]>) => {
  asked[at]!(reply)
  // The timer fires after the pending promise callbacks, so a reply that was passed on has been
  // drawn by then.
  await new Promise((go) => setTimeout(go))
}
const shown = () => document.querySelector('#content')!.textContent!.replace(/\s+/g, ' ')
const tap = (name: string) => browser.getByRole('button', { name }).click()

beforeEach(async () => {
  asked = []
  openPage({
    vFire: async () => ({ vFire }),
    vForm: async () => ({ vForm }),
    vSearch: async () => ({ vSearch }),
    vOther: async () => ({ vOther: () => drawScreen('别的页面') }),
    vSheet: async () => ({ vSheet: () => void sheet('新增设备', () => '') }),
    vSlowSheet: async () => {
      // Holds the screen's module back until the test calls `letGo`.
      await new Promise<void>((go) => (letGo = go))
      return { vSlowSheet: () => void sheet('新增设备', () => '') }
    },
  })
  open('vFire')
  // Lets `vFire` call `load`, so that each test starts with `asked[0]` pending.
  await new Promise((go) => setTimeout(go))
})

test('a screen from the back end loads, fails, tries again, and switches tabs from memory', async () => {
  expect(shown()).toMatch('消防管理 加载中…')
  await answer(0, { ok: false, msg: '设备云未配置' })
  expect(shown()).toMatch('消防管理 ⚠️设备云未配置')
  await tap('重试')
  expect(shown()).toMatch('加载中…')
  await answer(1, { ok: true, data: ['烟感一'] })
  await tap('报警')
  expect(shown()).toMatch('alarms：烟感一')
  await tap('刷新')
  await tap('刷新')
  expect(shown()).toMatch('alarms：烟感一')
  // The tab change asked for nothing, so the two refreshes are loads 2 and 3. The newer one
  // answers first, and the older reply is then dropped.
  await answer(3, { ok: true, data: ['新'] })
  await answer(2, { ok: true, data: ['旧'] })
  expect(shown()).toMatch('alarms：新')
})

test('what is drawn stays when a reload gets no answer, but not when the right to see it has gone', async () => {
  await answer(0, { ok: true, data: ['烟感一'] })
  await tap('刷新')
  await answer(1, { ok: false, msg: '网络错误', offline: true })
  expect(shown()).toMatch('网络错误，显示的是此前的数据 重试')
  expect(shown()).toMatch('：烟感一')
  expect(document.querySelector('.toast.bad')!.textContent).toBe('网络错误')
  await tap('重试')
  await answer(2, { ok: true, data: ['烟感二'] })
  expect(shown()).toMatch(/消防管理 设备.*：烟感二/)
  expect(shown()).not.toMatch('此前')
  await tap('刷新')
  // `lacksRight` takes this message for a lost right, so the old data isn't kept as it was after
  // the offline reply.
  await answer(3, { ok: false, msg: '没有权限查看消防' })
  expect(shown()).not.toMatch('烟感二')
})

test('what is typed in a search box stays until it is searched for', async () => {
  await show('vSearch' as ScreenName & 'vMine')
  const box = browser.getByRole('searchbox')
  await userEvent.click(box)
  await userEvent.keyboard('ab')
  await userEvent.keyboard('c')
  await expect.element(box).toHaveValue('abc')
  await redraw()
  expect(shown()).toMatch('找到：abc')
})

test('a reply that comes after the user has left draws nothing', async () => {
  open('vOther')
  await new Promise((go) => setTimeout(go))
  await answer(0, { ok: true, data: ['烟感一'] })
  expect(shown()).toBe('别的页面')
})

test.each([
  ['vOther', '别的页面'],
  ['vSheet', '：新'],
])('an action that ends after %s was opened reloads only a screen that is in sight', async (name, text) => {
  await answer(0, { ok: true, data: ['旧'] })
  await show(name as ScreenName & 'vMine')
  void redraw()
  // With `vOther` no second load is made, and there is nothing to answer. Below the sheet the
  // first screen is still in sight and reloads.
  asked[1]?.({ ok: true, data: ['新'] })
  await new Promise((go) => setTimeout(go))
  expect(shown()).toMatch(text)
})

test.each(['vSheet', 'vSlowSheet'])(
  'a screen whose content comes after %s was opened shows it below',
  async (name) => {
    const opening = show(name as ScreenName & 'vMine')
    if (name === 'vSlowSheet') await expect.poll(shown).toMatch('加载中…')
    await answer(0, { ok: true, data: ['烟感一'] })
    letGo()
    await opening
    await expect.poll(shown).toMatch('：烟感一')
    await tap('关闭')
    await tap('刷新')
    await answer(1, { ok: true, data: ['烟感二'] })
    expect(shown()).toMatch('：烟感二')
  },
)

test('several requests answer together, or with the first refusal', async () => {
  const two = Promise.resolve<Reply<number>>({ ok: true, data: 2 })
  const text = Promise.resolve<Reply<string>>({ ok: true, data: '二' })
  const both = await together(two, text)
  // The annotation also has the compiler check that the data keeps the order and types of the
  // requests.
  const sum: [number, string] | undefined = both.data && [...both.data]
  expect(sum).toEqual([2, '二'])
  expect(await together(two, Promise.reject(new Error('offline')))).toMatchObject({
    ok: false,
    msg: '网络错误',
  })
})

test('a save is told wherever the user is, and goes on only where it was made', async () => {
  const next = vi.fn()
  // Leaving comes first because the count adds up: 0 calls after the first round, 1 after the
  // second.
  for (const leave of [true, false]) {
    let reply!: (reply: Reply<null>) => void
    const saving = saved(new Promise<Reply<null>>((done) => (reply = done)), { done: '已保存', next })
    if (leave) open('vOther')
    reply({ ok: true, data: null })
    await saving
    expect(next).toHaveBeenCalledTimes(leave ? 0 : 1)
  }
  expect(document.querySelectorAll('.toast')).toHaveLength(2)
})

const refusal = { ok: false, msg: '同事已处理' }
// The number includes the first load: success and a plain refusal reload, 1 + 1 = 2, while `stays`
// leaves it at 1.
test.each([
  [{ ok: true, data: null }, {}, 2],
  [refusal, {}, 2],
  [refusal, { stays: true }, 1],
] as const)('after %o the screen is up to date, unless it %o', async (reply, saying, loads) => {
  await answer(0, { ok: true, data: ['烟感'] })
  // Where the screen reloads, `saved` waits for a load that this test leaves pending, so the timer
  // ends the wait.
  await Promise.race([
    saved(Promise.resolve(reply as never), saying),
    new Promise((go) => setTimeout(go, 50)),
  ])
  expect(asked.length).toBe(loads)
})

test('a form that was refused stays as it is', async () => {
  open('vForm')
  await browser.getByLabelText('名称').fill('烟感')
  // The pressed button's form has fields, so `follow` doesn't redraw after the refusal, which
  // would open the form anew.
  await tap('保存')
  await expect.element(browser.getByText('同事已处理')).toBeVisible()
  expect([formsOpened, browser.getByLabelText('名称').element()]).toEqual([
    1,
    expect.objectContaining({ value: '烟感' }),
  ])
})
