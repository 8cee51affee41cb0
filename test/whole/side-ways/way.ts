/** What the side ways share. */
import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import type { ScreenName } from '../../../client/shell/routing/routing'
import { type House, signIn } from '../../browser'
import { person } from '../../company'

interface SideWay {
  /** The test fails unless each of them was opened. */
  screens: ScreenName[]
  /** `check` waits until the page has opened that screen, and inspects it. */
  go(house: House, check: (page: Page, screen: ScreenName) => Promise<void>): Promise<void>
}

/** Ways by what they are about. */
export type SideWays = Record<string, SideWay>

/** The demonstration's administrator, with a device. */
export async function demoAdmin(house: House) {
  const page = await house.open()
  await signIn(page, 'admin')
  return { page, send: person(house, await page.evaluate(() => localStorage.getItem('ly_token')!)).send }
}

export const PICTURE = `data:image/png;base64,${readFileSync('client/public/icons/icon-192.png', 'base64')}`

/** The fields of a request that its form would send empty. */
export const blank = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, ''])) as Record<Name, ''>

/** Answers a request in place of the back end, which would have to ask a service outside for it. */
export const answerFor = (page: Page, path: string, answer: object) =>
  page.route(`**/api${path}`, (route) => route.fulfill({ json: { ok: true, ...answer } }))
