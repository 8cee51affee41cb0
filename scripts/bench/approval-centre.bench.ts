/** The approval centre of an owner who takes part in every one of 20,000 documents from the last twelve months. */
import { act } from '../../api/approval/documents/engine'
import { DEMO_PEOPLE } from '../../api/demo'
import { DAY, timeText } from '../../api/times'
import { fileDocument } from '../../server/approval/documents/door'
import { saveDocument } from '../../server/approval/documents/store'
import type { Acting } from '../../server/base/lists'
import { bench, milliseconds, row } from './harness'

const DOCUMENTS = 20_000

/** A tenth of them waits for the owner, who has approved the rest. */
async function fill(change: Acting) {
  const [owner, ...filers] = DEMO_PEOPLE
  for (let i = 0; i < DOCUMENTS; i++) {
    const { id: user, name, dept } = filers[i % 2]!
    const at = timeText(Date.now() - (1 - i / DOCUMENTS) * 365 * DAY)
    const type = ['请假申请', '加班申请', '报价审批', '调岗申请'][i % 4]!
    const vals = { 事由: `第 ${i} 笔申请的事由，写得和真实的单据一样长一些`, 金额: String(i), 备注: '—' }
    const doc = await fileDocument(
      { ...change, session: { ...change.session, user, name, dept } },
      { type, vals },
      at,
    )
    const approved = act(doc, owner!, { do: 'decide', seen: 0, ok: true, op: '' }, at)
    if (i % 10 && typeof approved !== 'string') await saveDocument(change, approved)
  }
}

const middle = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

await bench(fill, async ({ page, visit, tap, ask }) => {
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
