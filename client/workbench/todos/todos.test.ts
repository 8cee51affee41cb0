/*
 * These tests drive the to-do centre in a real browser page, with the back end replaced by a fetch
 * that stays open until the test calls answer with a board. That lets a test look at the loading
 * state first, leave the screen early, or send a different board after a redraw. Each request puts
 * a new function into answer, so a test must see that the request has gone out before it answers.
 * Checks read the text of the whole document, open dialogs included, or the reminder lists
 * themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { DAY } from '../../../api/times'
import type { TodoBoard } from '../../../api/workbench/todos'
import { drawScreen, goBack, redraw, show } from '../../shell/routing/routing'
import { enter, openPage } from '../../testing/page'
import { itemText } from './kinds'
import { APPROVAL_REMINDERS, MEETING_REMINDERS, type OwnReminder } from './own-reminders'

const stock = (at: number) => ({ sku: `M-${at}`, name: `纸 ${at}`, qty: 3, unit: '令', safe: 9 })
/**
 * The stock group counts 12 but carries five items, and the alarm group counts one but carries
 * none. So the chips and the "more" note work from different numbers, and the alarm card has to
 * fall back on its sub text.
 */
const BOARD: TodoBoard = {
  total: 13,
  groups: [
    {
      type: 'stock',
      icon: '📦',
      name: '库存',
      title: '低于安全线的物料',
      sub: '',
      count: 12,
      items: [1, 2, 3, 4, 5].map(stock),
    },
    { type: 'alarm', icon: '🚨', name: '告警', title: '', sub: '烟感一离线', count: 1, items: [] },
  ],
}

const REMINDER: OwnReminder = {
  id: '',
  text: '',
  owner: '岚峪',
  when: '周五',
  due: null,
  from: '例会',
  at: '',
  done: false,
}

/**
 * Answers the latest request only: each call of fetch replaces it.
 */
let answer: (board: TodoBoard) => Promise<void>

beforeEach(async () => {
  localStorage.clear()
  enter()
  vi.spyOn(window, 'fetch').mockImplementation(
    () =>
      new Promise((go) => {
        // The 20 ms give the reply time to pass through the screen's code and be drawn before the
        // test goes on. They also give a wrong drawing time to show itself.
        answer = async (data) => {
          go(Response.json({ ok: true, data }))
          await new Promise((go) => setTimeout(go, 20))
        }
      }),
  )
  const draw = (text: string) => () => drawScreen(text)
  openPage({
    vTodo: () => import('./todos'),
    vMine: async () => ({ vMine: draw('我的') }),
    vReplenish: async () => ({ vReplenish: draw('补货建议') }),
  })
})

/**
 * Templates leave line breaks and indents in the text. Collapsed to single spaces, it can be
 * matched by patterns whose dot does not cross a line break.
 */
const shown = () => document.body.textContent!.replace(/\s+/g, ' ')
const tap = (name: string | RegExp) => page.getByRole('button', { name }).first().click()

// Missing parts are left out along with their separators, and an empty name gives way to the
// number. Status 0 reads 待开工 while no status at all reads 已派工, so 0 must not be treated as
// missing. A kind that is not known still shows its name.
test.each([
  ['qc', { name: '画册', no: 'QC-1', batch: 'B2', qty: 30, unit: '本' }, '画册', 'QC-1 · 批次 B2 · 30本'],
  ['qc', { name: '', no: 'QC-1', qty: 30, unit: '本' }, 'QC-1', 'QC-1 · 30本'],
  ['stock', { ...stock(1), loc: 'WH-01' }, '纸 1', '当前 3令 / 安全线 9 · 库位 WH-01'],
  [
    'wo',
    { no: 'WO-1', name: '画册', qty: 5000, unit: '本', due: '12-30', status: 0 },
    'WO-1 · 画册',
    '数量 5,000 本 · 交期 12-30 · 待开工',
  ],
  ['wo', { no: 'WO-1', name: '画册', qty: 5, unit: '本' }, 'WO-1 · 画册', '数量 5 本 · 已派工'],
  [
    'appr',
    { type: '请假', by: '李工', no: 'L-1', urgency: '加急', date: '12-24' },
    '请假 · 李工',
    '加急 · L-1 · 12-24',
  ],
  ['join', { id: 1, name: '钱新', dept: '印刷车间', date: '12-24 08:00' }, '钱新', '印刷车间 · 12-24 08:00'],
  ['later', { id: 1, name: '别的事' }, '别的事', ''],
] as const)('a waiting item of the kind %s says %o', (type, item, main, sub) => {
  expect(itemText(type, item)).toEqual({ main, sub })
})

