/** 10,000 purchase orders a year from 50 suppliers, of which most were shipped, received and paid. */
import { monthly } from '../../../server/base/numbers'
import type { Acting } from '../../../server/base/lists'
import { demoFiles, demoNotes, demoPrepayments } from '../../../server/purchasing/hub/demo'
import {
  GOODS_RECEIPTS,
  INBOUND_NOTES,
  SUPPLIER_PAYMENTS,
  PREPAYMENTS,
  saveOrder,
} from '../../../server/purchasing/hub/records'
import { datedBack, overYears } from './years'

/** The demonstration's records hold their pictures. A company's own hold the addresses of files. */
function asStored<Records>(records: Records): Records {
  // Takes the text from `data:image` up to the closing quote and puts a file address in its place.
  // The round trip through JSON also makes a copy, so changing the sample later leaves the
  // caller's object alone.
  return JSON.parse(JSON.stringify(records).replace(/data:image[^"]+/g, `/api/files/${'x'.repeat(43)}`))
}

export async function fillPurchases(change: Acting, years = 1) {
  const samples = asStored(demoFiles())
  // The first has ended: what was ordered is what was accepted.
  const { order, receipts } = samples[0]!
  order.items[0]!.qty = receipts[0]!.lines[0]!.ok
  const [note, prepayment] = [demoNotes()[0]!, asStored(demoPrepayments()[0]!)]
  for (const { i, day, isOld } of overYears(years, 10_000)) {
    const count = i + 1
    // Old orders, and those of the last year up to count 8,999, follow the ended sample. After
    // that, only counts ending in 8 or 9 take another: 9,008 gives sample 1 and 9,009 gives sample
    // 2, about 200 open orders in all.
    const sample = datedBack(samples[isOld || count < 9000 || count % 10 < 8 ? 0 : 1 + (count % 2)]!, day)
    // One count numbers the order and its papers alike, and only the prefix differs.
    const numbered = (prefix: string) => ({ no: monthly(prefix)(count), demo: undefined })
    const supplier = { supId: `S9${count % 50}`, sup: `供应商 ${count % 50}` }
    const own = { po: monthly('PO')(count), ...supplier }
    const receipts = sample.receipts.map((each) => ({ ...each, ...numbered('GRN'), po: own.po }))
    const payments = sample.payments.map((each) => ({ ...each, ...numbered('PAY'), ...own }))
    for (const each of receipts) await GOODS_RECEIPTS.put(change, each)
    for (const each of payments) await SUPPLIER_PAYMENTS.put(change, each)
    if (receipts.length) await INBOUND_NOTES.put(change, { ...note, ...numbered('INB'), ...own })
    if (count % 20 === 0) await PREPAYMENTS.put(change, { ...prepayment, ...numbered('PRE'), ...own })
    // `pays` must name the payments stored above, so it is built from their new numbers and not
    // from the sample's.
    const order = { ...sample.order, ...numbered('PO'), ...supplier, pays: payments.map(({ no }) => no) }
    await saveOrder(change, { order, receipts, payments })
  }
}
