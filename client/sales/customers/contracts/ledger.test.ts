/*
 * A made-up reply puts two supply contracts into the ledger, and the search must keep one and hide
 * the other. The word typed is in neither contract as the server sends it, so a match can come
 * just from the words shown on the device.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { answer, enter, openPage } from '../../../testing/page'
import { show } from '../../../shell/routing'
import { screens } from '../screens'

test("the demonstration's contracts are found by the words in which this device shows them", async () => {
  openPage(screens)
  enter({ company: 8 })
  const none = { count: 0, amount: 0 }
  const contract = {
    id: 1,
    party: 'S001',
    from: '',
    to: '',
    sign: '',
    amount: 1,
    st: '履行中' as const,
    left: 9,
    linked: 0,
  }
  const rows = [
    { ...contract, no: 'HT-1', name: '纸张框架合同', partyName: '华林纸业', demo: true, rev: 1 },
    { ...contract, no: 'HT-2', name: '油墨供应协议', partyName: '彩源油墨', demo: true, rev: 2 },
  ] as const
  // The reply ignores the search and holds both contracts each time, so HT-2 can disappear only by
  // filtering on this side.
  answer({
    'GET /contract/list': () => ({
      totals: { 全部: none, 销售合同: none, 供应合同: none, 即将到期: none, 已到期: none },
      list: rows.map((row) => ({ ...row })),
      more: false,
    }),
  })
  await show('vContracts')
  await page.getByRole('searchbox').fill('材料科技')
  await expect.element(page.getByText('HT-2')).not.toBeInTheDocument()
  await expect.element(page.getByText('HT-1')).toBeVisible()
})
