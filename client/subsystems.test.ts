/*
 * Loads each screen whose entry isn't a string, expects its module to export a function under that
 * name, and expects `joined` to refuse a name given twice.
 */
import { expect, test } from 'vitest'
import { joined } from '../api/joined'
import { openPage } from './testing/page'

test('every screen is entered once, under the name that its module exports', async () => {
  openPage()
  const { screens } = await import('./subsystems')
  for (const [name, entry] of Object.entries(screens)) {
    if (typeof entry !== 'string') expect(await entry(), name).toHaveProperty(name, expect.any(Function))
  }
  expect(() => joined(screens, { vOrg: '组织架构' })).toThrow('"vOrg" is entered twice')
})
