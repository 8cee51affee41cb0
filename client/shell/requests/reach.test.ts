/*
 * Opens the list of quotes with a back end that claims to have older rows each time. Two taps take
 * the reach from 200 to 2,000 and then 20,000, where the button gives way to a note.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { screens } from '../../sales/orders/screens'
import { answer, enter, openPage } from '../../testing/page'
import { show } from '../routing/routing'

test('a long list reaches further back at each tap, and says where it ends', async () => {
  openPage(screens)
  enter({ company: 9 })
  answer({ 'GET /lists/window': { rows: [], more: true } })
  await show('vQuoteList')
  const older = page.getByRole('button', { name: '查看更早的报价' })
  await older.click()
  await older.click()
  await expect.element(page.getByText('只列出最近 20,000 条')).toBeVisible()
  expect(older.query()).toBe(null)
})
