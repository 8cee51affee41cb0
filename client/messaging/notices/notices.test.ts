/*
 * Runs the notice list against a stubbed fetch, which either throws as if offline or records each
 * request's parsed body in `sent`. Each test starts from cleared storage, a token, a company and
 * reloaded lists, so the demonstration notices are back in place.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { device } from '../../shell/storage/device'
import { reloadLists } from '../../shell/storage/lists'
import { NOTICES, pushNotice, unreadNoticeCount } from './notices'

const sent: unknown[] = []
let offline = false

beforeEach(() => {
  localStorage.clear()
  device.set('ly_token', 't')
  device.write('ly_company', { id: 8, name: '' })
  reloadLists()
  sent.length = 0
  vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
    if (offline) throw new TypeError('offline')
    sent.push(JSON.parse(init!.body as string))
    return Response.json({ ok: true, data: null })
  })
})

test('the form of the call says whom a notice is for; one for a person goes to the back end', async () => {
  offline = true
  pushNotice('陈国梁', '📑 采购单待审批', '', '')
  offline = false
  pushNotice('', '无人接收', '', '审批')
  pushNotice('评估完成', 'assess')
  const entries = NOTICES.slice(0, 3).map(({ to, text, type, read }) => [to, text, type, read])
  expect(entries).toEqual([
    [undefined, '评估完成', 'assess', false],
    ['', '无人接收 ', '审批', false],
    ['陈国梁', '📑 采购单待审批 ', 'info', false],
  ])
  // The notice pushed while offline is sent after this event. The one with an empty name never
  // entered the outbox, so a single request is expected.
  dispatchEvent(new Event('online'))
  await expect
    .poll(() => sent)
    .toEqual([{ to: '陈国梁', title: '📑 采购单待审批', body: '', category: 'info' }])
})

test('sixty notices are kept; the demonstration’s two count as unread until they are pushed out', () => {
  expect(unreadNoticeCount()).toBe(2)
  for (let i = 1; i <= 59; i++) pushNotice(`notice ${i}`)
  // 2 + 59 makes 61, so one is popped off the end: the 'pass' notice goes, and 'submit' is now
  // last.
  expect([NOTICES.length, NOTICES.at(-1)!.type]).toEqual([60, 'submit'])
})
