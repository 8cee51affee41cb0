import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { SCREEN_NAMES } from '../../scripts/screen-names.mjs'
import { openHouse, signIn } from '../browser'
import { inWordsOf } from '../../client/shell/words/trade-words'
import { newCompany } from '../company'
import { examine } from './examine'
import { findings } from './findings'
import { invented } from './invented'
import type { Look } from './inspector'
import { SIDE_WAYS } from './side-ways'
import { walk } from './walk'

// The demonstration's records are dated from today, so a fixed working day shows the same ones in every run.
const house = await openHouse({ clock: '2031-12-17 10:00' })
/** A walk takes more than a thousand taps. */
const patience = { timeout: 3_000_000 }

const ON_SIDE_WAYS: string[] = Object.values(SIDE_WAYS).flatMap((way) => way.screens)

/** The administrator must come to every screen; the others to these, which are several taps from any tab or link. */
const ROLES = [
  ['admin', '管理层', SCREEN_NAMES.filter((name) => !ON_SIDE_WAYS.includes(name))],
  ['manager', '中层', ['vWhCheck', 'vRoutingDetail', 'vCustomerDetail', 'vDocDetail']],
  ['staff', '员工', ['vEditProfile', 'vNewDocForm', 'vWorklogEdit', 'vAnnDetail']],
] as const

test.concurrent.each(ROLES)('every screen opens for %s', patience, async (role, title, wanted) => {
  const [demo, real] = await Promise.all([
    // The worker's device is another industry's, where the demonstration's printing words show in fields alone.
    house.open({ industry: role === 'staff' ? 'electron' : 'print' }).then(async (page) => {
      await signIn(page, role)
      return look(page, `demo-${role}`, role === 'staff' ? findings(ofPrinting) : findings())
    }),
    newCompany(house).then(async (owner) => {
      const person = role === 'admin' ? owner : await owner.hire('顾清和', title)
      return look(await person.open('', { industry: 'general' }), `new-${role}`, findings(invented))
    }),
  ])
  expect({
    inTheDemonstration: [...demo.faults],
    inANewCompany: [...real.faults],
    unseen: wanted.filter((name) => !demo.screens.has(name) && !real.screens.has(name)),
  }).toEqual({ inTheDemonstration: [], inANewCompany: [], unseen: [] })
})

const ofPrinting = ({ drawn }: Look) =>
  drawn.split('\n').filter((line) => inWordsOf('electron', line) !== line)

async function look(page: Page, album: string, found = findings()) {
  await walk(page, found, { atPlace: async (place) => found.add(place, await examine(page, place, album)) })
  await page.context().close()
  return found
}
