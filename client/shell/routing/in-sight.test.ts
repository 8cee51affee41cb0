/*
 * Checks that `bringIntoSight` marks the record with a given key on a listing screen, or says that
 * it is missing. Each test opens a substitute `vMine` and then polls, because the search runs on
 * after `bringIntoSight` has returned.
 */
import { render } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { card } from '../../kit/page'
import { row, rows } from '../../kit/records'
import { table } from '../../kit/table'
import { openPage } from '../../testing/page'
import { bringIntoSight } from './in-sight'
import { show } from './routing'

const people = Array.from({ length: 500 }, (_, at) => ({ id: `P-${at}`, name: `员工 ${at}` }))
/**
 * Seeking key 7 by text or by the start of a key would stop at the first row, whose key is 70.
 */
const list = () => [
  rows([
    row({ key: 70, title: '王强 7' }),
    row({ key: 7, title: '王强' }),
    row({ key: [8, 'SO-1'], title: '应收' }),
  ]),
  table(people, [['姓名', ({ name }) => name]], { key: ({ id }) => id }),
  card('领料单', '', '', 'LL-1'),
]

beforeEach(() =>
  openPage({
    vMine: async () => ({ vMine: () => render(list(), document.querySelector<HTMLElement>('#content')!) }),
  }),
)

const marked = () => document.querySelector('.sought')?.textContent.trim()

test.each([
  ['a record is found by its whole key, whatever its texts say', 7, '王强'],
  ['it may be known by another record', 'SO-1', '应收'],
  ['it may stand in a part of a long list that isn’t drawn yet', 'P-433', '员工 433'],
  ['it may be a card', 'LL-1', '领料单'],
])('%s', async (_, key, expected) => {
  await bringIntoSight(show('vMine'), key)
  await expect.poll(marked).toBe(expected)
})

test('whoever opens a record that has gone hears that it isn’t there', async () => {
  await bringIntoSight(show('vMine'), 'LL-9')
  // The message comes once the page has stood loaded for over two seconds without the record, so
  // this poll must be able to outlast that.
  await expect.poll(() => document.querySelector('.toast')?.textContent).toContain('没有找到它')
})
