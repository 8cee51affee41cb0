/*
 * Opens the cockpit as an administrator against a canned answer of the back end and reads the
 * drawn page. Each case lays a few figures over an empty company, then looks up one card by its
 * label and checks its value and its warning colour. The last test covers the list of risks and
 * what must stay off the page.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Cockpit } from '../../../api/workbench/cockpit'
import { show } from '../../shell/routing/routing'
import { state } from '../../shell/session/user'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from '../screens'

/**
 * Sections are present but zero, while `oee`, `leave`, the stock's `value` and the newest backup
 * are missing, as nothing was measured or saved.
 */
const EMPTY: Cockpit = {
  sales: { received: 0, payments: 0, inHand: 0, open: 0 },
  contracts: { amount: 0, running: 0, due: [] },
  customers: { count: 0, gradeA: 0 },
  work: { total: 0, running: 0, finished: 0, output: [] },
  lines: { count: 0, running: 0, out: 0, cap: 0, util: 0 },
  faultyDevices: [],
  quality: [],
  stock: { kinds: 0, value: 0, finishedGoods: [], low: [] },
  people: { employees: 0, active: 0, depts: 0, activeDepts: 0 },
  accounts: { count: 1, enabled: 1, admins: 1, staff: 0, stopped: 0 },
  audit: { count: 0, ofDay: 0 },
  backups: { count: 0 },
}

/** Pieces and kilograms, which nobody can add up. */
const PILES = [
  { qty: 900, unit: '件' },
  { qty: 30, unit: 'kg' },
]

/**
 * `good` is left to the cases, which set it on either side of the limit: 196 of 200 is 98% and
 * passes, 195 is 97.5% and warns.
 */
const PIECES = { unit: '件', all: 200, reports: 1 }
const MILK = { unit: 'kg', all: 10, good: 9, reports: 1 }

// Any role but `admin` would get the locked page, with no figures to read.
beforeEach(() => {
  localStorage.clear()
  openPage(screens)
  enter()
  state.role = 'admin'
})

/**
 * The merge is shallow: a section given here replaces the empty one whole, which is why the cases
 * spread `EMPTY.sales` and its like themselves.
 */
async function open(figures: Partial<Cockpit>) {
  answer({ 'GET /cockpit': { ...EMPTY, ...figures } })
  await show('vExecDash')
  return document.querySelector('#content')!
}

// In the milk case 100% of the pieces and 90% of the milk, one report each, make 95%; adding 200
// and 9 would mix units.
test.each<[Partial<Cockpit>, string, string, boolean]>([
  [{ sales: { ...EMPTY.sales!, received: 9999 } }, '累计回款', '¥9,999', false],
  [{ sales: { ...EMPTY.sales!, received: 10_000 } }, '累计回款', '¥10,000', false],
  [{ work: { ...EMPTY.work!, total: 10, finished: 5 } }, '工单完成率', '50%', true],
  [{}, '工单完成率', '—', false],
  [{ quality: [{ ...PIECES, good: 196 }] }, '质检合格率', '98%', false],
  [{ quality: [{ ...PIECES, good: 195 }] }, '质检合格率', '97.5%', true],
  // Half of the inspections were about milk.
  [{ quality: [{ ...PIECES, good: 200 }, MILK] }, '质检合格率', '95%', true],
  [{}, '质检合格率', '—', false],
  [{ work: { ...EMPTY.work!, output: PILES } }, '今日产量', '900件', false],
  [{ stock: { ...EMPTY.stock!, finishedGoods: PILES } }, '成品库存', '900件', false],
  [{ lines: { ...EMPTY.lines!, count: 1, running: 1, util: 60 } }, '平均稼动率', '—', false],
  [{ oee: 64.5 }, '平均稼动率', '64.5%', true],
  [{}, '备份状态', '未备份', false],
  [{ accounts: { ...EMPTY.accounts, admins: 4 } }, '管理层账号', '4个', true],
])('%j shows %s as %s', async (figures, label, value, warns) => {
  const cards = [...(await open(figures)).querySelectorAll('.kpi')]
  const card = cards.find((each) => each.querySelector('.label')!.textContent === label)!
  expect([card.querySelector('strong')!.textContent, card.matches('.wn')]).toEqual([value, warns])
})

test('risks come in their order, and a real company is told nothing that nobody measured', async () => {
  expect((await open({})).textContent).not.toMatch(/风险预警|安全基线|凌晨|NaN|undefined/)
  const low = ['纸', '墨'].map((name) => ({ name, qty: 1, min: 5, unit: '箱' }))
  const shown = await open({
    faultyDevices: [{ name: '冲床' }],
    stock: { ...EMPTY.stock!, low },
    accounts: { ...EMPTY.accounts, stopped: 1 },
  })
  // Two goods are low, but they are one risk, so with the device and the account it makes three.
  // The `s` flag lets `.*` run across line breaks.
  expect(shown.textContent).toMatch(/风险预警 3 项.*冲床.*纸、墨.*账号停用 1 个.*1箱 \/ 安全 5箱/s)
})
