import { expect, test } from 'vitest'
import { type Holder, mayUse, type Right, ROLE_PERMS, whatItTakes } from './rights'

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

test.each<[Right, string]>([
  [
    { module: ['hr', 'device'], edit: true },
    '「智能人事」的编辑权限或「设备」的编辑权限，由主管理员在「角色与权限」',
  ],
  // A role of the company's own can't make up for the account's level.
  [{ role: 'manager', module: 'wms' }, '「中层」及以上的账号，由管理层在「人员账户管理」'],
  [{ module: 'wms', prices: true }, '「金额权限」'],
])('who lacks %o reads who gives it, and where', (right, told) => {
  expect(whatItTakes(PEOPLE.storekeeper, right)).toContain(told)
})
