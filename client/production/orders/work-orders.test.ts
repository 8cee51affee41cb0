/*
 * Opens the work order screens on a test page with prepared answers from the back end and checks
 * the text that a user would read. Each test starts from a new page and an entered user, sets its
 * answers and only then shows a screen, since showing it sends the requests. The order and its
 * steps are shared samples, which the tests copy and alter.
 */
import { beforeEach, expect, test } from 'vitest'
import { show } from '../../shell/routing/routing'
import { answer, enter, openPage } from '../../testing/page'
import { screens } from './screens'

const bears = {
  no: 'WO-1',
  order: 'SO-1',
  prod: '布偶熊',
  qty: 100,
  unit: '只',
  machine: '—',
  team: '—',
  due: '',
}
const cut = { id: 1, seq: 1, name: '裁片', machine: '—', owner: '—', qty: 100, done: 60, st: '进行中' }
const sewn = { ...cut, id: 2, seq: 2, name: '缝制', done: 0, st: '待开始' }
/**
 * Runs of white space become one blank, so that line breaks in the templates do not upset the
 * matches.
 */
const shown = () => document.querySelector('#content')!.textContent!.replace(/\s+/g, ' ')

beforeEach(() => {
  openPage(screens)
  enter()
})

test('pieces that have only begun their way may be stored, but their next step is to be made', async () => {
  const order = { ...bears, done: 0, st: '生产中', matDone: true, inDone: false, ops: [cut, sewn] }
  // The first window request gets the order and the second gets nothing; the answers are used up
  // in this sequence.
  const windows = [[order], []]
  answer({
    'GET /prod/wo/counts': { 生产中: 1, running: 1 } as never,
    'GET /lists/window': () => ({ rows: windows.shift()!, more: false }) as never,
    'GET /lists': {} as never,
  })
  await show('vWorkOrders')
  expect(shown()).toMatch('成品入库')
  expect(document.querySelector('.links .main')!.textContent!.trim()).toBe('报工')
})

test('a work order that was received before the rest was handed out tells where that is', async () => {
  // Only 40 of the 100 pieces were handed out and all 40 are done, which leaves the 60 expected
  // below.
  const ops = [{ ...cut, qty: 40, done: 40, st: '已完成' }]
  answer({
    'GET /prod/wo': { ...bears, done: 40, st: '已完工', matDone: true, inDone: true, ops } as never,
    'GET /routing/list': { list: [] } as never,
    'GET /prodreport/list': { list: [] },
    'GET /floor/workers': [],
    'GET /lists/window': { rows: [], more: false } as never,
    'GET /lists': {} as never,
  })
  void show('vWoOps', 'WO-1')
  await expect.poll(shown).toMatch('还有 60 只没有做')
  expect(shown()).not.toMatch('添加')
})
