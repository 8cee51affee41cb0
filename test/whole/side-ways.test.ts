import { expect, onTestFinished, test } from 'vitest'
import { type Looks, openHouse } from '../browser'
import { inspection } from './inspection'
import { SIDE_WAYS } from './side-ways'

const house = await openHouse({
  clock: '2031-12-17 10:00',
  settings: { PLATFORM_COMPANY: '8' },
  flags: ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'],
})

test.each(Object.entries(SIDE_WAYS))('the screens of %s open', async (_, { screens, go }) => {
  const seen = inspection('side-ways')
  // A device that stayed open would run its camera through all later ways.
  async function open(looks?: Looks) {
    const page = await house.open(looks)
    onTestFinished(() => page.context().close())
    return page
  }
  await go({ ...house, open }, seen.check)
  expect([...seen.faults]).toEqual([])
  expect(screens.filter((screen) => !seen.screens.has(screen))).toEqual([])
})
