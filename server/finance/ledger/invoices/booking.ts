/** 入账: what each open invoice is for, and the one voucher that books them. */
import {
  type FinanceInvoice,
  type FinanceInvoicesApi,
  InvoicesToBook,
  isBookable,
  type Choice,
} from '../../../../api/finance/ledger/invoices'
import { groupBy } from '../../../../api/groups'
import { sum, toYuan, yuan } from '../../../../api/money'
import { foldedName } from '../../../../api/names'
import { closingDay, monthBefore, thisMonth } from '../../../../api/times'
import type { Hears } from '../../../base/hears'
import { audit, type Endpoints, refuse } from '../../../base/endpoints'
import { newId } from '../../../base/database'
import type { InCompany } from '../../../base/lists'
import { countOn } from '../../../base/twins'
import { reckonOrder } from '../../../purchasing/hub/records'
import { firstMonth, isClosed } from '../balances'
import { factsFor } from './facts'
import { paymentsTo } from './payments'
import { proposalsFor, type Proposal } from './purposes'
import { chosen, openInvoices, putInvoice } from './invoices'
import { linesFor, taxOf } from './purchase-invoices'
import { EDIT } from '../requests'
import { postVoucher } from '../vouchers'
import type { VoucherLine } from '../voucher-draft'

type Own = 'GET /fin/invoice/to-book' | 'POST /fin/invoice/to-voucher'

export const invoiceBooking: Endpoints<Pick<FinanceInvoicesApi, Own>> = {
  'GET /fin/invoice/to-book': {
    right: EDIT,
    async run(reading) {
      const open = (await openInvoices(reading)).filter(isBookable)
      const { uses, paid, month } = reading.query
      const choices = { uses: choicesIn(uses), paid: choicesIn(paid), month }
      const { all, now: _, payments, ...figures } = await toBook(reading, open, choices)
      const last = await lastMonth(reading)
      const isOfLast = ({ idate }: FinanceInvoice) => Boolean(idate && last && idate.slice(0, 7) <= last)
      const list = all.map((each) => {
        const { id, number, seller, total } = each.invoice
        // What a claim or 采购付款 has paid needs no choice.
        const isPaid = each.purposes.some((purpose) => purpose.isPaid)
        const { offered, open: own } = each.seller
        const gapOf = ({ cents }: { cents: number }) => Math.abs(cents - each.cents)
        // Of everybody's, those that cost about as much come first.
        const inTurn = own.length ? offered : offered.toSorted((one, other) => gapOf(one) - gapOf(other))
        const deliveries = (isPaid ? [] : inTurn).map(({ key, text, cents }) => {
          return { key, text: `${text} ${yuan(toYuan(cents))}` }
        })
        const [purposes, chosen] = [each.purposes.map(asChoice), each.purpose.key]
        const waits = each.purpose.waits === true
        return { id, number, seller, total, deliveries, purposes, chosen, isSure: isSure(each), waits }
      })
      const sellers = payments.map((each) => ({ ...each, payments: each.payments.map(asChoice) }))
      return { list, sellers, lastMonth: open.some(isOfLast) ? last : undefined, ...figures }
    },
  },

  'POST /fin/invoice/to-voucher': {
    right: EDIT,
    body: InvoicesToBook,
    async stands(change) {
      const open = await openOnes(change)
      if (!open.length) return undefined
      const { newest, pays } = await toBook(change, open, change.body)
      const isNewer = newest > change.body.seen.newest
      return { newest, pays, why: isNewer ? '刚有新的付款登记' : `这次要付的金额变为 ${yuan(pays)}` }
    },
    async run(change) {
      const { month } = change.body
      if (month && month !== (await lastMonth(change))) refuse(`${month} 已结转损益，发票请记入本月`)
      if (month) countOn(change, closingDay(month))
      const { all, now, pays } = await toBook(change, await openOnes(change), change.body)
      // Two people may have chosen one delivery for two invoices, or somebody has deleted an entry since.
      const gone = all.find(({ isGone }) => isGone)
      if (gone) refuse(`发票 ${gone.invoice.number} 所选的用途已由另一张发票占用，请另选`)
      for (const { invoice, purpose } of all)
        if (purpose.key === 'later') await putInvoice(change, { ...invoice, later: newId() })
      const [first] = now
      if (!first)
        return { created: 0, vno: '', total: 0, pays: 0, msg: all[0]?.purpose.text ?? '无可入账发票' }
      const lines: VoucherLine[] = []
      for (const each of now) lines.push(...(await linesFor(change, each)))
      const { number, id } = first.invoice
      const head = { source: 'expense', attach: now.length, names: { invoice: id }, seen: true } as const
      const summary = `发票入账 ${number}${now.length > 1 ? ` 等 ${now.length} 张` : ''}`
      const posted = lines.length ? await postVoucher(change, { ...head, summary, lines }) : undefined
      for (const each of now) {
        const { invoice, purpose, isOwed: owed } = each
        const paidBy = purpose.items[0]?.voucher ?? 0
        // What was entered with no tax to deduct is booked by that.
        const isOwn = lines.some((line) => line.invoice === invoice.id)
        const expense_id = isOwn ? posted!.id : paidBy
        await putInvoice(change, { ...invoice, expense_id, taxOnly: !each.pays, owed, later: undefined })
        await noteInvoiced(change, each)
      }
      const vno = posted?.vno ?? first.purpose.items[0]?.vno ?? ''
      await audit(change, '发票入账', `${now.length} 张 ${vno}`)
      const total = sum(now, (each) => each.invoice.total)
      return { created: now.length, vno, total, pays, msg: '' }
    },
  },
}

