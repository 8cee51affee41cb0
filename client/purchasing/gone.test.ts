/*
 * Opens three purchasing screens for records that the empty lists do not hold, and expects each to
 * say that its record does not exist.
 */
import { expect, test } from 'vitest'
import { show } from '../shell/routing/routing'
import { answer, enter, openPage } from '../testing/page'
import { screens } from './screens'

test.each([
  ['供应商', () => show('vVendorEdit', 'V-9')],
  ['采购单', () => show('vPoQC', 9)],
  ['退货单', () => show('vReturnDeal', 'RT-9')],
])('a tap on a %s that a colleague has deleted says so', async (what, open) => {
  openPage(screens)
  enter()
  answer({ 'GET /lists': {}, 'GET /lists/window': { rows: [], more: false } })
  await open()
  expect(document.body.textContent).toContain(`${what}不存在`)
})
