/*
 * Runs each function that turns foreign text into data against large input, so that none of them
 * becomes slow on a long paste or upload. The table pairs a readable name with a reader of one
 * signature, text in and anything out. One parametrised test then hands each reader to the shared
 * helper, which does the measuring. What a reader returns doesn't matter here, so a new one needs
 * just a line in the table.
 */
import { test } from 'vitest'
import { expectSoonRead } from '../test/large-texts'
import { withoutContact } from './approval/conditions'
import { numberIn } from './commerce/rules'
import { cellsOf, linesOf } from './csv'
import { billLinesOf } from './finance/costing/bill-rules'
import { parseImport } from './hr/import-rules'
import { leftOpen } from './messaging/announcement-rules'
import { splitAtMentions } from './messaging/mentions'
import { foldedName } from './names'
import { accountedNumber, numberWithUnit, shareIn } from './money'
import { barePhone } from './phones'
import { parseStepCode } from './production/floor/step-codes'
import { readParts } from './production/materials/assembly/rules'
import { quantityOf } from './production/orders/rules'
import { inputsOf } from './production/structure/routing-drafts'
import { checkContract } from './sales/customers/contract-check'
import { planLinesOf } from './sales/orders/rules'
import { numbersIn } from './warehouse/wanted'

/** Whatever reads a text that was pasted, uploaded or sent by a stranger. */
const READERS: Record<string, (text: string) => unknown> = {
  'a table': (text) => linesOf(text).map((line) => cellsOf(line)),
  // Both lists are empty, so the text is the only argument whose size counts.
  employees: (text) => parseImport(text, [], []),
  'bills of materials': billLinesOf,
  'a production plan': planLinesOf,
  'a contract': checkContract,
  'a price': numberIn,
  'a limit': numberWithUnit,
  'an amount': accountedNumber,
  'a share': shareIn,
  'a name': foldedName,
  'a phone number': barePhone,
  'a step’s code': parseStepCode,
  'a step’s materials': (text) => inputsOf(text),
  'a product’s parts': readParts,
  'an ordered quantity': quantityOf,
  'numbers of records': numbersIn,
  'a message with mentions': splitAtMentions,
  'a party with its contact': withoutContact,
  'an announcement': leftOpen,
}

// The name fills the title, so a failure says which reader was slow.
test.each(Object.entries(READERS))('200 kB of anything are soon read as %s', (_, read) =>
  expectSoonRead(read),
)
