/** The park's screens repeat their buttons on each device's card, so these steps say where to look. */
import type { Page } from 'playwright-core'

export const pressIn = (page: Page, text: string, within = '') =>
  page.click(`${within} button:has-text("${text}"):visible`)

export const seesIn = (page: Page, text: string, within = 'body') =>
  page.waitForSelector(`${within}:has-text("${text}")`)

export const input = (page: Page, label: string) => page.locator('dialog').getByLabel(label, { exact: true })
