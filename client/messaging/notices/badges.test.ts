/*
 * Checks in a real browser how the number on the app's icon is made up and that it falls after a
 * confirmation. The back end is replaced by canned answers, and the number is read from the
 * address of the last iframe on the page.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ListedAnnouncement } from '../../../api/messaging/announcements'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { hooks, screens } from '../screens'

/**
 * Shared by the handlers below: the confirmation sets isRead, and the list and the detail are
 * functions so that they read the new value on the next request.
 */
const waiting: ListedAnnouncement = {
  id: 1,
  needRead: true,
  isRead: false,
  title: '放假通知',
  type: '公告',
  body: '元旦放假',
  scope: '全员',
  by: '王岚',
  byId: 2,
  at: '2026-03-05 08:05:00',
  top: false,
  files: [],
  st: 'published',
  readN: 1,
}

/** The last address that the page has told the app. */
const source = () => [...document.querySelectorAll('iframe')].at(-1)?.src

test("the app's icon counts unread notices, and announcements until they are confirmed", async () => {
  window.lanyuApp = { platform: 'android' }
  onTestFinished(() => void delete window.lanyuApp)
  answer({
    'GET /notice/list': { list: [], unread: 4 },
    'GET /ann/list': () => ({
      list: [],
      count: 3,
      unread: 2,
      toConfirm: waiting.isRead ? 0 : 1,
    }),
    'GET /ann/detail': () => ({ ...waiting, reads: [], maySchedule: false }),
    'POST /ann/confirm'() {
      waiting.isRead = true
      return null
    },
  })
  enter()
  openPage(screens)
  await Promise.all(hooks.bars!.map((step) => step()))
  // 4 unread notices and 1 announcement to confirm make 5; the list's own unread of 2 must not be
  // added.
  await expect.poll(source).toBe('lanyu://badge?n=5')

  await show('vAnnDetail', 1)
  await page.getByRole('button', { name: '确认已读' }).click()
  await expect.poll(source).toBe('lanyu://badge?n=4')
})
