/** What a user does on purchasing's screens. */
import type { Page } from 'playwright-core'
import type { newCompany } from '../company'

const PHOTO = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

type Owner = Awaited<ReturnType<typeof newCompany>>

/** Gives a member the price right, and a role of the company's own with these permissions. */
export async function entrust(owner: Owner, { id }: { id: number }, name: string, perms: string[]) {
  await owner.send('POST /perm/role/save', { id: 0, name, note: '', perms })
  const role = (await owner.send('GET /perm/roles')).find((each) => each.name === name)!
  await owner.send('POST /perm/assign', { uid: id, roleId: role.id })
  await owner.send('POST /stock/perm/set', { user_id: id, see_price: 1 })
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
