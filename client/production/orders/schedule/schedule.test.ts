import { beforeEach, expect, test } from 'vitest'
import { reloadLists } from '../../../shell/storage/lists'
import { enter, openPage } from '../../../testing/page'
import { schedCreate, schedReportSave } from './orders'
import { FIN, MAT_INV, MAT_LOG, PROD_ORDERS, SEMI } from './records'
import type { ProdOrder } from './types'

beforeEach(() => {
  localStorage.clear()
  openPage()
  enter({ company: 8 })
})

test.each<[string, Partial<ProdOrder>, number, object]>([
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
  MAT_INV[0]!.stock = 1000
  MAT_INV.save()
  const answer = schedReportSave(Object.assign(PROD_ORDERS[0]!, { mat: MAT_INV[0]!.name }, order), total)
  reloadLists()
  const [fin, semi] = [FIN, SEMI].map((store) => store.map(({ qty }) => qty))
  expect({
    ...answer,
    ...PROD_ORDERS[0],
    stock: MAT_INV[0]!.stock,
    moves: MAT_LOG.length,
    fin,
    semi,
  }).toMatchObject(stored)
})

test('an emptied schedule begins again with the demonstration, and a real company without it', () => {
  PROD_ORDERS.length = 0
  PROD_ORDERS.save()
  reloadLists()
  expect(PROD_ORDERS).toHaveLength(4)
  enter({ company: 9 })
  expect([PROD_ORDERS.length, MAT_INV.length]).toEqual([0, 0])
})

test('a new order never takes the code that a deleted order’s goods still bear', () => {
  const entered = { product: '画册', qty: 10, due: '12-10', dev: '', line: '', note: '', mat: '' }
  schedCreate(entered)
  const deleted = PROD_ORDERS[0]!
  schedReportSave(deleted, 10)
  PROD_ORDERS.shift()
  schedCreate(entered)
  expect([deleted.no, PROD_ORDERS[0]!.no]).toEqual([5, 6])
})
