import { expect, test } from 'vitest'
import { DEMO_CUSTOMERS, DEMO_PEOPLE, DEMO_STAFF, DEMO_SUPPLIERS } from '../../api/demo'
import { COMPANY, openHouse, signIn } from '../browser'
import { newCompany, person } from '../company'
import { walk } from './walk'

const house = await openHouse()
/** A walk takes more than a thousand taps. */
const patience = { timeout: 2_400_000 }

const DEMO_WORDS = [
  COMPANY,
  ...Object.values(DEMO_STAFF),
  ...DEMO_CUSTOMERS,
  ...DEMO_SUPPLIERS,
  // The owner's name is also the product's.
  ...DEMO_PEOPLE.slice(1).map(({ name }) => name),
]

/** Screens several taps away from any tab or link. A walk that misses them has gone wrong itself. */
const FAR = { admin: ['vCostCfg', 'vFinReport'], manager: ['vWhCheck'], staff: ['vEditProfile'] }

const ROLES = [
  ['admin', '管理层'],
  ['manager', '中层'],
  ['staff', '员工'],
] as const

test.concurrent.each(ROLES)('every screen of the demonstration opens for %s', patience, async (role) => {
  const page = await house.open()
  await signIn(page, role)
  const { open } = person(house, (await page.evaluate(() => localStorage.getItem('ly_token')))!)
  await page.context().close()
  const { screens, faults } = await walk(open, `demo-${role}`)
  expect(faults).toEqual([])
  expect([...screens]).toEqual(expect.arrayContaining(FAR[role]))
})

test.concurrent.each(ROLES)('every screen of a new company opens for %s', patience, async (role, title) => {
  const owner = await newCompany(house)
  const { open } = role === 'admin' ? owner : await owner.hire('顾清和', title)
  const { screens, faults } = await walk(
    (link) => open(link, { industry: 'general' }),
    `new-${role}`,
    DEMO_WORDS,
  )
  expect(faults).toEqual([])
  expect([...screens]).toEqual(expect.arrayContaining(FAR[role]))
})
