/** What a user does on purchasing's screens. */
import type { Page } from 'playwright-core'

const PHOTO = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

export const tap = (page: Page, name: string) =>
  page.locator('#content').getByRole('button', { name }).first().click()

/** Taps a button of the sheet that is open. */
export const press = (page: Page, name: string) =>
  page.getByRole('dialog').getByRole('button', { name }).click()

export const sees = (page: Page, text: string) => page.getByText(text).first().waitFor()

/** Reads the dialog that holds the text, and agrees to it. */
export async function agree(page: Page, text: string) {
  const dialog = page.getByRole('dialog').filter({ hasText: text })
  await dialog.getByRole('button', { name: /知道了|确定/ }).click()
}

/** Adds a photo to each strip of the open sheet. */
export async function addPhotos(page: Page) {
  for (const strip of await page.getByRole('dialog').locator('.photos').all()) {
    const chooser = page.waitForEvent('filechooser')
    await strip.getByRole('button', { name: '添加照片' }).click()
    await (await chooser).setFiles({ name: 'photo.png', mimeType: 'image/png', buffer: PHOTO })
    await strip.locator('img').waitFor()
  }
}
