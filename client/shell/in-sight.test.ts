/*
 * Checks which row `bringIntoSight` marks when several look alike. A fixed list is drawn as the
 * content of one screen, and each case opens that screen, seeks its words and compares the marked
 * row.
 */
import { render } from 'lit-html'
import { beforeEach, expect, test } from 'vitest'
import { row, rows } from '../kit/rows'
import { openPage } from '../testing/page'
import { bringIntoSight } from './in-sight'
import { show } from './routing'

/**
 * "WO-2201" stands ahead of "WO-220", and "7" is both an amount and a key, so a plain text search
 * would mark the wrong row.
 */
const list = rows([
  row({ title: 'WO-2201 冲压' }),
  row({ title: 'WO-220 冲压' }),
  row({ title: 'WO-220 喷涂' }),
  row({ title: 'WO-8 加工' }),
  row({ title: '螺栓 7 个' }),
  row({ title: ['喷塑粉', 'P-01'] }),
  row({ key: 7, title: '王强' }),
])

beforeEach(() =>
  openPage({
    vMine: async () => ({ vMine: () => render(list, document.querySelector<HTMLElement>('#content')!) }),
  }),
)

const marked = () => document.querySelector('.sought')?.textContent.trim()

test.each([
  ['whole words tell records apart', ['WO-220'], 'WO-220 冲压'],
  ['all words have to stand there', ['WO-220', '喷涂'], 'WO-220 喷涂'],
  ['a code may follow a name', ['喷塑粉'], '喷塑粉P-01'],
  ['a key is no amount', ['7'], '王强'],
  ['the demonstration is drawn in other words than stored', ['WO-8', '印刷'], 'WO-8 加工'],
])('%s', async (_, words, expected) => {
  await bringIntoSight(show('vMine'), ...words)
  await expect.poll(marked).toBe(expected)
})
