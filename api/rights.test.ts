import { expect, test } from 'vitest'
import { type Holder, mayUse, type Right, ROLE_PERMS } from './rights'

const person = (role: Holder['role'], more: Partial<Holder> = {}): Holder => ({
  role,
  owner: false,
  seesPrices: role === 'admin',
  perms: ROLE_PERMS[role],
  ...more,
})

const PEOPLE = {
  worker: person('staff'),
  storekeeper: person('staff', { perms: ['wms.edit'] }),
  manager: person('manager'),
  'manager of people': person('manager', { perms: ['hr.edit', 'wms.view'] }),
  buyer: person('manager', { seesPrices: true }),
  administrator: person('admin'),
  'administrator without modules': person('admin', { perms: [] }),
  owner: person('admin', { owner: true, perms: [] }),
}

/** Who may, of all the people above. */
test.each<[Right, (keyof typeof PEOPLE)[]]>([
  ['everyone', Object.keys(PEOPLE) as (keyof typeof PEOPLE)[]],
  ['owner', ['owner']],
  ['prices', ['buyer', 'administrator', 'administrator without modules', 'owner']],
  ['device.edit', ['manager', 'buyer', 'administrator', 'owner']],
  ['wms.view', ['worker', 'storekeeper', 'manager', 'manager of people', 'buyer', 'administrator', 'owner']],
  [{ module: 'wms', edit: true }, ['storekeeper', 'manager', 'buyer', 'administrator', 'owner']],
  [
    { module: ['hr', 'wms'], edit: true },
    ['storekeeper', 'manager', 'manager of people', 'buyer', 'administrator', 'owner'],
  ],
  [{ role: 'admin' }, ['administrator', 'administrator without modules', 'owner']],
  [{ role: 'manager', prices: true }, ['buyer', 'administrator', 'administrator without modules', 'owner']],
  // Neither the role nor the module is enough alone.
  [{ role: 'manager', module: 'wms', edit: true }, ['manager', 'buyer', 'administrator', 'owner']],
  [{ role: 'manager', module: 'wms' }, ['manager', 'manager of people', 'buyer', 'administrator', 'owner']],
  [{ role: 'manager', module: 'wms', edit: true, prices: true }, ['buyer', 'administrator', 'owner']],
])('%o', (right, allowed) => {
  const may = Object.entries(PEOPLE).filter(([, holder]) => mayUse(holder, right))
  expect(may.map(([name]) => name)).toEqual(allowed)
})
