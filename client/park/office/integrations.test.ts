/*
 * Opens the settings against a prepared refusal of the configuration request, and expects the
 * refusal's message and no input on the page.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { answer, enter, openPage, refusal } from '../../testing/page'
import { openSettings } from './integrations'

test('settings that could not be loaded open no form, whose empty fields would wipe them', async () => {
  openPage()
  enter()
  answer({ 'GET /home/config': refusal('请稍后再试') })
  await openSettings()
  await expect.element(page.getByText('请稍后再试')).toBeVisible()
  // Checked after the message has appeared, since a missing input proves nothing while the request
  // is still under way.
  expect(document.querySelector('input')).toBeNull()
})
