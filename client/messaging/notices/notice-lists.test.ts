/*
 * Checks the lists of notices against a small back end held in memory: titles, times, reading one
 * notice and reading all. The handlers work on a shared array that is filled anew before each
 * test, so what a test marks as read shows in its next load.
 */
import { render } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ServerNotice } from '../../../api/messaging/notices'
import { dayText } from '../../../api/times'
import { show } from '../../shell/routing/routing'
import { answer, openPage, refusal, standIns } from '../../testing/page'
import { noticeTime, titleWithSign, newestNotices } from './notice-lists'
import { loadServerNotices } from './notices'
import { screens } from '../screens'

const YEAR = dayText().slice(0, 4)
let notices: ServerNotice[]
/**
 * While true, the back end refuses to mark anything. It isn't reset before each test, so whoever
 * sets it must clear it.
 */
let isBroken = false

beforeEach(async () => {
  notices = [
    ['visitor', '有访客到访', '王经理\n十点到'],
    ['system', '维护', '今晚 23:00'],
  ].map(([kind, title, content], at) => ({
    id: at + 1,
    kind: kind!,
    title: title!,
    content: content!,
    created_at: `${YEAR}-03-05 08:05:00`,
    is_read: false,
  }))
  answer({
    'GET /notice/list': () => ({
      list: notices,
      unread: notices.filter(({ is_read }) => !is_read).length,
    }),
    'POST /notice/read'({ id, all }) {
      // The refusal comes before the change, so a failed request leaves the notices unread.
      if (isBroken) return refusal('服务器出错')
      notices = notices.map((each) => (all || each.id === id ? { ...each, is_read: true } : each))
      return null
    },
  })
  openPage({ ...screens, ...standIns({ vAccess: '门禁通行' }) })
})

/**
 * Runs of white space become one blank, so the patterns needn't know how the templates break their
 * lines.
 */
const shown = () => document.querySelector('#content')!.textContent!.replace(/\s+/g, ' ')

// The last case begins with a digit, which Unicode counts as an emoji character but not as a
// pictographic one, so the sign is still added.
test.each([
  ['visitor', '王经理到访', '🚪 王经理到访'],
  ['visitor', '🚪 王经理到访', '🚪 王经理到访'],
  ['审批', '⏰ 催办', '⏰ 催办'],
  ['dev', '3 台设备离线', '🔔 3 台设备离线'],
])('a notice of the kind %s titled %s shows as %s', (kind, title, text) => {
  expect(titleWithSign({ kind, title })).toBe(text)
})

test('a notice tells its day and time, or what stands there', () => {
  const times = [`${YEAR}-03-05 08:05:00`, '2024-03-05 08:05:00', '2026年03月05日 08:05']
  // The third time can't be parsed, so its characters 5 to 15 are shown as they stand, which cuts
  // off the last digit.
  expect(times.map(noticeTime)).toEqual(['3-05 08:05', '2024-03-05 08:05', '03月05日 08:0'])
})

test('a tap marks a notice read and opens what it speaks of; "all read" is claimed only when it is true', async () => {
  await show('vSysNotices')
  expect(shown()).toMatch(/2 条 ｜ 未读 2.*🚪 有访客到访.*🔔 维护/)
  await page.getByRole('button', { name: '有访客到访' }).click()
  await expect.poll(shown).toBe('门禁通行')
  await show('vSysNotices')
  expect(shown()).toMatch('未读 1')
  isBroken = true
  await page.getByRole('button', { name: '全部标为已读' }).click()
  await expect.element(page.getByText('服务器出错')).toBeVisible()
  // After the refusal the count must still be 1 and the message of success must be nowhere on the
  // page.
  expect([shown().includes('未读 1'), document.body.textContent!.includes('已全部标为已读')]).toEqual([
    true,
    false,
  ])
  isBroken = false
  await page.getByRole('button', { name: '全部标为已读' }).click()
  await expect.poll(shown).toMatch('未读 0')
  // The card reads what was last loaded and asks for nothing itself, so the notices are loaded
  // before it is rendered.
  await loadServerNotices()
  render(newestNotices(), document.querySelector<HTMLElement>('#content')!)
  expect(shown()).toMatch(/系统通知 查看全部 › 🚪 有访客到访 王经理 十点到 3-05 08:05/)
})
