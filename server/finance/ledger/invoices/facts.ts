/** What the records know of the purposes of received invoices: deliveries, entries by hand, assets and claims. */
import type { ExpenseItem } from '../../../../api/finance/expenses/budgets'
import type { Choice, FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import { VOUCHER_SOURCES } from '../../../../api/finance/ledger/sources'
import {
  CASH_SUBJECTS,
  FIXED_ASSET,
  IN_WORK,
  LENT,
  PAYABLE,
  PREPAID,
  TAX_PAYABLE,
} from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { sum, toCents, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { PAYMENT_STATES } from '../../../../api/purchasing/hub/states'
import { daysOfTerm } from '../../../../api/sales/customers/party-rules'
import { dayText, shortDay } from '../../../../api/times'
import { states } from '../../../base/database'
import type { InCompany } from '../../../base/lists'
import { orderedLines } from '../../../purchasing/goods-to-come'
import { deliveriesPaidBy, paymentOf, paymentsTo, receiptsPaid } from '../../../purchasing/hub/records'
import { SUPPLIERS } from '../../../purchasing/suppliers'
import { ORDERS } from '../../../sales/orders/orders'
import { type Delivery, expectedSince, openDeliveries } from '../../../warehouse/costs/invoiced'
import { VENDORS } from '../../../warehouse/masters/vendors'
import { costsOf } from '../../expenses/claims'
import { itemCalled } from '../../expenses/payouts'
import { assetsToInvoice } from '../assets/purchases'
import { bookedLately, claimKey } from './invoices'
import { whoIsOn } from '../names'
import { balancesByParty } from '../parties'
import type { StoredLine, VoucherLine } from '../voucher-draft'

/** What the books have already, and no invoice has come for: a delivery, or what somebody has entered by hand or claimed. */
export interface OpenItem {
  key: string
  text: string
  day: string
  /** Below 0, goods went back. */
  cents: number
  /** The stock document of a delivery. It is owed on the seller's account. */
  doc?: number
  /** What brought it, and takes it back. */
  purchase?: string | number
  /** 采购付款 pays it. */
  isAtHub?: boolean
  /** There, it has been asked for with an invoice of its own. */
  hasInvoice?: boolean
  /** The voucher of anything else, whose tax may be booked by it. */
  voucher?: number
  isTaxed?: boolean
  /** The account on which its price stands; none yet where it was paid ahead. */
  bookedOn?: VoucherLine
  /** Where it is owed, or was paid ahead; nowhere if it was paid at once. */
  debt?: VoucherLine
}

/** How the company stands with a seller, in cents. */
export interface Seller {
  name: string
  ids: readonly string[]
  /** What the company owes; below 0, it has paid more than that. */
  owed: number
  /** What was paid ahead by hand, on the account for that. */
  ahead: number
  /** Payments by hand that name nobody: each may have been theirs. */
  unclear: readonly OpenItem[]
  /** Their deliveries without an invoice, the oldest first. */
  open: readonly OpenItem[]
  /**
   * What their invoices may be for: these, or everybody's as long as nobody has said which supplier that is, and the entries that name
   * the seller.
   */
  offered: readonly OpenItem[]
  /** What has come back from whoever has worked on it, and no bill is for yet. */
  works: readonly Work[]
  /** The categories of earlier invoices that were expenses. */
  expenses: readonly string[]
  /** Goods that were ordered from them are still to come. */
  awaits: boolean
  /** So many days the seller's record gives the company to pay. */
  days: number
}

/** What one firm has worked on, the oldest first. */
export interface Work {
  by: string
  /** It is the seller. */
  isOwn: boolean
  goods: readonly Delivery[]
}

export interface Purpose extends Choice {
  /** As much of them as the invoice is for. */
  items: readonly OpenItem[]
  /** The account that bears the difference; that of the goods without it. */
  bookedOn?: VoucherLine
  /** The records tell that it is for this, unless something before it is likely, too. */
  isLikely?: boolean
  /** Nothing else costs just that. */
  isSure?: boolean
  /** The papers by which goods came back from whoever has worked on them. They cost so much more. */
  worked?: readonly Delivery[]
  /** It isn't booked yet. */
  waits?: true
  /** A claim or 采购付款 has paid it. */
  isPaid?: true
}

/** A payment order of 采购付款 that uses an invoice, with the deliveries that this pays, or a paid claim, with the account on which it stands. */
type PaidBy = Pick<Purpose, 'items' | 'bookedOn'> & { isPaid: boolean }

export type Facts = Awaited<ReturnType<typeof factsFor>>

export const costOf = (items: readonly { cents: number }[]) => sum(items, ({ cents }) => cents)

/** `month` is the one into which they are booked. */
export async function factsFor(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  month: string,
  uses: Record<string, string> = {},
) {
  const entries = await enteredWithoutInvoice(reading)
  const paidBy = new Map<string | undefined, PaidBy>()
  const items = new Map<string, ExpenseItem | undefined>()
  for (const { claim, payment, category } of invoices) {
    items.set(category, await itemCalled(reading, category))
    // Its expense may have gone over to another account since.
    const bookedOn = claim ? (await costsOf(reading, claim)).findLast(({ cents }) => cents > 0) : undefined
    if (claim) paidBy.set(claim, { isPaid: true, items: [], bookedOn })
    if (payment) paidBy.set(payment, await paidAtHub(reading, payment))
  }
  const assets = (await assetsToInvoice(reading)).map((asset): OpenItem => {
    const { code: key, name, origin_value, buy_date: day } = asset
    const text = `固定资产 ${key} ${name}（原值 ${yuan(origin_value)}）`
    return { key, text, day, cents: toCents(origin_value), bookedOn: { code: FIXED_ASSET, memo: key } }
  })
  return {
    /** By the name on their invoices, as names are compared. */
    sellers: await sellersOf(reading, invoices, entries, month, uses),
    /** Expenses that were entered without an invoice, and assets that no voucher has. */
    entries: [...entries, ...assets],
    /** By the number of the document that uses an invoice. */
    paidBy,
    /** By the category that names them. */
    items,
    /** Others may have worked for an open order. */
    orders: (await ORDERS.open(reading)).map(({ id, cus }): Purpose => {
      const text = `${id} ${cus} 的外协加工`
      return { key: `order ${id}`, text, items: [], bookedOn: { code: IN_WORK, memo: id } }
    }),
  }
}

/**
 * What has come back from whoever has worked on it, and no bill is for yet, by that firm's id, or else its name. Of what a firm makes other
 * goods, only a rest comes back as it was.
 */
async function workedOn({ sql, session: { company } }: InCompany) {
  const goods = await sql<Delivery & { party: string }>`select * from stock_docs as back
    where company = ${company} and kind = '入库' and qty > 0 and undo like 'outside %' and at >= ${expectedSince()}
      and id not in (select doc from stock_invoiced where company = ${company})
      and not exists (select 1 from stock_docs as used where used.company = ${company} and used.sku = back.sku
        and used.party = back.party and used.kind = '出库' and used.reason = 'other' and used.qty > 0 and used.undo like 'outside %')
    order by id`
  return groupBy(goods, ({ party }) => party)
}

/** Several payment orders may pay by one invoice. */
async function paidAtHub(reading: InCompany, no: string): Promise<PaidBy> {
  const { supId, invoice } = await paymentOf(reading, no)
  const all = (await paymentsTo(reading, supId)).filter((each) => each.invoice.no === invoice.no)
  const items = (await deliveriesPaidBy(reading, all)).map((delivery) => itemOf(delivery, true))
  return { isPaid: all.every(({ st }) => PAYMENT_STATES[st].paid), items }
}

function itemOf({ id: doc, at, mat, owed: cents, record }: Delivery, isAtHub: boolean, whose = ''): OpenItem {
  const [day, purchase] = [at.slice(0, 10), record || doc]
  const text = `${shortDay(day)} ${mat} 的货款${whose}`
  return { key: `${doc}`, text, day, cents, doc, purchase, isAtHub }
}

async function sellersOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  entries: readonly OpenItem[],
  month: string,
  uses: Record<string, string>,
) {
  const deliveries = await openDeliveries(reading)
  // Whose goods somebody chooses for an invoice has sent it.
  const told = invoices.flatMap(({ id, seller: name }) => {
    const chosen = uses[id]?.split(' ') ?? []
    return deliveries.filter((each) => chosen.includes(`${each.id}`)).map(({ vid }) => ({ id: vid, name }))
  })
  const whoIs = await whoIsOn(reading, PAYABLE, told)
  const owed = await balancesByParty(reading, PAYABLE, undefined, whoIs)
  const ahead = await balancesByParty(reading, PREPAID, undefined, whoIs)
  const vendors = await VENDORS.all(reading)
  const atHub = new Set((await SUPPLIERS.all(reading)).map(({ id }) => id))
  const paid = new Set((await receiptsPaid(reading)).flat())
  const ordered = (await orderedLines(reading)).filter(({ toCome, placed }) => toCome && placed)
  const worked = await workedOn(reading)
  const before = groupBy(await bookedLately(reading), (invoice) => foldedName(invoice.seller))
  const unclear = entries.filter(({ bookedOn, text }) => !bookedOn && !whoIs.toldOf(text))
  const sellers = new Map<string, Seller>()
  for (const [seller, sent] of groupBy(invoices, (invoice) => foldedName(invoice.seller))) {
    const { name, ids } = whoIs.named(sent[0]!.seller)
    const supplier = ids.length > 0
    const own = deliveries.filter(({ vid }) => !supplier || ids.includes(vid))
    const open = [...groupBy(own, ({ id, record }) => record || id).values()].flat().map((delivery) => {
      const whose = supplier ? '' : `（${whoIs.named('', delivery.vid).name || '没有写明供应商'}）`
      return { ...itemOf(delivery, atHub.has(delivery.vid), whose), hasInvoice: paid.has(delivery.undo) }
    })
    const isThey = (text: string) =>
      Boolean(seller) &&
      (text.includes(name) || seller.includes(foldedName(text)) || whoIs.toldOf(text)?.name === name)
    const works = [...worked].map(([party, goods]): Work => {
      const by = whoIs.named(party, party).name
      return { by, isOwn: isThey(by), goods }
    })
    const earlier = supplier || !seller ? [] : (before.get(seller) ?? [])
    sellers.set(seller, {
      name,
      ids,
      owed: -(owed.get(foldedName(name))?.end ?? 0),
      ahead: ahead.get(foldedName(name))?.end ?? 0,
      unclear,
      open: supplier ? open : [],
      offered: [
        ...open.filter(({ day }) => day.slice(0, 7) <= month),
        ...entries.filter(({ text, bookedOn }) => bookedOn && isThey(text)),
      ],
      works,
      expenses: earlier.map(({ category }) => category),
      awaits: ordered.some(({ vendor }) => whoIs.named(vendor).name === name),
      days: daysOfTerm(vendors.find(({ id }) => ids.includes(id))?.term || '现款'),
    })
  }
  return sellers
}

/** Accounts on which the price of what was bought may stand, and those that say how it was paid, or to whom it is owed. */
const BEARERS = /^(1[4678]..|5...|6[13467]..)$/
const ADVANCES: string[] = [PREPAID, PAYABLE, LENT]
const PAYERS: string[] = [...CASH_SUBJECTS, PAYABLE, '2241', LENT]

type Line = StoredLine & Record<'vno' | 'day' | 'summary', string> & { voucher: number }

/** What somebody has entered or claimed within a year, and no invoice is for. A claim may have one of its own. */
async function enteredWithoutInvoice(reading: InCompany) {
  const { sql, session } = reading
  const since = dayText(-366)
  const lines = await sql<Line>`
    select voucher.id as voucher, vno, vdate as day, summary, code, dept, memo, party, who, debit, credit
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where voucher.company = ${session.company} and voucher.period >= ${since.slice(0, 7)} and vdate >= ${since} and undone = 0
      and source in ${states(VOUCHER_SOURCES, 'awaitsInvoice')} and names not like '%"invoice"%'
      and voucher.id not in (select record from fin_invoiced where company = ${session.company})
      and coalesce(source_key, '') not in (
        select ${claimKey('')} || used from used_invoices where company = ${session.company})
    order by voucher.id desc, place`
  const entries: OpenItem[] = []
  for (const own of groupBy(lines, (line) => line.voucher).values()) {
    const [{ voucher, vno, day, summary }] = own as [Line]
    const bearer = own.find(({ code, debit }) => debit > 0 && BEARERS.test(code))
    // Paid to nobody by name, before anything bears the price.
    const ahead = own.find(({ code, debit, who }) => debit > 0 && !who && ADVANCES.includes(code))
    const payer = own.find(({ code, credit }) => credit > 0 && PAYERS.includes(code))
    if (!payer || !(bearer ?? ahead)) continue
    const { code, party, who } = bearer ? payer : ahead!
    entries.push({
      key: `${voucher}`,
      text: `${bearer && !CASH_SUBJECTS.includes(code) ? '已挂账' : '已付'}：${summary} ${vno}`.trim(),
      day,
      cents: sum(own, ({ debit }) => debit),
      voucher,
      isTaxed: own.some(({ code }) => code === TAX_PAYABLE),
      bookedOn: bearer && { code: bearer.code, dept: bearer.dept, memo: bearer.memo },
      debt: CASH_SUBJECTS.includes(code) ? undefined : { code, party, who },
    })
  }
  return entries
}
