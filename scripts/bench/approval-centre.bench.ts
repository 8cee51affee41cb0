/** The approval centre of an owner who takes part in every one of 20,000 documents from the last twelve months. */
import { fillApprovals } from './fillers/approval-centre'
import { bench, milliseconds, row } from './harness'

const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

await bench(fillApprovals, async ({ page, visit, tap, ask }) => {
  const openings: number[] = []
  for (let round = 0; round < 5; round++) {
    await visit('fn=vNewDoc')
    await page.waitForSelector('.tile')
    openings.push(await tap('返回审批', '.appr-tick'))
  }
  row('Approval centre, with its module’s load', milliseconds(middle(openings)), 'at most 300 ms')

  const keystrokes = await page.locator('input.search').evaluate((box: HTMLInputElement) =>
    [...'C-1234567'].map((key) => {
      const since = performance.now()
      box.value += key
      box.dispatchEvent(new InputEvent('input', { bubbles: true }))
      box.getBoundingClientRect()
      return performance.now() - since
    }),
  )
  row('The slowest keystroke in its search', milliseconds(Math.max(...keystrokes)), 'at most 16 ms')

  for (const [name, path] of [
    ['A search through 18,000 handled documents', 'docs?scope=done&search=c-77'],
    ['Their first page, by waiting time', 'docs?scope=done&sort=等待时长'],
    ['The message tab’s approvals', 'inbox'],
  ] as const) {
    const times: number[] = []
    for (let round = 0; round < 5; round++) times.push((await ask(`GET /approval/${path}`)).time)
    row(name, milliseconds(middle(times)), 'at most 100 ms')
  }
})
