/*
 * Checks the rules for booking reports and numbering orders against the real lists, with
 * localStorage beneath them. The cases start from the demonstration data: each changes its first
 * order and material, books a total, reloads the lists and compares what was stored. The last two
 * tests cover emptied lists and order codes.
 */
import { beforeEach, expect, test } from 'vitest'
import { reloadLists } from '../../../shell/storage/lists'
import { enter, openPage } from '../../../testing/page'
import { addOrder, saveReport } from './orders'
import { FINISHED_GOODS, LOCAL_MATERIALS, LOCAL_MOVEMENTS, PLANNED_ORDERS, SEMI_FINISHED } from './records'
import type { PlannedOrder } from './types'

// The storage is cleared before the page opens and the company is entered, so no case sees the
// goods or movements of another.
beforeEach(() => {
  localStorage.clear()
  openPage()
  enter({ company: 8 })
})

// The order starts with 8000 done and the material with 1000 in stock. A total of 9000 thus uses
// up the stock exactly, and 9001 is one too many.
test.each<[string, Partial<PlannedOrder>, number, object]>([
  ['less than was reported', {}, 5000, { refusal: '数量不能小于已报工', done: 8000, stock: 1000, fin: [] }],
  [
    'one more than the material allows',
    {},
    9001,
    { refusal: expect.stringMatching('剩 1000'), done: 8000, stock: 1000, fin: [] },
  ],
  [
    'all that the material allows',
    {},
    9000,
    { done: 9000, st: '生产中', stock: 0, moves: 1, fin: [1000], semi: [] },
  ],
  [
    'semi-finished output',
    { outputType: '半成品', qty: 8500 },
    9000,
    { st: '已完成', fin: [], semi: [1000] },
  ],
  ['mere consumption', { outputType: '纯消耗' }, 8400, { stock: 600, fin: [], semi: [] }],
  ['the same total again', { qty: 8000 }, 8000, { st: '已完成', stock: 1000, moves: 0, fin: [] }],
  ['a material that is gone', { mat: '旧料' }, 9500, { stock: 1000, moves: 0, fin: [1500] }],
])('a report of %s', (_, order, total, stored) => {
  LOCAL_MATERIALS[0]!.stock = 1000
  LOCAL_MATERIALS.save()
  const answer = saveReport(
    Object.assign(PLANNED_ORDERS[0]!, { mat: LOCAL_MATERIALS[0]!.name }, order),
    total,
  )
  // Reloading makes the comparison read what was saved; without it, a forgotten save would go
  // unnoticed.
  reloadLists()
  const [fin, semi] = [FINISHED_GOODS, SEMI_FINISHED].map((store) => store.map(({ qty }) => qty))
  expect({
    ...answer,
    ...PLANNED_ORDERS[0],
    stock: LOCAL_MATERIALS[0]!.stock,
    moves: LOCAL_MOVEMENTS.length,
    fin,
    semi,
  }).toMatchObject(stored)
})

test('an emptied schedule begins again with the demonstration, and a real company without it', () => {
  PLANNED_ORDERS.length = 0
  PLANNED_ORDERS.save()
  reloadLists()
  expect(PLANNED_ORDERS).toHaveLength(4)
  enter({ company: 9 })
  expect([PLANNED_ORDERS.length, LOCAL_MATERIALS.length]).toEqual([0, 0])
})

test('a new order never takes the code that a deleted order’s goods still bear', () => {
  const entered = { product: '画册', qty: 10, due: '12-10', dev: '', line: '', note: '', mat: '' }
  addOrder(entered)
  // The demonstration fills numbers 1 to 4, so this order gets 5.
  const deleted = PLANNED_ORDERS[0]!
  saveReport(deleted, 10)
  PLANNED_ORDERS.shift()
  addOrder(entered)
  expect([deleted.no, PLANNED_ORDERS[0]!.no]).toEqual([5, 6])
})
