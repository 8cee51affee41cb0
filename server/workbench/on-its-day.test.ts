/** What falls due is a to-do from its day on, until it is settled, for whoever settles it. */
import { afterEach, expect, test, vi } from 'vitest'
import { DAY, dayText } from '../../api/times'
import { shareTestApp } from '../testing/app'
import { openFactory, OWNER } from '../testing/factory'
import { blank } from '../testing/hand-overs'
import { material, newSupplier } from '../testing/materials'

/**
 * The tests share one app and one factory, so what an earlier test saved is still there for the
 * later ones.
 */
const app = await shareTestApp()
const { by } = await openFactory(app, 492)
// Puts the real clock back. Without this the next test would start on the day that the last one
// had moved to.
afterEach(() => vi.useRealTimers())

/**
 * Moves on from the day already reached: Date.now() is read while the earlier fake clock still
 * runs, so passDays(1) followed by passDays(2) ends on day 3. Only Date is faked, so timers keep
 * running and requests can finish.
 */
const passDays = (days: number) => vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + days * DAY })
/**
 * The items of one type on somebody's board. The board may have no group of that type at all,
 * which counts as an empty list.
 */
async function waiting(who: string, type: string) {
  const { groups }: { groups: { type: string; items: object[] }[] } = await by(who, 'GET /todo/board')
  return groups.find((group) => group.type === type)?.items ?? []
}

// Three purchases are followed here: steel promised for day 2, steel without a promised day, and
// screws promised for day 1. The board is compared as a whole list each time, so an expectation
// also proves that the other purchases are not on it.
test('goods that are late wait for their buyer until they are on their way, or are given up', async () => {
  const { sku } = await by('仓管员', 'POST /mat/save', material({ name: '钢板', unit: '张' }))
  const vendor = newSupplier({ name: '宏达钢材', mats: ['钢板'] })
  const { id: supplier_id } = await by('采购员', 'POST /pur/vendor/save', vendor)
  const items = [{ sku, qty: 10, price: 2 }]
  const purchase = { supplier_id, wh: 'WH-01', items }
  await by('采购员', 'POST /pur/order/save', { ...purchase, expect_date: dayText(2) })
  // For these nobody has promised a day.
  await by('采购员', 'POST /pur/order/save', { ...purchase, expect_date: '' })
  const archived = { ...blank('contact', 'tel', 'addr', 'tag'), kind: 'supplier', name: '远山五金' }
  const { id: supId } = await by('采购员', 'POST /archive/add', archived)
  const screws = { supId, name: '螺丝', qty: 10, price: 2, expectDate: dayText(1), unit: '个' }
  const { no: po } = await by('采购员', 'POST /pur/po/save', {
    ...screws,
    ...blank('contractNo', 'payTerm', 'terms'),
  })

  // Day 1. The screws are due today, and a purchase is not late on the promised day itself.
  passDays(1)
  expect(await waiting('采购员', 'late')).toEqual([])
  // Day 3, past both promised days. The undated purchase is not yet among the late ones.
  passDays(2)
  expect(await waiting('采购员', 'late')).toMatchObject([{ no: po, hub: true }, { goods: '钢板' }])
  // Counted from day 3, the new arrival day is day 4. It takes the place of the promised day, so
  // the screws leave the board for now.
  const sent = { po, date: '', eta: dayText(1), carrier: '', tracking: '', quantities: [10] }
  await by('采购员', 'POST /pur/po/ship', sent)
  // Picks the dated steel order: its due day differs from the day it was placed, which tells it
  // from the undated one. The first match is the one that is given up.
  const [{ iid }] = (await by('采购员', 'GET /lists/window?list=purchases')).rows.filter(
    ({ at, due }: { at: string; due: string }) => due !== at,
  )
  await by('采购员', 'POST /pur/order/end', { iid })
  expect(await waiting('采购员', 'late')).toEqual([])
  // Day 5, one day after the announced arrival, so the screws are late again. The steel order that
  // was ended does not return.
  passDays(2)
  expect(await waiting('采购员', 'late')).toMatchObject([{ no: po }])
  // Day 8. By now the undated purchase counts as late too, and it is marked as undated, since no
  // promise was broken.
  passDays(3)
  expect(await waiting('采购员', 'late')).toMatchObject([{ undated: true }, { no: po }])
})