/** Its goods cost just that, or it can only be an expense, or somebody has left it for later. */
const isSure = ({ purposes, purpose }: Proposal) =>
  purpose.isSure === true ||
  purpose.isPaid === true ||
  purpose.key === 'later' ||
  (purpose.key === 'expense' && purposes.length === 2)

/** So much of these deliveries and entries has its invoice now. 采购付款 pays what that tells of their price. */
async function noteInvoiced(change: InCompany, { invoice, purpose: { items } }: Proposal) {
  for (const { doc, voucher, cents } of items)
    if (doc ?? voucher)
      await change.sql`insert into fin_invoiced (company, invoice, record, cents)
        values (${change.session.company}, ${invoice.id}, ${doc ?? voucher!}, ${cents})`
  for (const hub of new Set(items.flatMap((item) => item.hub ?? []))) await reckonOrder(change, hub)
}

export const forgetInvoiced: Hears['voucherGone'] = ({ sql, session }, invoice) =>
  sql`delete from fin_invoiced where company = ${session.company} and invoice = ${invoice}`

const asChoice = ({ key, text }: Choice): Choice => ({ key, text })

const openOnes = async (change: InCompany & { body: { ids: number[] } }) =>
  (await chosen(change, change.body.ids)).filter(isBookable)

/** The month before this one, while its books are open. */
async function lastMonth(reading: InCompany) {
  const month = monthBefore(thisMonth())
  const isOpen = month >= ((await firstMonth(reading)) ?? thisMonth()) && !(await isClosed(reading, month))
  return isOpen ? month : undefined
}

/** What these invoices are for, which of them are booked now, and how much is paid and deducted with them. */
async function toBook(
  reading: InCompany,
  open: FinanceInvoice[],
  { uses, paid = {}, month = thisMonth() }: Pick<InvoicesToBook, 'uses' | 'paid' | 'month'>,
) {
  const invoices = open.filter(({ idate }) => idate.slice(0, 7) <= month)
  const facts = await factsFor(reading, invoices, month, uses)
  const { all, taken } = proposalsFor(invoices, facts, uses)
  const payments = [...groupBy(all, ({ invoice }) => foldedName(invoice.seller))].map(([seller, own]) => ({
    seller,
    ...paymentsTo(own, taken, paid[seller]),
  }))
  const now = all.filter(({ purpose }) => !purpose.waits)
  const offered = all.flatMap(({ purposes }) => purposes.flatMap(({ items }) => items))
  return {
    all,
    now,
    payments,
    newest: Math.max(0, ...offered.map(({ voucher = 0 }) => voucher)),
    pays: toYuan(sum(now, (each) => each.pays)),
    tax: toYuan(sum(now, ({ invoice, purpose }) => taxOf(invoice, purpose))),
    waiting: all.length - now.length,
  }
}

function choicesIn(text = '{}'): Record<string, string> {
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return {}
  }
}

/** The tax of an invoice was taken off what this voucher has paid. */
export async function refuseIfTaxed({ sql, session }: InCompany, voucher: number) {
  const [taxed] = await sql<{ number: string }>`select number from fin_invoices
    where company = ${session.company} and voucher <> ${voucher} and id in (
      select invoice from fin_invoiced where company = ${session.company} and record = ${voucher})`
  if (taxed) refuse(`发票 ${taxed.number} 已按这笔付款入账，请先删除它的凭证`)
}
