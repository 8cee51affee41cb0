/*
 * Times typing in the address book's search with 2000 members, then checks that rows are drawn
 * wherever the page is scrolled. Both sizes of company go through the same screen: `members` is
 * swapped, and showing the screen again loads it. The small company's time is the yardstick for
 * the large one, so the limit moves with the speed of the machine.
 */
import { expect, test } from 'vitest'
import type { Member } from '../../../api/org/people'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from '../screens'
import '../../kit/look.css'
import '../../kit/kit.css'
import '../org.css'

test('two thousand members scroll and search within a frame', async () => {
  const everyone: Member[] = Array.from({ length: 2000 }, (_, at) => ({
    id: at + 1,
    name: `同事${at}`,
    phone: String(13600000000 + at * 7919),
    dept: `第${at % 200}车间`,
    deptId: at % 200,
    pos: '操作工',
    account: '',
    role: 'staff',
    status: 1,
    works: 1,
    mayEdit: true,
  }))
  let members = everyone
  // A function, so that it gives whatever `members` holds when it is called, not the list of this
  // moment.
  answer({ 'GET /member/list': () => members })
  enter()
  openPage(screens)
  await show('vNewChat')
  const rows = () => [...document.querySelectorAll<HTMLElement>('.people .row')]
  expect(rows().length).toBeLessThan(60)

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
      // The last text is empty, so every round ends with the whole list drawn again, which is
      // timed too.
      rounds[size].push(texts.map(type))
    }
  }
  const slowest = (all: number[][]) =>
    Math.max(...texts.map((_, at) => Math.min(...all.map((round) => round[at]!))))
  // If the small company needs 3 ms, the limit is 16, about one frame; if it needs 6, the limit is
  // 24.
  expect(slowest(rounds.many)).toBeLessThan(Math.max(16, 4 * slowest(rounds.few)))

  // Wherever the page stands, the rows there are drawn.
  for (const part of [0.5, 1, 0.2]) {
    scrollTo(0, document.documentElement.scrollHeight * part)
    // Hitting anything inside a row or heading counts. Blank space gives nothing, and the poll
    // asks again until the rows have been drawn.
    const seen = () => document.elementFromPoint(100, innerHeight / 2)?.closest('.row, .dept-name')
    await expect.poll(seen).toBeTruthy()
  }
  expect(rows().at(-1)!.offsetHeight).toBe(68)
})