test('the board shows three of each kind, all in a sheet, and leads to where they are settled', async () => {
  void show('vTodo')
  await expect.poll(shown).toMatch(/待办中心.*加载中…/)
  await answer(BOARD)
  expect(shown()).toMatch(/13 项待处理.*全部 13 库存 12 告警 1.*纸 3.*还有 2 项.*烟感一离线/)
  await tap('告警 1')
  expect(shown()).not.toContain('纸 1')
  await tap('库存 12')
  await tap('查看全部')
  expect(shown()).toMatch(/库存（12）.*低于安全线的物料.*纸 5/)
  await tap('进入库存处理')
  // The sheet must be gone as well as the screen changed, since a dialog left open would lie over
  // the next screen.
  expect([shown().trim(), document.querySelector('dialog')]).toEqual(['补货建议', null])
})

test('who comes back from an item of the whole list goes on in that list', async () => {
  void show('vTodo')
  await expect.poll(shown).toContain('加载中…')
  await answer(BOARD)
  await tap('查看全部')
  await page.getByRole('dialog').getByRole('button', { name: '去处理' }).first().click()
  await expect.poll(() => shown().trim()).toBe('补货建议')
  void goBack()
  await expect.poll(shown).toContain('待办中心')
  // Coming back asks for the board again, so this answers a second request. The sheet then opens
  // by itself from the fresh board.
  await answer(BOARD)
  await expect.poll(shown).toContain('库存（12）')
  await tap('进入库存处理')
})

test('a board that arrives after the user has left draws nothing', async () => {
  void show('vTodo')
  await expect.poll(shown).toContain('加载中…')
  void show('vMine')
  await answer(BOARD)
  expect(shown().trim()).toBe('我的')
})

// Due times are whole days from now, and the tags compare calendar days: -2 gives 逾期 2 天, 1 gives
// 明天到期 and 5 gives 剩 5 天.
test('a reminder tells how near its day is, and one of an approval goes when that is decided', async () => {
  const days = [-2, 0, 1, 5]
  APPROVAL_REMINDERS.push(
    ...days.map((day) => ({
      ...REMINDER,
      id: `${day}`,
      text: `第${day}天`,
      from: `审批 L-${day}`,
      due: Date.now() + day * DAY,
    })),
  )
  const appr = (left: number[], count: number) => ({
    ...BOARD.groups[1]!,
    type: 'appr' as const,
    count,
    items: left.map((day) => ({ type: '请假', by: '李工', no: `L-${day}` })),
  })
  void show('vTodo')
  await expect.poll(shown).toContain('加载中…')
  expect(shown()).toMatch(/第-2天审批逾期 2 天.*第0天审批今天到期.*第1天审批明天到期.*第5天审批剩 5 天/)
  // The board names only the first of nine.
  await answer({ total: 9, groups: [appr([0], 9)] })
  // One item against a count of nine is an incomplete list, so nothing can be concluded about L-1
  // or L-5 and all four reminders stay.
  expect(APPROVAL_REMINDERS).toHaveLength(4)
  // The next line answers at once, so this relies on redraw having sent its request before it
  // returns.
  void redraw()
  // One item and a count of one make the list complete, so the reminders for L--2, L-0 and L-5 go.
  await answer({ total: 1, groups: [appr([1], 1)] })
  expect(APPROVAL_REMINDERS.map(({ text }) => text)).toEqual(['第1天'])
  expect(shown()).toContain('1 项未完成')
})

test('reminders are ticked and deleted while the board still loads, and belong to one person', async () => {
  const reminder = (id: string, done: boolean) => ({ ...REMINDER, id, text: `事项 ${id}`, done })
  // m0 to m6 are open and m7 to m9 done. Eight rows fit, so m7 is the last one shown. Ticking m0
  // leaves six open, deleting m1 leaves five, and m8 moves up into the eighth row.
  MEETING_REMINDERS.push(...Array.from({ length: 10 }, (_, at) => reminder(`m${at}`, at > 6)))
  MEETING_REMINDERS.save()
  void show('vTodo')
  await expect.poll(shown).toMatch(/我的个人提醒（7 项未完成）.*事项 m7/)
  expect(shown()).toContain('负责 岚峪 ｜ 周五 ｜ 来自「例会」')
  expect(shown()).not.toContain('事项 m8')
  await page.getByRole('checkbox', { name: '事项 m0' }).click()
  await tap('删除：事项 m1')
  expect(shown()).toMatch(/（5 项未完成）.*事项 m8/)
  enter({ user: 2 })
  expect([...MEETING_REMINDERS, ...APPROVAL_REMINDERS]).toEqual([])
  enter()
  expect(MEETING_REMINDERS.map(({ id, done }) => `${id} ${done}`).slice(0, 2)).toEqual([
    'm0 true',
    'm2 false',
  ])
})
