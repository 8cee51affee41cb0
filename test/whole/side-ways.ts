/**
 * The screens to which no tap of the walk leads: they lie behind a save, a scan or a record that the demonstration
 * lacks, or they belong to another kind of company. Each way brings about what its screens need, and goes there.
 */
import type { Page } from 'playwright-core'
import type { ScreenName } from '../../client/shell/routing'
import type { House } from '../browser'

export interface SideWay {
  /** The test fails unless each of them was opened. */
  screens: ScreenName[]
  /** `check` waits until the page has opened that screen, and inspects it. */
  go(house: House, check: (page: Page, screen: ScreenName) => Promise<void>): Promise<void>
}

export const SIDE_WAYS: Record<string, SideWay> = {}
