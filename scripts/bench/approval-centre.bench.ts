/** The approval centre of an owner who takes part in every one of 20,000 documents from the last twelve months. */
import { fillApprovals } from './fillers/approval-centre'
import { bench, medianOfFive, milliseconds, row } from './harness'

await bench(fillApprovals, async ({ page, visit, tap, time }) => {
  const opening = await medianOfFive(async () => {
    await visit('fn=vNewDoc')
    await page.waitForSelector('.tile')
    return tap('返回审批', '.appr-tick')
  })
  row('Approval centre, with its module’s load', milliseconds(opening), 'at most 300 ms')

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
  ] as const)
    row(name, milliseconds(await time(`GET /approval/${path}`)), 'at most 100 ms')
})
