/*
 * Each screen is opened on prepared replies, and its head must show the counts from them.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { screens } from '../../subsystems'
import { answer, enter, openPage } from '../../testing/page'
import { show } from '../routing/routing'

const none = { count: 0, amount: 0 }
const totals = {
  全部: none,
  销售合同: { count: 2, amount: 10 },
  供应合同: none,
  即将到期: none,
  已到期: none,
}

test.each([
  ['vContracts', '销售 2 份 · 供应 0 份'],
  ['vNoticeAll', '0 条通知 ｜ 未读 3'],
  ['vVisitorApprove', '待确认 4 条'],
] as const)('the head of %s counts what has just come', async (screen, text) => {
  openPage(screens)
  enter()
  // The lists are empty, so the 2, 3 and 4 in the heads can only come from `totals`, `unread` and
  // `pending`, not from counting rows.
  answer({
    'GET /contract/list': { totals, list: [], more: false },
    'GET /notice/list': { list: [], unread: 3 },
    'GET /park/access/visitor/approve/list': { list: [], pending: 4 },
  })
  await show(screen)
  await expect.element(page.getByText(text)).toBeVisible()
})
