/** What a user does in the designers of forms and flows. */
import type { Page } from 'playwright-core'

export const tapOnTop = (page: Page, text: string) =>
  page.locator('dialog').last().getByText(text, { exact: true }).click()

export async function answer(page: Page, text: string) {
  await page.fill('#answer', text)
  await page.press('#answer', 'Enter')
}
