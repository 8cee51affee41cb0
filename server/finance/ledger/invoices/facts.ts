/** What the records know of the purposes of received invoices: deliveries, entries by hand, assets and claims. */
import type { Choice, FinanceInvoice } from '../../../../api/finance/ledger/invoices'
import {
  CASH_SUBJECTS,
  expenseSubject,
  FIXED_ASSET,
  IN_WORK,
  LENT,
  MATERIAL,
  PAYABLE,
  PREPAID,
  type SubjectCode,
  TAX_PAYABLE,
} from '../../../../api/finance/ledger/subjects'
import { groupBy } from '../../../../api/groups'
import { sum, toCents, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { PAYMENT_STATES } from '../../../../api/purchasing/hub/states'
import { daysOfTerm } from '../../../../api/sales/customers/party-rules'
import { dayText, shortDay } from '../../../../api/times'
import type { InCompany } from '../../../base/lists'
import { orderedLines } from '../../../purchasing/goods-to-come'
import { deliveriesPaidBy, paymentOf, paymentsTo } from '../../../purchasing/hub/records'
import { SUPPLIERS } from '../../../purchasing/suppliers'
import { ORDERS } from '../../../sales/orders/orders'
import { type Delivery, openDeliveries } from '../../../warehouse/costs/invoiced'
import { VENDORS } from '../../../warehouse/masters/vendors'
import { ITEMS } from '../../expenses/records'
import { assetsToInvoice } from '../assets/purchases'
import { claimKey, expenseOf } from './uses'
import { balancesByParty } from '../parties'
import type { VoucherLine } from '../voucher-draft'

/** What the books have already, and no invoice has come for: a delivery, or what somebody has entered by hand or claimed. */
export interface OpenItem {
  key: string
  text: string
  day: string
  /** Below 0, goods went back. */
  cents: number
  /** The stock document of a delivery. It is owed on the seller's account. */
  doc?: number
  /** The order, where it is one of 采购付款, which pays it. */
  hub?: string
  /** The voucher of anything else, whose tax may be booked by it. */
  voucher?: number
  vno?: string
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
  /** Their deliveries without an invoice, the oldest first. */
  open: readonly OpenItem[]
  /**
   * What their invoices may be for: these, or everybody's as long as nobody has said which supplier that is, and the entries that name
   * the seller.
   */
  offered: readonly OpenItem[]
  /** The categories of earlier invoices that were expenses. */
  expenses: readonly string[]
  /** Goods that were ordered from them are still to come. */
  awaits: boolean
  /** So many days the seller's record gives the company to pay. */
  days: number
}

/** By invoice, what the accountant has chosen. */
export type Uses = Readonly<Record<string, string>>

export interface Work extends Choice {
  bookedOn: VoucherLine
  /** Goods that came back from somebody who has worked on them, and cost so much more. */
  worked?: { doc: number; sku: string }
}

export interface Facts {
  /** By the name on their invoices, as names are compared. */
  sellers: ReadonlyMap<string, Seller>
  /** Expenses that were entered without an invoice, and assets that no voucher has. */
  entries: readonly OpenItem[]
  /** By the payment order of 采购付款 that uses an invoice: whether that is paid, and the deliveries that the invoice pays. */
  payments: ReadonlyMap<string | undefined, { isPaid: boolean; items: readonly OpenItem[] }>
  /** Where a reimbursement stands that an invoice came with. */
  claims: ReadonlyMap<string, VoucherLine>
  expenseOn(invoice: FinanceInvoice): SubjectCode
  /** For whom others may have worked: an open order, or own goods that have come back lately. */
  works: readonly Work[]
}

/** Who never enters invoices has thousands of deliveries without one. */
const MOST = 200

export const costOf = (items: readonly { cents: number }[]) => sum(items, ({ cents }) => cents)

/** `month` is the one into which they are booked. */
export async function factsFor(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  month: string,
  uses: Uses = {},
): Promise<Facts> {
  const claims = new Map<string, VoucherLine>()
  const payments = new Map<string, { isPaid: boolean; items: readonly OpenItem[] }>()
  for (const { claim, payment } of invoices) {
    if (claim) claims.set(claim, await expenseOf(reading, claim))
    if (payment) payments.set(payment, await paidAtHub(reading, payment))
  }
  const entries = await enteredWithoutInvoice(reading)
  const assets = (await assetsToInvoice(reading)).map(
    ({ code, name, origin_value, buy_date: day }): OpenItem => {
      const text = `固定资产 ${code} ${name}（原值 ${yuan(origin_value)}）`
      return {
        key: code,
        text,
        day,
        cents: toCents(origin_value),
        bookedOn: { code: FIXED_ASSET, memo: code },
      }
    },
  )
  const subjects = new Map((await ITEMS.all(reading)).map(({ id, subject }) => [id, subject]))
  return {
    sellers: await sellersOf(reading, invoices, entries, month, uses),
    entries: [...entries, ...assets],
    payments,
    claims,
    works: await workedOn(reading),
    expenseOn: ({ itemId = 0, category }) => subjects.get(itemId) ?? expenseSubject(category),
  }
}

async function workedOn(reading: InCompany): Promise<Work[]> {
  const { sql, session } = reading
  const orders = (await ORDERS.open(reading)).map(({ id, cus }): Work => {
    return { key: `order ${id}`, text: `${id} ${cus} 的外协加工`, bookedOn: { code: IN_WORK, memo: id } }
  })
  const goods = await sql<Pick<Delivery, 'id' | 'sku' | 'mat' | 'at'>>`select id, sku, mat, at from stock_docs
    where company = ${session.company} and reason = 'hand' and moved > 0 and at >= ${dayText(-62)} order by id desc limit 20`
  const back = goods.map(({ id: doc, sku, mat, at }): Work => {
    const text = `${shortDay(at.slice(0, 10))} 入库的 ${mat} 的加工`
    return { key: `worked ${doc}`, text, bookedOn: { code: MATERIAL }, worked: { doc, sku } }
  })
  return [...orders, ...back]
}

/** Several payment orders may pay by one invoice. */
async function paidAtHub(reading: InCompany, no: string) {
  const { supId, invoice } = await paymentOf(reading, no)
  const all = (await paymentsTo(reading, supId)).filter((each) => each.invoice.no === invoice.no)
  const items = (await deliveriesPaidBy(reading, all)).map((delivery) => itemOf(delivery, true))
  return {
    isPaid: all.every(({ st }) => PAYMENT_STATES[st].paid),
    items: [...new Map(items.map((item) => [item.key, item])).values()],
  }
}

function itemOf({ id: doc, at, mat, record, owed: cents }: Delivery, isAtHub: boolean, whose = ''): OpenItem {
  const day = at.slice(0, 10)
  return {
    key: `${doc}`,
    text: `${shortDay(day)} ${mat} 的货款${whose}`,
    day,
    cents,
    doc,
    hub: isAtHub ? record : undefined,
  }
}

async function sellersOf(
  reading: InCompany,
  invoices: readonly FinanceInvoice[],
  entries: readonly OpenItem[],
  month: string,
  uses: Uses,
) {
  const [owed, ahead] = [await balancesByParty(reading, PAYABLE), await balancesByParty(reading, PREPAID)]
  const [vendors, archive] = [await VENDORS.all(reading), await SUPPLIERS.all(reading)]
  const suppliers = [...vendors, ...archive]
  const nameOf = (wanted?: string) => suppliers.find(({ id }) => id === wanted)?.name
  const deliveries = await openDeliveries(reading)
  const ordered = (await orderedLines(reading)).filter(({ toCome, placed }) => toCome && placed)
  const before = await bookedBefore(reading)
  const sellers = new Map<string, Seller>()
  for (const [seller, sent] of groupBy(invoices, (invoice) => foldedName(invoice.seller))) {
    // Whose goods somebody chooses for an invoice has sent it.
    const chosen = sent.flatMap(({ id }) => uses[id]?.split(' ') ?? [])
    const delivery = deliveries.find(({ id }) => chosen.includes(`${id}`))
    // The records often have a short name: 金桥钢材 for 上海金桥钢材有限公司.
    const [named] = suppliers
      .filter(({ name }) => seller.includes(foldedName(name)))
      .toSorted((one, other) => other.name.length - one.name.length)
    const earlier = delivery || named || !seller ? [] : (before.get(seller) ?? [])
    const supplier = nameOf((delivery ?? earlier.find(({ vid }) => vid))?.vid ?? named?.id)
    const name = supplier ?? sent[0]!.seller
    const isSeller = (record: { name: string }) => foldedName(record.name) === foldedName(name)
    const ids = suppliers.filter(isSeller).map(({ id }) => id)
    const own = deliveries.filter(({ vid }) => !supplier || ids.includes(vid))
    const open = [...groupBy(own, ({ id, record }) => record || id).values()].flat().map((delivery) => {
      const whose = supplier ? '' : `（${nameOf(delivery.vid) ?? '没有写明供应商'}）`
      return itemOf(
        delivery,
        archive.some(({ id }) => id === delivery.vid),
        whose,
      )
    })
    const newest = open.map(({ doc = 0 }) => doc).toSorted((one, other) => other - one)
    const isOffered = ({ day, doc = 0 }: OpenItem) =>
      day.slice(0, 7) <= month && doc >= (newest[MOST - 1] ?? 0)
    const isNamed = ({ text, bookedOn }: OpenItem) => bookedOn && seller && text.includes(name)
    const term = vendors.find(isSeller)?.term
    sellers.set(seller, {
      name,
      ids,
      owed: -(owed.get(foldedName(name))?.end ?? 0),
      ahead: ahead.get(foldedName(name))?.end ?? 0,
      open: supplier ? open : [],
      offered: [...open.filter(isOffered), ...entries.filter(isNamed)],
      expenses: earlier.filter(({ vid }) => vid === null).map(({ category }) => category),
      awaits: ordered.some(({ vendor }) => isSeller({ name: vendor })),
      days: term ? daysOfTerm(term) : 0,
    })
  }
  return sellers
}

/** What the last invoices in the books were for, by their seller: a supplier's goods, or none. The newest first. */
async function bookedBefore({ sql, session: { company } }: InCompany) {
  const rows = await sql<{ vid: string | null; data: string }>`
    select vid, data from (select company, id, data from fin_invoices
      where company = ${company} and voucher <> 0 order by id desc limit 4000) as invoice
    left join fin_invoiced as own on own.company = invoice.company and own.invoice = invoice.id
    left join stock_docs as doc on doc.company = own.company and doc.id = own.record
    order by invoice.id desc`
  const booked = rows.map(({ vid, data }) => ({ vid, ...(JSON.parse(data) as FinanceInvoice) }))
  return groupBy(booked, ({ seller }) => foldedName(seller))
}

/** Accounts on which the price of what was bought may stand, and those that say how it was paid, or to whom it is owed. */
const BEARERS = /^(1[4678]..|5...|6[13467]..)$/
const ADVANCES: string[] = [PREPAID, PAYABLE, LENT]
const PAYERS: string[] = [...CASH_SUBJECTS, PAYABLE, '2241', LENT]

type Line = Required<Pick<VoucherLine, 'code' | 'dept' | 'memo' | 'party' | 'who' | 'debit' | 'credit'>> &
  Record<'vno' | 'day' | 'summary', string> & { voucher: number }

/** What somebody has entered or claimed within a year, and no invoice is for. A claim may have one of its own. */
async function enteredWithoutInvoice(reading: InCompany) {
  const { sql, session } = reading
  const since = dayText(-366)
  const lines = await sql<Line>`
    select voucher.id as voucher, vno, vdate as day, summary, code, dept, memo, party, who, debit, credit
    from fin_lines as line join fin_vouchers as voucher
      on voucher.company = line.company and voucher.id = line.voucher
    where voucher.company = ${session.company} and voucher.period >= ${since.slice(0, 7)} and vdate >= ${since} and undone = 0
      and source in ('manual', 'expense') and names not like '%"invoice"%'
      and voucher.id not in (select record from fin_invoiced where company = ${session.company})
      and coalesce(source_key, '') not in (select ${claimKey('')} || doc.no from claim_figures as figures
        join approval_documents as doc on doc.company = figures.company and doc.id = figures.doc
        where figures.company = ${session.company} and invoice_no <> '')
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
      vno,
      isTaxed: own.some(({ code }) => code === TAX_PAYABLE),
      bookedOn: bearer && { code: bearer.code, dept: bearer.dept, memo: bearer.memo },
      debt: CASH_SUBJECTS.includes(code) ? undefined : { code, party, who },
    })
  }
  return entries
}