// The order is saved on day 0 and approved on day 2. The approval must not make it late at once,
// but eight days further on, on day 10, it has waited too long even without a promised day.
test('an order without a promised day is not late because it was approved days later', async () => {
  const { sku } = await by('仓管员', 'POST /mat/save', material({ name: '铝板', unit: '张' }))
  const { id: supplier_id } = await by('采购员', 'POST /pur/vendor/save', newSupplier({ name: '远东铝业' }))
  const order = { supplier_id, wh: 'WH-01', expect_date: '', items: [{ sku, qty: 10_000, price: 8 }] }
  const { id } = await by('采购员', 'POST /pur/order/save', order)
  // Looks for the name of the goods and not at the whole list, because purchases left by the test
  // above can be late on the same days.
  const isLate = async () => JSON.stringify(await waiting('采购员', 'late')).includes('铝板')
  passDays(2)
  await by(OWNER, 'POST /pur/order/status', { id, status: 1 })
  expect(await isLate()).toBe(false)
  passDays(8)
  expect(await isLate()).toBe(true)
})

test('a labour contract that ends, and a file that was lent, wait for whoever keeps the records', async () => {
  const [{ no }] = await by(OWNER, 'GET /hr/emps')
  // A save sends the value that was there before along with the new one, so the calls have to
  // follow each other: from empty to the first end, then from that to the second.
  const renew = (was: string, now: string) =>
    by(OWNER, 'POST /hr/emp/save', { no, was: { ce: was }, now: { ce: now } })
  // Both days are fixed before the clock moves. Worked out again on day 1, dayText(31) would name
  // another day and no longer match what was saved.
  const [soon, later] = [dayText(31), dayText(400)]
  await renew('', soon)
  const loan = { file: '劳动合同原件', use: '', out: dayText(), due: dayText(1) }
  const { no: lent } = await by(OWNER, 'POST /hr/archive/lend', { emp: no, ...loan })
  const due = async () => [...(await waiting(OWNER, 'labour')), ...(await waiting(OWNER, 'lent'))]
  expect(await due()).toEqual([])
  // Day 1. The contract now has 30 days left, where 31 were still too many, and the lent file is
  // due today. Unlike a late purchase, a loan waits on its due day already.
  passDays(1)
  expect(await due()).toMatchObject([{ emp: no, due: soon }, { no: lent }])
  await renew(soon, later)
  await by(OWNER, 'POST /hr/archive/return', { no: lent })
  expect(await due()).toEqual([])
})

test('who keeps the records decides in time whether somebody on trial stays', async () => {
  const [{ no, join, cst }] = await by(OWNER, 'GET /hr/emps')
  const keep = (was: object, now: object) => by(OWNER, 'POST /hr/emp/save', { no, was, now })
  // Somebody who joined 168 days ago is put on trial. On day 1 the reminder names a day 14 days
  // ahead, which is 168 + 1 + 14 = 183 days after joining. The day before, with 15 days left,
  // there is no reminder yet.
  await keep({ join, cst }, { join: dayText(-168), cst: '试用' })
  // These come as reminders of the home page and not as groups of the board, so they are picked by
  // their title.
  const trials = async () =>
    (await by(OWNER, 'GET /dashboard/cfg')).reminders.filter(({ title }: { title: string }) =>
      /试用期/.test(title),
    )
  expect(await trials()).toEqual([])
  passDays(1)
  expect(await trials()).toMatchObject([{ lines: [expect.stringContaining(dayText(14))] }])
  await keep({ cst: '试用' }, { cst: '生效' })
  expect(await trials()).toEqual([])
})

test('whoever keeps a customer is reminded of the next contact that somebody has planned', async () => {
  const added = { ...blank('contact', 'tel', 'addr', 'tag'), kind: 'customer', name: '远帆机械' }
  const { id: party } = await by('业务员', 'POST /archive/add', added)
  // The follow-up takes the bare number of the customer, so the two characters in front of it in
  // the archive's id are cut off.
  const call = { customer_id: Number(party.slice(2)), type: 'call', content: '报价' }
  await by(OWNER, 'POST /crm/follow/save', { ...call, next_date: dayText(2) })
  passDays(1)
  expect(await waiting('业务员', 'follow')).toEqual([])
  // Day 2, the planned day itself. The contact waits for the salesperson who added the customer,
  // and not for the owner who planned it.
  passDays(1)
  expect([await waiting('业务员', 'follow'), await waiting(OWNER, 'follow')]).toMatchObject([[{ party }], []])
  await by('业务员', 'POST /archive/follow', { party, txt: '已电话联系' })
  expect(await waiting('业务员', 'follow')).toEqual([])
})
