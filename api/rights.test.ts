/*
 * Checks who passes which right, and what somebody who lacks one is told. A fixed cast of accounts
 * is built through `holderOf`; `mayUse` is tried on all of them for each right, and `whatItTakes`
 * on the storekeeper alone.
 */
import { expect, test } from 'vitest'
import type { Permission } from './modules'
import { holderOf, mayUse, type Right, RUNS_COMPANY, whatItTakes } from './rights'
import type { ServerRole } from './shell/session'

/**
 * `more` is spread last, so it overrides the defaults of no prices and no ownership.
 */
const person = (
  role: ServerRole,
  perms: Permission[] | null = null,
  more: { see_price?: true; owner?: true } = {},
) => holderOf({ role, perms, see_price: false, owner: false, ...more })

/**
 * With `null` the role alone decides: the worker may view the warehouse but not edit it. A list
 * narrows even an administrator, as the one of meeting rooms fails `wms.view`, whereas the owner
 * passes every case with an empty one.
 */
const PEOPLE = {
  worker: person('staff'),
  storekeeper: person('staff', ['wms.edit']),
  manager: person('manager'),
  'manager of people': person('manager', ['hr.edit', 'wms.view']),
  buyer: person('manager', null, { see_price: true }),
  administrator: person('admin'),
  'administrator of meeting rooms': person('admin', ['office.edit']),
  owner: person('admin', [], { owner: true }),
}

/** Who may, of all the people above. */
test.each<[Right, (keyof typeof PEOPLE)[]]>([
  ['everyone', Object.keys(PEOPLE) as (keyof typeof PEOPLE)[]],
  ['owner', ['owner']],
  ['prices', ['buyer', 'administrator', 'owner']],
  ['device.edit', ['manager', 'buyer', 'administrator', 'owner']],
  ['wms.view', ['worker', 'storekeeper', 'manager', 'manager of people', 'buyer', 'administrator', 'owner']],
  [{ module: 'wms', edit: true }, ['storekeeper', 'manager', 'buyer', 'administrator', 'owner']],
  [
    { module: ['hr', 'wms'], edit: true },
    ['storekeeper', 'manager', 'manager of people', 'buyer', 'administrator', 'owner'],
  ],
  // Neither the level nor the module is enough alone.
  [RUNS_COMPANY, ['administrator', 'owner']],
  [
    { role: 'manager', module: 'office' },
    ['manager', 'buyer', 'administrator', 'administrator of meeting rooms', 'owner'],
  ],
  [{ role: 'manager', module: 'wms', edit: true }, ['manager', 'buyer', 'administrator', 'owner']],
  [{ role: 'manager', module: 'wms' }, ['manager', 'manager of people', 'buyer', 'administrator', 'owner']],
  [{ role: 'manager', module: 'wms', edit: true, prices: true }, ['buyer', 'administrator', 'owner']],
])('%o', (right, allowed) => {
  // The names come in the order of `PEOPLE`, and `toEqual` heeds order, so each expected list has
  // to keep it.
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
])('who lacks %o reads who gives it, and where', (right, words) => {
  // The storekeeper already holds `wms.edit`, so the last two cases turn on what is still lacking:
  // the account's level, or the right to see prices.
  expect(whatItTakes(PEOPLE.storekeeper, right)).toContain(words)
})
