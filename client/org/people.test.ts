/*
 * Checks the rules for departments and tags directly, then drives the people screen in a real page
 * layout and times it. `EMPLOYEES` and `DEPTS` are lists shared by the whole module, which tests
 * push to and alter, so each test begins with cleared storage and reloaded lists. The last test
 * first puts its own `fetch`, token and page containers in place, then shows the screen and types,
 * measures and scrolls.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Member } from '../../api/org'
import { device } from '../shell/device'
import { reloadLists } from '../shell/lists'
import { show, useScreens } from '../shell/routing'
import {
  deptHeadsOf,
  deptLevel,
  DEPTS,
  isDescendant,
  parentProblem,
  possibleParents,
  takeDepts,
} from './departments'
import { joinTags } from './employee-tags'
import { EMPLOYEES } from './employees'
import { screens } from './screens'
import './org.css'

beforeEach(() => {
  localStorage.clear()
  reloadLists()
})

/**
 * Gives the live entry of `DEPTS`, so setting its `head` changes what `deptHeadsOf` reads.
 */
const dept = (name: string) => DEPTS.find((each) => each.n === name)!

// From the records only 乙 counts: 甲 is a head but has left (离职), and 丙 isn't marked as one. Once
// the department names its own heads, they are taken as they stand, in that order, even 甲.
test('a department names its heads, else its people’s records do', () => {
  const hire = (name: string, more: object) =>
    EMPLOYEES.push({ no: name, name, dept: '行政部', pos: '', ...more })
  hire('甲', { isHead: true, st: '离职' })
  hire('乙', { isHead: true })
  hire('丙', {})
  expect(deptHeadsOf('行政部')).toEqual(['乙'])
  dept('行政部').head = ['丙', '甲']
  expect(deptHeadsOf('行政部')).toEqual(['丙', '甲'])
  expect(deptHeadsOf('没有')).toEqual([])
})

test('no department comes to stand under itself', () => {
  expect(isDescendant('印刷车间', '总经办')).toBe(true)
  expect(isDescendant('总经办', '印刷车间')).toBe(false)
  // Neither 生产部 itself nor 印刷车间, which stands beneath it, is offered.
  expect(possibleParents(dept('生产部'))).toEqual(['总经办', '销售部', '财务部', '行政部'])
  // The five names match the five results below in order. An empty name means no parent and is
  // allowed.
  const problems = ['', '销售部', '生产部', '没有', '印刷车间'].map((name) =>
    parentProblem(dept('生产部'), name),
  )
  expect(problems).toEqual([
    undefined,
    undefined,
    '不能把自己设为上级',
    '部门不存在：没有',
    '不能设自己的下级为上级（会形成循环）',
  ])
})

// 乙 and 丙 name each other as parent, so their level climbs until it stops at 50. 甲 lies outside
// that circle, so asking whether 乙 stands under it must end with false.
test('a parent that is gone counts as one level, and a circle in old data ends', () => {
  const row = (name: string, parent: string) => ({ id: 1, name, parent, posts: [], heads: [] })
  takeDepts({ ok: true, data: [row('甲', '没有'), row('乙', '丙'), row('丙', '乙')] })
  expect(DEPTS.map(deptLevel)).toEqual([1, 50, 50])
  expect(isDescendant('甲', '乙')).toBe(false)
  expect(isDescendant('乙', '甲')).toBe(false)
})

test('tags come once, the preset ones first', () => {
  expect(joinTags(['质检'], '叉车证，质检、 夜班,叉车证')).toEqual(['质检', '叉车证', '夜班'])
})

test('two thousand members scroll and search within a frame', async () => {
  // Ten members in each of 200 departments. The numbers run from 13600000000 to 13615830081, so
  // typing 136 matches everyone, while only the first thirteen begin with 136000.
  const everyone: Member[] = Array.from({ length: 2000 }, (_, at) => ({
    id: at + 1,
    name: `同事${at}`,
    phone: String(13600000000 + at * 7919),
    dept: `第${at % 200}车间`,
    pos: '操作工',
    account: '',
    role: 'staff',
    status: 1,
  }))
  let members = everyone
  vi.spyOn(window, 'fetch').mockImplementation(async (url) =>
    Response.json({ ok: true, data: String(url).endsWith('/member/list') ? members : [] }),
  )
  device.set('ly_token', 't')
  document.body.innerHTML = '<div id="content"></div><div id="bottom"></div>'
  useScreens({ screens, unbuilt: {}, afterDraw() {}, buildBars() {} })
  await show('vNewChat')
  const rows = () => [...document.querySelectorAll<HTMLElement>('.people .row')]
  expect(rows().length).toBeLessThan(60)

  // Reading `offsetHeight` makes the browser lay the page out at once, so the time covers layout
  // as well as the handler.
  const type = (text: string) => {
    const field = document.querySelector('input')!
    const start = performance.now()
    field.value = text
    field.dispatchEvent(new InputEvent('input'))
    expect(document.body.offsetHeight).toBeGreaterThan(0)
    return performance.now() - start
  }
  // The quickest of several rounds, in turn with a company whose people all fit on the screen: where other work
  // slows the machine down, it slows both.
  const texts = ['1', '13', '136', '136000', '同', '同事1', '']
  const rounds = { many: [] as number[][], few: [] as number[][] }
  for (let round = 0; round < 8; round++) {
    for (const size of ['few', 'many'] as const) {
      members = size === 'few' ? everyone.slice(0, 20) : everyone
      await show('vNewChat')
      rounds[size].push(texts.map(type))
    }
  }
  // Takes each text's best time over the eight rounds, then the worst of those: bests of 3, 7 and
  // 5 ms give 7.
  const slowest = (all: number[][]) =>
    Math.max(...texts.map((_, at) => Math.min(...all.map((round) => round[at]!))))
  expect(slowest(rounds.many)).toBeLessThan(Math.max(16, 4 * slowest(rounds.few)))

  // Wherever the page stands, the rows there are drawn.
  for (const part of [0.5, 1, 0.2]) {
    scrollTo(0, document.documentElement.scrollHeight * part)
    await vi.waitFor(() => {
      const seen = document.elementFromPoint(100, innerHeight / 2)
      expect(seen?.closest('.row, .dept-name')).toBeTruthy()
    })
  }
  // `personLines` in the long list reckons with 68 pixels a person; another real height would put
  // its padding out.
  expect(rows().at(-1)!.offsetHeight).toBe(68)
})
