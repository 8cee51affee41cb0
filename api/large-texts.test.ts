import { test } from 'vitest'
import { expectSoonRead } from '../test/large-texts'
import { numberIn } from './commerce/rules'
import { cellsOf, linesOf } from './csv'
import { billLinesOf } from './finance/costing/bill-rules'
import { parseImport } from './hr/import-rules'
import { foldedName } from './names'
import { accountedNumber, numberWithUnit, shareIn } from './numbers'
import { checkContract } from './sales/customers/contract-check'
import { planLinesOf } from './sales/orders/rules'

/** Whatever reads a text that was pasted, uploaded or sent by a stranger. */
const READERS: Record<string, (text: string) => unknown> = {
  'a table': (text) => linesOf(text).map((line) => cellsOf(line)),
  employees: (text) => parseImport(text, [], []),
  'bills of materials': billLinesOf,
  'a production plan': planLinesOf,
  'a contract': checkContract,
  'a price': numberIn,
  'a limit': numberWithUnit,
  'an amount': accountedNumber,
  'a share': shareIn,
  'a name': foldedName,
}

test.each(Object.entries(READERS))('200 kB of anything are soon read as %s', (_, read) =>
  expectSoonRead(read),
)
