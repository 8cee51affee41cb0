/*
 * Checks how a stored layout is merged with the tiles at hand, and which stored card actions lead
 * anywhere. The layout cases are a table of plain inputs, while the last test changes the
 * permissions in the shared session state and has to put them back.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { Permission } from '../../../api/modules'
import type { Layout } from '../../../api/workbench/workbench'
import { state } from '../../shell/session/user'
import { enter } from '../../testing/page'
import { opening } from './industry-cards'
import { placed, type Tile } from './layout'

/**
 * Only the key is filled in, since placed reads nothing else of a tile.
 */
const TILES = ['crm', 'erp', 'mes', 'att'].map((key) => ({ key }) as Tile)

// The layout is unknown so that rows can hold malformed entries: Number('0') is 0 and hides, while
// a missing s gives NaN, which isn't 0, and shows.
test.each<[what: string, layout: unknown, expected: string]>([
  ['no layout shows every tile in its place', null, 'crm erp mes att'],
  ['a hidden tile stays known, the unnamed ones follow', [{ k: 'crm', s: 0 }], '(crm) erp mes att'],
  [
    'the order is the layout’s',
    [
      { k: 'att', s: 1 },
      { k: 'erp', s: 1 },
    ],
    'att erp crm mes',
  ],
  ['only 0 hides', [{ k: 'att', s: '0' }, { k: 'mes', s: '1' }, { k: 'erp' }], '(att) mes erp crm'],
  [
    'the first entry decides',
    [
      { k: 'mes', s: 0 },
      { k: 'mes', s: 1 },
    ],
    '(mes) crm erp att',
  ],
  [
    'an entry without a tile is dropped',
    [
      { k: 'partner', s: 1 },
      { k: 'mes', s: 1 },
    ],
    'mes crm erp att',
  ],
])('%s', (_, layout, expected) => {
  // Hidden tiles are put in brackets, so one string proves both order and visibility.
  const shown = placed(TILES, layout as Layout | null).map(({ key, shown }) => (shown ? key : `(${key})`))
  expect(shown.join(' ')).toBe(expected)
})

test('a card opens only what the list allows', () => {
  const allowed = ['vSchedHome()', `nav('att')`, `nav('stock')`]
  // The name toString is one that a plain lookup would find on any ordinary object; opening asks
  // for own keys only.
  const refused = [
    'vMine()',
    'vMes(1)',
    'vMes();alert(1)',
    `nav('att');x()`,
    `nav('toString')`,
    `nav("att")`,
    '',
  ]
  expect(allowed.map((act) => typeof opening(act))).toEqual(allowed.map(() => 'function'))
  expect(refused.map(opening)).toEqual(refused.map(() => undefined))
})

test('in a real company, a card leads to its records only for who may see them', () => {
  const holds = state.perms
  // Registered before anything changes, so the permissions return even if an expectation fails.
  onTestFinished(() => void (state.perms = holds))
  enter()
  const drawn = (...perms: Permission[]) => {
    state.perms = perms
    return ['vQCHome()', 'vFinHome()', 'vMatHome()'].filter((act) => opening(act))
  }
  // The right to edit finances doesn't open vFinHome(), because in a real company that card leads
  // to a warehouse screen.
  expect([drawn('fin.edit'), drawn('wms.view'), drawn('qc.view', 'wms.view')]).toEqual([
    ['vMatHome()'],
    ['vFinHome()', 'vMatHome()'],
    ['vQCHome()', 'vFinHome()', 'vMatHome()'],
  ])
})
