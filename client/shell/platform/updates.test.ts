/*
 * These tests run the check for updates against a stubbed `fetch` and work the offer through its
 * buttons, as a user would. What was dismissed last lives in `localStorage`, which is cleared
 * before each test, and dialogs left open are removed after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $ } from '../../kit/dom'
import { checkForUpdate, installQuery } from './updates'

beforeEach(() => localStorage.clear())
afterEach(() => {
  vi.unstubAllGlobals()
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove()
})

const feed = (body: unknown, status = 200) =>
  vi.stubGlobal('fetch', async () => new Response(JSON.stringify(body), { status }))
/**
 * Takes the first button whose text contains the words, and throws when there is none, which fails
 * the test.
 */
const press = (text: string) =>
  [...document.querySelectorAll('button')].find((button) => button.textContent!.includes(text))!.click()

test('offers any version but the one last dismissed, and ignores a feed without one', async () => {
  // The second case offers 7.1 after 7.3 was dismissed: versions are compared for equality, not by
  // which is higher. The last one has a version, but its status of 500 makes the feed count as
  // missing.
  const cases: [feed: unknown, seen: string, offered: boolean, status?: number][] = [
    [{ ver: '7.3' }, '', true],
    [{ ver: '7.1' }, '7.3', true],
    [{ ver: '7.3' }, '7.3', false],
    [{ ver: '' }, '', false],
    [{ ver: '7.3' }, '', false, 500],
  ]
  for (const [body, seen, offered, status] of cases) {
    localStorage.setItem('ly_seen_ver', seen)
    feed(body, status)
    await checkForUpdate()
    expect([body, seen, $('#updMask') !== null]).toEqual([body, seen, offered])
    // The box has to go before the next case, since a check does nothing while one is open.
    if (offered) press('以后再说')
    expect($('#updMask')).toBeNull()
  }
})

test('downloads over a secure connection only', async () => {
  // A truthy result stands for a tab that did open. With null, the download would navigate the
  // test page itself.
  const open = vi.fn(() => ({}))
  vi.stubGlobal('open', open)
  feed({ ver: '7.3', note: '<b>更快</b>', apk: 'http://example.com/a.apk' })
  await checkForUpdate()
  expect($('#updMask')!.textContent).toContain('<b>更快</b>')
  press('立即更新')
  expect(document.body.textContent).toContain('暂无下载地址，请联系管理员')
  press('知道了')
  press('以后再说')

  // 7.3 has just been dismissed, so only another version is offered again.
  feed({ ver: '7.4', apk: 'https://example.com/a.apk' })
  await checkForUpdate()
  press('立即更新')
  expect(open).toHaveBeenCalledExactlyOnceWith('https://example.com/a.apk', '_blank')
  expect($('#updMask')!.textContent).toContain('正在下载…')
  expect(installQuery('https://example.com/包.apk')).toBe('url=https%3A%2F%2Fexample.com%2F%E5%8C%85.apk')
})
