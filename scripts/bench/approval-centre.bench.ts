/** The approval centre of an owner who takes part in every one of 20,000 documents from the last twelve months. */
import { fillApprovals } from './fillers/approval-centre'
import { bench, medianOfFive, row } from './harness'

const AIM = 'at most 100 ms'

await bench(fillApprovals, async ({ page, visit, tap, time }) => {
  // Every round starts from the form for new documents, so that the way back to the centre is what
  // gets timed.
  const opening = await medianOfFive(async () => {
    await visit('fn=vNewDoc')
    await page.waitForSelector('.tile')
    return tap('返回审批', '.appr-tick')
  })
  row('Approval centre, with its module’s load', opening, 'at most 300 ms')

  // Runs inside the page, so the times leave out the traffic between this script and the browser.
  const keystrokes = await page.locator('input.search').evaluate((box: HTMLInputElement) =>
    [...'C-1234567'].map((key) => {
      const since = performance.now()
      box.value += key
      box.dispatchEvent(new InputEvent('input', { bubbles: true }))
      // Asking for the box's size makes the browser do the pending layout now, within the measured
      // time.
      box.getBoundingClientRect()
      return performance.now() - since
    }),
  )
  // The worst of nine keys, as a median would hide a single slow one.
  row('The slowest keystroke in its search', Math.max(...keystrokes), 'at most 16 ms')

  row(
    'A search through 18,000 handled documents',
    await time('GET /approval/docs?scope=done&search=c-77'),
    AIM,
  )
  row('Their first page, by waiting time', await time('GET /approval/docs?scope=done&sort=等待时长'), AIM)
  row('The message tab’s approvals', await time('GET /approval/inbox'), AIM)
})
